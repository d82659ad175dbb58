/*
 * Sends requests to one QuickBooks company and returns the checked JSON, renewing the access token
 * once when it is refused. The Books made for different calls share the same tokens but each has
 * its own abort signal. Failures are rethrown with what was being done and, for writes, with
 * whether anything may have been saved.
 */
import { z } from 'zod';
import { isRecord } from '#shared/isRecord.ts';
import { askService, NoAnswerError, type ServiceAnswer } from '../common/askService.ts';
import { needsSignIn, type Tokens } from './tokens.ts';

const MINOR_VERSION = '75';
const TIMEOUT_MS = 25_000;

export interface BooksRequest {
  /** For the error's text: "creating purchase". */
  doing: string;
  /** Below the company. */
  path: string;
  /**
   * Entries that are undefined are left out of the address.
   */
  query?: Record<string, string | undefined>;
  /** Makes it a write. */
  body?: object;
  /** The member without which the answer is none. */
  answers: string;
}

export interface Books {
  realmId: string;
  /** Asks a second time only with a renewed token, and then with the same request. */
  ask(request: BooksRequest): Promise<Record<string, unknown>>;
}

export function createBooks(
  baseUrl: string,
  realmId: string,
  tokens: Tokens,
): (signal: AbortSignal) => Books {
  return (signal) => ({
    realmId,
    async ask({ doing, path, query, body, answers }) {
      const url = new URL(`${baseUrl}/v3/company/${encodeURIComponent(realmId)}/${path}`);
      // The minor version is spread last, so a query cannot override it.
      for (const [name, value] of Object.entries({ ...query, minorversion: MINOR_VERSION })) {
        if (value !== undefined) url.searchParams.set(name, value);
      }
      // Address and body are fixed outside the token, so the repeat after a renewal differs in
      // nothing but its Authorization header.
      const send = (token: string) =>
        askService(url.href, {
          signal,
          timeoutMs: TIMEOUT_MS,
          headers: {
            Authorization: `Bearer ${token}`,
            Accept: 'application/json',
            'Content-Type': 'application/json',
          },
          ...(body && { method: 'POST', body: JSON.stringify(body) }),
        });
      let answer: ServiceAnswer | undefined;
      try {
        const token = tokens.current();
        answer = await send(token);
        if (answer.status === 401) {
          const renewed = await tokens.renew(token);
          // Cleared because the second attempt may throw without an answer. The old 401 would then
          // count as a refusal in the catch below and claim that nothing was saved.
          answer = undefined;
          answer = await send(renewed);
        }
        return readAnswer(answer, answers);
      } catch (error) {
        // Said only of a write that the service clearly turned down, such as "Error creating
        // purchase, nothing was saved: HTTP 400". A 408 or a 5xx leaves the outcome open, so the
        // claim is not made.
        const what = body && answer && isRefusal(answer) ? `${doing}, nothing was saved` : doing;
        throw new Error(`Error ${what}: ${describe(error, body !== undefined)}`, { cause: error });
      }
    },
  });
}

function describe(error: unknown, isWrite: boolean): string {
  // Other errors carry their own text. Just a missing answer leaves a write in doubt, which the
  // caller has to know before repeating it.
  if (!(error instanceof NoAnswerError)) return error instanceof Error ? error.message : String(error);
  const doubt = isWrite ? ' It may have been saved all the same: look for it before trying again.' : '';
  return `QuickBooks ${error.message}.${doubt}`;
}

const said = z.string().catch('');
/**
 * Odd parts become empty text or an empty list, so a fault is still recognised when its details
 * are malformed.
 */
const FaultSchema = z.object({
  Fault: z.object({
    type: said,
    Error: z.array(z.object({ code: said, Message: said, Detail: said })).catch([]),
  }),
});

/** Of other failures nobody knows whether the service did what it was asked. */
const isRefusal = ({ status, json }: ServiceAnswer): boolean =>
  status === 200
    ? FaultSchema.safeParse(json).data?.Fault.type === 'ValidationFault'
    : status >= 400 && status < 500 && status !== 408;

function readAnswer({ status, json }: ServiceAnswer, member: string): Record<string, unknown> {
  // A 401 that gets this far has outlasted the renewal.
  if (status === 401) throw needsSignIn('HTTP 401');
  // A fault can come with the status 200.
  const faults = FaultSchema.safeParse(json).data?.Fault.Error;
  // An empty fault list is truthy too, so a fault without details still fails, even with the
  // status 200.
  if (faults || status !== 200) {
    // "code 500" would be read as an outage.
    const told = faults?.map(({ code, Message, Detail }) => `fault ${code}, ${Message}: ${Detail}`) ?? [];
    throw new Error([`HTTP ${status}`, ...told].join(', '));
  }
  // The named member must be an object; a missing one, a list or plain text is refused as not
  // understood.
  if (!isRecord(json) || !isRecord(json[member]))
    throw new Error('QuickBooks answered in a form that is not understood.');
  return json;
}
