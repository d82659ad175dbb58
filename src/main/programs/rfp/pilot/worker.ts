/** Keeps every pilot moving: one cycle at a time, on a poll and sooner when a run of a pilot ends. */
import { eq, sql } from 'drizzle-orm';
import {
  getDb,
  rfpEmailMessages as messages,
  rfpEmailPilots as pilots,
  rfpEmailSchemaHealth,
  rfpEmailTasks as tasks,
} from '#main/db/index.ts';
import { gmailPilotTransport } from '#main/email/index.ts';
import { eventBus } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import { runPilot, type Cycle } from './cycle.ts';
import { recoverPilotTasks } from './tasks/directDraft.ts';

const log = createLogger('rfp-email');

/** The setup summary promises a search that is due "within the next minute". */
const RFP_EMAIL_POLL_MS = 30_000;
const RFP_EMAIL_CONNECTING_RETRY_MS = 5000;
const WAKE_DELAY_MS = 1000;
const NOT_READY = 'RFP email database is not ready';

let poll: NodeJS.Timeout | undefined;
let wake: NodeJS.Timeout | undefined;
let isCycling = false;
const connectingTries = new Map<string, number>();

/** Answers what stops it. */
export function startEmailPilotWorker(): () => void {
  if (poll) return stopEmailPilotWorker;
  const { ready, error } = rfpEmailSchemaHealth();
  if (!ready) {
    log.error(`[rfp-email] worker not started: ${error ?? NOT_READY}`);
    return stopEmailPilotWorker;
  }
  recoverPilotTasks();
  poll = setInterval(cycleUnattended, RFP_EMAIL_POLL_MS).unref();
  eventBus.on('run.completed', onRunEnded);
  eventBus.on('run.failed', onRunEnded);
  cycleUnattended();
  return stopEmailPilotWorker;
}

/** A cycle that is under way ends at its next step. */
function stopEmailPilotWorker(): void {
  clearInterval(poll);
  clearTimeout(wake);
  poll = wake = undefined;
  connectingTries.clear();
  eventBus.off('run.completed', onRunEnded);
  eventBus.off('run.failed', onRunEnded);
}

/** Over all pilots that are due, or over one workspace's whatever its back-off. */
export async function runEmailPilotCycle(
  workspaceId?: string,
  transport = gmailPilotTransport,
): Promise<void> {
  const { ready, error } = rfpEmailSchemaHealth();
  if (!ready) throw new Error(error ?? NOT_READY);
  if (isCycling) return;
  isCycling = true;
  const startedUnder = poll;
  const cycle: Cycle = {
    transport,
    connectingTries,
    ignoresBackOff: workspaceId !== undefined,
    comeBackSoon: () => wakeEmailPilotWorker(RFP_EMAIL_CONNECTING_RETRY_MS),
    isStopped: () => poll !== startedUnder,
  };
  try {
    const all = getDb()
      .select({ id: pilots.id })
      .from(pilots)
      .where(workspaceId === undefined ? undefined : eq(pilots.workspaceId, workspaceId))
      .orderBy(sql`rowid`)
      .all();
    for (const { id } of all) if (!cycle.isStopped()) await runPilot(id, cycle);
  } finally {
    isCycling = false;
  }
}

function cycleUnattended(): void {
  runEmailPilotCycle().catch((err: unknown) => log.warn({ err }, 'The email pilots could not be run'));
}

/** A cycle that is under way may have missed the cause, so another follows it. */
export function wakeEmailPilotWorker(delayMs = WAKE_DELAY_MS): void {
  if (!poll || wake) return;
  wake = setTimeout(() => {
    wake = undefined;
    if (isCycling) wakeEmailPilotWorker(delayMs);
    else cycleUnattended();
  }, delayMs).unref();
}

function rfpEmailRunWakes(runId: string): boolean {
  const db = getDb();
  const waiting =
    db.select({ id: messages.id }).from(messages).where(eq(messages.coordinatorRunId, runId)).get() ??
    db.select({ id: tasks.id }).from(tasks).where(eq(tasks.workflowRunId, runId)).get();
  return waiting !== undefined;
}

function onRunEnded({ runId }: { runId: string }): void {
  if (rfpEmailRunWakes(runId)) wakeEmailPilotWorker();
}
