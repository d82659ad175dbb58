import { setImmediate as nextTurn } from 'node:timers/promises';
import { getDb, getSetting, projects, runEpisodicMigration, upsertSetting } from '#main/db/index.ts';
import { backfillFeedItemCategories } from '#main/feed/index.ts';
import { createLogger } from '#main/log/index.ts';
import { autoConnectFetch, autoConnectFilesystem } from '#main/onboarding/index.ts';
import { backfillRfpOpportunities } from '#main/programs/rfp/index.ts';
import { DEFAULT_WORKSPACE_ID } from '#shared/workspace.ts';

const log = createLogger('migration');

/** Runs a task in a later turn of the event loop, after those that were queued before it. */
function queue(warning: string, task: () => void | Promise<void>): void {
  nextTurn()
    .then(task)
    .catch((err: unknown) => log.warn({ err }, warning));
}

/** Tries it once for an installation, whatever comes of it: what the owner has removed must not come back. */
function autoConnect(
  workspaceId: string,
  doneKey: string,
  connect: () => Promise<void>,
  warning: string,
): void {
  if (workspaceId !== DEFAULT_WORKSPACE_ID) return;
  if (getSetting(workspaceId, doneKey) === 'true') return;
  connect()
    .catch((err: unknown) => log.warn({ err }, warning))
    .then(() => upsertSetting(workspaceId, doneKey, 'true'))
    .catch((err: unknown) =>
      log.warn({ err, doneKey }, 'An automatic connection could not be marked as made'),
    );
}

/** Starts what brings a workspace's older data up to date, and returns at once. */
export function runDataMigrations(workspaceId: string): void {
  queue('Episodic memory migration failed (non-fatal — tried again at the next start)', () =>
    runEpisodicMigration(workspaceId),
  );
  autoConnect(
    workspaceId,
    'filesystem_autoconnect_v1',
    autoConnectFilesystem,
    'Startup filesystem auto-connect failed (non-fatal)',
  );
  queue('Feed category backfill failed (non-fatal — cards still readable unfiltered)', async () => {
    const count = await backfillFeedItemCategories();
    if (count > 0) log.info({ workspaceId, count }, 'Classified legacy feed cards');
  });
  queue('RFP domain backfill failed (non-fatal — cards unaffected)', () => {
    const { promoted, skipped } = backfillRfpOpportunities(workspaceId);
    if (promoted + skipped > 0) log.info({ workspaceId, promoted, skipped }, 'RFP domain backfill');
  });
  autoConnect(
    workspaceId,
    'fetch_autoconnect_v1',
    autoConnectFetch,
    'Startup fetch auto-connect failed (non-fatal)',
  );
}

export function migrateEveryWorkspace(): void {
  for (const { id } of getDb().select({ id: projects.id }).from(projects).all()) runDataMigrations(id);
}
