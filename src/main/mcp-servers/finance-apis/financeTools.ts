/*
 * Defines the tools of the finance server and reshapes Finnhub's answers into small records. A
 * call's input passes its schema, `apiKeyOf` picks the key, the key yields a client, and one of
 * the read functions asks the service and builds the answer. The schemas are strict where a value
 * is indispensable and otherwise fall back to null, zero or empty text. Clients of the same key
 * share `refusedPaths`, which is how one call learns what an earlier one was refused.
 */
import { z } from 'zod';
import { recordsOf } from '../common/recordsOf.ts';
import { declaredAs, defineTool, type ServerTool } from '../common/serverTool.ts';
import { NotInPlanError, type Finnhub, type FinnhubFor } from './finnhub.ts';

const SOURCE = {
  id: 'finance.api',
  label: 'Finnhub',
  description: 'Share prices, analyst ratings and company news',
  homepageUrl: 'https://finnhub.io',
  credentialFields: [{ key: 'apiKey', label: 'API key' }],
};

const MAX_ARTICLES = 20;
const DAY_MS = 86_400_000;
const PRICE_TARGET = '/stock/price-target';
/** From the mean rating 1 to 5. */
const CONSENSUS = ['Strong Sell', 'Sell', 'Hold', 'Buy', 'Strong Buy'];

const credentials = z.looseObject({ apiKey: z.string().optional() });
const sources = z.array(z.looseObject({ id: z.string(), credentials: credentials.optional() }));
/**
 * Trimming comes before the length check, so a symbol of blanks is refused. ` aapl` reaches the
 * tools as `AAPL`.
 */
const symbolInput = z.object({
  symbol: z.string().trim().min(1).max(30).toUpperCase().describe('One ticker, such as AAPL'),
  sources: declaredAs('array', sources).optional().describe('Leave out: the application adds it'),
  sourceId: z.string().optional().describe('Leave out'),
  credentials: declaredAs('object', credentials).optional().describe('Leave out'),
});
/**
 * A day without a time, such as `2024-05-01`, counts as midnight UTC.
 */
const dayOrTime = z.string().refine((text) => !Number.isNaN(Date.parse(text)), 'Not a date in ISO 8601');

function apiKeyOf(input: z.output<typeof symbolInput>): string {
  // With `||` an empty key in `sources` falls through to the flat `credentials`, and if both are
  // empty the call ends with advice instead of a request.
  const apiKey =
    input.sources?.find(({ id }) => id === SOURCE.id)?.credentials?.apiKey || input.credentials?.apiKey;
  if (!apiKey) throw new Error('Add your Finnhub API key in Settings > Credentials.');
  return apiKey;
}

/**
 * A missing figure and a null one both become null, so callers have one case to handle. A value of
 * another type still fails the parse.
 */
const figure = z
  .number()
  .nullish()
  .transform((value) => value ?? null);
/**
 * Anything but a number becomes 0, which lets the ratings be summed without checks and makes a
 * quote without a time answer `asOf: null`.
 */
const count = z.number().catch(0);
const words = z.string().catch('');

/**
 * The price `c` has no fallback: without it the answer is rejected, while the other figures may be
 * null.
 */
const QuoteSchema = z.object({
  c: z.number(),
  d: figure,
  dp: figure,
  pc: figure,
  l: figure,
  h: figure,
  t: count,
});
const ProfileSchema = z.object({ name: words, currency: words });
const RatingsSchema = recordsOf(
  z.object({ period: z.string(), strongBuy: count, buy: count, hold: count, sell: count, strongSell: count }),
);
/**
 * `datetime` has no fallback, since the cut by time and the order of the articles both rest on it.
 */
const NewsSchema = recordsOf(
  z.object({
    id: z.union([z.number(), z.string()]),
    headline: words,
    summary: words,
    url: words,
    source: words,
    datetime: z.number(),
  }),
);

const isoOf = (seconds: number) => new Date(seconds * 1000).toISOString();
const dayOf = (time: number) => new Date(time).toISOString().slice(0, 10);

async function readQuote(finnhub: Finnhub, symbol: string) {
  const quote = await finnhub.get('/quote', { symbol }, QuoteSchema);
  // The service answers a symbol that it does not know with zeros.
  if (quote.c === 0) throw new Error(`Finnhub has no price for ${symbol}. Check the ticker's spelling.`);
  // The name is an extra, so a failure here leaves the price standing. Asking after the check
  // above saves this call for an unknown symbol.
  const profile = await finnhub.get('/stock/profile2', { symbol }, ProfileSchema).catch(() => undefined);
  return {
    current: quote.c,
    change: quote.d,
    changePct: quote.dp,
    previousClose: quote.pc,
    low: quote.l,
    high: quote.h,
    asOf: quote.t ? isoOf(quote.t) : null,
    name: profile?.name || null,
    // The profile names the currency of the company's reports, which for a US listing need not be the price's.
    currency: hasExchangeSuffix(symbol) ? profile?.currency || null : 'USD',
  };
}

/** `SAP.DE`, but not the class of a share, `BRK.B`. */
const hasExchangeSuffix = (symbol: string) => /\.(?![ABC]$)[A-Z]+$/.test(symbol);

/**
 * Ten strong buys, twenty buys and ten holds make (50 + 80 + 30) / 40 = 4. Rounded and lowered by
 * one, that is index 3 of `CONSENSUS`, "Buy".
 */
async function readRatings(finnhub: Finnhub, symbol: string) {
  const { records: periods } = await finnhub.get('/stock/recommendation', { symbol }, RatingsSchema);
  // Periods are compared as text, newest first, which is the order of time for dates that begin
  // with the year. With no periods `newest` is undefined and the counts below become 0.
  const [newest] = periods.toSorted((a, b) => b.period.localeCompare(a.period));
  const { strongBuy = 0, buy = 0, hold = 0, sell = 0, strongSell = 0 } = newest ?? {};
  const analystCount = strongBuy + buy + hold + sell + strongSell;
  // Without analysts this is 0 / 0. The NaN passes through the rounding, finds no entry in
  // `CONSENSUS` and ends as "none".
  const mean = (5 * strongBuy + 4 * buy + 3 * hold + 2 * sell + strongSell) / analystCount;
  return {
    strongBuy,
    buy,
    hold,
    sell,
    strongSell,
    analystCount,
    targetMean: analystCount > 0 ? await readPriceTarget(finnhub, symbol) : null,
    consensus: CONSENSUS[Math.round(mean) - 1] ?? 'none',
  };
}

/**
 * Answers null when the plan has refused price targets or the target is 0 or missing. Other
 * errors, such as a reached limit, go on and fail the whole ratings call.
 */
async function readPriceTarget(finnhub: Finnhub, symbol: string): Promise<number | null> {
  if (finnhub.refusedPaths.has(PRICE_TARGET)) return null;
  try {
    return (await finnhub.get(PRICE_TARGET, { symbol }, z.object({ targetMean: figure }))).targetMean || null;
  } catch (error) {
    if (!(error instanceof NotInPlanError)) throw error;
    // The set belongs to the key's account and outlives this client, so later calls for other
    // symbols skip the request as well.
    finnhub.refusedPaths.add(PRICE_TARGET);
    return null;
  }
}

async function readNews(finnhub: Finnhub, symbol: string, from: number, to: number) {
  const { records: news } = await finnhub.get(
    '/company-news',
    { symbol, from: dayOf(from), to: dayOf(to) },
    NewsSchema,
  );
  // The request named whole days, so articles from before the exact time are dropped here. Sorting
  // has to precede the slice, or the newest articles could be the ones cut off. The rest pattern
  // carries `summary`, `url` and `source` over unchanged.
  const articles = news
    .filter(({ datetime }) => datetime * 1000 >= from)
    .toSorted((a, b) => b.datetime - a.datetime)
    .slice(0, MAX_ARTICLES)
    .map(({ id, headline, datetime, ...rest }) => ({
      id: String(id),
      title: headline,
      ...rest,
      publishedAt: isoOf(datetime),
    }));
  return { articles };
}

export const financeTools: ServerTool<FinnhubFor>[] = [
  defineTool({
    name: 'list_available_sources',
    description: 'The data sources of this service, and the credentials that each needs.',
    input: z.object({}),
    isReadOnly: true,
    run: () => Promise.resolve({ sources: [SOURCE] }),
  }),
  defineTool({
    name: 'get_stock_quote',
    description:
      "The latest price of one stock or fund, with the previous close and the day's change and range.",
    input: symbolInput,
    isReadOnly: true,
    // `async` turns the error of a missing key, which `apiKeyOf` throws at once, into a rejected
    // promise like other failures.
    run: async (input, finnhubFor: FinnhubFor) => readQuote(finnhubFor(apiKeyOf(input)), input.symbol),
  }),
  defineTool({
    name: 'get_analyst_ratings',
    description:
      'How many analysts rate one stock a buy, hold or sell, and their consensus; "none" is a normal answer.',
    input: symbolInput,
    isReadOnly: true,
    run: async (input, finnhubFor: FinnhubFor) => readRatings(finnhubFor(apiKeyOf(input)), input.symbol),
  }),
  defineTool({
    name: 'get_company_news',
    description: `The newest ${MAX_ARTICLES} articles about one company or fund.`,
    input: symbolInput.extend({
      from: dayOrTime.optional().describe('ISO 8601; 24 hours ago when left out'),
      to: dayOrTime.optional().describe('ISO 8601; today when left out'),
    }),
    isReadOnly: true,
    // The schema has already refused unreadable dates, so `Date.parse` gives no NaN here.
    run: async ({ from, to, ...input }, finnhubFor: FinnhubFor) =>
      readNews(
        finnhubFor(apiKeyOf(input)),
        input.symbol,
        from ? Date.parse(from) : Date.now() - DAY_MS,
        to ? Date.parse(to) : Date.now(),
      ),
  }),
];
