import { expect, it } from 'vitest';
import type { ProgramIndexEntry } from '#shared/rooms/index.ts';
import { statusLine } from './statusLine.ts';

const at = '2030-01-01T09:00:00Z';
const lastRun = { status: 'completed', startTime: at, endTime: null, running: false } as const;
const lastReview = { at, sourceLabel: 'Gmail', status: 'processing', reviewed: 4 } as const;
const on = { enabled: true, nextRunEstimate: null };

it.each<[Partial<ProgramIndexEntry>, RegExp]>([
  [{ kind: 'pipeline', lastRun, nextSchedule: on }, /^Last scan Jan 1, \d.* · scheduled$/],
  [{ kind: 'pipeline', nextSchedule: { ...on, enabled: false } }, /^No scans yet · not scheduled$/],
  [{ kind: 'work', lastRun, lastReview }, /^Review in progress · Gmail$/],
  [
    {
      kind: 'work',
      lastReview: { ...lastReview, status: 'completed' },
      nextSchedule: on,
      checksSource: false,
    },
    / · monitoring off$/,
  ],
  [{ lastRun: { ...lastRun, running: true }, nextSchedule: on }, /^Working now · started [^·]+$/],
  [{ lastRun, nextSchedule: { ...on, nextRunEstimate: '2001-01-01' } }, / · next in under a minute$/],
  [
    { state: 'idle', counts: [{ key: 'results', label: 'Results', value: 1 }] },
    /^Results waiting in the room$/,
  ],
  [{ state: 'idle', counts: [] }, /^No results yet$/],
  [{ nextSchedule: on }, /^Not run yet$/],
  [
    { lastRun, held: { reason: 'Gmail is signed out.', since: at } },
    /^Gmail is signed out\. Waiting since Jan 1, /,
  ],
])('words %j', (entry, sentence) => {
  expect(statusLine({ kind: 'room', state: 'setup', ...entry } as ProgramIndexEntry)).toMatch(sentence);
});
