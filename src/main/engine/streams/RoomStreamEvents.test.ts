/*
 * Publishes numbered events into a fresh store and checks both ways out of it, the replay that
 * `read` returns and the notices that a subscriber gets. Listeners are called before `publish` and
 * `changed` return, so the tests compare `notices` without waiting.
 */
import { beforeEach, expect, it } from 'vitest';
import type { AgentEvent } from '#shared/schemas/agentEvent.ts';
import type { AttemptRow } from '../attempts/attempts.ts';
import { MAX_EVENT_CHARS, MAX_EVENTS, MAX_RUNS } from '../constants.ts';
import { RoomStreamEvents, type StreamNotice } from './RoomStreamEvents.ts';

const scope = { workspaceId: 'w', programId: 'p', roomId: 'room', requestId: 'q', runId: 'r' };
const attempt = (id = 'a') =>
  ({ id, runId: 'r', stepId: 's', correlationId: 'c', endedAt: null }) as AttemptRow;

let streams: RoomStreamEvents;
let notices: StreamNotice[];

beforeEach(() => {
  streams = new RoomStreamEvents();
  notices = [];
  streams.subscribe(scope, (notice) => void notices.push(notice));
});

/**
 * The overrides reach only the attempt, while the envelope keeps run `r` and step `s`. That is how
 * a test makes the two disagree.
 */
function publish(sequence: number, text = 'x', { id = 'a', ...other }: Partial<AttemptRow> = {}) {
  const event: AgentEvent = { type: 'progress', summary: text };
  const ids = { attemptId: id, runId: 'r', stepId: 's', correlationId: 'c' };
  streams.publish(scope, { ...attempt(id), ...other }, { ...ids, sequence, event }, (value) =>
    value.replace('secret', '***'),
  );
}

const sequences = () => streams.read(scope).replay.map(({ sequence }) => sequence);

it('replays events in order, drops repeats and marks gaps', () => {
  // The second 2 is not above 3, the highest number taken, so it is dropped without a new revision
  // and without marking a gap.
  for (const sequence of [1, 2, 3, 2]) publish(sequence);
  expect(streams.read(scope)).toMatchObject({ revision: 3, replayTruncated: false });
  // Skips 4: 5 is more than 3 + 1, so the event is kept and the replay is marked as truncated.
  publish(5);
  // Numbers count per attempt, so 1 is new for `b` even after 5 of `a`. The revision counts across
  // both and reaches 5.
  publish(1, 'x', { id: 'b' });
  expect(sequences()).toEqual([1, 2, 3, 5, 1]);
  expect(streams.read(scope).replayTruncated).toBe(true);
  expect(notices.map((notice) => notice.kind === 'agent_event' && notice.revision)).toEqual([1, 2, 3, 4, 5]);
});

it('takes nothing of an attempt that has ended or belongs elsewhere', () => {
  publish(1, 'x', { endedAt: '2026' });
  publish(1, 'x', { stepId: 'other' });
  publish(1, 'x', { runId: 'other' });
  expect(notices).toEqual([]);
});

it('hides secrets and leaves out what is too long', () => {
  publish(1, 'the secret');
  // The text alone has the full permitted length, and the JSON around it takes the event over the
  // limit. The whole event is replaced, not shortened.
  publish(2, 'x'.repeat(MAX_EVENT_CHARS));
  expect(streams.read(scope)).toMatchObject({
    replayTruncated: true,
    replay: [{ event: { summary: 'the ***' } }, { event: { type: 'log_truncated' } }],
  });
});

it('stays within its bounds', () => {
  // One event more than the replay holds pushes out number 1, so the replay begins with 2.
  for (let sequence = 1; sequence <= MAX_EVENTS + 1; sequence++) publish(sequence);
  expect(sequences()).toHaveLength(MAX_EVENTS);
  expect(sequences()[0]).toBe(2);
  const { streamId } = streams.read(scope);
  // As many other runs as the store can hold push this one out as the least recently used. The
  // next `read` then starts an empty stream with a new id, which tells a watcher that its old
  // revisions no longer apply.
  for (let run = 0; run < MAX_RUNS; run++) streams.changed({ ...scope, runId: `run ${run}` });
  const fresh = streams.read(scope);
  expect(fresh).toMatchObject({ revision: 0, replay: [], replayTruncated: false });
  expect(fresh.streamId).not.toBe(streamId);
});

it('tells the watchers of one run that it has changed', () => {
  streams.changed({ ...scope, runId: 'other' });
  // Creates the stream, since subscribing does not. `invalidateRun` goes through existing streams
  // only and would otherwise find none for `r`.
  streams.read(scope);
  streams.invalidateRun('r');
  expect(notices).toEqual([{ kind: 'changed' }]);
  expect(streams.read(scope).revision).toBe(1);
});
