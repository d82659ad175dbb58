import { expect, it } from 'vitest';
import { getDb, timestamp, todos } from '#main/db/index.ts';
import { addRun } from '#main/rooms/workspace/activity/activity.fixture.ts';
import { HOME_ORIGIN } from '#shared/home/index.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { decisionStats } from './decisionStats.ts';
import { logFeedDecision, recordDecision } from './recordDecision.ts';

useTestDatabase();
const workspaceId = 'default';
const decision = { workspaceId, cardId: 'card', cardKind: 'todo', origin: HOME_ORIGIN };

it('measures decisions against what is still open, also where that has no card', () => {
  expect(decisionStats(workspaceId)).toMatchObject({
    decisions: 0,
    stillOpen: 0,
    clearanceRate: null,
    medianAgeAtDecisionMs: null,
    overrideRate: null,
    recommendationsShown: 0,
  });

  for (const ageAtDecisionMs of [30, 10, 40, 20])
    recordDecision({ ...decision, actionId: 'done', ageAtDecisionMs });
  recordDecision({ ...decision, actionId: 'bid', recommendedActionId: 'bid' });
  recordDecision({ ...decision, actionId: 'no_bid', recommendedActionId: 'bid', origin: 'elsewhere' });
  logFeedDecision({ workspaceId, cardType: 'artifact', actionTaken: 'open' });
  const todo = { workspaceId, title: 'Call Ope', createdAt: timestamp() };
  getDb()
    .insert(todos)
    .values([
      { ...todo, id: 'suggested', accepted: false },
      { ...todo, id: 'over', status: 'done' },
    ])
    .run();
  addRun('trial', '', 0, { status: 'awaiting_approval', mode: 'rehearsal' });

  expect(decisionStats(workspaceId)).toMatchObject({
    decisions: 7,
    stillOpen: 2,
    clearanceRate: 7 / 9,
    medianAgeAtDecisionMs: 30,
    overrideRate: 0.5,
    recommendationsShown: 2,
    fromStack: 5,
  });
  expect(decisionStats(workspaceId, timestamp(Date.now() + 1000)).decisions).toBe(0);
});
