/*
 * Takes one step of a build from its briefing to an ending that the caller can act on. runBurst
 * chooses the model and hands a Burst to driveStep, which in each round builds a fresh compiler
 * state, tries the step as it stands, lets the agent converse if that did not pass, and waits for
 * the owner in awaitReview. The compiler state is shared and mutable: the tool calls work on it,
 * and driveStep reads its flags to choose the ending. The turn count and trace events sit on the
 * Burst instead, so they run on across rounds.
 */
import {
  resolveCompileModel,
  retryWithBackoff,
  type LlmMessage,
  type LlmToolResult,
  classifyCompileError,
  type CompileHint,
} from '#main/models/index.ts';
import type { AgentEvent } from '#shared/schemas/agentEvent.ts';
import type { AuthoringSession } from '#shared/schemas/authoringSession.ts';
import type { AuthoringStepStateRecord } from '#shared/schemas/authoringStepState.ts';
import type { StepTestResult } from '#shared/schemas/stepTest.ts';
import { readableOutput } from '#shared/readableOutput.ts';
import {
  getCompileSession,
  listAttemptsForStep,
  recordReviewDecision,
} from '../buildState/compileSessions.ts';
import { cancelCompileSession } from '../buildState/endings.ts';
import { resolveStepReviewWake, waitAtGate, type ReviewAnswer } from '../buildState/gates.ts';
import { onAuthoringEvent } from '../events/channel.ts';
import { recordAndPublish } from '../events/eventLog.ts';
import { authoringSessionService } from '../sessions/authoringSessionService.ts';
import { hasPassed } from '../steps/stepRows.ts';
import { stepStateService } from '../steps/stepStateService.ts';
import { lastPassedTest } from '../stepTests/testArguments.ts';
import { buildCompileStepBriefing, collectUpstreamOutputs } from './briefing.ts';
import { acceptsItself, tryAsItStands } from './asItStands.ts';
import { log, type BuildRun } from './buildRun.ts';
import {
  buildReactTurnsFromMessages,
  emitTurnTrace,
  persistCompileBurstChatMessage,
  truncateOutputForReview,
  type BurstOutcome,
} from './burstTrace.ts';
import { askCompileAgent } from './compileAgent.ts';
import { buildAuthoringCompilerState, runCompileTool, type CompilerState } from './compileTools.ts';
import type { Escalation } from './escalation.ts';

/**
 * Holds for one conversation. After a rejection or an edit, driveStep calls converse again and the
 * count starts at 0.
 */
const MAX_TURNS = 10;
/**
 * Counted over the whole conversation, not in a row: a turn that does call a tool does not set the
 * count back.
 */
const MAX_TURNS_WITHOUT_CALL = 2;
const MAX_CONSECUTIVE_REJECTS = 3;
/**
 * The cancel message in awaitReview says "within a day", so the two have to change together.
 */
const REVIEW_TIMEOUT_MS = 24 * 60 * 60_000;

const CALL_A_TOOL = '[System notice] Call a tool: test the step, finalize it, or escalate.';

interface BurstEnd {
  outcome: BurstOutcome;
  summary?: string;
  /** What the planner is to be told. */
  escalation?: Escalation;
}

/**
 * One object for the whole burst; converse changes turns and traceEvents in place, and runBurst
 * reads them at the end.
 */
interface Burst {
  run: BuildRun;
  stepId: string;
  model: string;
  turns: number;
  traceEvents: AgentEvent[];
}

/** The agent's turns, until it has offered the step, given it up or got nowhere. */
async function converse(burst: Burst, state: CompilerState, messages: LlmMessage[]): Promise<void> {
  const { run, model, stepId } = burst;
  let turnsWithoutCall = 0;
  for (let turn = 0; turn < MAX_TURNS && turnsWithoutCall < MAX_TURNS_WITHOUT_CALL; turn++) {
    // A closure, so that a retry runs askCompileAgent from its beginning, with its budget checks.
    // The messages grow only after an answer has come, so a repeated call sends the same
    // conversation.
    const ask = () => askCompileAgent(run, { model, stepId, messages });
    const { said, costUsd } = await retryWithBackoff(ask, 'the compile agent', run.signal);
    state.unchargedUsd += costUsd;
    const toolResults: LlmToolResult[] = [];
    // The calls run one after another because they share the state. The flags are looked at only
    // when the whole turn has been answered.
    for (const call of said.toolCalls ?? []) {
      const result = JSON.stringify(await runCompileTool(run, state, call));
      toolResults.push({ toolCallId: call.id, toolName: call.name, result });
    }
    const hasCalled = toolResults.length > 0;
    // Each tool call is answered under its own id, as model APIs expect. A turn without calls gets
    // the notice instead, so that the conversation still ends on a user message.
    const answer: LlmMessage = {
      role: 'user',
      ...(hasCalled ? { content: '', toolResults } : { content: CALL_A_TOOL }),
    };
    if (!hasCalled) turnsWithoutCall += 1;
    // Vendors refuse an empty message.
    if (hasCalled || said.content.trim()) messages.push(said, answer);
    // Traced even when the pair was not added to the messages. The index rises over all rounds,
    // which keeps the block indexes in the chat distinct.
    burst.traceEvents.push(...emitTurnTrace(run.chatSessionId, burst.turns++, said, answer));
    if (state.finalized || state.escalationRequested || state.stale) return;
  }
}

/**
 * Used when the conversation ended with no flag set. The latest test's diagnosis goes to the
 * planner if there is one; each field falls back on a general text by itself.
 */
function stalled({ latestEvidence }: CompilerState): BurstEnd {
  const { failureDiagnostic, errorMessage } = latestEvidence ?? {};
  const escalation = {
    failureClass: failureDiagnostic?.class ?? 'stalled',
    observation: errorMessage ?? 'The compile agent reached no working candidate.',
    recommendedChange: failureDiagnostic?.repairHint ?? "Check the step's tool, inputs and wiring.",
  };
  return { outcome: 'stalled', escalation };
}

/**
 * Only a step's latest test can be accepted. One that the owner has passed meanwhile is offered in place of the
 * build's; when an edit or a failure leaves none, the review is withdrawn. Returns what stops watching, and tells
 * whether it was.
 */
function keepReviewCurrent(
  { compileSessionId, authoringSessionId }: BuildRun,
  stepId: string,
  offer: (passed: AuthoringStepStateRecord) => void,
): () => boolean {
  let isWatching = true;
  let isWithdrawn = false;
  const look = () => {
    // A look is queued as a microtask, so it may still run after watching has stopped or after the
    // review was answered. Both cases must leave the build alone.
    if (!isWatching || getCompileSession(compileSessionId)?.state !== 'awaiting_review') return;
    const step = stepStateService.find(authoringSessionId, stepId);
    const newStepState = step?.state;
    // A running test has no result to judge yet, so the review stays open and a later event brings
    // another look.
    if (newStepState === 'testing') return;
    if (step && hasPassed(step) && step.lastTestStatus === 'succeeded') return offer(step);
    // Set before the gate is woken, so that awaitReview finds it true when it goes on. The "edit"
    // only serves to open the gate; its content is not read.
    isWithdrawn = true;
    const resolved = { compileSessionId, stepId, decision: 'edit' } as const;
    resolveStepReviewWake(resolved);
    recordAndPublish(authoringSessionId, 'compile_step_resolved', { ...resolved, newStepState });
  };
  // Not at once: the owner's own edit answers the review in the same turn of the event loop.
  const stop = onAuthoringEvent(authoringSessionId, () => {
    Promise.resolve()
      .then(look)
      .catch((err: unknown) =>
        log.warn({ err, stepId }, 'could not withdraw an outdated review (non-fatal)'),
      );
  });
  return () => {
    isWatching = false;
    stop();
    return isWithdrawn;
  };
}

async function awaitReview(
  { run, stepId }: Burst,
  { evidence, ...offer }: NonNullable<CompilerState['finalized']>,
  shown: { attemptNumber: number; consecutiveRejects: number; messages: LlmMessage[] },
): Promise<ReviewAnswer | 'withdrawn' | undefined> {
  const { compileSessionId, authoringSessionId } = run;
  const { messages, ...counts } = shown;
  // What the owner currently sees. announce reads this variable at the time of the call, so
  // replacing it and announcing again is enough to show a newer test.
  let offered: Pick<StepTestResult, 'runId' | 'outputHash' | 'judgeVerdict' | 'latencyMs' | 'output'> =
    evidence;
  const announce = () =>
    void recordAndPublish(authoringSessionId, 'compile_step_awaiting_review', {
      ...offer,
      ...counts,
      compileSessionId,
      stepId,
      workflowRunId: offered.runId,
      outputHash: offered.outputHash ?? null,
      judgeVerdict: offered.judgeVerdict ?? null,
      latencyMs: Math.round(offered.latencyMs),
      outputPreview: truncateOutputForReview(readableOutput(offered.output)),
      reactTurns: buildReactTurnsFromMessages(messages),
    });
  const stopWatching = keepReviewCurrent(run, stepId, ({ lastTestRunId: runId, lastOutputHash }) => {
    // Announcing is itself an event on the channel being watched, so it causes another look.
    // Without this comparison the same run would be announced over and over.
    if (!runId || runId === offered.runId) return;
    const { output } = lastPassedTest(authoringSessionId, stepId) ?? {};
    // The owner's own test brings no verdict and no latency here, so the announcement carries null
    // and 0 for them.
    offered = { runId, outputHash: lastOutputHash, latencyMs: 0, output };
    announce();
  });
  const outcome = await waitAtGate(
    'awaiting_review',
    { compileSessionId, stepId },
    { ...run, timeoutMs: REVIEW_TIMEOUT_MS, announce },
  );
  // Has to come before the answer is read, since a withdrawal also resolves the gate. Stopping
  // here also ends the subscription, whichever way the wait ended.
  if (stopWatching()) return 'withdrawn';
  if (outcome.resolved) return JSON.parse(outcome.answer) as ReviewAnswer;
  // The time-out cancels the build here. Any other unresolved ending just returns undefined, which
  // driveStep likewise turns into "cancelled".
  if (outcome.reason === 'timed_out') {
    cancelCompileSession(compileSessionId, 'The step was not reviewed within a day. Build again to go on.');
  }
  return undefined;
}

/** After an edit, an alternative or a rejection the step is read again, and the agent briefed afresh. */
async function driveStep(burst: Burst): Promise<BurstEnd> {
  const { run, stepId } = burst;
  const { compileSessionId, authoringSessionId } = run;
  // Holds one entry per rejection in a row, undefined when the owner left no note, so that its
  // length is the count.
  let rejections: (string | undefined)[] = [];
  while (rejections.length < MAX_CONSECUTIVE_REJECTS) {
    // Read anew in each round, because the owner or the planner may have changed or removed the
    // step during the last one.
    const record = stepStateService.find(authoringSessionId, stepId);
    if (!record || record.state === 'demoted') return { outcome: 'revision_stale' };
    const state = buildAuthoringCompilerState(record, listAttemptsForStep(compileSessionId, stepId));
    const briefing = buildCompileStepBriefing({
      ...state,
      session: authoringSessionService.getById(authoringSessionId),
      upstreamOutputs: collectUpstreamOutputs(compileSessionId, state.step),
    });
    const why = rejections.at(-1);
    const content = why ? `${briefing}\n\nThe owner rejected the last candidate: ${why}` : briefing;
    const messages: LlmMessage[] = [{ role: 'user', content }];
    // What the owner has rejected would only pass again.
    const hasPassedAsItStands = rejections.length === 0 && (await tryAsItStands(run, state, messages));
    if (hasPassedAsItStands && state.finalized && acceptsItself(run, stepId, state.finalized.evidence))
      return { outcome: 'accepted' };
    // A step that passed as it stands but does not accept itself skips the agent and goes straight
    // to the owner.
    if (!hasPassedAsItStands && !state.stale) await converse(burst, state, messages);
    // Staleness is checked first: an offer or an escalation made for an outdated revision must not
    // count.
    if (state.stale) return { outcome: 'revision_stale' };
    if (state.escalationRequested) return { outcome: 'escalated', escalation: state.escalationRequested };
    if (!state.finalized) return stalled(state);

    // Earlier attempts of this build plus those of this round: with no history, one failed and one
    // passed test give 2.
    const attemptNumber = state.attemptHistory.length + state.attemptCount;
    const shown = { attemptNumber, consecutiveRejects: rejections.length, messages };
    const answer = await awaitReview(burst, state.finalized, shown);
    if (!answer) return { outcome: 'cancelled' };
    if (answer === 'withdrawn')
      return {
        outcome: 'revision_stale',
        summary: 'The plan changed, so the test goes on with the new one.',
      };
    const { decision, note, alternativeId } = answer;
    recordReviewDecision(compileSessionId, stepId, { decision, note, alternativeId });
    if (decision === 'accept' || decision === 'skip')
      return { outcome: 'accepted', summary: state.finalized.summary };
    // Any other answer than a rejection empties the list. Two rejections, then an alternative,
    // then a rejection leave a count of 1.
    rejections = decision === 'reject' ? [...rejections, note] : [];
  }
  const escalation = {
    failureClass: 'user_rejected',
    observation: ['The owner rejected three candidates in a row.', ...rejections].filter(Boolean).join(' '),
    recommendedChange: 'Ask the owner what is wrong with the result, then rework the step.',
  };
  return { outcome: 'rejected_max', escalation };
}

/** The compile agent's work on one step. However it ends, it leaves one line in the planner's chat. */
export async function runBurst(run: BuildRun, stepId: string, stepName: string): Promise<BurstEnd> {
  const compileHint = deriveCompileTierHint({
    session: authoringSessionService.getById(run.authoringSessionId),
    stepId,
    allSteps: stepStateService.listPhysicalSteps(run.authoringSessionId),
  });
  const model = resolveCompileModel({ workspaceId: run.workspaceId, ...(compileHint && { compileHint }) });
  const burst: Burst = { run, stepId, model, turns: 0, traceEvents: [] };
  // This value stands if driveStep throws, for instance on an abort or a spent budget. The finally
  // block then still reports to the chat, and the error goes on to the caller.
  let end: BurstEnd = { outcome: 'cancelled' };
  try {
    end = await driveStep(burst);
    return end;
  } finally {
    const { chatSessionId } = run;
    persistCompileBurstChatMessage({
      ...burst,
      chatSessionId,
      stepName,
      outcome: end.outcome,
      summary: end.summary,
    });
  }
}

/** What is wrong with a step decides how good a model works on it. Absent when the compiler found nothing. */
function deriveCompileTierHint({
  session,
  stepId,
  allSteps,
}: {
  session: Pick<AuthoringSession, 'compileDiagnostics'>;
  stepId: string;
  allSteps: readonly unknown[];
}): CompileHint | undefined {
  const errors =
    session.compileDiagnostics?.compilationErrors.filter((error) => error.stepId === stepId) ?? [];
  // A hard error decides even when a milder one is listed before it; without a hard one the first
  // in the list does.
  const deciding = errors.find(({ severity }) => severity === 'hard') ?? errors[0];
  return deciding && { errorClass: classifyCompileError(deciding.code), stepCount: allSteps.length };
}
