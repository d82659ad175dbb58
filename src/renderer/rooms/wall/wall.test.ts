/*
 * Tests the wall's pure logic without rendering: tab ids, the order of the cards, the step to the
 * next open card, and the copy for stopped runs.
 */
import { expect, it } from 'vitest';
import { DAY, listedCard } from '#renderer/cards/room/listedCard.fixture.ts';
import { tabId } from '#shared/rooms/index.ts';
import { stoppedRunCopy } from './stoppedRunCopy.ts';
import { nextPendingCard, wallCards } from './wallOrder.ts';
import { parseTabId } from './wallTabs.ts';

it('reads back the tab ids that can be written, and no others', () => {
  // The colon inside the id checks that parsing does not cut the id at its own separator.
  const params = { ref: { kind: 'record', id: 'a:b' } };
  expect(parseTabId(tabId('object', params))).toEqual({ kind: 'object', params });
  // 'constructor' exists on every plain object, so a careless lookup by name would accept it. The
  // filter keeps the ids that parse, and none may.
  const refused = ['object:record:', 'object:response:1', 'records:', 'channels', 'constructor'];
  expect(refused.filter((id) => parseTabId(id))).toEqual([]);
});

it('orders the wall, folds copies, and walks round its open cards', () => {
  const source = { kind: 'provided', reference: 'note', label: 'Note', excerpt: '' } as const;
  // Twins share their source and what they lack, and differ in id and date.
  const twin = (id: string, at: string) =>
    listedCard({ workType: 'decision', source, missing: [DAY] }, id, at);
  const entries = wallCards(
    [
      listedCard({ status: 'completed' }, 'done'),
      twin('copy', '2030-01-02'),
      twin('newer', '2030-01-03'),
      listedCard({}, 'older', '2030-01-01'),
      listedCard({ priority: 'high' }, 'high', '2029-01-01'),
      listedCard({}, 'ranked', '2028-01-01'),
    ],
    ['done', 'ranked'],
  );
  // 'ranked' leads despite being the oldest, because the review's order counts before priority and
  // date. 'done' comes last although the review put it first, because being closed counts before
  // all else.
  expect(entries.map(({ item, copies }) => [item, ...copies].map(({ id }) => id).join('+'))).toEqual([
    'ranked',
    'high',
    'newer+copy',
    'older',
    'done',
  ]);
  const cards = entries.map(({ item }) => item);
  // 'older' is the last open card, so the walk wraps to the first. 'done' is not among the open
  // ones: its index of -1 plus 1 also gives the first.
  expect(['ranked', 'older', 'done'].map((id) => nextPendingCard(cards, id)?.id)).toEqual([
    'high',
    'ranked',
    'ranked',
  ]);
  // Only 'older' is still open in this slice, and a card is never its own successor.
  expect(nextPendingCard(cards.slice(3), 'older')).toBeUndefined();
});

const short = { cause: 'budget', resumable: true, remainingCredits: 1, neededCredits: 2 } as const;
const final = { cause: 'stopped', resumable: false } as const;

it.each([
  [{ stop: short }, undefined, 'raise,dismiss', 'This room has 1.00 credits left'],
  [{ stop: short }, { remainingCredits: 2 }, 'resume,dismiss', 'The budget now covers'],
  [{ stop: short }, { remainingCredits: null }, 'resume,dismiss', 'The budget now covers'],
  [{ stop: { ...final, resumable: true }, error: 'No key.' }, undefined, 'resume,dismiss', 'No key.'],
  [{ stop: final, background: true, error: 'Needs review' }, undefined, 'dismiss', 'checks continue'],
  [
    { stop: final, error: 'Needs review: a mail may have left' },
    undefined,
    'dismiss',
    'a mail may have left',
  ],
  [{ error: 'Needs reviewing' }, undefined, 'dismiss', "It can't continue"],
  [
    { stop: { ...final, resumable: true, goesOnAt: '2999-01-01T09:00:00.000Z' } },
    undefined,
    'resume,dismiss',
    'It goes on by itself',
  ],
])('words a stopped request (%#)', (request, budget, actions, body) => {
  // The row is spread last, so its error or background replaces the defaults.
  const copy = stoppedRunCopy({ kind: 'conversation', state: 'paused', error: null, ...request }, budget);
  expect(copy.actions.join()).toBe(actions);
  expect(copy.body).toContain(body);
});
