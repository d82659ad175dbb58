import { isNull } from 'drizzle-orm';
import { getDb, projects } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import { registerBackgroundJob } from '#main/models/index.ts';
import { runGapDistillSafe, startGapDistills } from '../gaps/recordGapSignal.ts';
import { changedMaterials, refreshGraphIncremental } from '../refresh/graphRefresh.ts';
import { withdrawLostDocuments } from '../refresh/withdrawal.ts';
import { flagOutdatedPages } from '../wiki/duePages.ts';
import { isLifecycleScheduled, lifecycleScheduler } from './lifecycleScheduler.ts';

const log = createLogger('knowledge-upkeep');

const workspacesInUse = (): string[] =>
  getDb()
    .select({ id: projects.id })
    .from(projects)
    .where(isNull(projects.archivedAt))
    .all()
    .map(({ id }) => id);

/**
 * Keeps the graph from telling what the documents no longer say. `tried` holds the versions that a model has
 * been given, so that one which it cannot read is not paid for every quarter of an hour.
 */
export async function followDocuments(workspaceId: string, tried: Set<string>): Promise<void> {
  withdrawLostDocuments(workspaceId);
  flagOutdatedPages(workspaceId);
  const versions = changedMaterials(workspaceId).map(({ refId, version }) => `${refId} ${version}`);
  if (versions.every((version) => tried.has(version))) return;
  const { status, reason } = await refreshGraphIncremental(workspaceId, { onlyKnown: true });
  if (status !== 'skipped' || reason === 'nothing_new') for (const version of versions) tried.add(version);
}

/** Starts the nightly job, the following of changed documents and the search for gaps. Returns what stops them. */
export function startKnowledgeUpkeep(): () => void {
  let scheduled: string | undefined;
  const followFlags = () => {
    const wanted = workspacesInUse().filter(isLifecycleScheduled);
    if (wanted.join() !== scheduled) lifecycleScheduler.start(...wanted);
    scheduled = wanted.join();
  };
  followFlags();

  const tried = new Set<string>();
  const stopDistills = startGapDistills();
  const stopJob = registerBackgroundJob(async () => {
    followFlags();
    for (const workspaceId of workspacesInUse()) {
      await runGapDistillSafe(workspaceId);
      await followDocuments(workspaceId, tried).catch((err: unknown) =>
        log.warn({ err, workspaceId }, 'The graph could not follow its documents (non-fatal)'),
      );
    }
  });
  return () => {
    stopJob();
    stopDistills();
    lifecycleScheduler.stop();
  };
}
