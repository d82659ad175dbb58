/*
 * Creates authoring sessions and moves them from state to state until they are promoted or
 * abandoned. `startWithPlannerChat` builds the chat first and then calls `start`, which stores the
 * session with the id of that chat. Later changes of state go through `transitionState`, which
 * checks the table of transitions, updates the row on condition and records the event in one
 * transaction. Hooks and the recap of the goal follow after that, so they meet a state that is
 * already stored.
 */
import { and, eq } from 'drizzle-orm';
import {
  authoringSessions,
  chatMessages,
  chatSessions,
  ensurePlannerAgent,
  getDb,
  timestamp,
} from '#main/db/index.ts';
import { CADENCE_PREFILL } from '#main/contracts/planAuthoring.ts';
import { ServiceError } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import { cutAtWord } from '#shared/cutAtWord.ts';
import { generateId } from '#shared/ids.ts';
import type { ApprovalPolicy } from '#shared/schemas/approvalPolicy.ts';
import {
  OPEN_STATES,
  type AuthoringSession,
  AUTHORING_INTENT_OBJECTIVE_MAX_LEN,
  AUTHORING_PLAYBOOK_DISPLAY_TITLE_MAX_LEN,
} from '#shared/schemas/authoringSession.ts';
import { SESSION_TRANSITIONS, type AuthoringState } from '#shared/schemas/authoringState.ts';
import { AUTHORING_SESSION_TITLE_PREFIX } from '#shared/schemas/chatSessionTitles.ts';
import { WES_VERSION } from '#shared/schemas/planVocabulary.ts';
import { inferShortPlaybookTitle } from '#shared/schemas/playbookTitle.ts';
import { SessionRequirementsSchema } from '#shared/schemas/sessionRequirements.ts';
import { recordInTxAndQueueEmit, writeAndPublish } from '../events/eventLog.ts';
import { readSessionHead } from '../steps/stepRows.ts';
import { goalRestateNarrator } from './goalRestateNarrator.ts';
import { getById, updateSessionRow } from './sessionRows.ts';

const log = createLogger('authoring-sessions');

const MAX_CHAT_LABEL_CHARS = 60;

interface NewSession {
  workspaceId: string;
  createdBy: string;
  goal: string;
  playbookDisplayTitle?: string | undefined;
  constraints?: string[] | undefined;
  examples?: string[] | undefined;
  intendedApprovalPolicy?: ApprovalPolicy | undefined;
  authoringMode?: AuthoringSession['authoringMode'] | undefined;
  paced?: boolean | undefined;
  /** The playbook that the session is forked from. */
  promotedPlaybookId?: string | undefined;
  editedFrom?: AuthoringSession['intent']['editedFrom'];
}

/** A schedule that the owner chose before the conversation began. */
interface PrefillTrigger {
  cron: string;
  destination: string;
  approvalPolicy: ApprovalPolicy;
}

/**
 * Stores a new session for a chat that the caller names, and reads it back through `getById`.
 */
export function start(input: NewSession & { chatSessionId: string }): AuthoringSession {
  const {
    workspaceId,
    chatSessionId,
    constraints = [],
    examples = [],
    authoringMode = 'semantic_ir',
  } = input;
  const id = generateId();
  const now = timestamp();
  const raw = input.goal.trim();
  // `raw` keeps the whole trimmed goal while `objective` is cut to its limit. A title of mere
  // blanks trims to an empty string and so falls through to the inferred one.
  const intent: AuthoringSession['intent'] = {
    wesVersion: WES_VERSION,
    raw,
    capturedAt: now,
    source: 'playbook',
    sessionId: chatSessionId,
    objective: raw.slice(0, AUTHORING_INTENT_OBJECTIVE_MAX_LEN),
    playbookDisplayTitle:
      input.playbookDisplayTitle?.trim().slice(0, AUTHORING_PLAYBOOK_DISPLAY_TITLE_MAX_LEN) ||
      inferShortPlaybookTitle(raw),
    editedFrom: input.editedFrom,
  };
  // Stands in for the choices nobody has made yet. With the constraint "Only Ohio" and no
  // examples, the count is 1 and the requirements are stored with these three marked as skipped.
  // With neither, the column stays null.
  const undecided = {
    cadence: { kind: 'skipped' },
    outputShape: 'skipped',
    outputDestination: { kind: 'skipped' },
  };
  const hasRequirements = constraints.length + examples.length > 0;
  // Pacing is on by default but applies to `semantic_ir` alone: in another mode `pacedAuthoring`
  // is false even if the input asks for it.
  getDb()
    .insert(authoringSessions)
    .values({
      id,
      workspaceId,
      createdBy: input.createdBy,
      chatSessionId,
      createdAt: now,
      lastActivityAt: now,
      intentJson: intent,
      intendedApprovalPolicy: input.intendedApprovalPolicy ?? 'interactive',
      authoringMode,
      pacedAuthoring: authoringMode === 'semantic_ir' && (input.paced ?? true),
      promotedPlaybookId: input.promotedPlaybookId ?? null,
      requirementsJson: hasRequirements
        ? SessionRequirementsSchema.parse({ ...undecided, constraints, examples })
        : null,
    })
    .run();
  log.info({ sessionId: id, workspaceId }, 'authoring session created');
  return getById(id);
}

const prefillNote = ({ cron, destination, approvalPolicy }: PrefillTrigger): string =>
  `${CADENCE_PREFILL} Author this playbook with a schedule trigger: trigger.type='schedule', trigger.schedule='${cron}', finalOutput.destination='${destination}', approvalPolicy='${approvalPolicy}'. The owner already confirmed this cadence in the compose bar; do not ask about it again. The destination is a default: a document, a mail or another place that their message names comes first.`;

/** Opens a session together with the planner's chat about it. */
export function startWithPlannerChat(input: NewSession & { prefillTrigger?: PrefillTrigger | undefined }) {
  const { workspaceId, prefillTrigger } = input;
  const label = input.playbookDisplayTitle?.trim() || inferShortPlaybookTitle(input.goal);
  // Chat, note and session are written in one callback, so a failure in `start` does not leave a
  // chat without its session.
  return writeAndPublish((tx) => {
    const now = timestamp();
    const plannerAgentId = ensurePlannerAgent(workspaceId);
    const chatSessionId = generateId();
    const title = AUTHORING_SESSION_TITLE_PREFIX + cutAtWord(label, MAX_CHAT_LABEL_CHARS);
    tx.insert(chatSessions)
      .values({
        id: chatSessionId,
        workspaceId,
        agentId: plannerAgentId,
        title,
        createdAt: now,
        updatedAt: now,
      })
      .run();
    // The note goes in as a system message before the session exists, so the planner's chat holds
    // the confirmed schedule from its beginning.
    if (prefillTrigger) {
      const content = prefillNote(prefillTrigger);
      tx.insert(chatMessages)
        .values({ id: generateId(), sessionId: chatSessionId, role: 'system', content, createdAt: now })
        .run();
    }
    // The policy confirmed together with the schedule takes precedence over the one in the input.
    // `start` falls back to `interactive` if both are absent.
    const intendedApprovalPolicy = prefillTrigger?.approvalPolicy ?? input.intendedApprovalPolicy;
    const { id } = start({ ...input, chatSessionId, intendedApprovalPolicy });
    log.info({ sessionId: id, chatSessionId, prefilled: prefillTrigger !== undefined }, 'authoring.start');
    return { authoringSessionId: id, chatSessionId, plannerAgentId, prefillTrigger: prefillTrigger ?? null };
  });
}

/**
 * Lives in the memory of this process. As a set it holds a function once, even if it is registered
 * twice.
 */
const terminalHooks = new Set<(sessionId: string) => void>();

/** For what is kept in memory about a session. Returns what removes the hook. */
export function registerSessionTerminalHook(hook: (sessionId: string) => void): () => void {
  terminalHooks.add(hook);
  return () => void terminalHooks.delete(hook);
}

/** Call it after the commit that promoted or abandoned the session. */
export function runSessionTerminalHooks(sessionId: string): void {
  for (const hook of terminalHooks) {
    // The end of the session is already stored, so a hook that throws is logged and the remaining
    // hooks still run.
    try {
      hook(sessionId);
    } catch (err) {
      log.warn({ err, sessionId }, 'a hook on the end of a session failed (non-fatal)');
    }
  }
}

/**
 * The caller names the state it believes the session is in. That guards against acting on an
 * outdated view: if the row has moved on, the call fails instead of overwriting the newer state.
 */
export function transitionState(id: string, from: AuthoringState, to: AuthoringState, reason: string): void {
  if (!SESSION_TRANSITIONS[from].includes(to)) {
    throw new ServiceError('PRECONDITION_FAILED', `invalid session state transition ${from} → ${to}`);
  }
  writeAndPublish((tx, queue) => {
    // The expected state is part of the condition, so check and write are one statement. With
    // `from` as `ready` and a row in `drafting`, no row changes and the throw below keeps the
    // event from being recorded. An unknown id ends in the same error.
    const { changes } = tx
      .update(authoringSessions)
      .set({ state: to, lastActivityAt: timestamp() })
      .where(and(eq(authoringSessions.id, id), eq(authoringSessions.state, from)))
      .run();
    if (changes === 0) throw new ServiceError('PRECONDITION_FAILED', `session ${id} is not in state ${from}`);
    recordInTxAndQueueEmit(tx, queue, id, 'session_state_changed', {
      prevState: from,
      nextState: to,
      reason,
    });
    if (to === 'promoting')
      recordInTxAndQueueEmit(tx, queue, id, 'state_milestone_reached', { milestone: to });
  });
  // Runs after the transaction, as hooks drop what is held in memory and that could not be rolled
  // back.
  if (to === 'promoted' || to === 'abandoned') runSessionTerminalHooks(id);
  // The narrator catches its own errors, so a recap that fails does not make the transition look
  // refused.
  if (to === 'ready') goalRestateNarrator.maybeRestateAfterReady(id);
}

/** Before a test or a build: a refused save leaves the session `ready`, where no step can be tested. */
export function reopenForTesting(id: string): void {
  // In other states this does nothing, so a caller need not check first. A session in `drafting`
  // stays as it is, without an event.
  if (readSessionHead(getDb(), id).state === 'ready')
    transitionState(id, 'ready', 'drafting', 'testing resumed');
}

export function abandon(id: string, reason = 'user abandoned session'): AuthoringSession {
  const { state } = getById(id);
  // Repeating the call is harmless, as a session that is already abandoned skips the transition
  // and its hooks. Whether another state may be abandoned is left to the table in
  // `transitionState`.
  if (state !== 'abandoned') transitionState(id, state, 'abandoned', reason);
  return getById(id);
}

export function touchActivity(id: string): AuthoringSession {
  const { state } = getById(id);
  if (!OPEN_STATES.includes(state)) {
    throw new ServiceError('PRECONDITION_FAILED', `cannot touch session in state ${state}`);
  }
  // Passes no columns of its own, so state, revision and content are not part of this write.
  updateSessionRow(getDb(), id, {});
  return getById(id);
}
