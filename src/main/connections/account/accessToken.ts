import { z } from 'zod';
import { createLogger } from '#main/log/index.ts';
import { authFetch } from './authFetch.ts';
import { endExpiredSession, getAuthCredential, getAuthSessionGeneration, renewTokens } from './session.ts';

const log = createLogger('account-session');

const TokenPairSchema = z.object({ accessToken: z.string().min(1), refreshToken: z.string().min(1) });
const ExpirySchema = z.object({ exp: z.number() });

let refreshInFlight: { generation: number; token: Promise<string | null> } | undefined;

/** A usable access token, normally a new one; null when none could be obtained. Callers share one request. */
export function refreshAccessToken(): Promise<string | null> {
  const generation = getAuthSessionGeneration();
  if (refreshInFlight?.generation === generation) return refreshInFlight.token;

  const refresh = {
    generation,
    token: performRefresh(generation).finally(() => {
      if (refreshInFlight === refresh) refreshInFlight = undefined;
    }),
  };
  refreshInFlight = refresh;
  return refresh.token;
}

/**
 * An access token that stays valid for at least `skewSeconds`; null when signed out, or when another
 * owner signed in or this one signed out meanwhile.
 */
export async function ensureFreshAccessToken(skewSeconds = 90): Promise<string | null> {
  const generation = getAuthSessionGeneration();
  const stored = getAuthCredential('accessToken');
  if (!stored) return null;
  const expiresAt = expiryOf(stored);
  if (expiresAt !== null && expiresAt > Date.now() + skewSeconds * 1000) return stored;

  const renewed = await refreshAccessToken();
  if (getAuthSessionGeneration() !== generation) return null;
  return renewed ?? getAuthCredential('accessToken');
}

/** Writes nothing once the session that it started for is over. */
async function performRefresh(generation: number): Promise<string | null> {
  const refreshToken = getAuthCredential('refreshToken');
  if (!refreshToken) return null;
  const isOver = () => getAuthSessionGeneration() !== generation;

  try {
    const response = await authFetch('/auth/refresh', { refreshToken });
    if (isOver()) return null;
    if (!response.ok) return afterRefusal(response.status, refreshToken);

    const tokens = TokenPairSchema.parse(await response.json());
    if (isOver()) return null;
    renewTokens(tokens);
    return tokens.accessToken;
  } catch (error) {
    log.warn({ err: error }, 'Failed to refresh access token');
    return null;
  }
}

function afterRefusal(status: number, sentToken: string): string | null {
  if (status !== 401 && status !== 403) {
    log.warn({ status }, 'Token refresh failed — keeping the session');
    return null;
  }
  if (getAuthCredential('refreshToken') !== sentToken) {
    log.info('Refresh raced another caller — using the newer stored token');
    return getAuthCredential('accessToken');
  }
  log.warn({ status }, 'Refresh token rejected — signing out');
  endExpiredSession(status);
  return null;
}

/** In milliseconds since the epoch; null for a token that does not say. */
function expiryOf(token: string): number | null {
  try {
    const payload: unknown = JSON.parse(Buffer.from(token.split('.')[1] ?? '', 'base64url').toString());
    return ExpirySchema.parse(payload).exp * 1000;
  } catch {
    return null;
  }
}
