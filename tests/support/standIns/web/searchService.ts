/*
 * Answers search requests from the pages of `site.ts`, without any network of its own: the caller
 * passes in the authorization header and the parsed body and gets back a status and a body to
 * send. A request passes the key check, then the queue of planned failures, then the schema, and
 * only then is searched. The log of requests and the queue belong to one service, so two services
 * do not affect each other.
 */
import { z } from 'zod';
import { PAGES, type Page } from './site.ts';

const DAY_MS = 24 * 60 * 60_000;
/**
 * A page must be younger than the limit: one of 0 days counts for `day`, one of 3 days only from
 * `week` on.
 */
const DAYS = { day: 1, week: 7, month: 31, year: 366 };

/** Stricter than the service in one thing: it would pass over a field of a wrong name in silence. */
const RequestSchema = z.strictObject({
  query: z
    .string()
    .min(2, 'Query is too short.')
    .max(400, 'Query is too long. Max query length is 400 characters.'),
  max_results: z.int().min(0).max(20).default(5),
  time_range: z.enum(['day', 'week', 'month', 'year']).optional(),
  topic: z.enum(['general', 'news', 'finance']).default('general'),
  include_domains: z.array(z.string()).max(300).default([]),
  search_depth: z.enum(['basic', 'advanced']).optional(),
  include_answer: z.boolean().optional(),
  include_raw_content: z.boolean().optional(),
});

const REFUSALS = {
  429: 'Your request has been blocked due to excessive requests.',
  432: "This request exceeds your plan's set usage limit.",
  433: 'This request exceeds the pay-as-you-go limit.',
  500: 'Internal Server Error',
};

const refuse = (status: number, error: string) => ({ status, body: { detail: { error } } });

export type SearchService = ReturnType<typeof createSearchService>;

/** Searches the stood-in site. Like the real one it finds something for any words, the best first. */
export function createSearchService() {
  const key = 'tvly-stand-in-key';
  const requests: unknown[] = [];
  const failures: (keyof typeof REFUSALS)[] = [];

  function answer(authorization: string | undefined, body: unknown): { status: number; body: unknown } {
    if (authorization !== `Bearer ${key}`) return refuse(401, 'Unauthorized: missing or invalid API key.');
    requests.push(body);
    // Each planned failure is used up by one request with the right key, even if its body is
    // invalid. A request with a wrong key leaves the queue as it is.
    const failure = failures.shift();
    if (failure) return refuse(failure, REFUSALS[failure]);
    const { data, error } = RequestSchema.safeParse(body);
    if (!data) return refuse(400, error.issues[0]?.message ?? '');

    // Empty strings must go, since every text includes them and they would count as hits.
    const words = data.query.toLowerCase().split(/\W+/).filter(Boolean);
    // The share of the words that occur in the title or first paragraph, also inside longer words:
    // `park bench` gives the park signs 0.5. A query without words scores 0 instead of dividing by
    // zero.
    const score = ({ title, paragraphs }: Page) =>
      words.filter((word) => `${title} ${paragraphs[0]}`.toLowerCase().includes(word)).length /
      (words.length || 1);
    const { include_domains: domains, time_range: range } = data;
    // Domains must equal the whole host. Pages that score 0 stay in, and equal scores keep the
    // order of `PAGES`.
    const results = PAGES.filter(({ url }) => domains.length === 0 || domains.includes(new URL(url).host))
      .filter(({ daysOld }) => !range || daysOld < DAYS[range])
      .toSorted((a, b) => score(b) - score(a))
      .slice(0, data.max_results)
      .map((page) => ({
        title: page.title,
        url: page.url,
        content: page.paragraphs[0],
        score: score(page),
        raw_content: data.include_raw_content ? page.paragraphs.join('\n\n') : null,
        ...(data.topic === 'news' && {
          published_date: new Date(Date.now() - page.daysOld * DAY_MS).toUTCString(),
        }),
      }));
    return { status: 200, body: { query: data.query, answer: null, images: [], results } };
  }

  return {
    key,
    /** The bodies of those that came with the key. */
    requests,
    failNext: (status: keyof typeof REFUSALS) => void failures.push(status),
    answer,
  };
}
