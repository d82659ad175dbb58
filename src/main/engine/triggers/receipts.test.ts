/*
 * Checks that marking runs as deleted keeps their dependency receipts and only notes the time on
 * them. Two runs of one playbook are prepared and one is marked, so the other shows that nothing
 * else is touched.
 */
import { expect, it } from 'vitest';
import { dependencyReceipts, getDb } from '#main/db/index.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { prepareRun } from '../preparation/prepareRun.ts';
import { addPlaybook, planOf, WORKSPACE } from '../preparation/preparation.fixture.ts';
import { markRunDeleted } from '#main/runtime/library/playbooks/receipts.ts';

useTestDatabase();

it('keeps the receipts of deleted runs and marks them', async () => {
  addPlaybook({ planData: planOf({ title: 'Write' }) });
  const request = { playbookId: 'playbook', workspaceId: WORKSPACE, mode: 'unattended' } as const;
  const gone = await prepareRun(request);
  const kept = await prepareRun(request);
  const deletedAt = '2026-03-02T09:00:00.000Z';
  markRunDeleted([gone.runId], deletedAt);
  // An empty list must mark nothing, or the kept run's `runDeletedAt` would not stay null.
  markRunDeleted([]);
  const { runId, runDeletedAt } = dependencyReceipts;
  const receipts = getDb().select({ runId, runDeletedAt }).from(dependencyReceipts).all();
  expect(receipts).toEqual([
    { runId: gone.runId, runDeletedAt: deletedAt },
    { runId: kept.runId, runDeletedAt: null },
  ]);
});
