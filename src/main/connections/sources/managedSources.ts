import { isProvided } from '#main/contracts/service.ts';
import { managedSourceSwitches } from '#main/contracts/managedSources.ts';
import { createLogger } from '#main/log/index.ts';
import { onlineServiceUrl } from '#main/models/index.ts';
import { RFP_APIS_MCP_ID } from '#shared/rfpSources.ts';
import { getAuthCredential } from '../account/session.ts';

const log = createLogger('managed-sources');

const FINANCE_MCP_ID = 'tavrin-finance-apis';
const FINANCE_SOURCE = 'finance.api';
const STATUS_TIMEOUT_MS = 8000;
const STATUS_LIFETIME_MS = 10 * 60_000;

/** Lets a source be read through the account service, with the service's own key. */
export interface ManagedCredential {
  mode: 'managed';
  token: string;
  endpoint: string;
}

/** The sources that the account service offers, by the service that reads them. */
const MANAGED_SOURCES: Readonly<Record<string, readonly string[]>> = {
  [RFP_APIS_MCP_ID]: ['govcon.api', 'highergov.api'],
  [FINANCE_MCP_ID]: [FINANCE_SOURCE],
};

/** Whether a source works without a key of the owner's. */
export const isPlatformManagedSource = (mcpId: string, sourceTypeId: string): boolean =>
  MANAGED_SOURCES[mcpId]?.includes(sourceTypeId) ?? false;

const managedFinance = { lastFetchAt: 0, cachedEnabled: false };

const isManagedFinanceEnabled = (): boolean =>
  process.env.MANAGED_FINANCE_ENABLED !== 'false' && managedFinance.cachedEnabled;

/** Asks the account service whether it reads finance data now. Never fails. */
export async function refreshManagedFinanceConfig(): Promise<void> {
  managedFinance.lastFetchAt = Date.now();
  const base = onlineServiceUrl();
  if (!base) return;
  try {
    const response = await fetch(`${base}/finance/status`, {
      signal: AbortSignal.timeout(STATUS_TIMEOUT_MS),
    });
    if (!response.ok) return;
    const status = (await response.json()) as { enabled?: unknown } | null;
    managedFinance.cachedEnabled = status?.enabled === true;
  } catch (err) {
    log.debug({ err }, 'managed finance status fetch failed — keeping prior cache');
  }
}

/** For whoever runs the account service; null when all is well. */
export function financeManagedConfigWarning(): string | null {
  if (!isPlatformManagedSource(FINANCE_MCP_ID, FINANCE_SOURCE) || isManagedFinanceEnabled()) return null;
  return 'finance.api is a managed source but the /finance proxy is not enabled. Deploy the proxy, set FINNHUB_API_KEY in Secrets Manager, and ensure MANAGED_FINANCE_ENABLED is not "false". Keyless morning-brief runs will fail until then (users can still add their own Finnhub key).';
}

/** Learns what the account service offers, and tells whoever runs it when something is missing. */
export async function warmManagedSources(): Promise<void> {
  if (!onlineServiceUrl()) return;
  await refreshManagedFinanceConfig();
  const warning = financeManagedConfigWarning();
  if (warning) log.warn(warning);
}

function isFinanceOn(): boolean {
  if (Date.now() - managedFinance.lastFetchAt > STATUS_LIFETIME_MS) void refreshManagedFinanceConfig();
  return isManagedFinanceEnabled();
}

const isSwitchedOn = (sourceTypeId: string) => () =>
  isProvided(managedSourceSwitches) && managedSourceSwitches.isManagedSourceOn(sourceTypeId);

const through = (path: string, isOn: () => boolean) => (): ManagedCredential | null => {
  const base = onlineServiceUrl();
  if (!base || !isOn()) return null;
  const token = getAuthCredential('accessToken');
  return token ? { mode: 'managed', token, endpoint: base + path } : null;
};

const MANAGED_SOURCE_RESOLVERS: ReadonlyMap<string, () => ManagedCredential | null> = new Map([
  ['govcon.api', through('/govcon', isSwitchedOn('govcon.api'))],
  ['highergov.api', through('/highergov', isSwitchedOn('highergov.api'))],
  [FINANCE_SOURCE, through('/finance', isFinanceOn)],
]);

/** What a managed source is read with now; null for other sources, and while the account service can't serve it. */
export const resolveManagedSource = (mcpId: string, sourceTypeId: string): ManagedCredential | null =>
  (isPlatformManagedSource(mcpId, sourceTypeId) && MANAGED_SOURCE_RESOLVERS.get(sourceTypeId)?.()) || null;
