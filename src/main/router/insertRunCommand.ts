import { and, eq, max } from 'drizzle-orm';
import { auditLog, type AuditEvent } from '#main/contracts/audit.ts';
import { isProvided } from '#main/contracts/service.ts';
import { getDb, runCommands, runSteps, timestamp, workflowRuns } from '#main/db/index.ts';
import { generateId } from '#shared/ids.ts';

type CommandType = (typeof runCommands.$inferSelect)['type'];

export interface NewRunCommand {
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
 * about a step changes nothing.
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
  // What says more than its type, such as a steering note, repeats nothing.
  const isDecision = stepId !== undefined && payload === undefined;
  const key = isDecision ? [runId, stepId, type, stepAttempt ?? 0] : [runId, type, commandSeq];
  const given = isDecision ? readCommand(runId, key.join(':')) : undefined;
  // A second click. Kept, it would decide by itself when the step asks again.
  if (given && (step?.status !== 'awaiting_approval' || given.consumedAt === null)) return;
  // The step asks again after a stop, so the same decision is a new one.
  const dedupeKey = command.dedupeKey ?? [...key, ...(given ? [commandSeq] : [])].join(':');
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

const readCommand = (runId: string, dedupeKey: string) =>
  getDb()
    .select({ consumedAt: runCommands.consumedAt })
    .from(runCommands)
    .where(and(eq(runCommands.runId, runId), eq(runCommands.dedupeKey, dedupeKey)))
    .get();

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
  if (!run || !isProvided(auditLog)) return;
  auditLog.auditLenient(run.workspaceId, {
    ...event,
    objectType: 'run',
    objectId: runId,
    objectName: run.playbookName || run.agentName,
    runId,
    stepId: stepId ?? null,
    trigger: 'manual',
  });
}
