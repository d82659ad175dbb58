import { z } from 'zod';
import { announceRefreshToken } from '../common/announceRefreshToken.ts';
import { askService, type NoAnswerError } from '../common/askService.ts';

const TOKEN_URL = 'https://oauth.platform.intuit.com/oauth2/v1/tokens/bearer';
/** Long, since a renewal that is given up may have used up the only valid token. */
const TIMEOUT_MS = 60_000;

const RenewedSchema = z.object({ access_token: z.string().min(1), refresh_token: z.string().optional() });
const RefusalSchema = z.object({ error: z.string() }).catch({ error: '' });

export interface Tokens {
  current(): string;
  /** Another token than the one that was refused. Calls that are refused together share one renewal. */
  renew(refused: string): Promise<string>;
}

/** The words by which the application knows that only the owner can mend it. */
export const needsSignIn = (reason: string): Error => new Error(`QuickBooks needs sign-in (${reason})`);

export function createTokens(first: string, env: NodeJS.ProcessEnv): Tokens {
  let accessToken = first;
  let refreshToken = env.QUICKBOOKS_REFRESH_TOKEN;
  let renewal: Promise<string> | undefined;

  async function renewNow(): Promise<string> {
    const request = refreshToken && renewalRequest(refreshToken, env);
    if (!request) throw needsSignIn('HTTP 401');
    // Not ended with the call that began it: an answer that is lost takes the only valid token along.
    const { signal } = new AbortController();
    const { status, json } = await askService(request.url, {
      ...request,
      method: 'POST',
      signal,
      timeoutMs: TIMEOUT_MS,
    }).catch((error: NoAnswerError) => {
      throw new Error(`the sign-in service ${error.message}`);
    });
    const renewed = RenewedSchema.safeParse(json).data;
    if (!renewed) {
      const { error } = RefusalSchema.parse(json);
      if (error.includes('invalid_grant')) throw needsSignIn('invalid_grant');
      throw new Error(`the sign-in could not be renewed: HTTP ${status} ${error}`.trim());
    }
    if (renewed.refresh_token && renewed.refresh_token !== refreshToken) {
      refreshToken = renewed.refresh_token;
      announceRefreshToken(refreshToken);
    }
    accessToken = renewed.access_token;
    return accessToken;
  }

  return {
    current: () => accessToken,
    renew(refused) {
      if (refused !== accessToken) return Promise.resolve(accessToken);
      renewal ??= renewNow().finally(() => (renewal = undefined));
      return renewal;
    },
  };
}

/** With the owner's own client at Intuit; without its secret through the application's broker. */
function renewalRequest(refreshToken: string, env: NodeJS.ProcessEnv) {
  const { QUICKBOOKS_CLIENT_ID: id, QUICKBOOKS_CLIENT_SECRET: secret, TAVRIN_TOKEN_BROKER_URL: broker } = env;
  if (id && secret) {
    return {
      url: env.QUICKBOOKS_RENEWAL_URL ?? TOKEN_URL,
      headers: new Headers({ Accept: 'application/json', Authorization: `Basic ${btoa(`${id}:${secret}`)}` }),
      body: new URLSearchParams({ grant_type: 'refresh_token', refresh_token: refreshToken }),
    };
  }
  if (!broker) return undefined;
  return {
    url: broker,
    headers: new Headers({
      'Content-Type': 'application/json',
      'x-tavrin-broker-token': env.TAVRIN_TOKEN_BROKER_TOKEN ?? '',
    }),
    body: JSON.stringify({ refresh_token: refreshToken }),
  };
}
