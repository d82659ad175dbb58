/*
 * Wraps the sweeps that age and retire knowledge, so that each can be called without handling
 * errors. Every sweeping method hands its work to one helper, which runs it, logs the counts and
 * turns a failure into zero counts. The ages rest on a stamp for each workspace, which has to be
 * set before anything can age.
 */
import { getSetting, timestamp, upsertSetting } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import { LIFECYCLE_ENABLED_AT_KEY } from './ageing.ts';
import {
  decayClaims,
  decayMemoryItems,
  disputeContradictions,
  flagProjectionsOfRetiredClaims,
  retireUnusedEntities,
} from './sweeps.ts';

const log = createLogger('lifecycle');

const LEASE_DAYS = 90;

async function sweep<Counts extends object>(
  name: keyof LifecycleService,
  details: { workspaceId: string; leaseDays?: number },
  nothing: Counts,
  work: () => Counts,
): Promise<Counts> {
  try {
    // Nothing is awaited before or after this call, so the work is finished when the caller
    // receives the promise.
    const counts = work();
    log.info({ ...details, ...counts }, `lifecycle: ${name} complete`);
    return counts;
  } catch (err) {
    log.warn({ err, ...details }, `lifecycle: ${name} failed (non-fatal)`);
    // Zero counts do not prove that nothing changed: batches committed before the failure stay.
    return nothing;
  }
}

/**
 * Keeps the graph and the volatile memory from growing stale, without deleting anything. A sweep is done
 * before any other task runs, and never fails: it then reports that it did nothing.
 */
export class LifecycleService {
  /** Notes when upkeep was first switched on. Ages count from then at the earliest. */
  ensureEnabledStamp(workspaceId: string, now: string = timestamp()): void {
    // Written only once. A later stamp would move the floor forward and make everything young
    // again.
    if (getSetting(workspaceId, LIFECYCLE_ENABLED_AT_KEY) === null) {
      upsertSetting(workspaceId, LIFECYCLE_ENABLED_AT_KEY, now);
    }
  }

  decayConfidence(workspaceId: string): Promise<{ affected: number }> {
    return sweep('decayConfidence', { workspaceId }, { affected: 0 }, () => ({
      affected: decayClaims(workspaceId),
    }));
  }

  /**
   * Counts claims, not groups: values of 30, 30 and 60 for one subject and predicate give 3.
   */
  reviewContradictions(workspaceId: string): Promise<{ flagged: number }> {
    return sweep('reviewContradictions', { workspaceId }, { flagged: 0 }, () => ({
      flagged: disputeContradictions(workspaceId),
    }));
  }

  flagStaleProjections(workspaceId: string): Promise<{ flagged: number }> {
    return sweep('flagStaleProjections', { workspaceId }, { flagged: 0 }, () => ({
      flagged: flagProjectionsOfRetiredClaims(workspaceId),
    }));
  }

  /**
   * The entities counted as archived get the status stale.
   */
  gcUnusedEntities(workspaceId: string, { leaseDays = LEASE_DAYS } = {}): Promise<{ archived: number }> {
    return sweep('gcUnusedEntities', { workspaceId, leaseDays }, { archived: 0 }, () => ({
      archived: retireUnusedEntities(workspaceId, leaseDays),
    }));
  }

  /**
   * The two counts do not overlap: an item that fades and is switched off in the same sweep counts
   * only as archived.
   */
  decayAndGcMemoryItems(
    workspaceId: string,
    { leaseDays = LEASE_DAYS } = {},
  ): Promise<{ decayed: number; archived: number }> {
    return sweep('decayAndGcMemoryItems', { workspaceId, leaseDays }, { decayed: 0, archived: 0 }, () =>
      decayMemoryItems(workspaceId, leaseDays),
    );
  }
}

export const lifecycleService = new LifecycleService();
