/*
 * Exercises run snapshots and the live watch with a test database and scripted model replies. Each
 * test starts from a run held inside a tool call and lets it finish at a chosen moment. Together
 * they check the order of packets, which attempts stay listed, and what a throwing receiver does
 * to the watch.
 */
import { expect, it, onTestFinished, vi } from 'vitest';
import { agentExecutionAttempts as attempts, getDb } from '#main/db/index.ts';
import { roomStreamEvents } from '#main/engine/index.ts';
import type { RoomRunPacket } from '#shared/rooms/index.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { addRoom } from '../definitions/room.fixture.ts';
import { askRoom, requestReaches, useHoldingTool, useRoomRuns } from './roomRuns.fixture.ts';
import { getRoomRunSnapshot, watchRoomRun } from './runSnapshot.ts';

useTestDatabase();
const { models } = useRoomRuns();

/**
 * The first scripted reply calls the holding tool and the second is the closing text, so their
 * order matters. Waiting for `reached` leaves the run inside the tool until `finish` releases it.
 */
async function runInTheMiddle() {
  const room = addRoom();
  const holding = useHoldingTool();
  models.reply(holding.call);
  models.reply('Order 17 is open.');
  const request = askRoom(room, 'Which orders are open?');
  await holding.reached;
  const input = {
    workspaceId: room.workspaceId,
    programId: room.programId,
    requestId: request.id,
    runId: request.runId,
  };
  return {
    input,
    finish() {
      holding.release();
      return requestReaches(room, request);
    },
  };
}

it('tells what has happened, then every step without a gap, then the saved reply; and no other room', async () => {
  const { input, finish } = await runInTheMiddle();
  const packets: RoomRunPacket[] = [];
  onTestFinished(
    watchRoomRun(
      input,
      (packet) => packets.push(packet),
      (cause) => expect.unreachable(String(cause)),
    ),
  );
  await finish();

  const [first] = packets;
  expect(first?.kind === 'snapshot' && first.replay.map(({ event }) => event.type)).toContain('tool_call');
  // Packet n must carry the first revision plus n, so a lost or repeated step breaks the equality:
  // a watch that starts at 5 has to go on with 6, 7, 8.
  expect(packets.map(({ revision }) => revision)).toEqual(packets.map((_, at) => first!.revision + at));
  expect(packets.at(-1)).toMatchObject({
    run: { status: 'completed' },
    source: { content: 'Order 17 is open.' },
  });
  const other = addRoom({ programId: 'stock', agentId: 'sam' });
  expect(() => getRoomRunSnapshot({ ...input, programId: other.programId })).toThrow(
    'not available in this room',
  );
});

it('lists the newest attempts, and however old those above one that still runs', async () => {
  const { input, finish } = await runInTheMiddle();
  await finish();
  const root = getDb().select().from(attempts).get()!;
  const add = (id: string, attemptNumber: number, more: Partial<typeof root> = {}) =>
    getDb()
      .insert(attempts)
      .values({ ...root, id, attemptNumber, ...more })
      .run();
  add('parent', 2);
  add('child', 3, { parentAttemptId: 'parent', endedAt: null });
  // These 70 rows fill the newest 64, from later-79 down to later-16. `child` stays because it has
  // no end time, and `parent` as its ancestor; the run's first attempt drops out and its replay
  // events go with it.
  for (let number = 10; number < 80; number++) add(`later-${number}`, number);

  const snapshot = getRoomRunSnapshot(input);
  const ids = snapshot.attempts.map(({ id }) => id);
  expect([ids[0], ...ids.slice(-3)]).toEqual(['later-79', 'later-16', 'child', 'parent']);
  expect(snapshot).toMatchObject({ replay: [], replayTruncated: true });
});

it('ends a watch that cannot deliver, without harm to the run', async () => {
  const { input, finish } = await runInTheMiddle();
  const next = vi
    .fn<() => void>()
    .mockReturnValueOnce()
    .mockImplementation(() => {
      throw new Error('The window is gone');
    });
  const error = vi.fn<(cause: unknown) => void>();
  watchRoomRun(input, next, error);
  // The opening snapshot used up the one call that succeeds. This notice causes a second call,
  // which throws, so the watch stops and reports once, and nothing from `finish` is delivered.
  roomStreamEvents.invalidateRun(input.runId);
  await finish();
  expect([next.mock.calls.length, error.mock.calls.length]).toEqual([2, 1]);
});
