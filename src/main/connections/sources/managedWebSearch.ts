/*
 * Decides whether a web search can run through the online service and, if so, hands out an access
 * token together with the endpoint. The answer to the status request is kept in module state, and
 * a search waits for that request only while no answer is held for the current endpoint.
 */
import { createLogger } from '#main/log/index.ts';
import { onlineServiceUrl } from '#main/models/index.ts';
import { ensureFreshAccessToken } from '../account/accessToken.ts';
import type { ManagedCredential } from './managedSources.ts';

const log = createLogger('managed-sources');

const STATUS_TIMEOUT_MS = 5000;
const STATUS_LIFETIME_MS = 10 * 60_000;

/** A service that could not be asked keeps its last answer, and is asked again at the next search. */
let status: { endpoint: string; answeredAt: number; cachedEnabled: boolean } | undefined;
let asking: Promise<void> | undefined;

function refreshManagedTavilyConfig(endpoint: string): Promise<void> {
  // Callers share the request under way, and clearing it once it settles lets a later call start a
  // new one.
  asking ??= askStatus(endpoint)
    .catch((err: unknown) => log.debug({ err }, 'managed Tavily status fetch failed — keeping prior cache'))
    .finally(() => (asking = undefined));
  return asking;
}

async function askStatus(endpoint: string): Promise<void> {
  const response = await fetch(`${endpoint}/status`, { signal: AbortSignal.timeout(STATUS_TIMEOUT_MS) });
  if (!response.ok) return;
  const answer = (await response.json()) as { enabled?: unknown } | null;
  status = { endpoint, answeredAt: Date.now(), cachedEnabled: answer?.enabled === true };
}

/** What the web is searched with through the owner's account; null while it can't be. Never fails. */
export async function resolveManagedWebSearch(): Promise<ManagedCredential | null> {
  const base = onlineServiceUrl();
  if (!base) return null;
  const endpoint = `${base}/tavily`;
  // An outdated answer for the same endpoint still serves this search, while the refresh runs in
  // the background for later ones.
  if (status?.endpoint !== endpoint) await refreshManagedTavilyConfig(endpoint);
  else if (Date.now() - status.answeredAt > STATUS_LIFETIME_MS) void refreshManagedTavilyConfig(endpoint);
  // Compared again because a failed request, or a shared one for another endpoint, leaves no
  // matching answer.
  if (status?.endpoint !== endpoint || !status.cachedEnabled) return null;
  const token = await ensureFreshAccessToken().catch((err: unknown) => {
    log.warn({ err }, 'The sign-in for the managed web search could not be renewed');
  });
  return token ? { mode: 'managed', token, endpoint } : null;
}
