/*
 * Checks the progress projection on a test database. One test covers the order of steps, their
 * repairs and the totals; the other covers when a stored final picture is returned and when it is
 * passed over. The helpers write rows for a single run straight into the tables.
 */
import { expect, test } from 'vitest';
import { getDb, repairEvents, runSteps, workflowRuns } from '#main/db/index.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { persistFinalExplainProgress, projectExplainProgress } from './explainProgress.ts';

useTestDatabase();

const explain = () => projectExplainProgress({ runId: 'r' });
/**
 * Has no condition and updates every row, which suits tests that store one run.
 */
const setRun = (fields: Partial<typeof workflowRuns.$inferInsert>) =>
  getDb().update(workflowRuns).set(fields).run();

function storeRun(): void {
  const playbookSnapshot = {
    planData: { steps: [{ id: 'find', goal: 'Find bids', toolName: 'web_search' }] },
  };
  const run = { id: 'r', workspaceId: 'w', agentId: 'a', startTime: '2026-01', playbookSnapshot };
  getDb()
    .insert(workflowRuns)
    .values({ ...run, status: 'step_running' })
    .run();
}

function storeRepair(stepId: string, attemptNumber: number, outcome: 'fixed' | 'still_failing'): void {
  const kind = {
    failureClass: 'api',
    mode: 'auto',
    strategy: 'retry',
    strategySource: 'tool_contract',
  } as const;
  const of = { runId: 'r', workspaceId: 'w', stepId, attemptNumber, eventId: stepId + attemptNumber };
  getDb()
    .insert(repairEvents)
    .values({ ...of, ...kind, outcome, failureReason: '', startedAt: '2026' })
    .run();
}

test('steps stand in the order of their start, each with its repairs', () => {
  expect(explain()).toBeNull();
  storeRun();
  const step = { runId: 'r', type: 'action' } as const;
  // Stored out of order on purpose. The two started steps sort by time; z stays before y because
  // rowid decides, not the id.
  getDb()
    .insert(runSteps)
    .values([
      { ...step, id: 'z', name: 'Third' },
      { ...step, id: 'y', name: 'Fourth' },
      { ...step, id: 'b', name: 'Second', status: 'awaiting_approval', startTime: '2026-03' },
      { ...step, id: 'a', name: 'First', status: 'repaired', startTime: '2026-02', planStepId: 'find' },
    ])
    .run();
  // The second attempt is stored first, so the expected chain proves the sorting by attempt
  // number.
  storeRepair('a', 2, 'fixed');
  storeRepair('a', 1, 'still_failing');
  // No step has this id, so the repair shows in no chain but counts in the totals: 3 repairs, 2 of
  // them fixed.
  storeRepair('gone', 1, 'fixed');
  const repairChain = [
    { summary: 'Tried retry (auto); still failing' },
    { summary: 'Auto-recovered via retry' },
  ];
  expect(explain()).toMatchObject({
    steps: [
      { goal: 'Find bids', toolName: 'web_search', status: 'repaired', repairChain },
      { goal: 'Second', awaitingApproval: { requestedAt: '2026-03' } },
      { goal: 'Third', ordinal: 2, repairChain: [] },
      { goal: 'Fourth' },
    ],
    totalRepairs: 3,
    successfulRepairs: 2,
    outstandingApprovals: 1,
  });
});

test('the picture of an end holds until the run is started again', () => {
  storeRun();
  setRun({ status: 'failed' });
  persistFinalExplainProgress('r');
  // Comes after the picture was taken, so the total stays 0.
  storeRepair('a', 1, 'fixed');
  expect(explain()).toMatchObject({ runStatus: 'failed', totalRepairs: 0 });
  // The stored picture says failed, which no longer matches, so the rows are read again.
  setRun({ status: 'interrupted' });
  expect(explain()).toMatchObject({ runStatus: 'interrupted', totalRepairs: 1 });
  setRun({ status: 'failed' });
  persistFinalExplainProgress('r');
  expect(explain()).toMatchObject({ totalRepairs: 1 });
  // The status matches but the other fields are missing; the record fails the schema and the live
  // count of 1 returns.
  setRun({ wesExplainProgressJson: { runStatus: 'failed' } });
  expect(explain()).toMatchObject({ totalRepairs: 1 });
});
