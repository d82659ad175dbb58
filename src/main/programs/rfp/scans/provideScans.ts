import { programReporting } from '#main/contracts/feed.ts';
import { rfpCollection } from '#main/contracts/rfpCollection.ts';
import { rfpRuns } from '#main/contracts/rfpRuns.ts';
import { rfpSearch, type RfpSearch } from '#main/contracts/rfpSearch.ts';
import { provide } from '#main/contracts/service.ts';
import { scheduledScans } from '#main/contracts/triggeredWork.ts';
import { startRfpScan } from './admission.ts';
import { modelAllowance } from './collecting/allowance.ts';
import { stageManagedRfpRecords } from './collecting/observations.ts';
import { beginSearch, hasSearchedEnough } from './collecting/recorder.ts';
import { commitRfpScanRun, dispatchRfpScan, reconcileRfpScanForRun, stopDispatching } from './dispatch.ts';
import { commitRfpReductionRun } from './reducer/lease.ts';
import { runRfpReducer } from './reducer/runReducer.ts';
import { rfpRunSettlement } from './results/settlement.ts';
import { startDefaultScheduledRfp } from './scanGroups.ts';
import { reductionOfRun, tasksOfScan } from './scanRows.ts';
import { rfpScoutPackForPlaybook } from './scouts.ts';

/** The room's set-up tells the owner whether the search is under way, so it waits until the runs exist. */
const startFirstScan: RfpSearch['startRfpScan'] = async (workspaceId, products) => {
  const { scanId, runIds, errors } = await startRfpScan(workspaceId, { products });
  if (!scanId) return { runIds, error: errors.at(-1) ?? null };
  await dispatchRfpScan(workspaceId, scanId);
  const tasks = tasksOfScan(scanId);
  const unstarted = tasks.findLast(({ runId, error }) => !runId && error);
  return { runIds: tasks.flatMap(({ runId }) => runId ?? []), error: unstarted?.error ?? null };
};

export function provideScans(): () => void {
  const stops = [
    stopDispatching,
    provide(rfpRuns, {
      commitRfpScanRun,
      commitRfpReductionRun,
      reconcileRfpScanForRun,
      rfpRunSettlement,
      runRfpReducer,
      isReducerRun: (workspaceId, runId) => reductionOfRun(workspaceId, runId) !== undefined,
    }),
    provide(rfpCollection, {
      beginSearch,
      modelAllowance,
      hasSearchedEnough,
      stageAnswer: stageManagedRfpRecords,
      milestones: ({ workspaceId, runId }) => (runId ? rfpRunSettlement(workspaceId, runId) : null),
    }),
    provide(scheduledScans, { startDefaultScheduledRfp }),
    provide(rfpSearch, { startRfpScan: startFirstScan }),
    provide(programReporting, {
      reportsThroughRecords: (workspaceId, playbookId) =>
        rfpScoutPackForPlaybook(workspaceId, playbookId) !== null,
    }),
  ];
  return () => stops.forEach((stop) => stop());
}
