/*
 * Keeps authoring sessions in order for as long as the app runs. Starting it registers a health
 * watcher and a listener for completed runs, does each mending task once, and then repeats some of
 * them on timers. The tasks are walled off from one another, so a failure in one is logged and the
 * next still runs. The run listener works apart from the timers and has the output of a playbook's
 * first useful run judged. Disposing undoes the timers and both registrations.
 */
import { and, eq, inArray, isNotNull, lt } from 'drizzle-orm';
import { connectionHealthWatcher } from '#main/contracts/authoringHealth.ts';
import { provide } from '#main/contracts/service.ts';
import { authoringSessions, getDb, playbooks, timestamp, workflowRuns } from '#main/db/index.ts';
import { hasFoundNothing } from '#main/feed/index.ts';
import { eventBus } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import { AuthoringRequirementsSchema } from '#shared/schemas/authoringRequirements.ts';
import { OPEN_STATES } from '#shared/schemas/authoringSession.ts';
import { judgedAgainst, judgeRunOutput } from '../rehearsal/outputJudge.ts';
import { syncPendingTriggers } from './commitPromote.ts';
import {
  backfillConnectionIds,
  notifyConnectionHealthFlip,
  reconcileAllOpenSessions,
} from './connectionHealth.ts';
import { recoverStalePromotes } from './lease.ts';

const log = createLogger('authoring-bootstrap');

const DAY_MS = 24 * 60 * 60 * 1000;
const RECONCILE_INTERVAL_MS = 5 * 60 * 1000;
/**
 * With a lease of 20 seconds and a sweep each minute, a promotion that was cut short holds its
 * session for about 80 seconds at most while the timers run.
 */
const PROMOTE_SWEEP_INTERVAL_MS = 60 * 1000;
const SESSION_STALE_SWEEP_INTERVAL_MS = DAY_MS;
const SESSION_STALE_DAYS = 30;

/**
 * Abandons open sessions without activity for more than 30 days. `done` is the log message, which
 * tells the startup sweep from the daily one.
 */
function sweepStaleAuthoringSessions(done: string): void {
  const { state, lastActivityAt } = authoringSessions;
  const cutOff = timestamp(Date.now() - SESSION_STALE_DAYS * DAY_MS);
  const { changes: abandoned } = getDb()
    .update(authoringSessions)
    .set({ state: 'abandoned' })
    .where(and(inArray(state, [...OPEN_STATES]), lt(lastActivityAt, cutOff)))
    .run();
  if (abandoned > 0) log.info({ abandoned }, done);
}

/** A rehearsal only pretended. Each saved version is judged by the first real run that had something to report. */
async function judgeFirstRun(runId: string, playbookId: string, artifact: unknown): Promise<void> {
  const { workspaceId, description, version, requirementsSnapshotJson: requirements } = playbooks;
  // Finds nothing for a playbook that did not come from an authoring session, and such playbooks
  // are not judged.
  const playbook = getDb()
    .select({ workspaceId, description, version, requirements })
    .from(playbooks)
    .where(and(eq(playbooks.id, playbookId), isNotNull(playbooks.sourceAuthoringSessionId)))
    .get();
  // A run skipped here stores no verdict, so its version stays unjudged and a later run gets its
  // turn.
  if (!playbook || typeof artifact !== 'string' || hasFoundNothing(runId, artifact)) return;
  // The version is part of the match: a verdict on version 1 does not keep version 2 from being
  // judged.
  const isJudged = and(
    eq(workflowRuns.playbookId, playbookId),
    eq(workflowRuns.playbookVersion, playbook.version),
    isNotNull(workflowRuns.outputJudgeVerdictJson),
  );
  if (getDb().select({ id: workflowRuns.id }).from(workflowRuns).where(isJudged).get()) return;
  await judgeRunOutput({
    workspaceId: playbook.workspaceId,
    runId,
    artifact,
    sessionObjective: playbook.description,
    ...judgedAgainst(AuthoringRequirementsSchema.safeParse(playbook.requirements).data),
  });
}

function onRunCompleted({
  runId,
  playbookId,
  outputs,
}: {
  runId: string;
  playbookId: string;
  outputs?: unknown;
}) {
  // Only the first output is judged. The event bus does not wait for this promise, so its
  // rejection has to be caught here or it would go unhandled.
  judgeFirstRun(runId, playbookId, Array.isArray(outputs) ? outputs[0] : undefined).catch((err: unknown) =>
    log.warn({ err, runId }, 'output-judge background run failed'),
  );
}

/**
 * Catches only what `work` throws while it runs. A promise it returns is not awaited, so
 * asynchronous work must catch its own failures.
 */
function attempt(what: string, work: () => unknown): void {
  try {
    work();
  } catch (err) {
    log.warn({ err }, `${what} failed (non-fatal)`);
  }
}

/**
 * `unref` keeps these timers from holding the process open when nothing else is left to do.
 */
const every = (ms: number, what: string, work: () => unknown) =>
  setInterval(() => attempt(what, work), ms).unref();

/** Mends what the last process left half done, and keeps sessions in line with time and their connections. */
export function initAuthoringRuntime(): { dispose: () => void } {
  const withdraw = provide(connectionHealthWatcher, { notifyConnectionHealthFlip });
  eventBus.on('run.completed', onRunCompleted);
  attempt('recoverStalePromotes', recoverStalePromotes);
  // Also makes good the promise in promote.ts that a schedule which could not be started will
  // start with the next launch.
  attempt('trigger sync', syncPendingTriggers);
  attempt('connectionId backfill', () => {
    const count = backfillConnectionIds();
    if (count > 0) log.info({ count }, 'backfilled connectionId on legacy snapshots');
  });
  attempt('initial reconcileAllOpenSessions', reconcileAllOpenSessions);
  attempt('startup stale-session sweep', () =>
    sweepStaleAuthoringSessions('stale authoring sessions abandoned on startup'),
  );
  const timers = [
    every(RECONCILE_INTERVAL_MS, 'periodic reconcileAllOpenSessions', reconcileAllOpenSessions),
    // After a quick restart the lease of a promotion that was cut short has not run out yet.
    every(PROMOTE_SWEEP_INTERVAL_MS, 'recoverStalePromotes', recoverStalePromotes),
    every(SESSION_STALE_SWEEP_INTERVAL_MS, 'daily stale-session sweep', () =>
      sweepStaleAuthoringSessions('stale authoring sessions abandoned by daily sweep'),
    ),
  ];
  log.info('authoring runtime initialized');
  return {
    // `off` finds a listener by identity, which is why onRunCompleted is a named function and not
    // written inline.
    dispose() {
      for (const timer of timers) clearInterval(timer);
      eventBus.off('run.completed', onRunCompleted);
      withdraw();
    },
  };
}
