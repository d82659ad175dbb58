/*
 * Measures how long one new fact holds the main loop, and how long the whole pass takes, when it
 * touches all 500 opportunities. A throwaway workspace is filled in one transaction, then the
 * qualification is switched on and started, and capturing 'night work' sets it off. The newest
 * state event is polled until it is an 'impact', which marks the end, and the gaps between polls
 * show the holds.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setImmediate as nextTurn, setTimeout as sleep } from 'node:timers/promises';
import { closeDb, getDb, openWorkspaceDatabase } from '#main/db/index.ts';
import { captureStateEntity, listStateEvents } from '#main/knowledge/index.ts';
import { setProgramFlag } from '#main/lib/index.ts';
import { startQualification } from '#main/programs/rfp/opportunities/qualification.ts';
import { addOpportunity } from '#main/programs/rfp/proposals/proposals.fixture.ts';
import type { Figure } from './measuring.ts';

const workspaceId = 'default';

/** How long a changed fact holds the main loop, with 500 opportunities of 50 requirements and 500 facts. */
export async function run(): Promise<Figure[]> {
  const folder = mkdtempSync(join(tmpdir(), 'tavrin-bench-'));
  // Does nothing until the qualification starts, so the finally block can call it even when the
  // filling fails.
  let stop = () => {};
  try {
    openWorkspaceDatabase(join(folder, 'workspace.db'), { appVersion: '1.0.0' });
    const capture = (name: string) =>
      captureStateEntity({ workspaceId, type: 'capability', name, authority: 'user_confirmed' });
    getDb().transaction(() => {
      for (let n = 0; n < 500; n++) {
        capture(`service line ${n}`);
        const requirements = Array.from({ length: 50 }, (_, place) => ({
          text: `The contractor shall provide ${place ? `service line ${n + place}` : 'night work'} at every site named in the schedule, and report on it monthly.`,
          mandatory: true,
        }));
        addOpportunity({}, requirements);
      }
    });
    // What the filling has left to do, such as its log, is not measured.
    await sleep(1000);
    setProgramFlag(workspaceId, 'programs.stateFirstQualification', true);
    stop = startQualification();
    const start = performance.now();
    capture('night work');
    let last = performance.now();
    let longest = last - start;
    // After 60 seconds the loop gives up, and the pass then reports at least 60,000 ms, well over
    // its limit.
    while (listStateEvents(workspaceId, 1)[0]?.eventType !== 'impact' && last - start < 60_000) {
      await nextTurn();
      // Waiting work runs during the turn, so the gap is its hold plus the cost of the poll
      // itself.
      longest = Math.max(longest, performance.now() - last);
      last = performance.now();
    }
    return [
      { name: 'the longest hold while all are weighed', value: longest, unit: 'ms', limit: 50 },
      { name: 'the whole pass, writing every requirement', value: last - start, unit: 'ms', limit: 15_000 },
    ];
  } finally {
    stop();
    closeDb();
    rmSync(folder, { recursive: true, force: true });
  }
}
