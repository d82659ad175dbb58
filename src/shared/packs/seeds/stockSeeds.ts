/*
 * Defines a stock brief twice: a manual version with its requirements and plan, and a weekday
 * version derived from both, so manual edits carry over. `inSequence` chains the plan as quotes,
 * ratings, news, brief. Articles pass `filter_unseen` in the news step, and the brief step calls
 * `mark_seen` only after the document is saved, so a run that breaks off earlier leaves them
 * unseen for the next one. Both steps must name the same stream and key field, or reported
 * articles would come up again.
 */
import type { AuthoringRequirements } from '../../schemas/authoringRequirements.ts';
import type { SemanticPlan } from '../../schemas/semanticPlan.ts';
import {
  ASK_FOR_TICKERS,
  inSequence,
  operation,
  toScheduledPlan,
  toScheduledRequirements,
} from './seedBuilders.ts';

/** It keys the articles that earlier briefs have reported: never rename it. */
export const STOCK_NEWS_STREAM = 'stock-news';

/**
 * `as const` keeps `kind` as the literal 'mcp_tool' instead of widening it to string.
 */
const source = (id: string, label: string, toolName: string) =>
  ({ id, label, kind: 'mcp_tool', toolName, selectedByUser: true }) as const;

/**
 * The ids under `sources` are what the plan's `sourceRefs` point at, so the two change together.
 * The one-day window, the default of 24 for `lookbackHours` and the "24 when not given" in the
 * news goal state the same span; changing one alone makes them disagree.
 */
export const STOCK_WATCH_AUTHORING_REQUIREMENTS: AuthoringRequirements = {
  cadence: { kind: 'manual' },
  sources: [
    source('quotes', 'Stock quotes', 'get_stock_quote'),
    source('ratings', 'Analyst ratings', 'get_analyst_ratings'),
    source('news', 'Company news', 'get_company_news'),
  ],
  window: { kind: 'lookback_days', days: 1 },
  output: { shape: 'artifact', destination: { kind: 'workspace', target: 'Morning Stock Brief' } },
  inputs: [
    { id: 'tickers', name: 'tickers', type: 'text', label: 'Tickers to track', required: true },
    {
      id: 'lookbackHours',
      name: 'lookbackHours',
      type: 'number',
      label: 'News from the last (hours)',
      required: false,
      defaultValue: 24,
    },
  ],
  constraints: [
    'Report only figures that a tool returned: no estimated, recalled or inferred price, change, rating or target.',
    'Mirror what analysts and the news report; never give a buy, sell or hold call or predict a price.',
  ],
  examples: [],
};

/** No record pipeline: the brief is written whether or not there is news, and its renderer makes the cards. */
export const STOCK_WATCH_SEMANTIC_PLAN: SemanticPlan = {
  version: 'semantic-ir/0.1',
  archetype: 'single_call_delivery',
  title: 'Morning Stock Brief',
  objective:
    'Write a factual brief of price, analyst consensus and news for each ticker that the owner tracks.',
  operations: inSequence([
    operation({
      id: 'op_quotes',
      type: 'fetch_records',
      title: 'Get the quotes',
      goal: `Split the run input "tickers" at commas and spaces and put them in capitals; with none, ${ASK_FOR_TICKERS}. Get the quote of each, one call a ticker. When a call fails, go on without that figure and say so at the end.`,
      sourceRefs: ['quotes'],
      inferredTools: ['get_stock_quote'],
      outputContract: { produces: 'records' },
    }),
    operation({
      id: 'op_ratings',
      type: 'fetch_records',
      title: 'Get the analyst ratings',
      goal: 'Get the analyst ratings of each ticker, one call each. A targetMean of null and the consensus "none" are normal answers.',
      sourceRefs: ['ratings'],
      inferredTools: ['get_analyst_ratings'],
      outputContract: { produces: 'records' },
    }),
    operation({
      id: 'op_news',
      type: 'fetch_records',
      title: 'Get the news',
      goal: `Get the news of each ticker, one call each, from "lookbackHours" hours ago (24 when not given) to today. Pass the articles through filter_unseen (stream "${STOCK_NEWS_STREAM}", keyField "id") and keep only the unseen ones. The brief is written even when there are none.`,
      sourceRefs: ['news'],
      inferredTools: ['get_company_news', 'filter_unseen'],
      outputContract: { produces: 'records' },
    }),
    operation({
      id: 'op_brief',
      type: 'draft_artifact',
      title: 'Write the brief',
      goal: `For each ticker write newsSummary (one to three sentences on the unseen articles that are really about it, naming their sources; empty when there are none) and analystTakeaway (one sentence that reads the consensus). Call render_stock_brief with packId "stock-watch", the title "Morning Stock Brief — " and today's date, and for each ticker its ticker, name, quote, ratings and unseen articles as the tools gave them, with your two texts. Save the returned content unchanged as a document of that title. Only then record the reported articles with mark_seen (stream "${STOCK_NEWS_STREAM}", keyField "id").`,
      inferredTools: ['render_stock_brief', 'mark_seen'],
      outputContract: { produces: 'artifact' },
    }),
  ]),
};

/**
 * The order matters: `toScheduledRequirements` empties `inputs`, and the key after the spread puts
 * the manual ones back. The cron fires at minute 0 of hour 12, Monday to Friday; since it counts
 * in UTC, the local hour shifts where clocks change for summer.
 */
export const STOCK_WATCH_SCHEDULED_AUTHORING_REQUIREMENTS: AuthoringRequirements = {
  ...toScheduledRequirements(STOCK_WATCH_AUTHORING_REQUIREMENTS, {
    cron: '0 12 * * 1-5',
    timezone: 'UTC',
    humanLabel: 'Weekdays at 12:00 UTC',
  }),
  // The owner binds the tickers when setting the pack up.
  inputs: STOCK_WATCH_AUTHORING_REQUIREMENTS.inputs,
};
/**
 * Just the quotes goal holds a phrase to swap: "with none, ask the owner which tickers to track,
 * and stop" becomes "with none, end with one sentence that tells the owner to add tickers to the
 * watchlist". The list of rewritten ids, here `op_quotes`, is dropped. The new title replaces the
 * plan's own, while the document title inside the brief goal stays as it is.
 */
export const STOCK_WATCH_SCHEDULED_SEMANTIC_PLAN = toScheduledPlan(STOCK_WATCH_SEMANTIC_PLAN, {
  title: 'Daily Morning Brief',
}).plan;
