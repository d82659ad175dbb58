import { startApi, type ApiAnswer, type ApiRequest } from '#main/mcp-servers/common/serverProgram.fixture.ts';

const HOUR_S = 3600;
const NO_ACCESS = { status: 403, body: { error: "You don't have access to this resource." } };

const LISTED: Record<string, { name: string; price: number; isFund?: true }> = {
  AAPL: { name: 'Apple Inc', price: 200 },
  MSFT: { name: 'Microsoft Corp', price: 410 },
  VOO: { name: 'Vanguard S&P 500 ETF', price: 520, isFund: true },
};

/** The market data service on its free plan. It takes every key but one that begins with "wrong". */
export async function startFinnhubStandIn() {
  const failures: ApiAnswer[] = [];
  const api = await startApi((request) => failures.shift() ?? answer(request));
  return {
    ...api,
    env: { FINNHUB_API_URL: api.url },
    /** Answers the next request so, whatever it asks. */
    failNext: (failure: ApiAnswer) => failures.push(failure),
  };
}

/**
 * Parameters that are missing become empty strings, so the checks below need no guard against
 * undefined.
 */
function answer({
  path,
  headers,
  query: { symbol = '', from = '', to = '' },
}: ApiRequest): ApiAnswer | undefined {
  const key = String(headers['x-finnhub-token'] ?? '');
  // The key comes before the path, so a bad key gets a 401 even where a good one would get a 403.
  if (!key || key.startsWith('wrong')) return { status: 401, body: { error: 'Invalid API key.' } };
  if (path === '/stock/price-target' || symbol.includes('.')) return NO_ACCESS;
  const listed = LISTED[symbol];
  // A fund has a quote and news but no company data: VOO is quoted at 520, while its profile is
  // `{}` and its recommendations are `[]`.
  const company = listed?.isFund ? undefined : listed;
  const now = Math.floor(Date.now() / 1000);
  switch (path) {
    case '/quote': {
      // An unknown symbol is no error: it gets status 200 with zeros, and the client has to notice
      // that itself.
      if (!listed) return { body: { c: 0, d: null, dp: null, h: 0, l: 0, o: 0, pc: 0, t: 0 } };
      const { price } = listed;
      // The previous close is two below the price, so the change in percent is 2 / (price - 2) *
      // 100: for AAPL 200 / 198, about 1.01.
      return {
        body: { c: price, d: 2, dp: 200 / (price - 2), h: price + 1, l: price - 3, pc: price - 2, t: now },
      };
    }
    case '/stock/profile2':
      return { body: company ? { name: company.name, currency: 'USD' } : {} };
    case '/stock/recommendation':
      // The newest period comes last, so a client that takes the first entry reads the older,
      // gloomier figures.
      return {
        body: company
          ? [
              { period: '2026-01-01', strongBuy: 0, buy: 1, hold: 9, sell: 5, strongSell: 2 },
              { period: '2026-02-01', strongBuy: 10, buy: 20, hold: 8, sell: 2, strongSell: 0 },
            ]
          : [],
      };
    case '/company-news': {
      if (![from, to].every((day) => /^\d{4}-\d\d-\d\d$/.test(day))) {
        return { status: 422, body: { error: 'Wrong date format. Please use 2020-01-30.' } };
      }
      // The price keeps the ids of different symbols apart: AAPL gets 20030 and 20002, MSFT 41030
      // and 41002.
      const articles = (listed ? [30, 2] : []).map((hours) => ({
        id: (listed?.price ?? 0) * 100 + hours,
        headline: `${listed?.name} reports its quarter (${hours} hours ago)`,
        summary: 'Sales rose by a tenth.',
        url: `https://news.example/${symbol}/${hours}`,
        source: 'Example Wire',
        datetime: now - hours * HOUR_S,
      }));
      // `from` counts from midnight UTC. At 01:00 UTC with today as `from`, even the article of
      // two hours ago is left out.
      const inTime = articles.filter(({ datetime }) => datetime * 1000 >= Date.parse(from));
      // Now and then an article comes without its time.
      return { body: listed ? [{ id: null, headline: null, datetime: null }, ...inTime] : [] };
    }
    default:
      return undefined;
  }
}
