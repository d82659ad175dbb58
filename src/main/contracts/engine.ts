import type { AgentEvent } from '#shared/schemas/agentEvent.ts';
import type { PendingInput } from '#shared/schemas/pendingInput.ts';
import type { RunProgressEvent } from '#shared/schemas/runProgressEvent.ts';
import type { RunTriggerKind } from '#shared/schemas/workflowRun.ts';
import type { AgentTask, RoomScope, StepResult } from './agents.ts';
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

/** Rooms that work on one run at a time. */
export interface RoomQueue {
  /** The room of the run's durable request. Fails when the run names another. */
  roomForQueuedRun(runId: string): string | null;
  roomQueueEnabled(roomId: string): boolean;
  roomIsAvailable(runId: string): boolean;
  /** Of the workspace's queued runs those that wait for their room; of the others ask `roomIsAvailable`. */
  runsHeldByRooms(workspaceId: string): ReadonlySet<string>;
  /** Takes the run's room; true as well when the run needs none. */
  claimRoomExecution(runId: string): boolean;
  releaseRoomExecution(runId: string): void;
  /** The room has gone on with waiting runs often enough while others wait for their start. */
  continuationShouldYield(runId: string): boolean;
  /** Such a run needs neither its room nor capacity. */
  isApprovedExpenseCommit(runId: string): boolean;
  /** Frees the rooms whose run is not running; answers how many. */
  recoverRoomExecutionClaims(workspaceId: string): number;
}

export const roomQueue = service<RoomQueue>('the queues of rooms');

export interface RoomBackgroundPolicy {
  enabled: boolean;
  holdReason?: string | null;
  /** The schedule that starts the room's background checks. */
  hookId?: string | null;
  [field: string]: unknown;
}

/** What the engine asks of the room that a run works for. */
export interface RoomRuns {
  /** Null when no durable request names the run. */
  resolveProgramRoomRequestScope(workspaceId: string, runId: string): RoomScope | null;
  /** The conversation that the run's request came from, as the model reads it. */
  roomHistory(workspaceId: string, runId: string): unknown[];
  /** What the run is told beside its objective: its card, its document, the work that waits for the budget. */
  requestBriefing(workspaceId: string, runId: string): string;
  /** The answer under which the run is stored: a background check that found nothing says so in fixed words. */
  roomReplyText(run: { inputs: object }, content: string, trace: readonly AgentEvent[]): string;
  /** The card that the run must publish to. */
  canonicalRoomResultBinding(workspaceId: string, runId: string): { id: string; revision: number } | null;
  /** Whether the card shows that this run has published to it. */
  matchingRoomResolutionReceipt(workspaceId: string, programId: string, runId: string): boolean;
  /** Goes on with what the owner wrote while the run worked. */
  processTerminalRoomFollowupsForRun(workspaceId: string, runId: string): Promise<number>;
  /** Ends the reviews that a stopped run has left open. */
  finalizeAbandonedProgramWorkSessions(workspaceId: string, runId: string): { id: string; status: string }[];
  /** Whether a request, consultation, next action, goal task or set-up item of a room names the run. */
  roomRecordsRun(runId: string): boolean;
  /** Null for a room without background work. */
  roomBackgroundPolicy(roomId: string): RoomBackgroundPolicy | null;
  /** Joins the caller's transaction. */
  storeRoomBackgroundPolicy(roomId: string, policy: RoomBackgroundPolicy): void;
  /** Makes the run of a room's own workflow a request of that room. Joins the transaction that stores the run. */
  admitWorkflowRun(runId: string): void;
  /** It stands for the firings after it, which would else all go on at once with the next month's budget. */
  workflowRunWaitingForBudget(playbook: { id: string; workspaceId: string }): string | undefined;
  /** Fails when the room no longer has the teammate, model or runtime that the run was accepted with. */
  validateRoomExecutionSelection(runId: string): void;
  /** Fails when the program has no such card. */
  getRoomRecord(workspaceId: string, programId: string, id: string): { result: RoomCard };
}

interface PreparedExpense {
  id: string;
  state: string;
  preparedRunId?: string | null;
  preparedRequestId?: string | null;
}

/** The fields of a room's card that decide about its runs. */
export interface RoomCard {
  expenseCandidate?: { action?: PreparedExpense | null } | undefined;
  resolutionBlocker?: { kind: string } | null | undefined;
  [field: string]: unknown;
}

export const roomRuns = service<RoomRuns>('the rooms');

/** Runs that are not carried by the agents' step loop, or only partly. */
export interface RunExecutors {
  /** Does one stage of a serial plan. */
  runSerialStage(runId: string, definitionId: string, signal: AbortSignal): Promise<StageOutcome>;
}

/** What the stage's row keeps, or a question for the owner. The last stage's `content` is the run's answer. */
export type StageOutcome = { output: Record<string, unknown>; costUsd: number } | StageQuestion;

/** With `context`, the owner is asked to review that text. */
export interface StageQuestion {
  question: string;
  context?: string;
  options?: string[];
}

export const runExecutors = service<RunExecutors>('the runs of proposals');

export interface ExpenseRuns {
  /** Posts the purchase that the owner has approved, of the card that the context's run is bound to. */
  submitExpenseAction(context: unknown): Promise<{ status: string; error?: string }>;
  /**
   * To be called before the owner is asked about a purchase of an agent's. What it returns says why the approved one
   * must not be posted; undefined for every other call.
   */
  checkPurchase(
    connectionId: string,
    toolName: string,
  ): (input: Record<string, unknown>) => Promise<string | undefined>;
  /** Reads one expense with a single model call; false for every other run. */
  isExpenseResolution(runId: string): boolean;
  runExpenseResolution(runId: string, signal: AbortSignal): Promise<ExpenseResolution>;
  prepareResolvedPilotExpense(runId: string): Promise<unknown>;
}

export interface ExpenseResolution {
  events: AgentEvent[];
  /** Whether the card has a result. */
  published: boolean;
  /** What the room says about it in its conversation. */
  reply?: string;
  error?: string;
  costUsd: number;
}

export const expenseRuns = service<ExpenseRuns>('expenses');
