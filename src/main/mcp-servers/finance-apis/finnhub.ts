import { setTimeout as sleep } from 'node:timers/promises';
import type { z } from 'zod';
import { askService, type NoAnswerError } from '../common/askService.ts';

const FINNHUB_URL = 'https://finnhub.io/api/v1';
const TIMEOUT_MS = 15_000;
/** The free plan gives 60. */
const CALLS_A_MINUTE = 55;
const MINUTE_MS = 60_000;
/** A caller gives up after a minute: better to say that the limit is reached than to wait beyond that. */
const LONGEST_WAIT_MS = 40_000;

const RATE_LIMIT = "Finnhub's limit of calls a minute is reached (HTTP 429). Try again in a minute.";

/** The key is good, but its plan does not include what was asked for. */
export class NotInPlanError extends Error {}

export interface Finnhub {
  get<T>(path: string, query: Record<string, string>, answer: z.ZodType<T>): Promise<T>;
  /** Paths that this key's plan has refused for every symbol; asking again would only spend calls. */
  refusedPaths: Set<string>;
}

/** Each call brings its key, and each key has a pace and a plan of its own. */
export type FinnhubFor = (apiKey: string) => Finnhub;

export function createFinnhub(baseUrl = FINNHUB_URL): (signal: AbortSignal) => FinnhubFor {
  const accounts = new Map<string, { turns: number[]; refusedPaths: Set<string> }>();
  return (signal) => (apiKey) => {
    const account = accounts.get(apiKey) ?? { turns: [], refusedPaths: new Set<string>() };
    accounts.set(apiKey, account);
    return {
      refusedPaths: account.refusedPaths,
      async get(path, query, answer) {
        await takeTurn(account.turns, signal);
        const body = await request(`${baseUrl}${path}?${new URLSearchParams(query)}`, apiKey, signal);
        const parsed = answer.safeParse(body);
        if (!parsed.success) throw new Error(`Finnhub answered ${path} in a form that is not understood.`);
        return parsed.data;
      },
    };
  };
}

/** `turns` holds the times of the latest calls, those still waiting included. */
async function takeTurn(turns: number[], signal: AbortSignal): Promise<void> {
  const now = Date.now();
  const turn = Math.max(now, (turns.at(-CALLS_A_MINUTE) ?? -MINUTE_MS) + MINUTE_MS);
  if (turn - now > LONGEST_WAIT_MS) throw new Error(RATE_LIMIT);
  turns.push(turn);
  if (turns.length > CALLS_A_MINUTE) turns.shift();
  if (turn > now) await sleep(turn - now, undefined, { signal });
}

async function request(url: string, apiKey: string, signal: AbortSignal): Promise<unknown> {
  const headers = { 'X-Finnhub-Token': apiKey };
  const { status, text, json } = await askService(url, { headers, signal, timeoutMs: TIMEOUT_MS }).catch(
    (error: NoAnswerError) => {
      throw new Error(`Finnhub ${error.message}. Check the network and the API key, then try again.`);
    },
  );
  if (status === 403 || (status === 401 && /access/i.test(text))) {
    throw new NotInPlanError(
      'Your Finnhub plan does not include this. The free plan covers US listings only.',
    );
  }
  // Without its status, which would be read as a sign-in of the connection that has run out.
  if (status === 401)
    throw new Error('Finnhub does not accept the API key. Replace it in Settings > Credentials.');
  if (status === 429) throw new Error(RATE_LIMIT);
  if (status !== 200) throw new Error(`Finnhub answered with HTTP ${status}. Try again later.`);
  return json;
}
