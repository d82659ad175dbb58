/*
 * Follows items through the memory of a stream: `filter_unseen` tells which are new or changed,
 * `mark_seen` stores them, and a later filter compares with what was stored. Filtering alone
 * leaves the store as it is, so the tests must mark between two filters to play successive runs.
 * Items are known by the value of their key field, within one stream and workspace. Where fields
 * are watched, a known item returns with its earlier values under `before`.
 */
import { expect, test } from 'vitest';
import { getDb, seenItems } from '#main/db/index.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { call, stageAll } from './records.fixture.ts';

useTestDatabase();

const stream = 'news';

test('what was marked is filtered out of its own stream and workspace, and nothing else', async () => {
  // More than two of the slices of 500 hashes in which `findSeen` looks keys up.
  const items = Array.from({ length: 1200 }, (_, id) => ({ id }));
  const keyless = [{ name: 'no key' }, { id: null }, { id: '' }];
  // Item 0 is left out and item 1 comes twice: 1200 items with a key are marked, of which 1199 are
  // new. The three without a usable key and the bare text are not counted.
  const marked = [...items.slice(1), items[1], ...keyless, 'text'];
  expect(await call('mark_seen', { stream, keyField: 'id', items: marked })).toMatchObject({
    markedCount: 1200,
    newCount: 1199,
  });
  const found = [...items, { id: '1199' }, { id: 0 }, ...keyless];
  const filter = (more = {}, task = {}) =>
    call('filter_unseen', { stream, keyField: 'id', items: found, ...more }, task);
  // Text "1199" counts as the number 1199, so 1199 items and that one are seen. Both items with id
  // 0 remain, since 0 is a key that was not marked, and items without a key are passed on rather
  // than lost.
  expect(await filter()).toEqual({
    unseen: [{ id: 0 }, { id: 0 }, ...keyless],
    seenCount: 1200,
    totalCount: 1205,
  });
  expect(await filter({ keyField: 'wrong' })).toMatchObject({ seenCount: 0 });
  expect(await filter({ stream: 'other' })).toMatchObject({ seenCount: 0 });
  expect(await filter({}, { workspaceId: 'other' })).toMatchObject({ seenCount: 0 });
});

test('marking again keeps the payload unless another is given', async () => {
  const mark = (payload?: object) => call('mark_seen', { stream, key: 7, payload });
  expect(await mark({ from: 'Ada' })).toEqual({ marked: true, firstSeen: true });
  // A call without a payload writes null, and the upsert's `coalesce` then keeps the stored one.
  expect(await mark()).toEqual({ marked: true, firstSeen: false });
  expect(getDb().select().from(seenItems).all()).toMatchObject([{ payload: { from: 'Ada' } }]);
  await mark({ from: 'Bob' });
  expect(getDb().select().from(seenItems).all()).toMatchObject([{ payload: { from: 'Bob' } }]);
});

test('a known item comes back when a watched value has changed, with the earlier one', async () => {
  const plan = { toolName: 'filter_unseen', staticInputs: { stream, changesIn: ['price', 'stock'] } };
  const compiledSteps = [{ id: 'new', title: 'New', ...plan }];
  const find = async (...items: object[]) => {
    const input = { stream, keyField: 'name', items };
    // What the plan watches counts, whatever the agent passes.
    const { unseen } = await call('filter_unseen', input, { compiledSteps });
    // Asks again before anything is marked, so both calls meet the same store: fields passed in
    // the input must give the same answer as fields named in the plan.
    expect(await call('filter_unseen', { ...input, changesIn: ['price', 'stock'] })).toMatchObject({
      unseen,
    });
    await call('mark_seen', { stream, keyField: 'name', items: unseen });
    return unseen;
  };
  const paper = { name: 'A4 paper', price: '$1,205.20', stock: 'In stock', note: 'Our best' };
  const pens = { name: 'Pens', price: 3 };
  expect(await find(paper, pens)).toEqual([paper, pens]);
  // Amounts are compared by value, so "$1,205.20" equals 1205.2 and 3 equals "3.00 USD". Case and
  // spacing in text do not count, and `note` is not watched.
  expect(
    await find(
      { ...paper, price: 1205.2, stock: 'in  stock', note: 'New look' },
      { ...pens, price: '3.00 USD' },
    ),
  ).toEqual([]);
  expect(await find({ ...paper, price: '$1,205.25' }, pens)).toEqual([
    { ...paper, price: '$1,205.25', before: { price: '$1,205.20' } },
  ]);
  // `paper` still carries its first price, so against the stored "$1,205.25" both fields have
  // changed and both are in `before`. The pens had no stock so far, which shows as null.
  expect(await find({ ...paper, stock: 'Sold out' }, { ...pens, stock: 'B4' })).toEqual([
    { ...paper, stock: 'Sold out', before: { price: '$1,205.25', stock: 'In stock' } },
    { ...pens, stock: 'B4', before: { stock: null } },
  ]);
  // A day of another month is no amount in another currency.
  const due = (stock: string) => find({ ...paper, stock: 'Sold out' }, { ...pens, stock });
  await due('Sep 5');
  expect(await due('Oct 5')).toEqual([{ ...pens, stock: 'Oct 5', before: { stock: 'Sep 5' } }]);
});

/** Runs a price watch over a page, and remembers what it tells. */
async function watchPrices(...items: object[]): Promise<unknown> {
  const input = { stream, keyField: 'name', items, changesIn: ['price', 'stock'] };
  const { unseen } = await call('filter_unseen', input);
  // An item that was not reported is not marked again, so its stored values stay the basis for the
  // next comparison.
  await call('mark_seen', { stream, keyField: 'name', items: unseen });
  return unseen;
}

test('things of one name are told apart, in whatever order a page shows them, and also where it shows one twice', async () => {
  const [white, yellow] = [
    { name: 'A4 paper', price: '$5.20' },
    { name: 'A4 paper', price: '$7.00' },
  ];
  const pens = { name: 'Pens', price: 3 };
  // The second paper differs in price and gets a number in its name, while the pens shown twice
  // are alike and are told once.
  expect(await watchPrices(white, pens, yellow, pens)).toEqual([
    white,
    pens,
    { ...yellow, name: 'A4 paper (2)' },
  ]);
  // Stored values decide which paper is which, not the position: yellow is recognized when it
  // comes first, and also when it comes alone.
  expect(await watchPrices(yellow, white)).toEqual([]);
  expect(await watchPrices(yellow)).toEqual([]);
  // Yellow still matches its stored $7.00, which leaves white as the one that changed from $5.20.
  expect(await watchPrices({ ...white, price: '$8.00' }, yellow)).toEqual([
    { ...white, price: '$8.00', before: { price: '$5.20' } },
  ]);
  // $7.00 and $8.00 each match a stored paper, so $9.00 is a third thing and not a change of
  // either.
  expect(await watchPrices(yellow, { ...white, price: '$8.00' }, { ...white, price: '$9.00' })).toEqual([
    { name: 'A4 paper (3)', price: '$9.00' },
  ]);
});

// A bare number agrees with an amount in a currency, but two different currencies disagree. The
// two days have the same digits in the same order, so their separators must count, as must a minus
// sign.
test.each<[string, unknown, unknown, boolean]>([
  ['another currency', '$100', '€100', true],
  ['another currency', '100 USD', '100 CAD', true],
  ['the same currency', '$100', '100.00 USD', false],
  ['no currency', '€ 1.250,00', 1250, false],
  ['a day', '1.12.26', '11.2.26', true],
  ['less', '5', '-5', true],
])('%s: %j and then %j', async (_what, earlier, now, isNews) => {
  await watchPrices({ name: 'A', price: earlier });
  const news = [{ name: 'A', price: now, before: { price: earlier } }];
  expect(await watchPrices({ name: 'A', price: now })).toEqual(isNews ? news : []);
});

test('a value that a run could not read is no change, and not forgotten', async () => {
  await watchPrices({ name: 'A', price: 5, stock: 'yes' });
  expect(await watchPrices({ name: 'A', stock: 'yes' })).toEqual([]);
  const before = { price: 5, stock: 'yes' };
  // The new stock brings the item back, and `before` also carries the price that could not be read
  // this time. Marking the null must not erase the 5, or the next call would have no price to
  // compare.
  expect(await watchPrices({ name: 'A', price: null, stock: 'no' })).toMatchObject([{ before }]);
  expect(await watchPrices({ name: 'A', price: 5, stock: 'no' })).toEqual([]);
});

test('a watcher compares also with what was published as cards', async () => {
  const changesIn = ['price'];
  const compiledSteps = [
    { id: 'f', title: '', toolName: 'filter_unseen', staticInputs: { stream, changesIn } },
  ];
  stageAll({ A: { name: 'A', price: 5 } });
  const selection = { collection: 'opportunities', ids: ['A'], promoteToSeenStream: stream };
  // The plan watches this stream, so `promoteSeenKeys` stores the record's fields with its key.
  // Without such a step just the key would be kept, and there would be no price to compare later.
  await call('finalize_records', selection, { compiledSteps });
  expect(await watchPrices({ name: 'A', price: 5 })).toEqual([]);
  expect(await watchPrices({ name: 'A', price: 6 })).toMatchObject([{ before: { price: 5 } }]);
});

test.each<[string, Record<string, unknown>, string]>([
  ['mark_seen', { stream, items: [{ id: 1 }] }, 'batch mode requires keyField'],
  ['mark_seen', { stream: 'tavrin-sends:run', key: 'k', payload: { state: 'committed' } }, 'is reserved'],
  ['mark_seen', { stream: 'tavrin-uses:mcp_bank_transfer', key: 'de1' }, 'is reserved'],
  [
    'finalize_records',
    { collection: 'opportunities', ids: ['k'], promoteToSeenStream: 'tavrin-chat-sends:chat' },
    'is reserved',
  ],
  ['filter_unseen', { items: [] }, 'stream is required; keyField is required'],
  ['filter_unseen', { stream, keyField: 'id', items: '[]' }, 'items must be an array'],
])('%s refuses %j', async (tool, input, error) => {
  // The record exists, so `finalize_records` has something to finalize and the refusal comes from
  // the name of the stream.
  stageAll({ k: {} });
  expect((await call(tool, input)).error).toContain(error);
  // A refused call must leave no trace, not even a key without a payload.
  expect(getDb().select().from(seenItems).all()).toEqual([]);
});
