/*
 * Follows the cost of a model call from its price, through the run, chat, agent or room it is
 * attributed to, to the sums that the reports and the budget check draw from the stored rows. Some
 * tests record through recordUsage within nested withUsageAttribution scopes; others use spend,
 * which inserts rows at chosen times and bypasses pricing and scopes. Both end in the llmUsage
 * table. The tests of the last turn stand apart: they store chat messages and read prices from the
 * traces in them.
 */
import { setTimeout as wait } from 'node:timers/promises';
import { beforeEach, describe, expect, test } from 'vitest';
import {
  chatMessages,
  chatSessions,
  getDb,
  getSqlite,
  llmUsage,
  timestamp,
  upsertSetting,
  workflowRuns,
} from '#main/db/index.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { useModelStandIns } from '../models.fixture.ts';
import { llmGateway } from '../gateway/llmGateway.ts';
import { costByRun, costBySession, costByTaskKind, spendByDay, spendSummary } from './costReports.ts';
import { extractTraceCost, lastTurnCost } from './lastTurnCost.ts';
import { checkMonthlyBudget, withinBudget } from './monthlyBudget.ts';
import { recordGenerationUsage, recordUsage, type CallUsage } from './recordUsage.ts';
import { withUsageAttribution } from './usageAttribution.ts';

useTestDatabase();

const call = { workspaceId: 'w', model: 'claude-haiku-4-5', inputTokens: 1000, outputTokens: 200 };
/**
 * In US dollars: 1000 input tokens at 1 dollar per million and 200 output tokens at 5 dollars per
 * million make 0.001 each.
 */
const CALL_COST = 0.002;

const rows = () =>
  getDb()
    .select()
    .from(llmUsage)
    .all()
    .map(({ runId, sessionId, agentId, roomId }) => [runId, sessionId, agentId, roomId]);

/** Records one call as if at another time. */
function spend(cost: number, at: Date | string, whom: Partial<typeof llmUsage.$inferInsert> = {}): void {
  const createdAt = timestamp(new Date(at));
  // The fields of whom are spread last, so a test can also replace the workspace or the usage
  // type.
  getDb()
    .insert(llmUsage)
    .values({ ...call, id: crypto.randomUUID(), cost, createdAt, ...whom })
    .run();
}

describe('whom a call serves', () => {
  const chat = { sessionId: 's', agentId: 'a' };
  const run = { runId: 'r', sessionId: null, roomId: 'room' };

  // Undefined and null differ in a scope: the run leaves out agentId and inherits a, but sets
  // sessionId to null and so leaves the chat.
  test.each([
    ['a call in a chat', {}, [null, 's', 'a', null]],
    ['a run started in the chat', run, ['r', null, 'a', 'room']],
    ['a room named inside the chat', { roomId: 'other' }, [null, 's', 'a', 'other']],
  ])('%s', (_what, scope, expected) => {
    withUsageAttribution(chat, () => withUsageAttribution(scope, () => recordUsage(call)));
    expect(rows()).toEqual([expected]);
  });

  // In a call, unlike in a scope, null counts as not given and falls back to the scope. Run x
  // differs from the surrounding r, so session, agent and room are dropped along with it. An
  // upkeep type ignores the scope altogether and keeps just what the call names.
  test.each<[string, Partial<CallUsage>, (string | null)[]]>([
    ['another run takes nothing of the run around it', { runId: 'x' }, ['x', null, null, null]],
    ['the same run does', { runId: 'r' }, ['r', null, 'a', 'room']],
    ['null is no name', { runId: null, agentId: null }, ['r', null, 'a', 'room']],
    ['upkeep serves the workspace', { usageType: 'feed_rank' }, [null, null, null, null]],
    ['unless it says otherwise', { usageType: 'feed_rank', roomId: 'y' }, [null, null, null, 'y']],
  ])('%s', (_what, named, expected) => {
    withUsageAttribution({ ...chat, ...run }, () => recordUsage({ ...call, ...named }));
    expect(rows()).toEqual([expected]);
  });

  test('work that goes on side by side stays apart', async () => {
    const work = (runId: string, before: Promise<void>) =>
      withUsageAttribution({ runId }, async () => {
        // The recording happens after withUsageAttribution has already returned its promise, so
        // the scope has to survive the await.
        await before;
        recordUsage(call);
      });
    // Makes the order certain: slow waits until quick has stored its row, so both scopes are open
    // at the same time and slow resumes last.
    const quickIsDone = Promise.withResolvers<void>();
    const quick = work('quick', wait(1)).then(quickIsDone.resolve);
    const both = [work('slow', quickIsDone.promise), quick];
    // Runs outside both scopes while they are still waiting, hence the first row, which has no
    // run.
    recordUsage(call);
    await Promise.all(both);
    expect(rows().map(([runId]) => runId)).toEqual([null, 'quick', 'slow']);
  });
});

test('a row that cannot be stored never fails the call', () => {
  // Without the table the insert throws. The price is computed before the insert, so it is still
  // returned.
  getSqlite().exec('DROP TABLE llm_usage');
  expect(recordUsage(call)).toBeCloseTo(CALL_COST, 9);
  expect(() => recordGenerationUsage('w', 'gpt-1', 1, 1, 'plan_critique')).not.toThrow();
});

describe('cost reports', () => {
  const { models } = useModelStandIns();

  test('after twenty streamed calls they agree with what the vendors count, to the cent', async () => {
    // Dollars per million tokens as the vendors publish them: input, output, cache read, cache write.
    const vendors = [
      { model: 'claude-sonnet-5', rates: [2, 10, 0.2, 2.5] },
      { model: 'gpt-6-sol', rates: [2, 10, 0.2, 2.5] },
      { model: 'gemini-3.1-pro-preview', rates: [2, 12, 0.2, 0] },
      { model: 'claude-haiku-4-5', rates: [1, 5, 0.1, 1.25] },
    ];
    let billed = 0;
    for (let index = 0; index < 20; index++) {
      const { model, rates } = vendors[index % vendors.length]!;
      const usage = {
        inputTokens: 10_000 + 777 * index,
        outputTokens: 3000 + 55 * index,
        cacheReadInputTokens: 20_000 + index,
        cacheCreationInputTokens: rates[3] ? 5000 - index : 0,
      };
      // Pairs counts with rates by position, so the keys of usage must stay in the order of rates:
      // input, output, cache read, cache write.
      const tokens = Object.values(usage);
      // For the first call: 10,000 × 2 + 3000 × 10 + 20,000 × 0.2 + 5000 × 2.5 = 66,500, divided
      // by a million, is 0.0665 dollars.
      billed += tokens.reduce((sum, count, kind) => sum + (count * rates[kind]!) / 1_000_000, 0);
      models.reply('Done.', { usage });

      // The calls name a chat but no run. The report by chat leaves out rows with a run, so its
      // total could not match the others if one were set here.
      await withUsageAttribution({ sessionId: `chat-${index % 3}` }, async () => {
        for await (const chunk of llmGateway.stream({ model, messages: [{ role: 'user', content: 'Go' }] })) {
          if (chunk.type === 'usage')
            recordUsage({ ...chunk, workspaceId: 'w', model, usageType: 'run_agent' });
        }
      });
    }

    const total = (costs: { totalCost: number }[]) =>
      costs.reduce((sum, { totalCost }) => sum + totalCost, 0);
    const { today, all } = spendSummary('w');
    const reported = [
      today,
      all,
      total(costBySession('w', 20)),
      total(costByTaskKind('w', 30)),
      spendByDay('w', 30)[0]!.total,
    ];
    // Keeps the comparison below from passing on sums that are close to zero.
    expect(billed).toBeGreaterThan(1);
    for (const cost of reported) expect(cost).toBeCloseTo(billed, 6);
    expect(models.requests).toHaveLength(20);
  });

  test('periods begin at midnight where the owner is', () => {
    // Months count from zero, so this is 10 March, half past midnight. Each amount is a power of
    // two, so a sum tells which rows it holds: the week's 3 is 1 + 2, and the month's 7 adds the
    // 4.
    const now = new Date(2026, 2, 10, 0, 30);
    spend(1, new Date(2026, 2, 10, 0, 10));
    spend(2, new Date(2026, 2, 9, 23, 50));
    spend(4, new Date(2026, 2, 1, 0, 0));
    spend(8, new Date(2026, 1, 28, 23, 59));
    spend(16, now, { workspaceId: 'other' });
    expect(spendSummary('w', now)).toEqual({ today: 1, week: 3, month: 7, all: 15 });
    // Ten days back from 10 March, today included, begin on 1 March, and the row at exactly
    // midnight still counts. Days without spend are left out.
    expect(spendByDay('w', 10, now)).toEqual([
      { date: '2026-03-01', total: 4 },
      { date: '2026-03-09', total: 2 },
      { date: '2026-03-10', total: 1 },
    ]);
  });

  test('runs and chats share nothing, and are named after they are gone', () => {
    const db = getDb();
    const session = { workspaceId: 'w', createdAt: '2026-01-01', updatedAt: '2026-01-01' };
    db.insert(chatSessions)
      .values({ ...session, id: 's', title: 'Signs' })
      .run();
    db.insert(workflowRuns)
      .values({ id: 'r', workspaceId: 'w', agentId: 'a', playbookName: 'Weekly', startTime: '2026-01-01' })
      .run();
    // A blank playbook name counts as none, so the report falls back to the task title.
    const task = { playbookName: '', taskTitle: 'Question about a card', startTime: '2025-12-31' };
    db.insert(workflowRuns)
      .values({ id: 'task', workspaceId: 'w', agentId: 'a', ...task })
      .run();
    spend(1, '2026-01-31', { runId: 'task' });
    // Carries both a run and a chat: it adds to the 3 dollars of r and is missing from the 8 of s.
    spend(1, '2026-02-01', { runId: 'r', sessionId: 's' });
    spend(2, '2026-02-04', { runId: 'r' });
    // No such run is stored, so the report shows the time of its latest call as the start.
    spend(4, '2026-02-02', { runId: 'gone' });
    spend(8, '2026-02-01', { sessionId: 's' });
    spend(16, '2026-02-03', { sessionId: 'gone' });
    spend(32, '2026-02-09', { runId: 'r', workspaceId: 'other' });

    expect(costByRun('w', 20)).toEqual([
      {
        runId: 'r',
        playbookName: 'Weekly',
        totalCost: 3,
        inputTokens: 2000,
        outputTokens: 400,
        startTime: '2026-01-01',
      },
      expect.objectContaining({
        runId: 'gone',
        playbookName: '(unknown)',
        startTime: '2026-02-02T00:00:00.000Z',
      }),
      expect.objectContaining({ runId: 'task', playbookName: task.taskTitle }),
    ]);
    expect(costByRun('w', 1)).toHaveLength(1);
    expect(costBySession('w', 20)).toMatchObject([
      { sessionId: 'gone', title: '(deleted chat)', totalCost: 16, callCount: 1 },
      { sessionId: 's', title: 'Signs', totalCost: 8, latestAt: '2026-02-01T00:00:00.000Z' },
    ]);
  });

  test('what calls were for, the dearest first', () => {
    // Thirty days before this is noon UTC on 1 March, not midnight. The 9 dollars from the start
    // of that day fall outside; counted, they would put judge first.
    const now = Date.parse('2026-03-31T12:00:00Z');
    spend(1, '2026-03-30', { usageType: 'judge' });
    spend(2, '2026-03-02');
    spend(9, '2026-03-01', { usageType: 'judge' });
    expect(costByTaskKind('w', 30, now)).toMatchObject([
      { taskKind: 'unclassified', totalCost: 2, callCount: 1 },
      { taskKind: 'judge', totalCost: 1 },
    ]);
  });
});

// Spending exactly the budget already blocks, while 24.99 of 25 is merely logged as a warning.
// Zero, negative and unreadable budgets count as none set.
test.each([
  [25, 24.99, undefined],
  [25, 25, 'Monthly budget of $25.00 exceeded (spent $25.0000)'],
  [0, 99, undefined],
  [-5, 99, undefined],
  ['abc', 99, undefined],
])('a budget of %s with %s spent this month says %s', (budget, spent, message) => {
  upsertSetting('w', 'monthly_budget_usd', `${budget}`);
  spend(spent, new Date());
  // One second before this month began. If it were counted, the 25 dollar budget would be exceeded
  // in the first case too.
  spend(100, new Date(new Date().getFullYear(), new Date().getMonth(), 1, 0, 0, -1));
  expect(withinBudget('w')).toBe(message === undefined);
  const check = () => checkMonthlyBudget('w');
  if (message) expect(check).toThrow(expect.objectContaining({ code: 'FORBIDDEN', message }));
  else expect(check).not.toThrow();
});

describe('the last turn', () => {
  const turn = (costUsd: unknown) => ({ type: 'cost_update', costUsd });

  beforeEach(() => {
    const session = { workspaceId: 'w', createdAt: '2026-01-01', updatedAt: '2026-01-01' };
    getDb()
      .insert(chatSessions)
      .values([
        { ...session, id: 's' },
        { ...session, id: 'elsewhere', workspaceId: 'other' },
      ])
      .run();
  });

  function say(
    sessionId: string,
    minute: number,
    executionTrace: Record<string, unknown>[],
    role = 'assistant',
  ) {
    // The minute makes both the id and the time, so each message needs its own, with two digits to
    // keep the times in order as text.
    getDb()
      .insert(chatMessages)
      .values({
        id: `m${minute}`,
        sessionId,
        role: role as 'assistant',
        createdAt: `2026-01-01T00:${minute}`,
        executionTrace,
      })
      .run();
  }

  test('is the newest answer with a price', () => {
    // Within a trace the last price wins, so this answer cost 2, not 1 or 3. The later messages
    // are passed over for having no price, coming from the user or belonging to another workspace.
    say('s', 10, [turn(1), turn(2), { type: 'done' }]);
    say('s', 11, []);
    say('s', 12, [turn(9)], 'user');
    say('elsewhere', 13, [turn(9)]);
    expect(lastTurnCost('w')).toEqual({
      costUsd: 2,
      messageId: 'm10',
      sessionId: 's',
      createdAt: '2026-01-01T00:10',
    });
    // Adds 29 answers without a price. With the one at minute 11 they fill the 30 messages
    // searched, so the priced one at minute 10 is no longer reached.
    for (let minute = 20; minute < 49; minute++) say('s', minute, []);
    expect(lastTurnCost('w')).toEqual({ costUsd: null, messageId: null, sessionId: null, createdAt: null });
  });

  // A price given as a string is skipped in favour of the earlier number, and an entry without the
  // cost_update type does not count.
  test.each([
    [[turn(1), null, 'x', turn('2')], 1],
    [[{ costUsd: 3 }], null],
    [{ costUsd: 3 }, null],
    [undefined, null],
  ])('a trace of %j cost %s', (trace, cost) => expect(extractTraceCost(trace)).toBe(cost));
});
