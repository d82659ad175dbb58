import { decodeHTMLStrict } from 'entities';
import { z } from 'zod';
import type { RfpRecordSchema } from '#shared/schemas/rfpRecord.ts';
import { askService, type NoAnswerError } from '../common/askService.ts';

/** The first four are the owner's to mend. */
export type ErrorKind =
  | 'missing_key'
  | 'auth'
  | 'plan'
  | 'rate_limit'
  | 'timeout'
  | 'unavailable'
  | 'bad_request'
  | 'unknown_source';

export class SourceError extends Error {
  readonly kind: ErrorKind;
  constructor(kind: ErrorKind, message: string) {
    super(message);
    this.kind = kind;
  }
}

/** Days are written YYYY-MM-DD. */
export interface Search {
  /** In lower case. */
  words: string[];
  postedSince?: string | undefined;
  postedUntil?: string | undefined;
  dueAfter?: string | undefined;
  dueBefore?: string | undefined;
  state?: string | undefined;
  naics: string[];
  negativeKeywords: string[];
  limit: number;
}

export interface Notice {
  record: Omit<z.input<typeof RfpRecordSchema>, 'sourceId' | 'summary'>;
  /** As the source gives it, which may be HTML. */
  text: string;
  /** Where the work is, in two letters. */
  state?: string | undefined;
}

export interface SourcePage {
  notices: Notice[];
  /** The `position` at which there is more. */
  next?: number | undefined;
  /** Where the source's coverage was cut. */
  note?: string | undefined;
  /** How many records of it could not be read. */
  unread?: number;
}

export interface SourceRequest {
  search: Search;
  /** 0, or the `next` of an earlier page. */
  position: number;
  apiKey: string;
  credentials: Readonly<Record<string, string>>;
  ask: Ask;
  /** Whether the search keeps a notice. Whatever a source answers passes it afterwards. */
  matches: (notice: Notice) => boolean;
}

export interface RfpSource {
  description: string;
  homepageUrl: string;
  /** Besides the key. */
  optionalFields?: { key: string; label: string; optional: true }[];
  /** What the service can't be trusted with, or what makes no sense for it. */
  traits?: { lacksKeywords?: true; hasNaicsCodes?: true; ignoresPostedDates?: true };
  search(request: SourceRequest): Promise<SourcePage>;
}

export interface Question {
  /** A list is sent as the same parameter several times; what is undefined is left out. */
  query?: Record<string, string | number | string[] | undefined>;
  /** Makes it a POST. */
  body?: object;
  bearer?: string;
  /** Where this service means something else by a status. */
  kinds?: Record<number, ErrorKind>;
}

export type Ask = <T>(url: string, question: Question, answer: z.ZodType<T>) => Promise<T>;

const KINDS: Record<number, ErrorKind> = {
  401: 'auth',
  402: 'plan',
  403: 'auth',
  408: 'timeout',
  429: 'rate_limit',
};

const ADVICE: Partial<Record<ErrorKind, string>> = {
  auth: 'does not accept the API key. Replace it in Settings > Credentials',
  plan: 'does not offer this on your plan',
  rate_limit: 'allows no more requests for now. Try again later',
  bad_request: 'refused the search',
};

export function createAsk(
  label: string,
  { signal, timeoutMs, retries }: { signal: AbortSignal; timeoutMs: number; retries: number },
): Ask {
  const once: Ask = async (url, { query = {}, body, bearer, kinds }, answer) => {
    const pairs = Object.entries(query).flatMap(([name, values]) =>
      [values ?? []].flat().map((value): [string, string] => [name, String(value)]),
    );
    const { status, json } = await askService(
      pairs.length > 0 ? `${url}?${new URLSearchParams(pairs)}` : url,
      {
        signal,
        timeoutMs,
        headers: {
          Accept: 'application/json',
          ...(bearer && { Authorization: `Bearer ${bearer}` }),
          ...(body && { 'Content-Type': 'application/json' }),
        },
        ...(body && { method: 'POST', body: JSON.stringify(body) }),
      },
    ).catch((error: NoAnswerError) => {
      throw new SourceError(error.isTimeout ? 'timeout' : 'unavailable', `${label} ${error.message}.`);
    });
    if (status !== 200) {
      const kind =
        kinds?.[status] ?? KINDS[status] ?? (status >= 400 && status < 500 ? 'bad_request' : 'unavailable');
      const advice = ADVICE[kind] ?? 'is not available';
      throw new SourceError(kind, `${label} ${advice} (HTTP ${status}).${wordsOf(json)}`);
    }
    const parsed = answer.safeParse(json);
    if (!parsed.success)
      throw new SourceError('unavailable', `${label} answered in a form that is not understood.`);
    return parsed.data;
  };
  return async (url, question, answer) => {
    for (let attempt = 0; ; attempt++) {
      try {
        return await once(url, question, answer);
      } catch (error) {
        const mayPass = error instanceof SourceError && ['timeout', 'unavailable'].includes(error.kind);
        if (!mayPass || attempt >= retries || signal.aborted) throw error;
      }
    }
  };
}

const MAX_WORDS_CHARS = 200;
const word = z.string().trim().min(1).optional().catch(undefined);
const RefusalSchema = z.object({ detail: word, message: word, error: word }).catch({});

/** The same status stands for a wrong key and for a used-up allowance: only the service's own words tell. */
function wordsOf(json: unknown): string {
  const { detail, message, error } = RefusalSchema.parse(json);
  const words = detail ?? message ?? error;
  return words ? ` It says: ${words.slice(0, MAX_WORDS_CHARS).toWellFormed()}` : '';
}

/** Services that write for web pages encode signs in names and titles too. */
const name = z
  .string()
  .transform((text) => decodeHTMLStrict(text).replaceAll(/\s+/g, ' ').trim())
  .pipe(z.string().min(1));

/** The services' rows have gaps and odd values. What can't be read counts as not given. */
export const loose = {
  id: z.union([z.string().min(1), z.number()]).transform(String),
  title: name,
  text: z.string().trim().min(1).nullable().catch(null),
  name: name.nullable().catch(null),
  texts: z
    .union([
      z.array(z.coerce.string()),
      z
        .string()
        .min(1)
        .transform((one) => [one]),
    ])
    .catch([]),
  url: z
    .url({ protocol: /^https?$/ })
    .nullable()
    .catch(null),
  amount: z.coerce.number().positive().nullable().catch(null),
  /** ISO 8601, from that or from MM/DD/YYYY. */
  date: z
    .string()
    .transform((date) => date.replace(/^(\d\d)\/(\d\d)\/(\d{4})$/, '$3-$1-$2'))
    .pipe(z.string().regex(/^\d{4}-\d\d-\d\d/))
    .nullable()
    .catch(null),
};

const DAY_MS = 86_400_000;
/** Days are counted on the services' calendars, not the owner's. */
export const dayAfter = (days: number): string =>
  new Date(Date.now() + days * DAY_MS).toISOString().slice(0, 10);

/** Some services refuse a shorter word, and none finds it as a word. */
export const SHORTEST_KEYWORD = 3;
export const keywordsOf = ({ words }: Search): string | undefined =>
  words.filter((word) => word.length >= SHORTEST_KEYWORD).join(' ') || undefined;

export const placeOf = (city: string | null, state: string | null): string[] =>
  city || state ? [[city, state].filter(Boolean).join(', ')] : [];
