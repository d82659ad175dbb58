import { expect, test } from 'vitest';
import { upsertSetting } from '#main/db/index.ts';
import { recordGenerationUsage } from '#main/models/index.ts';
import { useModelStandIns } from '#main/models/models.fixture.ts';
import { toolContext } from '#main/tools/toolContext.fixture.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { reviewPlanTool } from './reviewPlanTool.ts';

useTestDatabase();
const { models } = useModelStandIns();

const draft = { name: 'Bids', steps: [{ id: 'a', name: 'Find', tool: null }] };

test('reviews once in a turn, and a call that could not be read does not count', async () => {
  const turn = toolContext();
  const review = (input: Record<string, unknown>) => reviewPlanTool.execute(input, turn);
  // A null step fails the input schema, so run is not reached and the count for this turn stays at
  // 0.
  expect(await review({ ...draft, steps: [null] })).toHaveProperty('error');
  models.reply(
    JSON.stringify({ issues: [{ severity: 'warning', code: 'semantic-other', message: 'Where?' }] }),
  );
  // Both calls share one trace. The first raises the count before it waits for the model, so the
  // second is refused.
  expect(await Promise.all([review(draft), review(draft)])).toMatchObject([
    { suggestions: [{ message: 'Where?' }], critique: { ran: true, issueCount: 1 } },
    { skipped: true, reason: 'already-called' },
  ]);
});

test('asks no model about an empty draft, nor over the budget', async () => {
  expect(await reviewPlanTool.execute({ name: ' ', steps: [] }, toolContext())).toMatchObject({
    static: { errors: expect.arrayContaining([expect.anything()]), suggestions: [] },
    critique: { ran: false, skipped: 'no-draft' },
  });
  const turn = toolContext();
  upsertSetting(turn.workspaceId, 'monthly_budget_usd', '1');
  recordGenerationUsage(turn.workspaceId, 'claude-haiku-4-5', 9_000_000, 0, 'other');
  expect(await reviewPlanTool.execute(draft, turn)).toMatchObject({ reason: 'budget' });
  // Covers both calls above, the empty draft and the one over the budget.
  expect(models.requests).toEqual([]);
});
