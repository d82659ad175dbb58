/*
 * Supplies what a planner's turn needs to know about its authoring session, and takes back what
 * the turn reports. `startPlanner` puts these functions behind the `planAuthoring` contract, so
 * callers pass a session id and get prompt text, a tool list or a flag. The snapshot text is built
 * from the session row, while the list of required tools is built from the step rows. Both are
 * read afresh at each call, and nothing is kept here between turns.
 */
import { parseConnectionId } from '#main/connections/index.ts';
import { planAuthoring, type RequiredTool } from '#main/contracts/planAuthoring.ts';
import { provide } from '#main/contracts/service.ts';
import { getDb } from '#main/db/index.ts';
import { getAuthoringFlag, ServiceError } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import type { AuthoringSession } from '#shared/schemas/authoringSession.ts';
import { compilerRequirementsOf } from '#shared/schemas/requirementMapping.ts';
import { PLANNER_ID_PREFIX } from '#shared/schemas/systemAgents.ts';
import { describeCron } from '#shared/workflowSchedule.ts';
import { recordAndPublish } from '../events/eventLog.ts';
import { stopCritiques } from '../pipeline/critique.ts';
import { forgetCompileAttempts } from '../pipeline/loopBreaker.ts';
import { registerSessionTerminalHook } from '../sessions/lifecycle.ts';
import { clearPendingStageGateIf } from '../sessions/plannerWrites.ts';
import { getById } from '../sessions/sessionRows.ts';
import { recordDraftAttemptOutcome } from '../sessions/stalledDrafts.ts';
import { readStepRows } from '../steps/stepRows.ts';
import { stepStateService } from '../steps/stepStateService.ts';
import { computeAuthoringAgenda } from './agenda.ts';
import { asWritten } from './asWritten.ts';
import { SEMANTIC_IR_WORKED_EXAMPLE_JSON } from './workedExample.ts';

const log = createLogger('planner-context');

const SEMANTIC_IR_SNAPSHOT_MAX_CHARS = 48_000;

/** A second agent would do the owner's work for real, where the planner is only to describe it. */
const NOT_FOR_THE_PLANNER = new Set(['spawn_sub_agent']);

/** What the compiler left for the planner to know. Its steps are told with their tools. */
function compileFindings({ semanticCompileResult: result }: AuthoringSession) {
  // Undefined means that no compile result is stored, and `JSON.stringify` then leaves the
  // `compile` key out of the snapshot.
  if (!result) return undefined;
  const { status, errors, questions, fieldMappings, lintFindings, criticFindings } = result;
  const findings = {
    errors: errors.map(({ code, stepId, severity, message }) => ({ code, stepId, severity, message })),
    questions: questions.map(({ id, prompt, target }) => ({ id, prompt, target })),
    answers: fieldMappings.map(({ toolName, field, value }) => ({ toolName, field, value })),
    suggestions: [...(lintFindings ?? []), ...(criticFindings ?? [])].map(({ message, target }) => ({
      message,
      target,
    })),
  };
  // Empty lists are dropped to save room: a compile with one question and nothing else gives just
  // `status` and `questions`.
  return { status, ...Object.fromEntries(Object.entries(findings).filter(([, list]) => list.length > 0)) };
}

const EDIT_OF_SAVED =
  'The owner changes a saved workflow, which keeps running as it was until they save. A new time goes into revise_draft_playbook. So does whatever a change makes untrue under "saved" or among the constraints: correct it in the same answer.';

/** What a saved workflow says of itself, which an edit may make untrue. */
function savedTexts({ promotedPlaybookId, playbookDraft }: AuthoringSession) {
  // Both are needed: a session that is not tied to a saved workflow, or has no draft, is shown as
  // a new plan, without the notice about edits.
  if (!promotedPlaybookId || !playbookDraft) return undefined;
  const { name, description, instructions, guardrails } = playbookDraft;
  return {
    name,
    description,
    ...(instructions !== description && { instructions }),
    // Those that an edit does not see would stand beside their opposite.
    ...(guardrails?.length && { guardrails }),
  };
}

/** A time that was changed after the plan wins over the plan's own. */
function revisedCadence({ playbookDraft }: AuthoringSession) {
  const { type, schedule: cron, timezone } = playbookDraft?.trigger ?? {};
  // The empty object is spread over the requirements by the caller, so the cadence written there
  // stays as it is.
  if (type !== 'schedule' || !cron) return {};
  return {
    cadence: { kind: 'schedule', cron, humanLabel: describeCron(cron), ...(timezone && { timezone }) },
  };
}

function formatSemanticIrSessionSnapshot(session: AuthoringSession | undefined): string | undefined {
  if (!session?.semanticPlan) return undefined;
  const { requirements, semanticPlan } = session;
  const saved = savedTexts(session);
  // The revised cadence is spread last so that it replaces the one in the requirements. For a
  // saved workflow the plan's objective is blanked, and the texts under `saved` speak for it.
  const proposal = asWritten({
    requirements: requirements && { ...compilerRequirementsOf(requirements), ...revisedCadence(session) },
    semanticPlan: saved ? { ...semanticPlan, objective: undefined } : semanticPlan,
  });
  // An operation without edits yields an empty array, which `flatMap` drops. One with two edits
  // reads like `mail (goal, title)`.
  const edited = semanticPlan.operations.flatMap(({ id, userEditedFields = [] }) =>
    userEditedFields.length > 0 ? `${id} (${userEditedFields.join(', ')})` : [],
  );
  // The order of the keys matters once the text is cut: `saved` comes first and survives, while
  // the compile findings at the end are lost first.
  const json = JSON.stringify({ saved, ...proposal, compile: compileFindings(session) });
  // A text of 50,000 characters keeps its first 48,000, followed by a note that gives the full
  // length. What is left is no longer valid JSON, so it serves for reading, not for parsing.
  const text =
    json.length > SEMANTIC_IR_SNAPSHOT_MAX_CHARS
      ? `${json.slice(0, SEMANTIC_IR_SNAPSHOT_MAX_CHARS)}\n... [snapshot truncated, ${json.length} chars total]\n`
      : json;
  return [
    '[System notice — Current semantic session snapshot]',
    'So the session stood when this message was written. Trust it over anything earlier.',
    ...(edited.length > 0
      ? [`The owner has changed these by hand, so keep them: ${edited.join('; ')}.`]
      : []),
    ...(saved ? [EDIT_OF_SAVED] : []),
    '```json',
    text,
    '```',
  ].join('\n');
}

const deriveRequiredToolManifest = (sessionId: string): RequiredTool[] =>
  readStepRows(getDb(), sessionId).flatMap(({ stepId, physicalStepSnapshotJson: step }) => {
    // A step without a snapshot or without a tool has nothing to keep bound.
    if (!step?.toolName) return [];
    const { toolName } = step;
    const kind = toolName.startsWith('mcp_') ? 'mcp' : 'builtin';
    // The binders name a connection's tool in full, and leave `connectionId` out.
    const connectionId = step.connectionId ?? parseConnectionId(toolName) ?? null;
    return { stepId, toolName, connectionId, kind };
  });

/**
 * Several steps may share a tool, but the prompt names it once, with the first step that needs it.
 */
function formatRequiredToolPromptSection(manifest: readonly RequiredTool[]): string {
  if (manifest.length === 0) return '';
  const lines = new Map<string, string>();
  for (const { stepId, toolName, connectionId, kind } of manifest) {
    // The connection is part of the key, so that the same tool name under two connections keeps
    // two lines.
    const key = `${connectionId ?? '_'} ${toolName}`;
    // The prefix is cut for reading: `mcp_files_list_directory` on connection `files` becomes
    // `list_directory` (connection files).
    const tool =
      kind === 'mcp' && connectionId
        ? `\`${toolName.replace(`mcp_${connectionId}_`, '')}\` (connection ${connectionId})`
        : `\`${toolName}\` (built-in)`;
    if (!lines.has(key)) lines.set(key, `- ${tool} — required by step ${stepId}`);
  }
  return [
    '# Required tools (from compiled plan, must remain bound)',
    'Keep these tools and their steps unless the owner asks for another plan.',
    '',
    ...lines.values(),
  ].join('\n');
}

/** A turn goes on without what a missing or damaged session would have told it. */
function findSession(sessionId: string): AuthoringSession | undefined {
  try {
    return getById(sessionId);
  } catch (err) {
    // A `ServiceError` is passed over in silence and other errors are logged, but the caller gets
    // undefined either way.
    if (!(err instanceof ServiceError))
      log.warn({ err, sessionId }, 'an authoring session could not be read');
    return undefined;
  }
}

/** Lets the planner's turns read their session and report to it. Returns what ends that. */
export function startPlanner(): () => void {
  // Each entry is a function that undoes one thing, so whatever is started here must leave its
  // stop in this list. `stopCritiques` is only listed now and runs at the end.
  const stops = [
    provide(planAuthoring, {
      computeAuthoringAgenda,
      // Going through `findSession` turns an unreadable session into a missing snapshot, where
      // `getById` alone would throw into the turn.
      formatSemanticIrSessionSnapshot: (id) => formatSemanticIrSessionSnapshot(findSession(id)),
      formatRequiredToolPromptSection: (id) =>
        formatRequiredToolPromptSection(deriveRequiredToolManifest(id)),
      // Agents are told apart by the prefix of their id. Without an id, or with another prefix,
      // the list is handed back unchanged.
      applyAuthoringPlannerToolExposure: (tools, { agentId }) =>
        agentId?.startsWith(PLANNER_ID_PREFIX)
          ? tools.filter(({ name }) => !NOT_FOR_THE_PLANNER.has(name))
          : tools,
      workedExample: SEMANTIC_IR_WORKED_EXAMPLE_JSON,
      deriveRequiredToolManifest,
      // Gives undefined, which counts as no, when the session cannot be read.
      hasSingleBus(id) {
        const session = findSession(id);
        return session && getAuthoringFlag(session.workspaceId, 'authoring.single_bus');
      },
      recordAndPublish: (id, type, payload) => void recordAndPublish(id, type, payload),
      // The steps are counted at the moment of the report, so the number covers what the attempt
      // has left in the session.
      recordDraftAttempt: ({ authoringSessionId: sessionId, runId, finalized }) =>
        recordDraftAttemptOutcome({
          sessionId,
          runId,
          outputPlaybookCalled: finalized,
          proposedStepCount: stepStateService.countLive(sessionId),
        }),
      confirmDraft: (id) => clearPendingStageGateIf(id, 'draft'),
    }),
    registerSessionTerminalHook(forgetCompileAttempts),
    stopCritiques,
  ];
  return () => stops.forEach((stop) => stop());
}
