/*
 * Runs the upkeep of each workspace that has it switched on, every night and after a distillation.
 * One cron job serves all the workspaces given to start, and each of them goes through a graph
 * refresh and then the sweeps of lifecycleService. Errors in a run end in the log, so callers need
 * not handle them.
 */
import { Cron } from 'croner';
import { getKnowledgeFlag } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import { refreshGraphIncremental } from '../refresh/graphRefresh.ts';
import { lifecycleService } from './lifecycleService.ts';

const log = createLogger('lifecycle-scheduler');

const NIGHTLY = '0 2 * * *';

export const isLifecycleScheduled = (workspaceId: string): boolean =>
  getKnowledgeFlag(workspaceId, 'knowledge.lifecycleScheduled');

/** Decides when the graph is groomed. */
export class LifecycleScheduler {
  #job: Cron | undefined;

  /** Replaces the nightly job by one for those of the workspaces that have it switched on. */
  start(...workspaceIds: string[]): void {
    // Comes first, so that a second start leaves no job running twice, and a start with no
    // scheduled workspace ends the old job.
    this.stop();
    const scheduled = workspaceIds.filter(isLifecycleScheduled);
    if (scheduled.length === 0) {
      log.debug('lifecycle-scheduler: flag off, not starting');
      return;
    }
    // Without the stamp lifecycleFloorMs answers the present time, and nothing would ever age.
    for (const workspaceId of scheduled) lifecycleService.ensureEnabledStamp(workspaceId);
    // The list of workspaces is fixed here, so a changed flag counts only after the next start.
    // With unref the waiting job does not keep the process alive.
    this.#job = new Cron(NIGHTLY, { unref: true }, () => {
      // Not awaited, so the runs of several workspaces overlap. No rejection is lost, because
      // runNightly catches its own.
      for (const workspaceId of scheduled) void this.runNightly(workspaceId);
    });
    log.info({ workspaceIds: scheduled }, 'lifecycle-scheduler: nightly job registered (02:00 daily)');
  }

  stop(): void {
    this.#job?.stop();
    this.#job = undefined;
  }

  /** Never fails. The refresh comes first, so that the sweeps do not retire what it is about to see again. */
  async runNightly(workspaceId: string): Promise<void> {
    log.info({ workspaceId }, 'lifecycle-scheduler: nightly run starting');
    try {
      const result = await refreshGraphIncremental(workspaceId);
      if (result.status !== 'skipped')
        log.info({ workspaceId, ...result }, 'lifecycle-scheduler: graph refresh done');
    } catch (err) {
      log.warn({ err, workspaceId }, 'lifecycle-scheduler: graph refresh threw (non-fatal)');
    }
    // A try of its own, so that the sweeps still run after a failed refresh.
    try {
      // Each sweep does its work before it returns its promise, so they run one after another in
      // this order. Claims archived by the decay are therefore already seen when pages are flagged
      // in the same night.
      const [decay, contradictions, pages, entities, memory] = await Promise.all([
        lifecycleService.decayConfidence(workspaceId),
        lifecycleService.reviewContradictions(workspaceId),
        lifecycleService.flagStaleProjections(workspaceId),
        lifecycleService.gcUnusedEntities(workspaceId),
        lifecycleService.decayAndGcMemoryItems(workspaceId),
      ]);
      const counts = {
        decayAffected: decay.affected,
        contradictionsFlagged: contradictions.flagged,
        staleFlagged: pages.flagged,
        entitiesArchived: entities.archived,
        memoryDecayed: memory.decayed,
        memoryArchived: memory.archived,
      };
      log.info({ workspaceId, ...counts }, 'lifecycle-scheduler: nightly run complete');
    } catch (err) {
      log.warn({ err, workspaceId }, 'lifecycle-scheduler: nightly run failed (non-fatal)');
    }
  }

  /** Never fails. */
  async runAfterDistillation(workspaceId: string): Promise<void> {
    try {
      // Read inside the try, so that a failure to read the flag is logged too.
      if (!isLifecycleScheduled(workspaceId)) return;
      const { flagged } = await lifecycleService.flagStaleProjections(workspaceId);
      log.info({ workspaceId, flagged }, 'lifecycle-scheduler: post-distillation stale flagging complete');
    } catch (err) {
      log.warn({ err, workspaceId }, 'lifecycle-scheduler: post-distillation flagging failed (non-fatal)');
    }
  }
}

export const lifecycleScheduler = new LifecycleScheduler();
