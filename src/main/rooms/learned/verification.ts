/*
 * Rehearses a saved playbook and lets its schedule run only after a clean result. A verification
 * is marked on the playbook's trigger, a run is prepared and started, and the event at its end
 * leads to a verdict that turns the schedule on, or leaves it off and tells the room's chat. All
 * progress is kept in the trigger, so the recovery at startup can go on from there after the app
 * was closed. The run id stored there decides whose verdict counts, so it has to be written before
 * the run starts.
 */
import { and, eq, sql } from 'drizzle-orm';
import { executionEngine, type RunProgressListener } from '#main/contracts/engine.ts';
import { playbookTriggers } from '#main/contracts/playbookTriggers.ts';
import { chatMessages, getDb, playbooks, timestamp } from '#main/db/index.ts';
import { readRun, startRun } from '#main/engine/index.ts';
import { createLogger } from '#main/log/index.ts';
import { generateId } from '#shared/ids.ts';
import { runChannel } from '#shared/schemas/agentEvent.ts';
import { ACTIVE_RUN_STATUSES } from '#shared/schemas/runStatus.ts';
import type { TriggerConfig } from '#shared/schemas/triggerConfig.ts';
import { roomRow } from '../definitions/roomBinding.ts';

const log = createLogger('learned-workflows');

const MAX_VERIFY_ATTEMPTS = 3;
/**
 * Spread over a trigger, these undefined values replace the old ones and vanish when it is stored
 * as JSON, so recovery no longer finds the playbook pending.
 */
const SETTLED = { pendingVerification: undefined, verifyAttempts: undefined, verifyRunId: undefined };
/**
 * The ways in which a run can end badly. A status that is neither here nor "completed" is taken as
 * not ended.
 */
const REASONS: Readonly<Record<string, string>> = {
  completed_with_errors: 'The verification run finished with errors — open its run log for details.',
  failed: 'The verification run failed.',
  cancelled: 'The verification run was cancelled before it finished.',
};

interface Verification {
  playbookId: string;
  workspaceId: string;
  /** The room's chat, which is told of a failure. */
  sessionId: string | undefined;
  title: string;
}

const { name, version, trigger: triggerColumn } = playbooks;
const readPlaybook = (id: string) =>
  getDb().select({ name, version, trigger: triggerColumn }).from(playbooks).where(eq(playbooks.id, id)).get();

const getTrigger = (playbookId: string) => readPlaybook(playbookId)?.trigger ?? undefined;

/** The playbook keeps its version: this is no edit. */
function patchTrigger(playbookId: string, fields: Partial<TriggerConfig>): TriggerConfig | undefined {
  // Reads and writes without an await between them, so no other code in this process can change
  // the trigger in the middle. If the playbook or its trigger is gone, nothing is written.
  const before = getTrigger(playbookId);
  if (!before) return undefined;
  const trigger = { ...before, ...fields };
  getDb().update(playbooks).set({ trigger }).where(eq(playbooks.id, playbookId)).run();
  return trigger;
}

function settle({ playbookId, workspaceId, title }: Verification, enabled: boolean): void {
  // If the sync throws, the trigger is rolled back too, and the verification stays pending for the
  // next recovery.
  getDb().transaction(() => {
    const trigger = patchTrigger(playbookId, { ...SETTLED, enabled });
    // The playbook may have been renamed during the rehearsal, so its present name goes before the
    // title held since the start.
    const current = readPlaybook(playbookId)?.name ?? title;
    if (trigger) playbookTriggers.syncPlaybookTrigger(playbookId, current, trigger, workspaceId);
  });
}

function markVerified(verification: Verification): void {
  settle(verification, true);
  log.info({ playbookId: verification.playbookId }, 'workflow verified cleanly; schedule turned on');
}

function markVerificationFailed(verification: Verification, reason: string): void {
  const { playbookId, sessionId, title } = verification;
  settle(verification, false);
  log.warn({ playbookId, reason }, 'workflow verification did not pass; schedule stays off');
  if (sessionId) insertVerificationFailureMessage(sessionId, title, reason);
}

function insertVerificationFailureMessage(sessionId: string, title: string, reason: string): void {
  // Each further line of the reason gets its own quote mark, so a long error stays inside the
  // quote.
  const content = [
    `I saved "${title}" as a workflow, but its first run didn't finish cleanly, so I've left the schedule off rather than let it run unattended:`,
    `> ${reason.replaceAll('\n', '\n> ')}`,
    "Open the workflow from the program's details panel to review or edit it, then save again to have me check it once more.",
  ].join('\n\n');
  getDb()
    .insert(chatMessages)
    .values({ id: generateId(), sessionId, role: 'assistant', content, createdAt: timestamp() })
    .run();
}

type Outcome = 'verified' | 'retried' | 'gaveUp';

/** Undefined while the run has not ended. */
function judge(verification: Verification, runId: string, error?: string): Outcome | undefined {
  const run = readRun(runId);
  const reason = run && REASONS[run.status];
  if (!run || (!reason && run.status !== 'completed')) return undefined;
  const playbook = readPlaybook(verification.playbookId);
  // The owner has set the schedule himself meanwhile.
  if (playbook && playbook.trigger?.verifyRunId !== runId) return undefined;
  // A run of version 2 proves nothing about version 3, so an edit made meanwhile starts a new
  // rehearsal, counted from attempt 1 again. A cancelled run is not repeated and ends as a
  // failure.
  if (playbook && playbook.version !== run.playbookVersion && run.status !== 'cancelled') {
    verifyBeforeEnabling(verification);
    return 'retried';
  }
  // The engine's own error tells more than the general sentence, which stands in when the error is
  // missing or empty.
  if (reason) markVerificationFailed(verification, error || reason);
  else markVerified(verification);
  return reason ? 'gaveUp' : 'verified';
}

/** On the run's own channel: the end of a rehearsal is kept off the event bus, where hooks would hear it. */
function awaitVerdict(verification: Verification, runId: string): void {
  const onProgress: RunProgressListener = (event) => {
    if (event.type !== 'run_completed' && event.type !== 'run_failed' && event.type !== 'run_cancelled')
      return;
    // The listener takes itself off at the first ending event, so a run is judged once through
    // this channel.
    executionEngine.off(runChannel(runId), onProgress);
    // An error here is logged instead of being thrown into the engine, which is calling this
    // listener.
    try {
      judge(verification, runId, event.type === 'run_failed' ? event.error : undefined);
    } catch (err) {
      log.error({ err, runId }, 'The verdict of a verification run was not stored');
    }
  };
  executionEngine.on(runChannel(runId), onProgress);
}

async function attemptOnce(verification: Verification): Promise<void> {
  const { playbookId, workspaceId } = verification;
  try {
    const { runId } = await startRun({
      playbookId,
      workspaceId,
      mode: 'rehearsal',
      approvalPolicy: 'unattended',
    });
    // The run exists by now but is not yet set going. Its id and the listener have to be in place
    // first, or a run that ends quickly could go unheard or be turned away by judge as not the
    // current one.
    patchTrigger(playbookId, { verifyRunId: runId });
    awaitVerdict(verification, runId);
    executionEngine.startRun(runId);
  } catch (error) {
    // A run that cannot start is settled as a failure at once and uses up no further attempts.
    const why = error instanceof Error ? error.message : String(error);
    markVerificationFailed(verification, `The verification run could not start: ${why}`);
  }
}

/** Rehearses the playbook once with nobody there. Only a clean run of its present version turns the schedule on. */
export function verifyBeforeEnabling(verification: Verification, attempt = 1): void {
  const { playbookId } = verification;
  // Clearing the run id makes the verdict of an earlier run count for nothing. The mark is written
  // before the run is asked for, so closing the app in between leaves a trace for recovery.
  patchTrigger(playbookId, { pendingVerification: true, verifyAttempts: attempt, verifyRunId: undefined });
  // attemptOnce handles a failed start itself; what arrives here was thrown while that failure was
  // being recorded.
  attemptOnce(verification).catch((err: unknown) =>
    log.warn({ err, playbookId }, 'could not even start the verification run; boot recovery will retry'),
  );
}

function recover(
  verification: Verification,
  { verifyRunId: runId, verifyAttempts = 1 }: TriggerConfig,
): Outcome {
  if (runId) {
    // The run may have ended before the app closed without its verdict being stored, so the stored
    // status is judged first.
    const outcome = judge(verification, runId);
    if (outcome) return outcome;
    const status = readRun(runId)?.status;
    // The engine has taken it up again by itself.
    if (status && ACTIVE_RUN_STATUSES.has(status)) {
      // The listener from before the restart is gone, so a run that is still active needs a new
      // one.
      awaitVerdict(verification, runId);
      return 'retried';
    }
    // The old run has neither ended nor is it active, so it is cancelled before another attempt
    // may begin.
    executionEngine.cancelRun(runId);
  }
  // Attempt 1 leads to 2 and 2 to 3; a verification interrupted in its third attempt is given up.
  if (verifyAttempts < MAX_VERIFY_ATTEMPTS) {
    verifyBeforeEnabling(verification, verifyAttempts + 1);
    return 'retried';
  }
  markVerificationFailed(
    verification,
    `The verification run didn't finish after ${verifyAttempts} attempts — each time, the app closed before it could reach a verdict. Save it again once you can keep the app open through the check (usually a couple of minutes).`,
  );
  return 'gaveUp';
}

/** At the start, once the connections are back. Without a workspace it looks at all of them. */
export function recoverInterruptedVerifications(workspaceId?: string): Record<Outcome, number> {
  const { id, programId, workspaceId: workspace } = playbooks;
  // A trigger without the flag yields null in the query and is passed over, so settled playbooks
  // do not come up again.
  const pending = getDb()
    .select({ playbookId: id, workspaceId: workspace, title: name, programId, trigger: triggerColumn })
    .from(playbooks)
    .where(
      and(
        workspaceId ? eq(workspace, workspaceId) : undefined,
        sql`${triggerColumn} ->> 'pendingVerification'`,
      ),
    )
    .all();
  const counts = { verified: 0, retried: 0, gaveUp: 0 };
  for (const { trigger, programId: ofProgram, ...playbook } of pending) {
    // A playbook outside any program has no room, so its failure is logged but told to no chat.
    const sessionId = ofProgram ? roomRow(playbook.workspaceId, ofProgram)?.sessionId : undefined;
    // Each playbook is caught by itself, so one failure does not hold up the rest. It is missing
    // from the counts, which can then add up to less than the logged total.
    try {
      if (trigger) counts[recover({ ...playbook, sessionId }, trigger)]++;
    } catch (err) {
      log.warn({ err, playbookId: playbook.playbookId }, 'An interrupted verification was not taken up');
    }
  }
  if (pending.length > 0)
    log.info({ total: pending.length, ...counts }, 'recovered interrupted workflow verifications');
  return counts;
}
