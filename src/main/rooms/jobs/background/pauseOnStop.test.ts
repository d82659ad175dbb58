/*
 * Checks that stopping a run holds the room's background work only once the status card flag is
 * off, and that the hook goes inactive along with the policy.
 */
import { expect, it } from 'vitest';
import { getDb, hooks, programRoomInstances, timestamp } from '#main/db/index.ts';
import { storeQueuedRun } from '#main/engine/engine.fixture.ts';
import { readRun } from '#main/engine/index.ts';
import { setProgramFlag } from '#main/lib/index.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { addRoom, WORKSPACE } from '../../definitions/room.fixture.ts';
import { pauseRoomBackgroundOnStop } from './pauseOnStop.ts';

useTestDatabase();

it('holds the background work of a room whose cards do not offer it', () => {
  const { roomId } = addRoom();
  const hook = { id: 'h', workspaceId: WORKSPACE, name: 'Check', type: 'schedule', createdAt: timestamp() };
  getDb()
    .insert(hooks)
    .values({ ...hook, type: 'schedule' })
    .run();
  // The cadence key shows that stopping keeps whatever else is stored beside enabled and
  // holdReason.
  const backgroundJson = { enabled: true, hookId: 'h', cadence: 'daily' };
  getDb().update(programRoomInstances).set({ backgroundJson }).run();
  const policy = () => getDb().select().from(programRoomInstances).get()?.backgroundJson;
  const run = readRun(storeQueuedRun({ roomId }))!;
  // The flag has not been set yet, so this call must leave the policy untouched. The same run is
  // used again below, which leaves the flag as the only difference.
  pauseRoomBackgroundOnStop(run);
  expect(policy()).toEqual(backgroundJson);

  setProgramFlag(WORKSPACE, 'programs.backgroundStatusCard', false);
  pauseRoomBackgroundOnStop(run);
  const holdReason = 'You stopped room work. When you are ready, choose "Resume checks" under Schedule.';
  expect(policy()).toEqual({ ...backgroundJson, enabled: false, holdReason });
  expect(getDb().select().from(hooks).get()?.active).toBe(false);
});
