import { isDeepStrictEqual } from 'node:util';
import { eq, max } from 'drizzle-orm';
import {
  type AuditEvent,
  auditTrail,
  getDb,
  runCommands,
  runSteps,
  timestamp,
  workflowRuns,
} from '#main/db/index.ts';
import { generateId } from '#shared/ids.ts';
import { textOf } from '#shared/isRecord.ts';
import { readCommands, type RunCommand } from './runCommands.ts';

type CommandType = RunCommand['type'];

interface NewRunCommand {
  runId: string;
  type: CommandType;
  stepId?: string | undefined;
  payload?: Record<string, unknown> | undefined;
  /** How often the step had been retried; as it stands now when it is left out. */
  stepAttempt?: number | undefined;
  dedupeKey?: string | undefined;
  /** The part of the window that the owner has answered in. */
  origin?: string | undefined;
}

const AUDITED: Partial<Record<CommandType, Pick<AuditEvent, 'action' | 'outcome' | 'reason' | 'details'>>> = {
  approve: { action: 'approval.granted', outcome: 'success' },
  reject: { action: 'approval.denied', outcome: 'denied', reason: 'Rejected by user' },
  approve_all: {
    action: 'approval.granted',
    outcome: 'success',
    details: { scope: 'all_remaining_steps' },
  },
  approve_tools: {
    action: 'trust_grant.issued',
    outcome: 'success',
    details: { scope: 'all_tool_prompts_for_run' },
  },
};

/**
 * Stores a decision of the owner before it acts, so that it outlives a crash. A second click on the same decision
 * changes nothing: kept, it would decide by itself when the run asks again.
 */
export function insertRunCommand(command: NewRunCommand): void {
  const { runId, stepId, type, payload, origin } = command;
  const db = getDb();
  const step = stepId === undefined ? undefined : readStep(stepId);
  const last = db
    .select({ seq: max(runCommands.commandSeq) })
    .from(runCommands)
    .where(eq(runCommands.runId, runId))
    .get();
  const commandSeq = (last?.seq ?? 0) + 1;
  const stepAttempt = command.stepAttempt ?? step?.retryCount ?? null;
  const equals = readCommands(runId, type).filter(
    (given) =>
      given.stepId === (stepId ?? null) &&
      (given.stepAttempt ?? 0) === (stepAttempt ?? 0) &&
      isDeepStrictEqual(given.payload, payload ?? null),
  );
  if (equals.some(({ consumedAt }) => consumedAt === null)) return;
  const isDecision = stepId !== undefined && payload === undefined;
  // A step may ask many questions, so an answer is known by its own.
  const key = isDecision
    ? [runId, stepId, type, stepAttempt ?? 0]
    : [runId, type, textOf(payload?.inputId) ?? commandSeq];
  // What was taken counts anew only while the run asks again.
  const isRepeated = equals.length > 0;
  if (isRepeated && isDecision && step?.status !== 'awaiting_approval') return;
  if (isRepeated && type === 'provide_input' && openInputId(runId) !== payload?.inputId) return;
  const dedupeKey =
    command.dedupeKey ?? [...key, ...(isRepeated && isDecision ? [commandSeq] : [])].join(':');
  const { changes } = db
    .insert(runCommands)
    .values({
      id: generateId(),
      runId,
      stepId: stepId ?? null,
      type,
      payload: payload ?? null,
      createdAt: timestamp(),
      stepAttempt,
      commandSeq,
      dedupeKey,
      origin: origin ?? null,
    })
    .onConflictDoNothing()
    .run();
  if (changes > 0) auditRunCommand(runId, stepId, type);
}

const readStep = (stepId: string) =>
  getDb()
    .select({ status: runSteps.status, retryCount: runSteps.retryCount })
    .from(runSteps)
    .where(eq(runSteps.id, stepId))
    .get();

const openInputId = (runId: string): unknown =>
  getDb()
    .select({ open: workflowRuns.pendingInput })
    .from(workflowRuns)
    .where(eq(workflowRuns.id, runId))
    .get()?.open?.inputId;

function auditRunCommand(runId: string, stepId: string | undefined, type: CommandType): void {
  const event = AUDITED[type];
  const { workspaceId, playbookName, agentName } = workflowRuns;
  const run =
    event &&
    getDb()
      .select({ workspaceId, playbookName, agentName })
      .from(workflowRuns)
      .where(eq(workflowRuns.id, runId))
      .get();
  if (!run) return;
  auditTrail.auditLenient(run.workspaceId, {
    ...event,
    objectType: 'run',
    objectId: runId,
    objectName: run.playbookName || run.agentName,
    runId,
    stepId: stepId ?? null,
    trigger: 'manual',
  });
}
