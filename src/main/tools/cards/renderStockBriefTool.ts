import { z } from 'zod';
import { upsertRecordFeedItem } from '#main/feed/index.ts';
import { validatePackRecordPayload } from '#shared/packs/index.ts';
import type { ToolDefinition } from '../registry/toolDefinition.ts';
import { trimmedText } from '../support/inputText.ts';
import { renderStockBrief, stockPositionPayload } from './stockBrief.ts';

const renderStockBriefOutputSchema = z.object({ content: z.string(), cardsUpserted: z.int().min(0) });

export const renderStockBriefTool: ToolDefinition = {
  name: 'render_stock_brief',
  description:
    'Render the morning stock brief from the data gathered for each ticker (quote, analyst ratings, news), and keep one watchlist card for each ticker up to date. Pass the results of the other tools through unchanged as quote, ratings and articles, and add your own grounded prose as newsSummary and analystTakeaway. This tool writes every number and the disclaimer: do not rebuild prices or analyst figures. Hand the returned content verbatim to the output tool, as a document artifact.',
  inputSchema: {
    type: 'object',
    properties: {
      packId: { type: 'string', description: 'The emitting solution pack, such as "stock-watch"' },
      title: { type: 'string', description: 'The heading, with the date (default "Morning Stock Brief")' },
      tickers: {
        type: 'array',
        description: 'One entry for each ticker, in the order in which the user listed them',
        items: {
          type: 'object',
          properties: {
            ticker: { type: 'string' },
            name: { type: 'string', description: 'The company or fund, when known' },
            quote: { type: 'object', description: 'The result of get_stock_quote' },
            ratings: { type: 'object', description: 'The result of get_analyst_ratings' },
            articles: {
              type: 'array',
              items: { type: 'object' },
              description: 'The articles not reported before: title, url, source, publishedAt',
            },
            newsSummary: { type: 'string', description: 'What the articles say, with links' },
            analystTakeaway: { type: 'string', description: 'The consensus in plain language' },
          },
          required: ['ticker'],
        },
      },
    },
    required: ['packId', 'tickers'],
  },
  sideEffects: 'internal_write',
  sideEffectClass: 'write',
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
  async execute({ packId, title, tickers }, { workspaceId, task }) {
    if (!trimmedText(packId)) return { error: 'packId is required' };
    if (!Array.isArray(tickers) || tickers.length === 0)
      return { error: 'tickers must be a non-empty array' };

    const recordType = 'stock_position';
    const cards = tickers
      .flatMap((entry) => stockPositionPayload(entry) ?? [])
      .filter((card) => validatePackRecordPayload(recordType, card.title, card.payload).ok);
    for (const { ticker, ...card } of cards) {
      upsertRecordFeedItem({ ...card, workspaceId, recordType, dedupKey: ticker, runId: task.runId ?? null });
    }
    return { content: renderStockBrief(tickers, { title }), cardsUpserted: cards.length };
  },
};
