import { countNewOpportunities, landingPlaybooks } from '#main/programs/rfp/index.ts';
import { getProgramFlag } from '#main/lib/index.ts';
import { coarseRunPhase } from '#main/rooms/requests/index.ts';
import { countStagedBySource } from '#main/rooms/moments/index.ts';
import { isActiveRun, newestRuns } from '#main/rooms/workspace/index.ts';
import type { FirstRunSnapshot } from '#shared/feed/index.ts';

const FIRST_RUN_STALE_MS = 24 * 3_600_000;

/** The search is only scoring once none of its runs is still looking. */
function phaseOf(active: readonly { id: string }[]): FirstRunSnapshot['phase'] {
  const phases = active.map(({ id }) => coarseRunPhase(id));
  if (phases.every((phase) => phase === null)) return null;
  return phases.every((phase) => phase === 'scoring') ? 'scoring' : 'searching';
}

/** Null where no search is under way and none has completed lately. */
export function firstRunSnapshot(workspaceId: string): FirstRunSnapshot | null {
  const runs = landingPlaybooks(workspaceId)
    .flatMap(({ playbookId }) => newestRuns(workspaceId, [playbookId], 1))
    .filter((run) => isActiveRun(run) || run.status === 'completed');
  const byStart = runs.toSorted((one, other) => one.startTime.localeCompare(other.startTime));
  const [earliest, newest] = [byStart[0], byStart.at(-1)];
  if (!earliest || !newest) return null;
  const active = runs.filter(isActiveRun);
  const running = active.length > 0;
  if (!running && Date.now() - Date.parse(newest.startTime) > FIRST_RUN_STALE_MS) return null;
  return {
    runId: (active[0] ?? newest).id,
    running,
    phase: phaseOf(active),
    found: countNewOpportunities(workspaceId, earliest.startTime),
    startTime: earliest.startTime,
    succeeded: !running,
    ...(getProgramFlag(workspaceId, 'programs.scanShow') && {
      perSource: countStagedBySource(workspaceId, 'opportunities', runs),
    }),
  };
}
