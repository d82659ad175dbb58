/*
 * Runs the two card tools against a test database and compares their answers with the rows of
 * feedItems. The first tests cover one record: repeated, it keeps its card, and a refused one
 * writes nothing. The last passes four tickers through the stock brief, with errors, odd values
 * and hostile links among them, and checks the Markdown and the cards together.
 */
import { expect, test } from 'vitest';
import { feedItems, getDb } from '#main/db/index.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { toolContext } from '../toolContext.fixture.ts';
import { emitPackRecord } from './emitPackRecord.ts';
import { renderStockBriefTool } from './renderStockBriefTool.ts';

useTestDatabase();

const context = toolContext({ runId: 'r' });
const cards = () => getDb().select().from(feedItems).all();
/**
 * The key is a number on purpose: it must be stored as the text "4711" to find the same card
 * again.
 */
const record = { packId: 'p', recordType: 'rfp_opportunity', title: 'Signs', dedupKey: 4711, payload: {} };

test('a record emitted twice has one card', async () => {
  await emitPackRecord.execute(record, context);
  expect(await emitPackRecord.execute(record, context)).toMatchObject({ id: cards()[0]?.id, isNew: false });
  expect(cards()).toMatchObject([{ workspaceId: 'w', runId: 'r', dedupKey: '4711' }]);
});

// A row replaces one field of the valid record, so the refusal can come only from that field.
test.each([
  [{ recordType: 'room_result' }, 'Use publish_room_result'],
  [{ recordType: 'program_work_session' }, 'written by Tavrin itself'],
  [{ recordType: 'tender' }, 'Unknown recordType "tender"'],
  [{ payload: [] }, 'payload must be an object'],
])('%j is refused', async (changes, error) => {
  const result = await emitPackRecord.execute({ ...record, ...changes }, context);
  expect(result).toEqual({ error: expect.stringContaining(error) });
  expect(cards()).toEqual([]);
});

test('the stock brief and its cards', async () => {
  const quote = { current: 200, change: 2, changePct: 1, previousClose: '198', low: 197, high: 1234.5 };
  // The brief turns this order round: ODD moved by 3, SAP by 1, and LOST has no figure and goes
  // last. The entry without a ticker drops out.
  const tickers = [
    { ticker: 'LOST', quote: { error: 'down' }, ratings: { error: 'down' } },
    {
      ticker: ' sap ',
      name: 'SAP',
      quote: { ...quote, currency: 'EUR', asOf: '2026-03-02T23:30:00Z' },
      ratings: { consensus: 'Buy', analystCount: 1, strongBuy: 0, buy: 1, targetMean: 220 },
      analystTakeaway: 'Liked.',
      newsSummary: 'Quiet.',
      articles: [
        { title: '[A]|B\nC', url: 'https://news.example/a (1)', source: 'Wire', publishedAt: '2026-03-01' },
        { title: 'Click', url: 'javascript:alert(1)' },
      ],
    },
    {
      ticker: 'ODD',
      quote: { current: 'n/a', changePct: -3 },
      ratings: { consensus: 'none' },
      articles: [{ title: 'Odd', url: 'https://news.example/odd' }],
    },
    { name: 'No ticker' },
  ];
  const result = await renderStockBriefTool.execute({ packId: 'stock-watch', tickers }, context);
  const { content, cardsUpserted } = result as { content: string; cardsUpserted: number };
  // The title "[A]|B\nC" becomes "A/B C", the javascript: link is gone, and 23:30 UTC stays on Mar
  // 2. The target of 220 against a price of 200 gives +10.00%.
  expect(content.split('\n\n')).toEqual([
    '# Morning Stock Brief',
    '_3 holdings, most-moved first._',
    '## ODD',
    '**Price:** — · prev close —',
    '**Analyst view:** No analyst coverage.',
    '**News:**',
    '- [Odd](https://news.example/odd)',
    '## SAP (SAP)',
    '**Price:** €200.00 (+2.00 / +1.00%) · prev close €198.00 · day range €197.00–€1,234.50 · as of Mar 2, 2026',
    '**Analyst view:** Buy — 1 analyst (Strong Buy 0 · Buy 1) · mean target $220.00 (+10.00% vs price)',
    'Liked.',
    '**News:** Quiet.',
    '- [A/B C](https://news.example/a%20%281%29) — Wire, Mar 1, 2026',
    '## LOST',
    '**Price:** _unavailable_',
    '**Analyst view:** _unavailable_',
    '**News:** _No new coverage in the window._',
    '---',
    expect.stringMatching(/^_.*Not investment advice\._$/),
  ]);
  // Three holdings are in the brief but only two get cards, since the payload of ODD does not pass
  // the validation. LOST passes, because its missing figures are null.
  expect(cardsUpserted).toBe(2);
  expect(cards()).toMatchObject([
    { dedupKey: 'LOST' },
    { dedupKey: 'SAP', teaser: 'Buy (1)', payload: { lastPrice: 200, changeLabel: '+1.00%' } },
  ]);
});
