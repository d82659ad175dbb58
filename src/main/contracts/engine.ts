import type { PendingInput } from '#shared/schemas/pendingInput.ts';
import type { RunProgressEvent } from '#shared/schemas/runProgressEvent.ts';
import type { RunTriggerKind } from '#shared/schemas/workflowRun.ts';
import type { AgentTask, StepResult } from './agents.ts';
import { service } from './service.ts';

export interface PlaybookRunRequest {
  playbookId: string;
  workspaceId: string;
  mode: 'interactive' | 'unattended' | 'rehearsal';
  agentId: string;
  inputs: Record<string, unknown>;
  parentChatSessionId?: string | undefined;
  parentRunId?: string | undefined;
  triggerKind: RunTriggerKind;
}

export type RunProgressListener = (event: RunProgressEvent) => void;

/** The attempt of a run's agent that hands work to another agent. */
export interface ParentAttempt {
  id: string;
  runId: string;
  stepId: string;
}

/**
 * Carries workflow runs from the queue to their end. An operation on a run that is gone, or whose status does
 * not allow it, logs a line and changes nothing.
 */
export interface ExecutionEngine {
  /** On `run:<run id>`, see `runChannel()`. */
  on(channel: `run:${string}`, listener: RunProgressListener): void;
  off(channel: `run:${string}`, listener: RunProgressListener): void;
  emitProgress(runId: string, event: RunProgressEvent): void;

  /** Checks what the run of a playbook needs and queues it. Fails with a message for the owner. */
  prepareRun(request: PlaybookRunRequest): Promise<{ runId: string }>;
  /**
   * Starts a stored queued run, or keeps it in the queue until there is room for it. One that has begun goes on before
   * those that wait for the same room.
   */
  startRun(runId: string, hasBegun?: boolean): void;
  /** Queued runs that wait for their turn, in all workspaces. */
  readonly queueDepth: number;
  /** Fills free capacity: with runs of this workspace first, then with those of every other. */
  dequeueNext(workspaceId: string): void;
  /** A run has started to wait for the owner: it gives its place to other work, and the room of a queue as well. */
  wakeQueuedRuns(runId: string): void;
  /** Resolves once a run whose question is over may go on. */
  regainPlace(runId: string, signal?: AbortSignal): Promise<void>;

  pauseRun(runId: string): void;
  cancelRun(runId: string): void;
  /** `explicitContinue`: the owner himself goes on with a room's case. Fails while its outcome is uncertain. */
  resumeRun(runId: string, explicitContinue?: boolean): void;
  /** Runs a failed run again; a compiled serial plan goes on at the step. */
  resumeFromStep(runId: string, stepId: string, action: 'retry' | 'skip'): void;
  retryStepWithInstructions(runId: string, stepId: string, instructions: string): void;
  markStepFailed(stepId: string, reason: string): void;
  /** Stops every run and waits until they have written their last, five seconds at most. */
  shutdown(options?: { timeoutMs?: number }): Promise<void>;

  // Whoever takes the owner's answer writes the run command first, so that it outlives a crash.
  approveStep(runId: string, stepId: string, approved: boolean): void;
  approveAllSteps(runId: string, currentStepId: string): void;
  isAutoApproved(runId: string): boolean;
  setToolAutoApprovalForRun(runId: string): void;
  isToolAutoApprovedForRun(runId: string): boolean;
  hasPendingApprovalCommand(runId: string, stepId: string, type: 'approve' | 'reject'): boolean;
  /** The stored decision on a step, which counts once; undefined when there is none. */
  consumePendingApprovalCommand(runId: string, stepId: string): boolean | undefined;
  /** `source` names the caller in the log. */
  suspendRunForInput(runId: string, pendingInput: PendingInput, source: string): void;
  /** True when the run goes on with the answer; otherwise the stored command is delivered later. */
  provideInput(runId: string, inputId: string, answer: string): boolean;
  /**
   * The run's question has its answer and the waiter is awake: the run no longer counts as waiting. Call it
   * wherever a gate of a run is answered past `provideInput`. It may be called twice.
   */
  inputAnswered(runId: string, inputId: string): void;

  /** Runs work that one agent hands to another, on an agent runtime of its own. */
  executeDelegatedAgentTask(
    task: AgentTask,
    signal?: AbortSignal,
    parentAttempt?: ParentAttempt,
  ): Promise<StepResult>;
}

export const executionEngine = service<ExecutionEngine>('the execution engine');
