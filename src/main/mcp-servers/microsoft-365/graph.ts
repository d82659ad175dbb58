import { z } from 'zod';
import { isRecord } from '#shared/isRecord.ts';
import { parseJson } from '#shared/parseJson.ts';
import { announceRefreshToken } from '../common/announceRefreshToken.ts';
import { defineTool, type ServerTool, type ToolDefinition } from '../common/serverTool.ts';

export interface GraphSettings {
  accessToken: string;
  clientId: string;
  refreshToken?: string;
  /** Where Microsoft Graph and its sign-in are, if not at their usual places. */
  graphUrl?: string;
  loginUrl?: string;
}

export interface GraphRequest {
  method?: string;
  headers?: Record<string, string>;
  body?: string;
}

/** Asks Microsoft Graph as the owner; the path may also be a whole address of Graph, as its next pages have. */
export type GraphFetch = (path: string, request?: GraphRequest) => Promise<unknown>;

export const graphTool = <Input extends z.ZodObject>(
  tool: ToolDefinition<GraphFetch, Input>,
): ServerTool<GraphFetch> => defineTool(tool);

const REFRESH_SCOPES =
  'offline_access openid profile email User.Read Mail.ReadWrite Mail.Send Calendars.ReadWrite';
const REQUEST_TIMEOUT_MS = 60_000;
const RECONNECT = 'Authentication failed and could not refresh. Please reconnect Microsoft 365.';
/** What Microsoft answers when only the owner can bring the sign-in back. */
const ENDED = new Set<unknown>(['invalid_grant', 'interaction_required']);

const say = (line: string): void => void process.stderr.write(`${line}\n`);

/** Holds the owner's tokens and makes what asks Graph with them until the signal. */
export function createGraph({
  graphUrl = 'https://graph.microsoft.com',
  loginUrl = 'https://login.microsoftonline.com',
  clientId,
  ...tokens
}: GraphSettings): (signal: AbortSignal) => GraphFetch {
  const GRAPH_BASE = `${graphUrl}/v1.0`;
  const TOKEN_URL = `${loginUrl}/common/oauth2/v2.0/token`;
  let { accessToken, refreshToken } = tokens;
  let refreshing: Promise<string | undefined> | null = null;

  /** Answers why there is no new token. The application knows an ended sign-in by the code at its end. */
  async function refresh(): Promise<string | undefined> {
    if (!refreshToken) return `${RECONNECT} (invalid_grant)`;
    const sent = refreshToken;
    let response: Response;
    let text: string;
    try {
      response = await fetch(TOKEN_URL, {
        method: 'POST',
        headers: { 'Content-Type': 'application/x-www-form-urlencoded', Accept: 'application/json' },
        body: new URLSearchParams({
          grant_type: 'refresh_token',
          refresh_token: sent,
          client_id: clientId,
          scope: REFRESH_SCOPES,
        }).toString(),
        signal: AbortSignal.timeout(REQUEST_TIMEOUT_MS),
      });
      text = await response.text();
    } catch (error) {
      const reason = error instanceof Error ? error.message : String(error);
      say(`Token refresh network error: ${reason}`);
      return `Microsoft could not be reached to renew the sign-in (${reason}). Try again in a moment.`;
    }
    const answer = parseJson(text);
    if (!response.ok) {
      say(`Token refresh HTTP ${response.status}: ${text.slice(0, 300)}`);
      if (response.status >= 500 || response.status === 429) {
        return `Microsoft could not renew the sign-in (HTTP ${response.status}). Try again in a moment.`;
      }
      return isRecord(answer) && ENDED.has(answer.error) ? `${RECONNECT} (invalid_grant)` : RECONNECT;
    }
    if (!isRecord(answer) || typeof answer.access_token !== 'string' || !answer.access_token) {
      say('Token refresh succeeded but no access_token in response');
      return RECONNECT;
    }
    accessToken = answer.access_token;
    if (typeof answer.refresh_token === 'string' && answer.refresh_token && answer.refresh_token !== sent) {
      refreshToken = answer.refresh_token;
      announceRefreshToken(refreshToken);
    }
    return undefined;
  }

  /** Calls that are refused together share one renewal: it may use up the refresh token. */
  function renew(refused: string): Promise<string | undefined> {
    if (refused !== accessToken) return Promise.resolve(undefined);
    refreshing ??= refresh().finally(() => {
      refreshing = null;
    });
    return refreshing;
  }

  return (signal) =>
    async function graphFetch(path, { method, headers = {}, body } = {}) {
      const url = new URL(path.startsWith('http') ? path : `${GRAPH_BASE}${path}`);
      if (url.origin !== new URL(GRAPH_BASE).origin) {
        throw new Error(`${url.origin} is not Microsoft Graph, so it was not asked.`);
      }
      const send = (token: string) => {
        const all = new Headers({
          Authorization: `Bearer ${token}`,
          Accept: 'application/json',
          // Any other id of a message ends once the owner files it away, and an answer that waits would find nothing.
          Prefer: 'IdType="ImmutableId"',
        });
        if (body !== undefined) all.set('Content-Type', 'application/json');
        for (const [name, value] of Object.entries(headers)) all.append(name, value);
        const until = AbortSignal.any([signal, AbortSignal.timeout(REQUEST_TIMEOUT_MS)]);
        return fetch(url, { method, body, headers: all, signal: until });
      };
      const token = accessToken;
      let response = await send(token);
      if (response.status === 401) {
        const failure = await renew(token);
        if (failure) throw new Error(failure);
        response = await send(accessToken);
      }
      return readAnswer(response);
    };
}

async function readAnswer(response: Response): Promise<unknown> {
  const text = await response.text();
  const parsed = parseJson(text);
  if (response.ok) return text === '' ? null : parsed === undefined ? text : parsed;
  const detail = detailOf(parsed) ?? text.slice(0, 500);
  if (response.status === 429) {
    throw new Error(
      `Microsoft Graph rate-limited the request (HTTP 429). Try again in a few seconds. ${detail}`,
    );
  }
  const { status } = response;
  throw Object.assign(new Error(`Microsoft Graph HTTP ${status}: ${detail}`), { status });
}

function detailOf(answer: unknown): string | undefined {
  const error = isRecord(answer) ? answer.error : undefined;
  if (!isRecord(error) || typeof error.message !== 'string' || !error.message) return undefined;
  return `${typeof error.code === 'string' && error.code ? error.code : 'GraphError'}: ${error.message}`;
}

/** What can't be read of a message or an event counts as not given, and costs nothing else of it. */
export const nullishText = z.string().nullish().catch(null);

/** A person as Graph writes them. */
export const recipientSchema = z.object({
  emailAddress: z.object({ name: nullishText, address: nullishText }).nullish().catch(null),
});
type EmailAddress = z.infer<typeof recipientSchema>['emailAddress'];

export function formatEmailAddress(email: EmailAddress): string {
  const { name, address } = email ?? {};
  return name && address ? `${name} <${address}>` : address || name || '';
}
