/*
 * Turns the collected answers of the quote, rating and news tools into one Markdown brief and one
 * card per ticker. The same entries go two ways: through stockPositionPayload into cards, which
 * must pass the validation of their record type, and through renderStockBrief into the text. The
 * two are independent, so a ticker can appear in the brief and have no card.
 */
import { z } from 'zod';
import { upsertRecordFeedItem } from '#main/feed/index.ts';
import { validatePackRecordPayload } from '#shared/packs/index.ts';
import { defineTool } from '../registry/defineTool.ts';
import { requiredText, textOrEmpty, wantedText } from '../support/parseInput.ts';
import { renderStockBrief, stockPositionPayload } from './stockBrief.ts';

/**
 * The count may be lower than the number of holdings, down to 0 when no payload is valid.
 */
const renderStockBriefOutputSchema = z.object({ content: z.string(), cardsUpserted: z.int().min(0) });

/** The answers of other tools may be errors, which the brief shows. */
const TickerSchema = z.object({
  ticker: wantedText,
  name: textOrEmpty.describe('The company or fund'),
  quote: z.unknown().optional().describe('The answer of get_stock_quote'),
  ratings: z.unknown().optional().describe('The answer of get_analyst_ratings'),
  articles: z.unknown().optional().describe('New ones: a list of {title, url, source, publishedAt}'),
  newsSummary: textOrEmpty.describe('What they say, with links'),
  analystTakeaway: textOrEmpty.describe('The consensus in plain words'),
});

/**
 * quote, ratings and articles are taken as unknown and sorted out in stockBrief.ts, so a failed
 * answer for one ticker does not make the whole call invalid.
 */
export const renderStockBriefTool = defineTool({
  name: 'render_stock_brief',
  description:
    'Write the morning stock brief and update the card of each ticker on Home. Pass the answers of the other tools on unchanged: the figures and the disclaimer are written from them. Hand the returned content to output as a document, word for word.',
  input: z.object({
    packId: requiredText.describe('Such as "stock-watch"'),
    title: textOrEmpty.describe('Default "Morning Stock Brief"'),
    tickers: z
      .array(TickerSchema, 'must be a non-empty array')
      .refine((tickers) => tickers.length > 0, 'must be a non-empty array')
      .describe('In the order in which the owner listed them'),
  }),
  sideEffects: 'internal_write',
  permissionCategory: 'write_artifacts',
  reliability: 'idempotent_write',
  parallelSafe: true,
  // The agent passes the brief on word for word.
  preserveFullResult: true,
  complianceLevel: 'complete',
  userOnlyInputs: [],
  requiredInputSources: { packId: 'static', tickers: 'derived' },
  outputSchema: renderStockBriefOutputSchema,
  mockResponse: {
    content:
      '# Morning Stock Brief\n\n_1 holding, most-moved first._\n\n## AAPL\n\n**Price:** $200.00\n\n---\n\n_Not investment advice._',
    cardsUpserted: 1,
  },
  run({ title, tickers }, { workspaceId, task }) {
    const recordType = 'stock_position';
    // An entry without a usable ticker yields undefined, which the empty list turns into no card.
    const cards = tickers
      .flatMap((entry) => stockPositionPayload(entry) ?? [])
      .filter((card) => validatePackRecordPayload(recordType, card.title, card.payload).ok);
    // The ticker leaves the card and becomes its key, so the next run updates the card of "SAP"
    // instead of adding another.
    for (const { ticker, ...card } of cards) {
      upsertRecordFeedItem({ ...card, workspaceId, recordType, dedupKey: ticker, runId: task.runId ?? null });
    }
    // The brief gets the full list, not the filtered cards: a holding with unreadable figures
    // should still be seen.
    return { content: renderStockBrief(tickers, { title }), cardsUpserted: cards.length };
  },
});
