/*
 * Checks the event log, its channel and its followers together against a test database. The tests
 * lean on exact sequence numbers: a session starts at 0, and each recorded event takes the next
 * number, whatever its type. `progress` records a type with a retention cap and `gate` one
 * without, so mixing them shows what eviction takes and what it leaves.
 */
import { expect, test } from 'vitest';
import { getSqlite } from '#main/db/index.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { sessionWith } from '../authoring.fixture.ts';
import { onAuthoringEvent } from './channel.ts';
import {
  readEvents,
  recordAndPublish,
  recordInTxAndQueueEmit,
  RETENTION_CAPS,
  writeAndPublish,
} from './eventLog.ts';
import { followAuthoringEvents } from './followEvents.ts';

useTestDatabase();

const CAP = RETENTION_CAPS.compile_progress ?? 0;
const progress = (id: string) =>
  recordAndPublish(id, 'compile_progress', { phase: 'finalizing', affectedStepIds: [], progress: 0.5 });
const gate = (id: string) => recordAndPublish(id, 'stage_gate_changed', { gate: null });
const sequences = (id: string) => readEvents(id).map(({ sequence }) => sequence);

test('a transaction that fails publishes nothing and gives its numbers back, also those of its callees', () => {
  const { id, events } = sessionWith();
  expect(() =>
    writeAndPublish((_tx, outer) => {
      // Passing `outer` hands the inner event to the outer queue, which the throw below then
      // discards.
      writeAndPublish(
        (tx, queue) => recordInTxAndQueueEmit(tx, queue, id, 'stage_gate_changed', { gate: null }),
        outer,
      );
      throw new Error('disk full');
    }),
  ).toThrow('disk full');
  expect(events).toEqual([]);

  onAuthoringEvent(id, () => {
    throw new Error('a broken listener');
  });
  // Number 0 shows that the failed transaction also undid its step of the counter. The broken
  // listener does not reach the writer.
  expect(gate(id).sequence).toBe(0);
  expect(readEvents(id)).toEqual(events);
  expect(() => gate('gone')).toThrow('authoring session gone not found while recording event');
});

test('a cap takes the oldest of its own type and session, and a damaged row is only a hole', () => {
  const [{ id }, other] = [sessionWith(), sessionWith()];
  progress(other.id);
  gate(id);
  for (let i = 0; i <= CAP; i++) progress(id);
  // The gate took 0 and the CAP + 1 progress events took 1 onwards, so only 1 is evicted.
  expect(sequences(id).slice(0, 2)).toEqual([0, 2]);
  expect(sequences(id)).toHaveLength(CAP + 1);
  expect(sequences(other.id)).toEqual([0]);

  getSqlite().exec(`UPDATE authoring_events SET payload_json = 'x' WHERE sequence = 2`);
  expect(sequences(id).slice(0, 2)).toEqual([0, 3]);
});

test('a follower gets what it missed, then what happens, once each, until it leaves', async () => {
  const { id } = sessionWith();
  for (let i = 0; i < 3; i++) gate(id);
  const leaving = new AbortController();
  const stream = followAuthoringEvents(id, 0, leaving.signal);
  const next = async () => (await stream.next()).value?.sequence as number | undefined;
  // The generator's body first runs here, so its backlog is read and its listener added only now.
  expect(await next()).toBe(1);
  gate(id);
  expect([await next(), await next()]).toEqual([2, 3]);
  const waiting = next();
  gate(id);
  expect(await waiting).toBe(4);
  const last = stream.next();
  leaving.abort();
  expect((await last).done).toBe(true);
});

test('only a follower whose next event is gone has to start over', async () => {
  const { id } = sessionWith();
  for (let i = 0; i < CAP + 2; i++) progress(id);
  // Events 0 and 1 are evicted. A follower at 1 needs 2 next, which is still there; one at 0 has
  // lost 1.
  for (const since of [-1, 1]) {
    expect((await followAuthoringEvents(id, since).next()).value).toMatchObject({ sequence: 2 });
  }
  expect(await Array.fromAsync(followAuthoringEvents(id, 0))).toMatchObject([
    { type: 'error', sequence: 0, payload: { code: 'replay_required' } },
  ]);
});
