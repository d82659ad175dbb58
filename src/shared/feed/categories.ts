/** What the filter chips of Home sort cards by. */
export const FEED_CATEGORIES = [
  'opportunities',
  'finance',
  'customers',
  'communication',
  'market',
  'people',
  'compliance',
  'operations',
] as const;

export type FeedCategory = (typeof FEED_CATEGORIES)[number];

/**
 * The order settles ties, since the first matching entry wins: "market news on invoices" is
 * market, not finance. "operations" has no entry because it is the fallback.
 */
const CATEGORY_WORDS: readonly [FeedCategory, RegExp][] = [
  [
    'opportunities',
    /\b(rf[pqi]s?|bids?|tenders?|solicitations?|opportunit(y|ies)|proposals?|leads|deals?)\b/i,
  ],
  ['market', /\b(watchlist|markets?|stocks|analysts?|competitors?|news|trends?|industry)\b/i],
  [
    'finance',
    /\b(invoices?|payments?|revenue|cash|expenses?|receipts?|budgets?|tax(es)?|bills?|financ\w+)\b/i,
  ],
  ['compliance', /\b(complian\w+|regulat\w+|legal|licen[cs]es?|permits?|insurance|audits?|security)\b/i],
  ['customers', /\b(customers?|clients?|complaints?|tickets?|orders|churn)\b/i],
  ['communication', /\b(inbox|(e-?)?mails?|messages?|repl(y|ies)|slack|meetings?|calendar)\b/i],
  ['people', /\b(hiring|staff|employees?|applicants?|payroll|shifts?)\b/i],
];

/** For a card that came without a category. The topic says most, the teaser least. */
export function classifyFeedCategory(topic: string, headline: string, teaser = ''): FeedCategory {
  // A later text is read only when the earlier ones match nothing, so topic "Payroll" with
  // headline "Invoice overdue" gives people, although finance stands earlier in the list.
  for (const text of [topic, headline, teaser]) {
    const found = CATEGORY_WORDS.find(([, words]) => words.test(text));
    if (found) return found[0];
  }
  return 'operations';
}
