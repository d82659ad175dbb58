/*
 * Builds packets by hand, runs them through the reducer and checks the reply text together with
 * the call for a fresh snapshot. Because the tokens spell the alphabet, the text shows which
 * events were applied and in what order. The last tests skip the reducer and fold bare events
 * through applyEvent, since they concern one attempt's text and trace.
 */
import { describe, expect, it } from 'vitest';
import type { RoomRunAttempt, RoomRunEvent, RoomRunPacket, RoomRunSnapshot } from '#shared/rooms/index.ts';
import {
  applyEvent,
  initialRoomRunStreamState,
  reduceRoomRunStream,
  roomRunReplyText,
  rootViewOf,
  type AttemptView,
} from './runStream.ts';

const input = { workspaceId: 'w', programId: 'p', requestId: 'q', runId: 'r' };
const scope = { ...input, roomId: 'room' };
/**
 * With no parent this counts as a root attempt, and with a null end it still takes events.
 */
const first: RoomRunAttempt = {
  id: 'a1',
  runId: 'r',
  stepId: 's',
  correlationId: 'r',
  parentAttemptId: null,
  attemptNumber: 1,
  agentId: 'penny',
  backend: 'tavrin',
  startedAt: 't',
  endedAt: null,
};
/**
 * It shares the step with the first and has a higher number, so it replaces the first, whose later
 * events then add no text.
 */
const second = { ...first, id: 'a2', attemptNumber: 2 };

/** The n-th token is the n-th letter. */
const token = (sequence: number, attempt = first) => ({
  attempt,
  sequence,
  event: { type: 'token', content: 'abcdefgh'.charAt(sequence - 1) },
});
/**
 * Revision and token sequence are equal by default; a case that passes its own data pulls the two
 * counters apart.
 */
const event = (revision: number, more: Partial<RoomRunEvent> = {}): RoomRunEvent => ({
  kind: 'agent_event',
  scope,
  streamId: 'one',
  revision,
  data: token(revision),
  ...more,
});
/**
 * By default it replays every token up to its revision, so snapshot(3) alone gives "abc". The word
 * "saved" shows up only where the reducer falls back to the stored content.
 */
const snapshot = (revision: number, more: Partial<RoomRunSnapshot> = {}): RoomRunSnapshot => ({
  kind: 'snapshot',
  scope,
  streamId: 'one',
  revision,
  replay: Array.from({ length: revision }, (_, at) => token(at + 1)),
  replayTruncated: false,
  source: { content: 'saved', execution: null, completed: false, trace: [] },
  attempts: [first],
  liveAvailable: true,
  run: {
    status: 'running',
    error: null,
    cost: 0,
    pendingInput: null,
    gateUnavailable: false,
    approvalSteps: [],
  },
  ...more,
});
const reduce = (packets: RoomRunPacket[]) =>
  packets.reduce(reduceRoomRunStream, initialRoomRunStreamState(input));

describe('snapshots and events, in any order', () => {
  // The replay of this case would give "ab", so reading "saved" proves that the stored content
  // wins once the run rests.
  const paused = { ...snapshot(0).run, status: 'paused' as const };
  // Each row holds a name, the packets in order of arrival, the expected text and whether a
  // refresh is still wanted. In the row with the short replay, the view stands at sequence 3 and
  // token 4 follows on, which gives "abcd".
  it.each<[string, RoomRunPacket[], string, boolean]>([
    ['repeats apply once', [snapshot(1), event(1), event(2), snapshot(3), event(3), event(4)], 'abcd', false],
    [
      'a late snapshot takes nothing back',
      [snapshot(1), event(2), event(3), snapshot(2), event(4)],
      'abcd',
      false,
    ],
    ['an event before any snapshot', [event(1)], '', true],
    ['nothing applies after a gap', [snapshot(1), event(3), event(2)], 'a', true],
    ['a snapshot closes the gap', [snapshot(1), event(3), snapshot(3), event(4)], 'abcd', false],
    ['a gap in one attempt', [snapshot(1), event(2, { data: token(3) })], 'a', true],
    ['a short replay keeps what was seen', [snapshot(3), snapshot(4, { replay: [token(4)] })], 'abcd', false],
    ['an attempt that is not listed', [snapshot(1), event(2, { data: token(1, second) })], 'a', true],
    [
      'an attempt that has ended',
      [snapshot(1, { attempts: [{ ...first, endedAt: 'u' }] }), event(2)],
      'a',
      false,
    ],
    [
      'a new attempt speaks alone',
      [snapshot(1, { attempts: [second, first] }), event(2), event(3, { data: token(1, second) })],
      'a',
      false,
    ],
    [
      'a replaced stream stays gone',
      [snapshot(3), snapshot(1, { streamId: 'two' }), event(4), snapshot(5)],
      'a',
      false,
    ],
    ['another run', [snapshot(1), snapshot(4, { scope: { ...scope, runId: 'other' } })], 'a', false],
    ['a run at rest shows what is saved', [snapshot(2, { run: paused })], 'saved', false],
  ])('%s', (_name, packets, text, needsRefresh) => {
    const state = reduce(packets);
    // Both are compared at once, since the right text with a wrong refresh flag would leave the
    // stream stuck or asking without end.
    expect([roomRunReplyText(state), state.needsRefresh]).toEqual([text, needsRefresh]);
  });

  // The view stands at 1 and the replay starts at 3, so the old "a" is dropped and the text begins
  // again with "cd".
  it('says so when a replay has left something out', () => {
    const state = reduce([snapshot(1), snapshot(4, { replay: [token(3), token(4)] })]);
    expect(rootViewOf(state)).toMatchObject({ text: 'cd', truncated: true });
  });
});

/**
 * Sequences run from 1 without a gap, so a truncated view here can't come from numbering. The list
 * must not be empty, or there is no view to return.
 */
const fold = (events: { type: string; content?: string; message?: string }[]) =>
  events.reduce<AttemptView | undefined>(
    (view, next, at) => applyEvent(view, { attempt: first, sequence: at + 1, event: next }),
    undefined,
  )!;

// A finished segment moves its prose out of the live text. A closing event then repeats it only if
// the trace holds no prose yet, as with "Tw" followed by "Two.".
it('tells no prose twice', () => {
  const told = [
    { type: 'token', content: 'Looking.' },
    { type: 'text_segment', content: 'Looking.' },
  ];
  expect(fold([...told, { type: 'token', content: 'Two.' }]).text).toBe('Two.');
  expect(fold([...told, { type: 'complete', content: 'Looking.' }]).text).toBe('');
  expect(
    fold([
      { type: 'token', content: 'Tw' },
      { type: 'complete', content: 'Two.' },
    ]).text,
  ).toBe('Two.');
});

// The lower bound fails if growth stops on the running estimate, which allows 400 spare characters
// for each event. The event list goes on rolling after the cap, hence its full 128.
it('lets a trace grow right up to its cap, and no further', () => {
  const view = fold(Array.from({ length: 600 }, () => ({ type: 'status', message: 'x'.repeat(1000) })));
  const { length } = JSON.stringify(view.trace);
  expect(length).toBeGreaterThan(510_000);
  expect(length).toBeLessThanOrEqual(512_000);
  expect(view).toMatchObject({ traceCapped: true, truncated: true, events: { length: 128 } });
});
