import { and, eq, ne, notInArray } from 'drizzle-orm';
import { type StepResult } from '#main/contracts/agents.ts';
import { getDb, workflowRuns } from '#main/db/index.ts';
import { reconstructAssistantTurn, type LlmMessage } from '#main/models/index.ts';
import { mergeOutcomeEvidenceVerdict, verifyRunOutcome } from '#main/oversight/index.ts';
import { closedSteps, agentRuntime } from '#main/runtime/index.ts';
import type { AgentEvent, AgentEventOf } from '#shared/schemas/agentEvent.ts';
import { CONSEQUENTIAL_SIDE_EFFECTS } from '#shared/schemas/toolContract.ts';
import type { VerifierVerdict } from '#shared/schemas/verifierVerdict.ts';
import { bareToolName } from '#shared/toolNames.ts';
import { ASKING_TOOLS } from '#shared/tools/index.ts';
import { plannedOutcome } from '../checks/plannedOutcome.ts';
import type { EngineContext } from '../EngineContext.ts';
import { runHosts, type HostedRun } from '../hosts.ts';
import { listCommittedSends } from '../outward/sendRecords.ts';
import { isRoomJob } from '../preparation/request.ts';
import { documentsOf } from '../results/documentsOf.ts';
import type { RunRow } from '../runs.ts';
import { clearTimeLimits } from '../timeLimits.ts';
import { causeOfFailure } from '../triggers/holds/causes.ts';
import type { StepTask } from './buildStepTask.ts';
import type { PreparedPlaybook } from './preparedPlaybook.ts';
import { isSpent } from './runBudget.ts';
import type { StepJournal } from './StepJournal.ts';

const PRIOR_OUTPUT_SNIPPET_CHARS = 4000;
/** As much of a result as the agent has just seen: it writes from it, and would read it again. */
const MAX_RESULT_CHARS = 16_000;
/** The newest: a run may write to hundreds of people. */
const MAX_TOLD_SENDS = 50;

export interface CoreInput {
  run: RunRow;
  briefing: string;
  playbook: PreparedPlaybook;
  task: StepTask;
  journal: StepJournal;
  /** What it has of its host; undefined for a run of nobody's. */
  hosted: HostedRun | undefined;
  /** The step's own earlier work, when it goes on after a stop. */
  continuationHistory: unknown[] | undefined;
  /** What it made in vain when nobody was there to approve it. */
  callsToBegin: StepTask['callsToBegin'];
  roomHistory: unknown[];
  maxRetries: number;
  /** How often the step was retried before this execution. */
  retryCount: number;
  signal: AbortSignal;
  /** Calls the agent once. */
  execute: (task: StepTask) => Promise<StepResult>;
}

export interface CoreResult {
  content: string;
  /** Undefined when the run was stopped. */
  verdict?: VerifierVerdict;
  costUsd: number;
  /** It stopped at a limit, and not because it was done. */
  capped?: boolean | undefined;
}

/** Lets the agent work until its answer passes the run's checks, or its retries are spent. */
export async function executeRunCore(context: EngineContext, input: CoreInput): Promise<CoreResult> {
  const { run, hosted, signal, journal } = input;
  try {
    const result = await verifierLoop(context, input);
    if (signal.aborted || !hosted?.owesResult()) return result;
    const published = await publishToCard(input);
    if (signal.aborted) return { content: published.content, costUsd: result.costUsd + published.costUsd };
    return {
      content: published.content,
      verdict: checkAnswer(run, input.playbook, published.content, journal),
      costUsd: result.costUsd + published.costUsd,
      capped: result.capped,
    };
  } finally {
    clearTimeLimits(context, run.id);
  }
}

async function verifierLoop(context: EngineContext, input: CoreInput): Promise<CoreResult> {
  const { run, briefing, playbook, task, journal, signal, maxRetries } = input;
  // What has fallen short may have lacked a tool.
  const { toolsOfLastLook: _few, ...withAllTools } = task;
  let costUsd = 0;
  let userMessage = briefing;
  for (let attempt = 0; ; attempt++) {
    const history = attempt === 0 ? input.continuationHistory : undefined;
    const worked = await input.execute({
      ...(attempt === 0 ? task : withAllTools),
      // Its history holds neither what came before it nor a call that was cut off.
      userMessage: [userMessage, !history && doneBefore(run), workflowsStarted(run)]
        .filter(Boolean)
        .join('\n\n'),
      ...historyOf(history, input.roomHistory),
      ...(history && {
        workflowCompletedStepIds: stepsClosedSoFar(task, journal.events),
        callsToBegin: input.callsToBegin,
      }),
    });
    costUsd += worked.costUsd;
    const result = worked.capped || isSpent(task.runBudget) ? worked : await finishPlan(input, worked);
    if (result !== worked) costUsd += result.costUsd;
    const { content } = result;
    if (signal.aborted) return { content, costUsd };
    const verdict = settlementVerdict(run) ?? checkAnswer(run, playbook, content, journal);
    // Where the answer falls short, there is nothing left for another.
    const capped =
      result.capped ?? (verdict.status === 'failed' && isSpent(task.runBudget) ? true : undefined);
    const isOver = capped || attempt >= maxRetries || onlyOwesResult(verdict);
    if (verdict.status !== 'failed' || isOver || causeOfFailure(run))
      return { content, verdict, costUsd, capped };

    const next = attempt + 1;
    const retry = {
      type: 'step_retry',
      reason: 'verifier_failed',
      unmetCriteria: unmetCriteria(verdict),
      attempt: next,
      stepId: task.stepId,
    } as const satisfies AgentEventOf<'step_retry'>;
    journal.append(retry);
    context.engine.emitProgress(run.id, retry);
    // Approvals given before this retry no longer count.
    journal.flush({ retryCount: input.retryCount + next });
    userMessage = `${briefing}\n\n${buildVerifierRetryFeedback(verdict, content, next, maxRetries)}`;
    // It begins without its history, and so without what the owner has told it.
    agentRuntime.initSteerQueue(run.id);
  }
}

/** Sends an agent that has ended before its plan back to it once, with all that it has found. */
async function finishPlan(input: CoreInput, result: StepResult): Promise<StepResult> {
  const { run, briefing, playbook, task, journal, signal, maxRetries } = input;
  if (signal.aborted || maxRetries === 0 || settlementVerdict(run)) return result;
  const { missing } = plannedOutcome(run, playbook, journal.uncutEvents, result.content);
  // Without its sign-in it would only say the same again, and its schedule makes up for it.
  if (missing.length === 0 || causeOfFailure(run)) return result;
  const worked = reconstructAssistantTurn(result.content, journal.uncutEvents, MAX_RESULT_CHARS);
  const completed = stepsClosedSoFar(task, journal.events);
  journal.supersedeText();
  return input.execute({
    ...task,
    userMessage: openPlanNotice(missing),
    ...historyOf([{ role: 'user', content: briefing }, ...worked], input.roomHistory),
    workflowCompletedStepIds: completed,
  });
}

const openPlanNotice = (missing: readonly string[]): string =>
  [
    '[System notice — Not done yet]',
    'You have ended, but the plan has not:',
    ...missing.map((what) => `- ${what}`),
    'Do it now, then give your whole final answer again. Say plainly what cannot be done. Only if there was nothing new to report, so that nothing had to be sent or saved, end your answer with this block:',
    '```runSummary',
    '{"silent": true}',
    '```',
  ].join('\n');

/** It has been told so already: to begin anew would do everything a second time. */
const onlyOwesResult = ({ criteria }: VerifierVerdict): boolean =>
  criteria
    .filter(({ blocking, matched }) => blocking && !matched)
    .every(({ pattern }) => /^outcome-evidence:(?:output|delivery):/.test(pattern));

/** What an earlier attempt of the run has written, and what it has sent or changed outside. */
function doneBefore({ workspaceId, id }: RunRow): string {
  const sends = listCommittedSends(workspaceId, id).slice(-MAX_TOLD_SENDS);
  const documents = documentsOf(id).slice(-MAX_TOLD_SENDS);
  const blocks = [
    sends.length > 0 && [
      '[System notice — Already done]',
      'This run has done the following before, and the services have confirmed it. Unless the owner has asked for it since, do not do it again, also not in other words:',
      ...sends.map(({ tool, call }) => `- ${bareToolName(tool)}${call && ` (${call})`}`),
    ],
    documents.length > 0 && [
      '[System notice — Already written]',
      'This run has written these documents before. Use them, and write another only if they are wrong:',
      ...documents.map(({ name, id: documentId }) => `- ${name} [id:${documentId}]`),
    ],
  ];
  return blocks.flatMap((lines) => lines || []).join('\n');
}

/** What an earlier attempt of the run has handed to other workflows, which go on or have ended by themselves. */
function workflowsStarted({ id }: RunRow): string {
  const started = getDb()
    .select({ id: workflowRuns.id, name: workflowRuns.playbookName, status: workflowRuns.status })
    .from(workflowRuns)
    .where(
      and(
        eq(workflowRuns.parentRunId, id),
        ne(workflowRuns.playbookId, ''),
        notInArray(workflowRuns.status, ['failed', 'cancelled']),
      ),
    )
    .all();
  if (started.length === 0) return '';
  return [
    '[System notice — Already started]',
    'This run has started these workflows before. Do not start one again for the same work:',
    ...started.map((run) => `- ${run.name} (run ${run.id}, ${run.status})`),
  ].join('\n');
}

/** What the agent is told about an answer that failed the run's checks. Attempts count from 1. */
export function buildVerifierRetryFeedback(
  verdict: VerifierVerdict,
  priorContent: string,
  attempt: number,
  maxRetries: number,
): string {
  const remaining = Math.max(0, maxRetries - attempt + 1);
  const unmet = unmetCriteria(verdict).map((criterion) => `- ${criterion}`);
  return [
    `[System notice — Acceptance criteria not met (attempt ${attempt} of ${maxRetries + 1}, ${remaining} retr${remaining === 1 ? 'y' : 'ies'} remaining)]`,
    'Your previous output did not satisfy the following blocking criteria:',
    ...(unmet.length > 0 ? unmet : ['']),
    '',
    'Previous attempt output:',
    '```',
    snippet(priorContent),
    '```',
    '',
    'Address the unmet criteria specifically. If the gap is missing data and the data source is unavailable, call `request_review` rather than retrying with synthetic content.',
  ].join('\n');
}

const unmetCriteria = ({ criteria }: VerifierVerdict): string[] =>
  criteria
    .filter(({ blocking, matched }) => blocking && !matched)
    .map(({ label, pattern }) => label || pattern);

const snippet = (content: string): string =>
  content.length > PRIOR_OUTPUT_SNIPPET_CHARS
    ? `${content.slice(0, PRIOR_OUTPUT_SNIPPET_CHARS)}\n[... truncated, ${content.length} chars total ...]`
    : content;

/** Another try after a failed check begins with the first step again. */
function stepsClosedSoFar({ compiledSteps = [] }: StepTask, events: readonly AgentEvent[]): string[] {
  const lastRetry = events.findLastIndex(({ type }) => type === 'step_retry');
  return [...closedSteps(compiledSteps, events.slice(lastRetry + 1))];
}

function historyOf(
  continuation: unknown[] | undefined,
  roomHistory: unknown[],
): Pick<StepTask, 'conversationHistory' | 'continuationResume'> {
  if (continuation) return { conversationHistory: continuation, continuationResume: true };
  return roomHistory.length > 0 ? { conversationHistory: roomHistory } : {};
}

/** A worker of a discovery scan is measured by what it has on record, not by its answer. */
function settlementVerdict(run: RunRow): VerifierVerdict | undefined {
  const settlement = runHosts.settlement(run);
  if (!settlement) return undefined;
  const { complete, partial } = settlement;
  return {
    status: complete ? (partial ? 'with_warnings' : 'passed') : 'failed',
    criteria: [],
    notes: [
      complete
        ? 'Managed RFP results settled from durable evidence; a digest is optional.'
        : 'Managed RFP candidate/source work remains incomplete.',
    ],
  };
}

function checkAnswer(
  run: RunRow,
  playbook: PreparedPlaybook,
  content: string,
  { uncutEvents: traceEvents }: StepJournal,
) {
  // Those of a room's job describe good work in the owner's words: no answer holds them letter for letter.
  const successCriteria = isRoomJob(playbook) ? [] : (playbook.successCriteria ?? []);
  return mergeOutcomeEvidenceVerdict(
    verifyRunOutcome({ content, successCriteria, traceEvents }),
    plannedOutcome(run, playbook, traceEvents, content).assessment,
  );
}

const PUBLISH_NOW =
  "The bound card has no matching publication receipt. Publish the gathered proposal for this exact card now, or, if the owner's message asked for no change to it, call leave_card_unchanged. Do not ask the owner anything, repeat external writes or claim completion in prose.";

const REPORT_NOW =
  'You have not reported how the work ended. Call finish_card_action now, with "done" only if a tool has confirmed the work. Do not ask the owner anything or repeat external writes.';

function publishToCard({ briefing, task, journal, roomHistory, execute }: CoreInput): Promise<StepResult> {
  const continuation = buildContinuationHistory(briefing, journal.events);
  journal.supersedeText();
  return execute({
    ...task,
    userMessage: `${briefing}\n\n${task.runInputs?.roomCardAction ? REPORT_NOW : PUBLISH_NOW}`,
    deniedSideEffects: [...(task.deniedSideEffects ?? []), ...CONSEQUENTIAL_SIDE_EFFECTS],
    agentToolDenylist: [...(task.agentToolDenylist ?? []), ...ASKING_TOOLS],
    ...historyOf(continuation, roomHistory),
  });
}

/** The conversation of a step that goes on with its own earlier work; undefined when no tool had answered yet. */
export function buildContinuationHistory(
  briefing: string,
  priorEvents: readonly object[],
): LlmMessage[] | undefined {
  if (priorEvents.length === 0) return undefined;
  const rebuilt = reconstructAssistantTurn('', priorEvents, MAX_RESULT_CHARS);
  if (!rebuilt.some(({ role, toolCalls }) => role === 'assistant' && toolCalls?.length)) return undefined;
  return [{ role: 'user', content: briefing }, ...rebuilt];
}
