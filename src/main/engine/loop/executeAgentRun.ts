/*
 * Carries a run through its single step: marks it as running, asks the owner where the playbook
 * wants it, lets the agent work within its time limits, and hands the checked answer on to be
 * judged and finished. What belongs to one execution travels together as one object. A step that
 * has worked before goes on from its stored events, and a result held for approval is taken up
 * again without new work. The abort signal is looked at after the long waits, because whoever
 * stops a run writes its status, and nothing here may write over it.
 */
import { setImmediate as nextTurn } from 'node:timers/promises';
import { getDb, timestamp } from '#main/db/index.ts';
import { hasFoundNothing, summaryOfRun, withoutSummary } from '#main/feed/index.ts';
import { observeCompletedRun, readObservedPlan } from '#main/oversight/index.ts';
import { agentRuntime, rewordedSince } from '#main/runtime/index.ts';
import { waitWhileReconnecting } from '#main/tools/index.ts';
import { messageOf } from '#shared/messageOf.ts';
import type { AgentEvent } from '#shared/schemas/agentEvent.ts';
import { readRunRetryPolicy } from '#shared/schemas/runRetryPolicy.ts';
import type { VerifierVerdict } from '#shared/schemas/verifierVerdict.ts';
import { RunConfigSchema } from '#shared/schemas/workflowRun.ts';
import { connectionIdOfTool } from '#shared/toolNames.ts';
import { REJECTED_ERROR } from '../answers/approveStep.ts';
import { consumeDecisions } from '../answers/runCommands.ts';
import { executeAgentTask } from '../attempts/executeAgentTask.ts';
import { resumeBriefing } from '../briefing/playbookBriefing.ts';
import { sinceLastRun } from '../briefing/sinceLastRun.ts';
import { callsToRepeat, heldBackReason, wasHeldBack } from '../checks/heldBack.ts';
import { unreadAfter } from '../checks/unreadSources.ts';
import { writtenAlready } from '../checks/writtenAlready.ts';
import { extractSourceFailures, resultsOfWork, runShortfall } from '../checks/runShortfall.ts';
import { DEFAULT_MAX_VERIFIER_RETRIES } from '../constants.ts';
import type { EngineContext } from '../EngineContext.ts';
import { runHosts, type HostedRun } from '../hosts.ts';
import { mayWait } from '../presence.ts';
import { afterRun } from '../results/afterRun.ts';
import { markHandledRecords } from '../results/markHandledRecords.ts';
import { collectSourceLinksForRun } from '../results/sourceLinks.ts';
import { surveyTools } from '../preparation/toolSurvey.ts';
import { readRun, writeRun, type RunRow } from '../runs.ts';
import { stateMachine } from '../stateMachine.ts';
import { missedSources } from '../triggers/holds/causes.ts';
import { approvalModeOf, awaitStepApproval, type ApprovalMode } from './awaitStepApproval.ts';
import { buildStepTask } from './buildStepTask.ts';
import { openQuestions, resultsFromAnswers } from './earlierAnswers.ts';
import { enforceRunContracts } from './enforceRunContracts.ts';
import { executeRunCore, type CoreResult, buildContinuationHistory } from './executeRunCore.ts';
import { endAsFailed, finishRun } from './finishRun.ts';
import { readPreparedPlaybook, toolsNamedBy, type PreparedPlaybook } from './preparedPlaybook.ts';
import { recordCardBlocker } from './recordCardBlocker.ts';
import { relayEvents } from './relayEvents.ts';
import { runBriefing } from './runBriefing.ts';
import { StepJournal } from './StepJournal.ts';
import { holdForApproval, openStep, readHeldResult, storedEvents, writeStep, type Step } from './stepRow.ts';
import { withRetryPolicy } from './withRetryPolicy.ts';
import { withTimeLimits } from './withTimeLimits.ts';

/** What a replay of saved browser steps leaves to the agent. */
export interface ReplayedPart {
  /**
   * They join the journal behind the stored events, so the agent's conversation and the later
   * checks count them as work of this step.
   */
  events: AgentEvent[];
  context?: string;
}

/** One execution of a run by an agent. */
interface Execution {
  context: EngineContext;
  run: RunRow;
  playbook: PreparedPlaybook;
  /** What it has of its host; undefined for a run of nobody's. */
  hosted: HostedRun | undefined;
  step: Step;
  replayed: ReplayedPart;
  /** Aborts when the run is stopped. Whoever stops it writes its status. */
  signal: AbortSignal;
}

/** Carries a run with one agent, from its briefing to its checked answer. */
export async function executeAgentRun(
  context: EngineContext,
  queuedRun: RunRow,
  signal: AbortSignal,
  replayed: ReplayedPart = { events: [] },
): Promise<void> {
  const playbook = readPreparedPlaybook(queuedRun);
  // The owner may have added a reply to the inputs since the run was taken from the queue.
  const run = { ...queuedRun, inputs: withRetryPolicy(readRun(queuedRun.id) ?? queuedRun, playbook) };
  const hosted = runHosts.brief(run);
  // Both transitions and the step's row are written together, so a failure in between leaves no
  // running run without a step.
  const step = getDb().transaction(() => {
    // Clears what an earlier attempt left behind, such as its error, its open question and its end
    // time.
    const fresh = { inputs: run.inputs, queuedAt: null, error: null, pendingInput: null, endTime: null };
    stateMachine.transition(run.id, 'running', fresh);
    stateMachine.transition(run.id, 'step_running');
    return openStep(run);
  });
  const { id: stepId, name: stepName } = step;
  context.engine.emitProgress(run.id, { type: 'step_started', stepId, stepName, stepIndex: 0 });

  const execution = { context, run, playbook, hosted, step, replayed, signal };
  try {
    if (!(await isAllowed(execution, 'before'))) return;
    const { result, events } = await resultOf(execution);
    // Without a verdict the work was stopped, and without the owner's consent there is nothing to
    // finish. In both cases the run is not ended here.
    if (!result?.verdict || !(await isAllowed(execution, 'after'))) return;
    // Runs that end together share the main loop with the window.
    await nextTurn();
    // A stop may have come in during that turn, and from here on the run's end would be written.
    if (signal.aborted) return;
    endRun(execution, { ...result, verdict: result.verdict }, events);
  } catch (error) {
    // An error that comes after a stop does not mark the step as failed, but it still goes on to
    // the caller.
    if (!signal.aborted) {
      writeStep(stepId, { status: 'failed', endTime: timestamp() });
      context.engine.emitProgress(run.id, { type: 'step_failed', stepId, error: messageOf(error) });
    }
    throw error;
  }
}

/** Where nobody is there to be asked, the task leaves out what an approval would allow. */
const asksOwner = ({ run, playbook }: Execution, when: ApprovalMode): boolean =>
  mayWait(run) && approvalModeOf(playbook) === when;

/** Asks the owner where the playbook wants it. His refusal ends the run. */
async function isAllowed(execution: Execution, when: Exclude<ApprovalMode, 'auto'>): Promise<boolean> {
  const { context, run, step, signal } = execution;
  if (!asksOwner(execution, when)) return true;
  // There are three outcomes: true goes on, false is a refusal and fails both the step and the
  // run, and anything else ends the execution with nothing written.
  const approved = await awaitStepApproval(context, run.id, step, when, signal);
  if (approved === false) {
    writeStep(step.id, { status: 'failed', endTime: timestamp() });
    context.engine.emitProgress(run.id, { type: 'step_failed', stepId: step.id, error: REJECTED_ERROR });
    endAsFailed(context, run, REJECTED_ERROR);
  }
  return approved === true;
}

interface Work {
  /** Missing when the run was stopped. */
  result?: CoreResult;
  events: readonly AgentEvent[];
}

/** An approval holds for the result that the owner saw, so the agent does not work again once he has been asked. */
async function resultOf(execution: Execution): Promise<Work> {
  const { run, step } = execution;
  // There is one when the process ended while the owner was being asked about a finished answer.
  // The caller then asks about that same answer.
  const held = readHeldResult(run.id);
  // What it has cost is on record.
  if (held) return { result: { ...held, costUsd: 0 }, events: storedEvents(step) };
  await waitForRequiredConnections(execution);
  // The wait may have been ended by a stop, and then the agent must not begin.
  if (execution.signal.aborted) return { events: storedEvents(step) };
  const work = await letAgentWork(execution);
  const { content = '', verdict } = work.result ?? {};
  if (verdict && asksOwner(execution, 'after')) {
    // Whatever he has approved so far was not this.
    consumeDecisions(run.id, step.id, 'approve');
    // Stored before the caller asks, so that the answer outlives a restart during the wait. The
    // earlier approvals are used up first, or one given before the work would pass for consent to
    // its result.
    holdForApproval(step.id, { content, verdict });
  }
  return work;
}

/**
 * An agent is offered the tools that are there when it begins, and would end without having done its work. Queued and
 * interrupted runs are taken up at the start, before the connections are back.
 */
async function waitForRequiredConnections({ run, playbook, signal }: Execution): Promise<void> {
  const names = toolsNamedBy(playbook);
  const survey = surveyTools(run.workspaceId);
  // A tool is missing when it is neither built in nor owned by a connection at present.
  const missing = names.filter(
    (name) => !survey.builtInTool(name) && survey.resolveToolOwners(name).length === 0,
  );
  // A connection is found by the tool's name or, for a missing tool, by who owned it before. The
  // set has each one waited for once, however many of its tools are named.
  const ids = new Set([
    ...names.flatMap((name) => connectionIdOfTool(name) ?? []),
    ...[...survey.formerOwners(missing).values()].flat(),
  ]);
  // All are waited for at the same time, so the slowest one sets the length, and with no
  // connection the work begins at once.
  await Promise.all([...ids].map((id) => waitWhileReconnecting(id, { signal })));
}

async function letAgentWork(execution: Execution): Promise<Work> {
  const { context, run, playbook, hosted, step, replayed, signal: runSignal } = execution;
  const roomScope = hosted?.scope ?? null;
  const task = buildStepTask(context, run, step.id, playbook, roomScope);
  // What the owner has said to the run while it waited for its start.
  agentRuntime.initSteerQueue(run.id);
  const priorEvents = storedEvents(step);
  // This also marks the stored answers as consumed, so the results must go into the journal below
  // or they would be lost to the agent.
  const answers = resultsFromAnswers(run.id, openQuestions(priorEvents));
  // The open questions are worked out again from this list for the relay. A question that has just
  // got its result is no longer among them, while an approval that is still open stays and can be
  // answered when it is asked anew.
  const knownEvents = [...priorEvents, ...answers];
  const journal = new StepJournal(step.id, [...knownEvents, ...replayed.events], task.secretsAccessed);
  // The task, the journal and the relay share this one map, so a secret that is added during the
  // work is known to all three.
  const secrets = task.secretsAccessed;
  const relay = relayEvents(context, {
    run,
    journal,
    plan: readObservedPlan(playbook.planData),
    roomScope,
    secrets,
    openQuestions: openQuestions(knownEvents),
  });
  try {
    const result = await withTimeLimits(context, run, playbook, runSignal, (limits) =>
      executeRunCore(context, {
        run,
        ...brief(execution, journal),
        playbook,
        task,
        journal,
        hosted,
        roomHistory: hosted?.history() ?? [],
        maxRetries: maxVerifierRetries(run),
        retryCount: step.retryCount,
        signal: limits.signal,
        // Called for each attempt of the agent, which gets a signal of its own, apart from the one
        // that covers the whole run.
        execute: (stepTask) =>
          limits.step((signal) =>
            executeAgentTask(stepTask, signal, { nativeRuntime: agentRuntime, onEvent: relay }),
          ),
      }),
    );
    // Looks at the run's own signal and not at that of the limits: a stopped run gives up its
    // result here, before anything is published in its name.
    if (runSignal.aborted) return { events: journal.events };
    // Comes after the agent's last attempt, when its records are staged, and before the flush, so
    // that these events are in the step's log too.
    for (const event of await enforceRunContracts(task, playbook)) journal.append(event);
    journal.flush({ output: { content: result.content } });
    return { result, events: journal.uncutEvents };
  } finally {
    // Also reached when the agent or the publishing throws, so the journal does not stay open.
    journal.close();
  }
}

const OWNER_IS_BACK = `[System notice — The owner is here now]
What was held back for want of their approval was not done, and can be done now: they are asked.`;
const STILL_HOLDS = 'What you have read and written before still holds, so do not read it again.';
const FRESH_FOR_MS = 24 * 60 * 60 * 1000;

function whenOwnerIsBack({ startTime, playbookId }: RunRow, now: number): string {
  const began = new Date(startTime);
  // A run begun 23 hours ago is told that its reading still holds. From 24 hours on it is given
  // the date on which it began and told to look again.
  const isFresh = now - began.getTime() < FRESH_FOR_MS;
  const since = `You began on ${began.toLocaleDateString('en-US', { dateStyle: 'full' })}. Look again at what may have changed since.`;
  // Stays empty for a run without a playbook or when no new wording is found, and then the notice
  // says nothing of the task.
  const reworded = playbookId && rewordedSince(playbookId, startTime);
  const task = reworded ? `\nThey have changed the task since you began. It now reads:\n${reworded}` : '';
  return `${OWNER_IS_BACK} ${isFresh ? STILL_HOLDS : since}${task}`;
}

/** The briefing, and the conversation that the agent goes on with when the step has worked before. */
function brief({ context, run, playbook, hosted, replayed }: Execution, { events }: StepJournal) {
  const text = [runBriefing(run, playbook), hosted?.briefing()].filter(Boolean).join('\n\n');
  // The conversation opens with the plain text, without the notices that are added below. It is
  // undefined when no earlier tool call can be rebuilt, even if there are events.
  const continuationHistory = buildContinuationHistory(text, events);
  const resumed = events.length > 0 && resumeBriefing(run.id, playbook, continuationHistory !== undefined);
  // Both are needed: calls that were held back earlier, and a run that may wait for an answer now.
  // Such a run also begins by repeating those calls.
  const isOwnerBack = mayWait(run) && events.some(wasHeldBack);
  const back = isOwnerBack && whenOwnerIsBack(run, context.clock.now());
  // News since the last run is left out where something else sets the course: the returning owner,
  // a plan or a host.
  const since = !isOwnerBack && !playbook.planData && !hosted && sinceLastRun(run);
  // Parts that do not apply are false, empty or undefined here, and the filter drops them so that
  // no blank paragraphs remain.
  const briefing = [text, resumed, back, since, writtenAlready(run), replayed.context]
    .filter(Boolean)
    .join('\n\n');
  writeRun(run.id, { briefingText: briefing });
  return { briefing, continuationHistory, callsToBegin: isOwnerBack ? callsToRepeat(events) : [] };
}

function maxVerifierRetries(run: RunRow): number {
  // A configuration that does not parse counts like one without this setting, and the default
  // holds.
  const configured =
    RunConfigSchema.safeParse(run.runConfig ?? {}).data?.maxRetriesPerStep ?? DEFAULT_MAX_VERIFIER_RETRIES;
  // The policy of the run can only lower the number. With 3 configured, a policy of 1 gives 1, a
  // policy of 5 gives 3, and no policy leaves 3.
  return Math.min(configured, readRunRetryPolicy(run.inputs)?.maxVerifierRetries ?? configured);
}

/**
 * Everything that decides the outcome is gathered before `finishRun`, and the observers and the
 * follow-up work come after it, since the latter needs the status it returns.
 */
function endRun(
  { context, run, playbook, hosted, step }: Execution,
  { content: written, verdict, costUsd, capped }: CoreResult & { verdict: VerifierVerdict },
  events: readonly AgentEvent[],
): void {
  // Kept with the run before it leaves the text.
  summaryOfRun({ runId: run.id, outputs: written });
  // Two forms of the answer are in use from here: the checks read it as written, while the host
  // and the observers get it without its summary.
  const content = withoutSummary(written);
  // These become notes of the verdict, so the owner can see which source failed even when the run
  // counts as done.
  const failures = extractSourceFailures(events).map(
    ({ source, error }) => `${source} did not answer: ${error}`,
  );
  recordCardBlocker(run);
  const reply = hosted?.reply(content, events) ?? content;
  const missed = missedSources(run, events);
  // Takes the missed sources as an argument so that the same check can be made with and without
  // them.
  const lacking = (sources: typeof missed) =>
    runShortfall(run, playbook, events, { content: written, capped, missed: sources });
  const shortfall = lacking(missed);
  // Asks whether the missed sources are all that is lacking. If the shortfall goes away with an
  // empty list, the rest was read and only those sources are noted as unread. If it remains, or
  // the verdict failed, nothing is noted.
  const hasReadRest = verdict.status !== 'failed' && !(shortfall && lacking([]));
  const heldBack = heldBackReason(run, playbook, events, hasFoundNothing(run.id, written));
  // One flaw is enough to make the work not done, and the records are then marked with that in
  // mind.
  const isDone = !shortfall && !heldBack && verdict.status !== 'failed';
  markHandledRecords(
    { workspaceId: run.workspaceId, runMode: run.mode ?? 'normal' },
    playbook,
    events,
    isDone,
  );
  // The reply is the first output, and the links to the sources follow it.
  const status = finishRun(context, run, {
    outputs: [reply, ...collectSourceLinksForRun(run.id)],
    verdict: { ...verdict, notes: [...verdict.notes, ...failures] },
    costUsd,
    shortfall,
    unread: hasReadRest ? unreadAfter(run, events, missed) : {},
    heldBack,
    stepId: step.id,
  });
  const plan = readObservedPlan(playbook.planData);
  observeCompletedRun({ workspaceId: run.workspaceId, runId: run.id, plan, content, events });
  // `hasWorked` goes by the results among the events and not by the status, so a run that fell
  // short may still have worked.
  afterRun({
    run,
    playbook,
    status,
    content,
    roomScoped: hosted !== undefined,
    hasWorked: resultsOfWork(events).length > 0,
  });
}
