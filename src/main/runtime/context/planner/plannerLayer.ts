/*
 * Writes the two texts that a planner turn is given: instructions on how to work, and notes on the
 * session at hand. The instructions vary only with a flag of the workspace and with whether there
 * is a session. The notes join hints from earlier runs and the closest template with the state of
 * the session, which is read anew for every message. The session id ties this together, since the
 * first intent, the agenda and the chosen schedule are all found through it.
 */
import { and, eq, like } from 'drizzle-orm';
import type { AgentTask } from '#main/contracts/agents.ts';
import { CADENCE_PREFILL, planAuthoring } from '#main/contracts/planAuthoring.ts';
import { authoringSessions, chatMessages, getDb, getSetting } from '#main/db/index.ts';
import { getAuthoringFlag } from '#main/lib/index.ts';
import { PLANNER_ID_PREFIX } from '#shared/schemas/systemAgents.ts';
import { ContextBudget } from '../ContextBudget.ts';
import {
  PLANNER_AUTHORING_ADDENDUM_CAP,
  PLANNER_STRICT_BINDING_ADDENDUM_CAP,
  PLANNER_SYSTEM_INSTRUCTIONS_CAP,
} from './limits.ts';
import { buildHintsSection, countHintLines } from './reliabilityHints.ts';
import { buildTemplateSection, type TemplateSection } from './templateMatch.ts';

/**
 * The model reads this text word for word. The tool names in it have to match the tools that the
 * planner is offered, or it would call something that does not exist. The planner test looks for
 * the first heading.
 */
const PLANNER_SYSTEM_INSTRUCTIONS = `# Your task: write a workflow with the owner
The owner describes recurring work. You turn it into a plan that an agent carries out by itself, again and again. The owner is not technical: speak of their work, never of operations, schemas or compilers.

1. Find out what starts the work, where its information comes from, what comes out, who gets it and what must never happen. Most of it stands in the owner's words and among their connections.
2. Ask with \`ask_user\`, one question at a time, with the likely answers and " (recommended)" behind the best one. Three questions are usually more than enough.
3. Hand in all of it with one \`propose_semantic_plan\` call. Each tool's answer says what comes next.
4. Repair yourself what the compiler finds, and take only real decisions to the owner.
5. Once the plan has compiled, end your turn: say in a few sentences what the workflow does, when it runs and what the owner will get. Its test begins by itself, so do not say yet that it works.

## A good plan
- As few operations as the work needs, each with a goal that somebody else could check.
- Prefer a connected service to the open web, and an authoritative source to an aggregator.
- What is new is reported once: drop what earlier runs have handled. What is still open, such as an unpaid invoice, is listed each time.
- Say what happens when nothing is found. "Nothing new" is a result; an empty e-mail is not.
- What reaches other people, costs money or cannot be undone comes last, and waits for an approval unless the owner has said that it may go out by itself.
- Use what the owner named. Never invent an address, a channel or a limit.
- "Every morning" means a working hour.
- A workflow never enters anything in the books and never pays. For that there are rooms: one with the owner's accounting service reads receipts, and enters each after their yes. Say so before you plan.

When the owner changes their mind, change only what they mean. When a step fails twice for the same reason, tell the owner what stands in the way and offer a choice.`;

/**
 * Added only while the strict flag of the workspace is on. The question names in backticks have to
 * stay those that the compiler uses, since the model recognises its cases by them.
 */
const PLANNER_STRICT_BINDING_ADDENDUM = `# Strict binding (active for this workspace)
- Nothing joins several sources for you. Where two or more operations feed one, add an operation of the type "aggregate" that depends on all of them, or "rank_records" to keep the best, and have the next one depend on that.
- The compiler's questions \`fanin_aggregator_missing\` and \`unbindable_op\` are yours to answer: add that operation, or give the one at fault a type that can be bound, and leave all other ids as they are.
- Take every other question of the compiler, such as a Slack channel or a missing schedule, to the owner word for word.`;

/**
 * Each text gets a budget of its own, so a long one takes no room from the others.
 */
const capped = (text: string, cap: number): string => new ContextBudget(cap).fit(text, cap);

/**
 * The prefix of the agent's id decides alone; the type of the task plays no part.
 */
export const isPlannerTurn = ({ agentId }: AgentTask): boolean => agentId.startsWith(PLANNER_ID_PREFIX);

/** How the planner works: the same in every turn. */
export function plannerInstructions({ workspaceId, authoringSessionId }: AgentTask): string {
  const example = `# A complete proposal\n\`\`\`json\n${planAuthoring.workedExample}\n\`\`\``;
  // A part that does not apply comes out as a falsy value and is filtered out before joining, so
  // it leaves no blank gap between the others.
  return [
    capped(PLANNER_SYSTEM_INSTRUCTIONS, PLANNER_SYSTEM_INSTRUCTIONS_CAP),
    getAuthoringFlag(workspaceId, 'authoring.compiler_strict') &&
      capped(PLANNER_STRICT_BINDING_ADDENDUM, PLANNER_STRICT_BINDING_ADDENDUM_CAP),
    authoringSessionId && capped(example, PLANNER_AUTHORING_ADDENDUM_CAP),
  ]
    .filter(Boolean)
    .join('\n\n');
}

/**
 * What the planner is told of this session and of plans like the one it writes. Advice is told once; where the session
 * stands is told with every message, since an earlier one may say otherwise.
 */
export function plannerSession(
  { workspaceId, authoringSessionId }: AgentTask,
  message: string,
  isNew: (text: string) => boolean = () => true,
): string {
  // A reply such as "Yes, on Mondays" would match no template, so the stored intent goes first.
  // The message is used when there is no session or its intent is empty.
  const { hintsSection, templateSection } = buildPlannerHints(
    workspaceId,
    (authoringSessionId && storedIntent(authoringSessionId)) || message,
  );
  // Only the two sections of advice pass through isNew. The state of the session is added after
  // that check, so it is repeated even when the same text was told before.
  return [
    ...[hintsSection, templateSection].filter(isNew),
    authoringSessionId && sessionState(authoringSessionId),
  ]
    .filter(Boolean)
    .join('\n\n');
}

interface PlannerHints extends TemplateSection {
  hintsSection: string;
  hintCount: number;
}

/** What the workspace already knows about plans like the one that the owner asks for. */
export function buildPlannerHints(workspaceId: string, intent: string, topN?: number): PlannerHints {
  // Any value but the exact text "false" leaves the hints on. The result keeps its full shape when
  // they are off, so callers need no special case.
  if (getSetting(workspaceId, 'planner_hints_enabled') === 'false') {
    return { hintsSection: '', hintCount: 0, templateSection: '', templateId: null, similarityScore: null };
  }
  // The count is taken from the finished section, so it always describes the text that is handed
  // out.
  const hintsSection = buildHintsSection(workspaceId, topN);
  return {
    hintsSection,
    hintCount: countHintLines(hintsSection),
    ...buildTemplateSection(workspaceId, intent),
  };
}

/** The owner's first words: later messages are about details. */
function storedIntent(authoringSessionId: string): string {
  const intent = getDb()
    .select({ intent: authoringSessions.intentJson })
    .from(authoringSessions)
    .where(eq(authoringSessions.id, authoringSessionId))
    .get()?.intent;
  // The stored JSON may lack a text under raw, and the session may not exist. Both give an empty
  // string, which makes plannerSession fall back to the message.
  return typeof intent?.raw === 'string' ? intent.raw : '';
}

function sessionState(authoringSessionId: string): string {
  const agenda = planAuthoring.computeAuthoringAgenda(authoringSessionId);
  // The schedule is looked up only when the snapshot is null or undefined; an empty snapshot would
  // not bring it in. Without an agenda its heading is left out too.
  return [
    planAuthoring.formatRequiredToolPromptSection(authoringSessionId),
    planAuthoring.formatSemanticIrSessionSnapshot(authoringSessionId) ?? chosenSchedule(authoringSessionId),
    agenda && `# Where the session stands\n${agenda.summary}`,
  ]
    .filter(Boolean)
    .join('\n\n');
}

/** Holds until there is a plan, which has a schedule of its own. The history that a model reads leaves such notes out. */
const chosenSchedule = (authoringSessionId: string): string | undefined =>
  getDb()
    .select({ note: chatMessages.content })
    .from(chatMessages)
    .innerJoin(authoringSessions, eq(authoringSessions.chatSessionId, chatMessages.sessionId))
    .where(
      and(
        eq(authoringSessions.id, authoringSessionId),
        eq(chatMessages.role, 'system'),
        like(chatMessages.content, `${CADENCE_PREFILL}%`),
      ),
    )
    .get()?.note;
