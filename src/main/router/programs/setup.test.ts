/*
 * Checks budgets and account choices through the assembled router, so schemas, handlers and room
 * code run together against a test database.
 */
import { expect, it } from 'vitest';
import { addRoom } from '#main/rooms/definitions/room.fixture.ts';
import { askRoom, requestReaches, useRoomRuns } from '#main/rooms/requests/roomRuns.fixture.ts';
import { addAccount, addSetup, planOf, sourceOf } from '#main/rooms/setup/setup.fixture.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { programsRouter } from './index.ts';

useTestDatabase();
const { models } = useRoomRuns();
/**
 * Calls procedures in this process with an empty context; inputs are still checked.
 */
const programs = programsRouter.createCaller({});

it('pauses a request that the budget cannot pay for, and goes on with it when the owner raises the limit', async () => {
  const room = addRoom();
  await programs.setRoomBudget({ ...room, monthlyLimitCredits: 0.5 });
  const request = askRoom(room, 'Which orders are late?');
  expect((await requestReaches(room, request, 'paused')).error).toContain('This room has 0.50 credits left');
  // A raise that is still too small resumes the run, which must end up paused again.
  await programs.setRoomBudget({ ...room, monthlyLimitCredits: 0.6 });
  await requestReaches(room, request, 'paused');
  // The model was not asked, so the budget check came before any spending.
  expect(models.requests).toEqual([]);

  // Must be ready before the next raise, because setRoomBudget itself resumes paused runs.
  models.reply('None is late.');
  await programs.setRoomBudget({ ...room, monthlyLimitCredits: 50 });
  await requestReaches(room, request);
  expect((await programs.roomBudget(room)).spentCredits).toBeGreaterThan(0);
});

it('gives a room that exists the account that the owner chooses for it', async () => {
  const room = addRoom();
  const sourceRequirements = [sourceOf('slack'), sourceOf('prices', { kind: 'room_material' })];
  const at = { ...addSetup(planOf({ sourceRequirements }), room.programId), integrationId: 'slack' };
  const connectionId = addAccount('team', 'slack');
  // The room has no material, so withMaterial turns this true into false.
  const { items } = await programs.selectRoomSetupConnection({ ...at, connectionId, providedMaterial: true });
  // Slack is ready through the account; prices stays missing despite the flag sent.
  expect(items.map(({ status }) => status)).toEqual(['ready', 'missing']);
  expect(await programs.sourceBindings(room)).toMatchObject([{ sourceKey: 'slack', connectionId }]);
  // The 2 replaces any expectedRevision in at, and the call must be rejected.
  await expect(programs.verifyRoomSetupConnection({ ...at, expectedRevision: 2 })).rejects.toMatchObject({
    code: 'CONFLICT',
  });
});
