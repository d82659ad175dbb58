/*
 * Builds the engine from plain functions that share one context. The context holds the registers
 * and the clock, and `bindAll` ties the listed operations to it, so callers need not pass it.
 * Progress travels through an emitter private to this engine, on one channel for each run. The
 * engine is put into the context last, because operations such as pausing a run reach back to it
 * to emit progress.
 */
import { EventEmitter } from 'node:events';
import type { AgentRuntime } from '#main/contracts/agents.ts';
import type { ExecutionEngine, RunProgressListener } from '#main/contracts/engine.ts';
import { bindAll, type BoundTo } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import { runChannel } from '#shared/schemas/agentEvent.ts';
import { approveStep } from './answers/approveStep.ts';
import {
  approveAllSteps,
  isAutoApproved,
  isToolAutoApprovedForRun,
  setToolAutoApprovalForRun,
} from './answers/autoApproval.ts';
import { inputAnswered, provideInput } from './answers/provideInput.ts';
import { consumePendingApprovalCommand, hasPendingApprovalCommand } from './answers/runCommands.ts';
import { suspendRunForInput } from './answers/suspendRunForInput.ts';
import { executeDelegatedAgentTask } from './attempts/executeAgentTask.ts';
import { resumeRun } from './control/resumeRun.ts';
import { markStepFailed, resumeFromStep, retryStepWithInstructions } from './control/retryRun.ts';
import { shutdown } from './control/shutdown.ts';
import { cancelRun, pauseRun } from './control/stopRun.ts';
import type { Clock, EngineContext } from './EngineContext.ts';
import { prepareRun } from './preparation/prepareRun.ts';
import { dequeueNext } from './queue/dequeueNext.ts';
import { regainPlace, wakeQueuedRuns } from './queue/parking.ts';
import { queueDepth, startRun } from './queue/startRun.ts';
import { autoResumeInterrupted } from './recovery/autoResumeInterrupted.ts';
import { recoverQueuedRuns } from './recovery/recoverQueuedRuns.ts';
import { createRegisters } from './registers.ts';

const log = createLogger('execution-engine');

/** Each takes the engine's context first. */
const operations = {
  startRun,
  dequeueNext,
  wakeQueuedRuns,
  regainPlace,
  pauseRun,
  cancelRun,
  resumeRun,
  resumeFromStep,
  retryStepWithInstructions,
  markStepFailed,
  shutdown,
  approveStep,
  approveAllSteps,
  isAutoApproved,
  setToolAutoApprovalForRun,
  isToolAutoApprovedForRun,
  hasPendingApprovalCommand,
  consumePendingApprovalCommand,
  suspendRunForInput,
  provideInput,
  inputAnswered,
  recoverQueuedRuns,
  autoResumeInterrupted,
};

export interface EngineOptions {
  /** For work that one agent hands to another: it runs on an agent runtime of its own. */
  createRuntime: () => AgentRuntime;
  clock?: Clock;
  processId?: string;
}

/**
 * Adds the two recovery operations to the general contract, for the caller that starts the engine.
 */
export type RecoverableEngine = ExecutionEngine &
  BoundTo<EngineContext, Pick<typeof operations, 'recoverQueuedRuns' | 'autoResumeInterrupted'>>;

export function createExecutionEngine({
  createRuntime,
  clock = Date,
  processId,
}: EngineOptions): RecoverableEngine {
  // Zero lifts the emitter's limit, so many followers of one run cause no leak warning.
  const progress = new EventEmitter().setMaxListeners(0);
  const registers = createRegisters(processId);
  // The cast covers a gap: `engine` is absent until the end of this function, so no operation may
  // run before then.
  const context = { registers, clock } as EngineContext;
  const engine: RecoverableEngine = {
    ...bindAll(context, operations),
    prepareRun,
    // A getter, so each access reads the present depth instead of one fixed at creation.
    get queueDepth() {
      return queueDepth();
    },
    on: (channel, listener) => void progress.on(channel, listener),
    off: (channel, listener) => void progress.off(channel, listener),
    emitProgress(runId, event) {
      // Listeners are called one by one because `emit` would stop at the first that throws. Here
      // the error is logged and the rest still get the event. `listeners` returns a copy, so a
      // listener may remove itself while it is called.
      for (const listener of progress.listeners(runChannel(runId)) as RunProgressListener[]) {
        try {
          listener(event);
        } catch (err) {
          log.error({ err, runId, type: event.type }, 'A listener to the progress of a run failed');
        }
      }
    },
    executeDelegatedAgentTask: (task, signal, parentAttempt) =>
      executeDelegatedAgentTask(createRuntime, task, signal, parentAttempt),
  };
  // Changes the very object that the operations are bound to; a new object would leave them
  // without an engine.
  Object.assign(context, { engine });
  return engine;
}
