import { type ObservedPlan, readObservedPlan } from '#main/oversight/index.ts';
import { toolRegistry, keepsDocuments } from '#main/tools/index.ts';
import { isRecord } from '#shared/isRecord.ts';
import type { AgentEvent, AgentEventOf } from '#shared/schemas/agentEvent.ts';
import { readableName } from '#shared/readableName.ts';
import { bareToolName, connectionIdOfTool } from '#shared/toolNames.ts';
import { toolFacts } from '#shared/tools/index.ts';
import type { PreparedPlaybook } from '../loop/preparedPlaybook.ts';
import type { RunRow } from '../runs.ts';
import { backgroundSourceCheckFailure } from './backgroundSourceCheckFailure.ts';
import { wasHeldBack } from './heldBack.ts';
import { plannedOutcome } from './plannedOutcome.ts';

const CHECK_FAILURES = {
  missing_read: 'The background check never read its source.',
  missing_checkpoint: 'The background check read its source but did not save how far it came.',
};

const STOPPED_AT_LIMIT =
  'The work stopped at the limit that is set for one run, before it was done. Give it a higher limit or less to do, then run it again.';

const MAX_REASON_CHARS = 300;
const FINALIZE = 'finalize_records';

interface Answer {
  content: string;
  capped?: boolean | undefined;
  /** What it should have read, each with the reason why it could not. */
  missed?: readonly { reason: string }[];
}

/** What a run has missed although its agent has answered; undefined when it has done its work. */
export function runShortfall(
  run: RunRow,
  playbook: PreparedPlaybook,
  events: readonly AgentEvent[],
  { content, capped, missed = [] }: Answer,
): string | undefined {
  const { planData, outputDestination } = playbook;
  const { inputs } = run;
  const checkFailure = inputs.roomBackground
    ? backgroundSourceCheckFailure(events, inputs.roomBackground)
    : undefined;
  if (checkFailure) return CHECK_FAILURES[checkFailure];
  const { missing } = plannedOutcome(run, playbook, events, content);
  const steps = provableSteps(planData, keepsDocuments(run, { outputDestination }));
  const unread = missed.map(({ reason }) => reason).join(' ');
  const unfinished = [
    ...missing,
    capped && STOPPED_AT_LIMIT,
    failedWorkReason(events, steps) ?? (unread && `${unread} So what this job reads there is missing.`),
  ];
  return (
    cardEmissionShortfallReason(reconcileCardEmission(events, planData)) ??
    (unfinished.filter(Boolean).join(' ') || undefined)
  );
}

/** A text that no document keeps leaves no call behind. */
const provableSteps = (planData: unknown, isKept: boolean): readonly PlannedStep[] =>
  readObservedPlan(planData).steps.filter((step) => isKept || !proofsOf(step).includes('output'));

interface CardEmissionTally {
  /** Some finalisation was asked to publish cards. */
  intendedToEmit: boolean;
  finalized: number;
  emitted: number;
  /** Records that failed the check of their fields. */
  skipped: number;
  plannedFinalize: boolean;
  plannedEmit: boolean;
  ranFinalize: boolean;
}

/** What became of the records that a run has staged. */
export function reconcileCardEmission(
  events: readonly AgentEvent[],
  plan: { steps: readonly Record<string, unknown>[] } | null | undefined,
): CardEmissionTally {
  const planned = plan?.steps.find(({ toolName, optional }) => toolName === FINALIZE && optional !== true);
  const tally: CardEmissionTally = {
    intendedToEmit: false,
    finalized: 0,
    emitted: 0,
    skipped: 0,
    plannedFinalize: planned !== undefined,
    plannedEmit: isRecord(planned?.staticInputs) && planned.staticInputs.emitAs !== undefined,
    ranFinalize: false,
  };
  for (const event of events) {
    if (!isFinalisation(event)) continue;
    tally.ranFinalize = true;
    const counts: unknown = event.type === 'tool_result' ? event.output : event;
    if (!isRecord(counts)) continue;
    if (typeof counts.emitted === 'number') tally.intendedToEmit = true;
    for (const name of ['finalized', 'emitted', 'skipped'] as const) {
      const count = counts[name];
      if (typeof count === 'number') tally[name] += count;
    }
  }
  return tally;
}

const isFinalisation = (event: AgentEvent): boolean =>
  (event.type === 'tool_result' && event.tool === FINALIZE) ||
  (event.type === 'contract_enforced' && event.tool === FINALIZE && event.executed === true && !event.error);

/** Why records did not reach the owner as cards; undefined when they did, or were not meant to. */
export function cardEmissionShortfallReason(tally: CardEmissionTally): string | undefined {
  const { intendedToEmit, finalized, emitted, skipped, plannedFinalize, plannedEmit, ranFinalize } = tally;
  if (plannedFinalize && !ranFinalize) {
    return plannedEmit
      ? 'The plan requires finalize_records (with emitAs) and it never ran — records were staged but never finalized, so no cards were published and any digest rendered empty. Call finalize_records before rendering or delivering.'
      : 'The plan requires finalize_records and it never ran — records were staged but never finalized, so downstream steps that read finalized rows saw nothing.';
  }
  if (plannedEmit && !intendedToEmit && finalized > 0) {
    return `Finalized ${finalized} record(s) and published 0 cards — finalize_records was called WITHOUT emitAs, but the plan declares it. Nothing was published, and any promoteToSeenStream / mark_seen in this run has already marked those records as seen, so they will be filtered out of future runs and cannot resurface. Re-run finalize_records with the plan's emitAs (packId + recordType).`;
  }
  if (!intendedToEmit || finalized === 0 || emitted > 0) return undefined;
  const published = `Finalized ${finalized} record(s) but published 0 cards`;
  return skipped > 0
    ? `${published} — ${skipped} failed payload validation and were skipped. Check the staged fields (e.g. a non-numeric score).`
    : `${published}. Verify finalize_records was called with a valid emitAs (packId + recordType).`;
}

type ToolResult = AgentEventOf<'tool_result'>;

type PlannedStep = Pick<ObservedPlan['steps'][number], 'toolName' | 'allowedTools' | 'optional'>;

const reachesOutside = ({ tool }: ToolResult) =>
  tool.startsWith('mcp_') || tool === 'web_search' || tool === 'fetch_web';
const hasFailed = ({ outcome }: ToolResult) => outcome === 'error';
const allFailed = (results: ToolResult[]) => results.length > 0 && results.every(hasFailed);

/** Planning, reporting and asking succeed also in a run that gets nothing done. What was held back has not failed. */
export const resultsOfWork = (events: readonly AgentEvent[]): ToolResult[] =>
  events.filter(
    (event): event is ToolResult =>
      event.type === 'tool_result' && !toolRegistry.get(event.tool)?.bookkeeping && !wasHeldBack(event),
  );

/**
 * An agent that gives up still ends with an answer, and without success criteria any answer passes. The calls tell
 * whether there is work behind it. A failure that the agent has got around is none.
 */
export function failedWorkReason(
  events: readonly AgentEvent[],
  steps: readonly PlannedStep[],
): string | undefined {
  const results = resultsOfWork(events);
  const failed = results.findLast(hasFailed);
  if (!failed) return undefined;
  const advice = `${whatFailed(failed)} Run it again once that is mended.`;
  if (allFailed(results)) return `Nothing that this run tried has worked. ${advice}`;
  if (allFailed(results.filter(reachesOutside)))
    return `Nothing that this run tried outside Tavrin has worked. ${advice}`;

  const lastTools = steps.map(proofsOf).findLast((tools) => tools.length > 0);
  if (!lastTools || failed !== results.at(-1)) return undefined;
  const isDone = results.some(
    (result) => !hasFailed(result) && lastTools.includes(bareToolName(result.tool)),
  );
  return isDone ? undefined : `The run stopped before its last step was done. ${advice}`;
}

/** In the words that the owner sees beside the run's steps. */
function whatFailed({ tool, output }: ToolResult): string {
  const name = toolFacts(tool)?.words?.label ?? readableName(bareToolName(tool));
  const reason = isRecord(output) && typeof output.error === 'string' ? output.error.trim() : '';
  return reason
    ? `“${name}” ended with: ${reason.slice(0, MAX_REASON_CHARS).toWellFormed().replace(/\.?$/, '.')}`
    : `“${name}” did not work.`;
}

/** The tools of which one must have succeeded for a step to be done. A step that writes is done once it has saved. */
function proofsOf({ toolName, allowedTools, optional }: PlannedStep): string[] {
  if (optional) return [];
  const tools = (toolName ? [toolName] : (allowedTools ?? [])).map(bareToolName);
  return tools.includes('output') ? ['output'] : tools;
}

/** Whether a step that the plan insists on has asked this service in vain, and no other tool of it has answered. */
export function isOwedBy(
  serviceId: string,
  { planData, requiredTools }: PreparedPlaybook,
  events: readonly AgentEvent[],
): boolean {
  const steps = planData
    ? readObservedPlan(planData).steps
    : requiredTools?.map((toolName) => ({ toolName }));
  return (steps ?? []).some((step) => {
    const tools = proofsOf(step);
    const results = resultsOfWork(events).filter(({ tool }) => tools.includes(bareToolName(tool)));
    return allFailed(results) && results.some(({ tool }) => connectionIdOfTool(tool) === serviceId);
  });
}

interface SourceFailure {
  source: string;
  error: string;
}

/** The sources that did not answer, each with its last error. */
export function extractSourceFailures(events: readonly AgentEvent[]): SourceFailure[] {
  const errors = new Map<string, string>();
  for (const event of events) {
    const output = event.type === 'tool_result' && isRecord(event.output) ? event.output : {};
    for (const entry of Array.isArray(output.errors) ? (output.errors as unknown[]) : []) {
      if (isRecord(entry) && typeof entry.source === 'string' && typeof entry.error === 'string') {
        errors.set(entry.source, entry.error);
      }
    }
  }
  return [...errors].map(([source, error]) => ({ source, error }));
}
