/*
 * Formats the stock brief and the card payloads from entries that may be incomplete or hold
 * errors. Both exported functions begin with readHolding, which settles the ticker and keeps quote
 * and ratings only if they are objects. The brief then sorts the holdings by the size of their
 * move and builds a section for each from small formatters. These do not throw on a missing value
 * but give a dash, an empty text or a note, so one bad ticker does not cost the others their
 * section.
 */
import { isExternalWebUrl } from '#shared/externalUrl.ts';
import { isRecord, textOf } from '#shared/isRecord.ts';
import { numberOf } from '../support/inputText.ts';

type Fields = Record<string, unknown>;

const MAX_ARTICLES = 6;

const STOCK_BRIEF_DISCLAIMER =
  '_This brief is an automated summary of market data, analyst consensus and recent news for the tickers you asked to track. It reflects what analysts and the news report, not a recommendation from Tavrin. Not investment advice._';

/**
 * The keys are field names in the ratings, and their order is the order in the brief.
 */
const RATINGS = {
  strongBuy: 'Strong Buy',
  buy: 'Buy',
  hold: 'Hold',
  sell: 'Sell',
  strongSell: 'Strong Sell',
};

/** One ticker as an agent passed it on: anything may be missing, or the error of another tool. */
interface Holding {
  ticker: string;
  title: string;
  /**
   * An error answer is an object too and is kept; it shows only in that its fields are missing.
   */
  quote: Fields | undefined;
  ratings: Fields | undefined;
  entry: Fields;
}

/**
 * Without a ticker there is nothing to name the section or key the card, so callers drop the
 * undefined.
 */
function readHolding(entry: unknown): Holding | undefined {
  if (!isRecord(entry)) return undefined;
  const ticker = textOf(entry.ticker)?.toUpperCase();
  if (!ticker) return undefined;
  const name = textOf(entry.name);
  return {
    ticker,
    title: name ? `${name} (${ticker})` : ticker,
    quote: isRecord(entry.quote) ? entry.quote : undefined,
    ratings: isRecord(entry.ratings) ? entry.ratings : undefined,
    entry,
  };
}

/**
 * Gives a dash for what is no number. 1234.5 in EUR becomes "€1,234.50", in GBp "1,234.5 GBp".
 */
function money(value: unknown, currency = 'USD'): string {
  const amount = numberOf(value);
  if (amount === undefined) return '—';
  // The formatter throws on any other code, and reads the pence of London ("GBp") as pounds.
  const isCode = /^[a-z]{3}$/i.test(currency) && currency !== 'GBp';
  return isCode
    ? amount.toLocaleString('en-US', { style: 'currency', currency, maximumFractionDigits: 2 })
    : `${amount.toLocaleString('en-US', { maximumFractionDigits: 2 })} ${currency}`;
}

/**
 * A negative number brings its own sign: 2 gives "+2.00", -3 gives "-3.00", and 0 counts as
 * "+0.00".
 */
function signed(value: unknown, unit = ''): string {
  const number = numberOf(value);
  return number === undefined ? '—' : `${number >= 0 ? '+' : ''}${number.toFixed(2)}${unit}`;
}

const signedPct = (value: unknown): string => signed(value, '%');

/**
 * UTC keeps the day the same on any computer; an unreadable date gives an empty text, which
 * after() then leaves out with its lead.
 */
function dateUTC(value: unknown): string {
  const time = Date.parse(textOf(value) ?? '');
  return Number.isNaN(time)
    ? ''
    : new Date(time).toLocaleDateString('en-US', { dateStyle: 'medium', timeZone: 'UTC' });
}

/**
 * (220 - 200) / 200 gives "+10.00%". A price that is missing, zero or negative gives no
 * percentage, which also avoids dividing by zero.
 */
function upsideStr(targetMean: number, current: number | undefined): string {
  return current && current > 0 ? ` (${signedPct(((targetMean - current) / current) * 100)} vs price)` : '';
}

/**
 * A bracket could end the label of the Markdown link early, and a line break would tear the list
 * item apart.
 */
const linkLabel = (text: string): string =>
  text.replace(/\r?\n/g, ' ').replace(/[[\]]/g, '').replaceAll('|', '/').trim();

/**
 * -1 lies below any real move, even 0, so holdings without a figure go last.
 */
function absMove({ quote }: Holding): number {
  const move = numberOf(quote?.changePct);
  return move === undefined ? -1 : Math.abs(move);
}

/**
 * Null means that no rating could be read, "No coverage" that there is none. "Buy" from one
 * analyst becomes "Buy (1)".
 */
function consensusLabel(ratings: Fields | undefined): string | null {
  const consensus = textOf(ratings?.consensus);
  if (!consensus) return null;
  if (consensus === 'none') return 'No coverage';
  const count = numberOf(ratings?.analystCount);
  return count === undefined ? consensus : `${consensus} (${count})`;
}

/** The watchlist card of one ticker. */
export function stockPositionPayload(
  entry: unknown,
): { ticker: string; title: string; payload: Fields } | undefined {
  const holding = readHolding(entry);
  if (!holding) return undefined;
  const { ticker, title, quote, ratings } = holding;
  // Price and target go in as they came, even a text such as "n/a"; the caller has to validate the
  // payload before storing it.
  const payload = {
    name: textOf(holding.entry.name) ?? null,
    lastPrice: quote?.current ?? null,
    changeLabel: quote ? signedPct(quote.changePct) : null,
    consensus: consensusLabel(ratings),
    targetMean: ratings?.targetMean ?? null,
    asOf: quote?.asOf ?? null,
  };
  return { ticker, title, payload };
}

const after = (lead: string, text: string | undefined): string => (text ? lead + text : '');

function priceLine(quote: Fields | undefined): string {
  // The loose comparison covers a missing quote, an error answer without a price and a price of
  // null.
  if (quote?.current == null) return '_unavailable_';
  const { current, change, changePct, previousClose, low, high, asOf } = quote;
  const price = (value: unknown) => money(value, textOf(quote.currency));
  return [
    price(current),
    change != null && changePct != null ? ` (${signed(change)} / ${signedPct(changePct)})` : '',
    ` · prev close ${price(previousClose)}`,
    low != null && high != null ? ` · day range ${price(low)}–${price(high)}` : '',
    after(' · as of ', dateUTC(asOf)),
  ].join('');
}

function analystLine({ ratings, quote }: Holding): string {
  // The order matters: "none" is a real answer and must not be reported as unavailable.
  if (!ratings || ratings.consensus === 'none') return 'No analyst coverage.';
  const consensus = textOf(ratings.consensus);
  // The ratings could not be read, which is not the same as there being none.
  if (!consensus) return '_unavailable_';
  const analysts = numberOf(ratings.analystCount);
  const target = numberOf(ratings.targetMean);
  const counts = Object.entries(RATINGS).flatMap(([key, label]) => {
    const count = numberOf(ratings[key]);
    // A missing count is left out, but a count of 0 is shown, as in "Strong Buy 0 · Buy 1".
    return count === undefined ? [] : `${label} ${count}`;
  });
  return [
    consensus,
    analysts === undefined ? '' : ` — ${analysts} ${analysts === 1 ? 'analyst' : 'analysts'}`,
    counts.length > 0 ? ` (${counts.join(' · ')})` : '',
    target === undefined
      ? ''
      : ` · mean target ${money(target)}${upsideStr(target, numberOf(quote?.current))}`,
  ].join('');
}

/**
 * The result is a list so that flatMap can drop an article without title or usable address.
 */
function articleLine(article: unknown): string[] {
  if (!isRecord(article)) return [];
  const title = textOf(article.title);
  const url = textOf(article.url);
  if (!title || !url || !isExternalWebUrl(url)) return [];
  // Nothing in a stranger's address may end the link.
  const target = url.replace(/\s/g, encodeURIComponent).replaceAll('(', '%28').replaceAll(')', '%29');
  const source = after(' — ', linkLabel(textOf(article.source) ?? ''));
  return [`- [${linkLabel(title)}](${target})${source}${after(', ', dateUTC(article.publishedAt))}`];
}

function section(holding: Holding): string[] {
  const { analystTakeaway, newsSummary, articles } = holding.entry;
  // The limit applies before unusable articles are dropped, so fewer than six may remain.
  const reported = Array.isArray(articles) ? articles.slice(0, MAX_ARTICLES).flatMap(articleLine) : [];
  // A model may leave its summary out although there is news.
  const summary = textOf(newsSummary) ?? (reported.length > 0 ? '' : '_No new coverage in the window._');
  // Empty parts are filtered out, or joining would leave blank paragraphs.
  return [
    `## ${holding.title}`,
    `**Price:** ${priceLine(holding.quote)}`,
    `**Analyst view:** ${analystLine(holding)}`,
    textOf(analystTakeaway) ?? '',
    `**News:** ${summary}`.trimEnd(),
    reported.join('\n'),
  ].filter(Boolean);
}

/** The brief in Markdown. Every figure in it is formatted here, none by a model. */
export function renderStockBrief(tickers: readonly unknown[], options: { title?: unknown } = {}): string {
  // flatMap makes a new list, so sorting leaves the caller's order alone. Holdings with equal
  // moves keep the order in which they came.
  const holdings = tickers
    .flatMap((entry) => readHolding(entry) ?? [])
    .sort((a, b) => absMove(b) - absMove(a));
  const count = `${holdings.length} ${holdings.length === 1 ? 'holding' : 'holdings'}`;
  const body =
    holdings.length === 0
      ? ['_No tickers provided._']
      : [`_${count}, most-moved first._`, ...holdings.flatMap(section), '---'];
  // Parts are joined by a blank line, which makes each its own Markdown block; the disclaimer
  // follows even when there are no holdings.
  return [`# ${textOf(options.title) ?? 'Morning Stock Brief'}`, ...body, STOCK_BRIEF_DISCLAIMER].join(
    '\n\n',
  );
}
