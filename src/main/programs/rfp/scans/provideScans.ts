/*
 * Connects scans for bids to the engine and to the contracts that other code calls. provideScans
 * registers the hosts, the reducer's executor and the services, and returns one function that
 * undoes them. When a run is admitted it is bound to its search task or its reduction; later
 * changes of that run cause the scan's state to be derived again. startFirstScan goes the other
 * way: it admits a scan, dispatches it and reports the runs that came of it.
 */
import { programReporting } from '#main/contracts/feed.ts';
import { rfpCollection } from '#main/contracts/rfpCollection.ts';
import { provide } from '#main/contracts/service.ts';
import { registerHookHost, registerRunExecutor, registerRunHost, type RunHost } from '#main/engine/index.ts';
import { type ProgramSearch } from '#main/rooms/definitions/index.ts';
import { startRfpScan } from './admission.ts';
import { modelAllowance } from './collecting/allowance.ts';
import { stageManagedRfpRecords } from './collecting/observations.ts';
import { beginSearch, hasSearchedEnough } from './collecting/recorder.ts';
import { commitRfpScanRun, dispatchRfpScan, reconcileRfpScanForRun, stopDispatching } from './dispatch.ts';
import { executeRfpReducer } from './reducer/executeRfpReducer.ts';
import { commitRfpReductionRun } from './reducer/lease.ts';
import { rfpRunSettlement } from './results/settlement.ts';
import { startDefaultScheduledRfp } from './scanGroups.ts';
import { reductionOfRun, tasksOfScan } from './scanRows.ts';
import { rfpScoutPackForPlaybook } from './scouts.ts';

/** The room's set-up tells the owner whether the search is under way, so it waits until the runs exist. */
export const startFirstScan: ProgramSearch['start'] = async (workspaceId, products) => {
  const { scanId, runIds, errors } = await startRfpScan(workspaceId, { products });
  // Without a scan there is nothing to dispatch, so the last admission error is what the caller
  // gets.
  if (!scanId) return { runIds, error: errors.at(-1) ?? null };
  await dispatchRfpScan(workspaceId, scanId);
  const tasks = tasksOfScan(scanId);
  // Only a task that has an error and no run counts here. One whose run exists did start, whatever
  // its error says.
  const unstarted = tasks.findLast(({ runId, error }) => !runId && error);
  return { runIds: tasks.flatMap(({ runId }) => runId ?? []), error: unstarted?.error ?? null };
};

/** The scans as the engine knows them. */
const scanHost: RunHost = {
  admit({ id: runId, workspaceId, playbookId }, { rfpScanTaskId: taskId, rfpScanReductionId: reductionId }) {
    const run = { workspaceId, playbookId, runId };
    // Both commits belong to the creation of the run: commitRfpReductionRun throws when its
    // reservation no longer holds, so that the run is not admitted.
    if (taskId) commitRfpScanRun({ ...run, taskId });
    if (reductionId) commitRfpReductionRun({ ...run, reductionId });
  },
  settlement: ({ id, workspaceId }) => rfpRunSettlement(workspaceId, id),
  changed: ({ id, workspaceId }) => reconcileRfpScanForRun(workspaceId, id),
};

export function provideScans(): () => void {
  const stops = [
    stopDispatching,
    registerRunHost(scanHost),
    registerRunExecutor({
      // Claims just the runs that have a reduction; the others are not for this executor.
      isFor: ({ id, workspaceId }) => reductionOfRun(workspaceId, id) !== undefined,
      execute: executeRfpReducer,
    }),
    registerHookHost({ startInstead: startDefaultScheduledRfp }),
    provide(rfpCollection, {
      beginSearch,
      modelAllowance,
      hasSearchedEnough,
      stageAnswer: stageManagedRfpRecords,
      milestones: ({ workspaceId, runId }) => (runId ? rfpRunSettlement(workspaceId, runId) : null),
    }),
    provide(programReporting, {
      reportsThroughRecords: (workspaceId, playbookId) =>
        rfpScoutPackForPlaybook(workspaceId, playbookId) !== null,
    }),
  ];
  // Stops run in the order of the list, so dispatching ends before the hosts are taken away.
  return () => stops.forEach((stop) => stop());
}
