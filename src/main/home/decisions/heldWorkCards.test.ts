import { expect, it } from 'vitest';
import { addConnection } from '#main/connections/bridge/connectionRows.fixture.ts';
import { connections, getDb, hooks, llmUsage, timestamp, upsertSetting } from '#main/db/index.ts';
import { addPlaybook, WORKSPACE } from '#main/engine/preparation/preparation.fixture.ts';
import { holdWork, releaseWork } from '#main/lib/index.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { heldWorkCards } from './heldWorkCards.ts';

useTestDatabase();

const cards = () =>
  heldWorkCards(WORKSPACE, Date.now()).map(({ title, what, actions }) => [title, what, actions[0]?.label]);

function addSchedule(name: string): string {
  const [id, createdAt] = [`hook-${name}`, timestamp()];
  const of = { workspaceId: WORKSPACE, createdAt };
  addPlaybook({ id: name, name });
  getDb()
    .insert(hooks)
    .values({ ...of, id, name: `Auto: ${name}`, type: 'schedule', playbookId: name })
    .run();
  return id;
}

it('says once for each cause what waits for it, and how to end it', () => {
  expect(cards()).toEqual([]);
  addConnection(
    'mail',
    { transport: 'builtin', integrationId: 'google-workspace' },
    { status: 'needs_reauth' },
  );
  getDb().update(connections).set({ name: 'Gmail' }).run();
  const [quotes, orders, report] = ['Quotes', 'Orders', 'Report'].map(addSchedule);
  const signedOut = { cause: 'connection', causeId: 'mail', reason: 'Gmail has signed you out.' } as const;
  holdWork(WORKSPACE, { kind: 'hook', workId: quotes! }, signedOut);
  holdWork(WORKSPACE, { kind: 'hook', workId: orders! }, signedOut);
  holdWork(WORKSPACE, { kind: 'hook', workId: report! }, { cause: 'failures', reason: 'It failed.' });
  expect(cards()).toEqual([
    [
      'Sign in to Gmail again',
      'Gmail has signed you out. “Quotes” and “Orders” wait for it, and go on by themselves then.',
      'Sign in again',
    ],
  ]);

  releaseWork({ kind: 'hook', workId: quotes! });
  releaseWork({ kind: 'hook', workId: orders! });
  upsertSetting(WORKSPACE, 'monthly_budget_usd', '1');
  getDb()
    .insert(llmUsage)
    .values({
      id: 'u',
      workspaceId: WORKSPACE,
      model: 'm',
      provider: 'p',
      cost: 2,
      inputTokens: 1,
      outputTokens: 1,
      createdAt: timestamp(),
    } as never)
    .run();
  expect(cards()).toEqual([["This month's budget is used up", null, 'Raise the budget']]);
});
