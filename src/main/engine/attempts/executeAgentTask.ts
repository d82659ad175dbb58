import { createHash } from 'node:crypto';
import { and, eq, max } from 'drizzle-orm';
import type { AgentRuntime, AgentTask, StepResult } from '#main/contracts/agents.ts';
import type { ParentAttempt } from '#main/contracts/engine.ts';
import { agentExecutionAttempts, getDb, timestamp } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import { generateId } from '#shared/ids.ts';
import type { AttemptRow, EventEnvelope } from './attempts.ts';
import { createTavrinBackend } from './createTavrinBackend.ts';
import { runAgentBackend } from './runAgentBackend.ts';

const log = createLogger('agent-attempts');

const BACKEND = 'tavrin';
const ADAPTER_VERSION = '1';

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
  const attempt = recordAttempt(task, parentAttempt);
  let eventCursor = 0;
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
        eventCursor = envelope.sequence;
        onEvent?.(attempt, envelope);
      },
    );
    outcome = 'returned';
    return result;
  } finally {
    endAttempt(attempt.id, signal?.aborted ? 'aborted' : outcome, eventCursor);
  }
}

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
