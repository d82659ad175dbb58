/*
 * Feeds made-up service messages through reduceLiveTranscript and checks the text, the settled
 * state and the error that come out. Each case folds its messages in order from the empty state,
 * so none depends on another. The sound cases check resampling, scaling and byte order.
 */
import { describe, expect, it } from 'vitest';
import {
  EMPTY_LIVE_TRANSCRIPT,
  isLiveTranscriptSettled,
  liveTranscriptText,
  reduceLiveTranscript,
  type LiveEvent,
} from './liveTranscript.ts';
import { pcm16ToBase64, toPcm16 } from './pcm16.ts';

const spoken = 'conversation.item.input_audio_transcription';
const delta = (item_id: string, text: string) => ({ type: `${spoken}.delta`, item_id, delta: text });
const completed = (item_id: string, transcript?: string) => ({
  type: `${spoken}.completed`,
  item_id,
  transcript,
});
const committed = (item_id: string) => ({ type: 'input_audio_buffer.committed', item_id });
const read = (...events: LiveEvent[]) => events.reduce(reduceLiveTranscript, EMPTY_LIVE_TRANSCRIPT);

// A completed item replaces its deltas and drops later ones, but keeps its place: "One," stays
// ahead of "two".
it.each<[string, LiveEvent[], string]>([
  ['grows', [delta('a', 'Hel'), delta('a', 'lo')], 'Hello'],
  [
    'is corrected at its end, and then stays',
    [delta('a', 'Hullo'), completed('a', 'Hello'), delta('a', '!')],
    'Hello',
  ],
  [
    'keeps the order in which it was said',
    [delta('a', 'One'), delta('b', 'two '), completed('a', 'One,')],
    'One, two',
  ],
  ['can turn out to be nothing', [delta('a', 'Uh'), completed('a')], ''],
  ['ignores what it does not know', [{ type: 'rate_limits.updated' }, { type: `${spoken}.delta` }], ''],
])('a transcript %s', (_, events, text) => expect(liveTranscriptText(read(...events))).toBe(text));

it('is settled once all that is complete has been written down', () => {
  expect(isLiveTranscriptSettled(read(committed('a'), delta('a', 'x')))).toBe(false);
  // The second commit of "a" adds nothing, and "b" was never committed, so its open text doesn't
  // count.
  expect(
    isLiveTranscriptSettled(read(committed('a'), committed('a'), completed('a', 'x'), delta('b', 'y'))),
  ).toBe(true);
});

it.each([
  [{ code: 'input_audio_buffer_commit_empty', message: 'empty' }, null],
  [{ message: 'Too long' }, 'Too long'],
  [undefined, 'Live transcription failed.'],
])('reads the fault %j', (error, message) => expect(read({ type: 'error', error }).error).toBe(message));

describe('sound', () => {
  // 1.5 is clamped to 1, and 0.5 gives 16,383.5, rounded up. At 48,000 Hz five samples make two,
  // read at positions 0 and 2; at 12,000 Hz the last sample is held past the end.
  it.each([
    [[1, -1, 1.5, 0.5], 24_000, [32_767, -32_768, 32_767, 16_384]],
    [[0, 0.5, 1, 0.5, 0], 48_000, [0, 32_767]],
    [[0, 1], 12_000, [0, 16_384, 32_767, 32_767]],
  ])('%j at %i Hz', (samples, rate, sent) =>
    expect([...toPcm16(Float32Array.from(samples), rate)]).toEqual(sent),
  );

  it('is sent with the low byte first', () => {
    const bytes = Uint8Array.from(
      atob(pcm16ToBase64(Int16Array.of(1, -2))),
      (byte) => byte.codePointAt(0) ?? 0,
    );
    // -2 is FFFE in 16 bits, so 254 comes before 255.
    expect([...bytes]).toEqual([1, 0, 254, 255]);
  });
});
