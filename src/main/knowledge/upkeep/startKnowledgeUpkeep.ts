import { isNull } from 'drizzle-orm';
import { getDb, projects } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import { registerBackgroundJob } from '#main/models/index.ts';
import { runGapDistillSafe, startGapDistills } from '../gaps/recordGapSignal.ts';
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

/** Starts the nightly job, the letting go of lost documents and the search for gaps. Returns what stops them. */
export function startKnowledgeUpkeep(): () => void {
  let scheduled: string | undefined;
  const followFlags = () => {
    const wanted = workspacesInUse().filter(isLifecycleScheduled);
    if (wanted.join() !== scheduled) lifecycleScheduler.start(...wanted);
    scheduled = wanted.join();
  };
  followFlags();

  const stopDistills = startGapDistills();
  const stopJob = registerBackgroundJob(async () => {
    followFlags();
    for (const workspaceId of workspacesInUse()) {
      await runGapDistillSafe(workspaceId);
      // Only what needs no model: reading a changed document again costs money, and waits for a refresh.
      try {
        withdrawLostDocuments(workspaceId);
        flagOutdatedPages(workspaceId);
      } catch (err) {
        log.warn({ err, workspaceId }, 'The graph could not follow its documents (non-fatal)');
      }
    }
  });
  return () => {
    stopJob();
    stopDistills();
    lifecycleScheduler.stop();
  };
}
