/*
 * Runs an agent's task as an attempt with a database row. executeAgentTask inserts the row, has
 * runAgentBackend number the events that the backend relays from the run's channel, and writes the
 * outcome and the last number back when the call ends, also after a throw. An abort travels the
 * other way, from the caller's signal through one controller in runAgentBackend to another in the
 * backend. Delegated work with a parent attempt takes the same path under the parent's run and
 * step.
 */
import { createHash } from 'node:crypto';
import { and, eq, max } from 'drizzle-orm';
import type { AgentRuntime, AgentTask, StepResult } from '#main/contracts/agents.ts';
import type { ParentAttempt } from '#main/contracts/engine.ts';
import { agentExecutionAttempts, getDb, timestamp } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import { generateId } from '#shared/ids.ts';
import { runChannel, type AgentEvent } from '#shared/schemas/agentEvent.ts';
import { roomPublisher } from '../streams/RoomStreamEvents.ts';
import {
  ABORTED_BEFORE_START,
  type AgentBackend,
  type AttemptRow,
  type EventEnvelope,
  type PreparedAttempt,
} from './attempts.ts';

const log = createLogger('agent-attempts');

const BACKEND = 'tavrin';
const ADAPTER_VERSION = '1';

const TAVRIN_BACKEND_CAPABILITIES = Object.freeze({
  streamsEvents: true,
  cancels: true,
  asksOwner: true,
  resumesFromHistory: true,
  resumesFromCheckpoint: false,
});

export interface AttemptOptions {
  nativeRuntime: AgentRuntime;
  parentAttempt?: ParentAttempt | undefined;
  /** Called at once for every event, inside the agent's own call. */
  onEvent?: ((attempt: AttemptRow, envelope: EventEnvelope) => void) | undefined;
}

/** Executes a task of a run's step as an attempt with a record of its own. */
export async function executeAgentTask(
  task: AgentTask & { runId: string; stepId: string },
  signal: AbortSignal | undefined,
  { nativeRuntime, parentAttempt, onEvent }: AttemptOptions,
): Promise<StepResult> {
  // Comes before the check for an aborted signal, so a task that is stopped before its start still
  // leaves a row.
  const attempt = recordAttempt(task, parentAttempt);
  let eventCursor = 0;
  // Stands until the backend has returned, so a throw needs no catch to be recorded as 'failed'.
  let outcome: AttemptRow['transportOutcome'] = 'failed';
  try {
    const result = await runAgentBackend(
      createTavrinBackend(nativeRuntime, {
        ...task,
        executionAttempt: { id: attempt.id, runId: attempt.runId, stepId: attempt.stepId },
      }),
      attempt,
      signal,
      (envelope) => {
        // Set before the listener is called, so the cursor includes an event whose listener
        // throws.
        eventCursor = envelope.sequence;
        onEvent?.(attempt, envelope);
      },
    );
    outcome = 'returned';
    return result;
  } finally {
    // An aborted signal outranks a result: if the agent returns all the same, the row says
    // 'aborted' while the caller still gets the result.
    endAttempt(attempt.id, signal?.aborted ? 'aborted' : outcome, eventCursor);
  }
}

/** Carries out one task with the application's own agents. */
export function createTavrinBackend(runtime: AgentRuntime, nativeTask: AgentTask): AgentBackend {
  const live = new Map<string, { abort: AbortController; ended: Promise<void> }>();

  return {
    describeCapabilities: () => TAVRIN_BACKEND_CAPABILITIES,

    async execute({ id }, host, signal) {
      if (live.has(id)) throw new Error('Agent attempt is already executing');
      if (signal?.aborted) throw new Error(ABORTED_BEFORE_START);
      const { abort, unfollow } = followSignal(signal);
      const { promise: ended, resolve: end } = Promise.withResolvers<void>();
      // Entered before the step starts, so that cancel can find it from then on.
      live.set(id, { abort, ended });
      const channel = runChannel(nativeTask.runId ?? '');
      const relay = (event: AgentEvent) => {
        // The step may go on emitting while it winds down after an abort; none of that reaches the
        // host.
        if (!abort.signal.aborted) host.emit(event);
      };
      runtime.on(channel, relay);
      try {
        return await runtime.executeStep(nativeTask, abort.signal);
      } finally {
        runtime.off(channel, relay);
        unfollow();
        live.delete(id);
        // Comes last, so that whoever awaited cancel finds the listener removed and the id free.
        end();
      }
    },

    async cancel(attemptId) {
      const execution = live.get(attemptId);
      execution?.abort.abort('host_cancelled');
      await execution?.ended;
    },
  };
}

/** Executes an attempt and numbers its events. Those that come after its end or an abort are dropped. */
export async function runAgentBackend(
  backend: AgentBackend,
  prepared: PreparedAttempt,
  signal: AbortSignal | undefined,
  onEvent: (envelope: EventEnvelope) => void,
): Promise<StepResult> {
  // followSignal only listens for an abort to come, so one that has already happened must be
  // caught here.
  if (signal?.aborted) throw new Error(ABORTED_BEFORE_START);
  const { id: attemptId, runId, stepId, correlationId } = prepared;
  const { abort, unfollow } = followSignal(signal);
  let sequence = 0;
  let isOver = false;
  try {
    return await backend.execute(
      prepared,
      {
        emit(event) {
          // Dropped events return before the counter moves, so they leave no gap in the numbers.
          if (isOver || abort.signal.aborted) return;
          onEvent({ attemptId, runId, stepId, correlationId, sequence: ++sequence, event });
        },
      },
      abort.signal,
    );
  } finally {
    isOver = true;
    unfollow();
  }
}

/**
 * Numbers the attempt one above the highest for its run and step. Without an earlier row the
 * maximum is null and the number 1; after 1 and 2 comes 3. Delegated attempts count along, since
 * they carry their parent's run and step.
 */
function recordAttempt(
  task: AgentTask & { runId: string; stepId: string },
  parentAttempt: ParentAttempt | undefined,
): AttemptRow {
  const { workspaceId, runId, stepId, agentId } = task;
  const db = getDb();
  const latest = db
    .select({ number: max(agentExecutionAttempts.attemptNumber) })
    .from(agentExecutionAttempts)
    .where(and(eq(agentExecutionAttempts.runId, runId), eq(agentExecutionAttempts.stepId, stepId)))
    .get();
  return db
    .insert(agentExecutionAttempts)
    .values({
      id: generateId(),
      workspaceId,
      runId,
      stepId,
      agentId,
      parentAttemptId: parentAttempt?.id ?? null,
      attemptNumber: (latest?.number ?? 0) + 1,
      correlationId: generateId(),
      backend: BACKEND,
      adapterVersion: ADAPTER_VERSION,
      configDigest: configDigest(task),
      startedAt: timestamp(),
    })
    .returning()
    .get();
}

/**
 * Called from a finally block, where a throw would replace the agent's result or its error, so a
 * database failure is only logged.
 */
function endAttempt(id: string, transportOutcome: AttemptRow['transportOutcome'], eventCursor: number): void {
  try {
    getDb()
      .update(agentExecutionAttempts)
      .set({ endedAt: timestamp(), transportOutcome, eventCursor })
      .where(eq(agentExecutionAttempts.id, id))
      .run();
  } catch (err) {
    log.warn({ err, attemptId: id }, 'The end of an agent attempt was not recorded (non-fatal)');
  }
}

/** The same for attempts with the same model, tools and permissions. */
function configDigest(task: AgentTask): string {
  // The digest depends on the order of these entries. An undefined one is written as null and
  // keeps its place, so a missing value cannot shift the others; moving or adding an entry changes
  // the digest.
  const config = [
    task.agentId,
    task.modelOverride,
    task.modelPolicySnapshot,
    task.enabledSkills,
    task.allowedToolNames,
    task.agentToolDenylist,
    task.deniedSideEffects,
    task.readOnly,
    task.unattended,
    task.runMode,
  ];
  return createHash('sha256').update(JSON.stringify(config)).digest('hex');
}

/** A controller of one's own that aborts with another signal, for the same reason. */
function followSignal(signal: AbortSignal | undefined): {
  abort: AbortController;
  unfollow: () => void;
} {
  const abort = new AbortController();
  const follow = () => abort.abort(signal?.reason);
  signal?.addEventListener('abort', follow, { once: true });
  // Without the removal, a signal that outlives many attempts would keep a listener for each.
  return { abort, unfollow: () => signal?.removeEventListener('abort', follow) };
}

/**
 * Carries out work that an agent hands to another one. Its events share the run's channel, so it gets a runtime
 * of its own and they reach none of the parent's listeners.
 */
export function executeDelegatedAgentTask(
  createRuntime: () => AgentRuntime,
  task: AgentTask,
  signal?: AbortSignal,
  parentAttempt?: ParentAttempt,
): Promise<StepResult> {
  const nativeRuntime = createRuntime();
  // Without a parent there is no step to record against: the task runs directly, with no row and
  // no published events.
  if (!parentAttempt) return nativeRuntime.executeStep(task, signal);
  const { runId, stepId } = parentAttempt;
  return executeAgentTask({ ...task, runId, stepId }, signal, {
    nativeRuntime,
    parentAttempt,
    onEvent: roomPublisher(task.workspaceId, runId, task.roomScope, task.secretsAccessed),
  });
}
