import { createLogger } from '#main/log/index.ts';
import { onlineServiceUrl } from '#main/models/index.ts';
import { RFP_APIS_MCP_ID } from '#shared/rfpSources.ts';
import { getAuthCredential } from '../account/session.ts';
import {
  ensureManagedGovconConfigWarm,
  ensureManagedHigherGovConfigWarm,
  financeSwitch,
  govconSwitch,
  higherGovSwitch,
  refreshManagedFinanceConfig,
  type ManagedSwitch,
} from './managedSwitches.ts';

const log = createLogger('managed-sources');

const FINANCE_MCP_ID = 'tavrin-finance-apis';
const FINANCE_SOURCE = 'finance.api';

/** Lets a source be read through the account service, with the service's own key. */
export interface ManagedCredential {
  mode: 'managed';
  token: string;
  endpoint: string;
}

/** The sources that an account service may offer, with the service that reads them. */
const MANAGED_SOURCES = [
  { mcpId: RFP_APIS_MCP_ID, sourceTypeId: 'govcon.api', managed: govconSwitch },
  { mcpId: RFP_APIS_MCP_ID, sourceTypeId: 'highergov.api', managed: higherGovSwitch },
  { mcpId: FINANCE_MCP_ID, sourceTypeId: FINANCE_SOURCE, managed: financeSwitch },
];

const switchOf = (mcpId: string, sourceTypeId: string): ManagedSwitch | undefined =>
  MANAGED_SOURCES.find((source) => source.mcpId === mcpId && source.sourceTypeId === sourceTypeId)?.managed;

/** Whether a source can work without a key of the owner's. None can without an online account service. */
export const isPlatformManagedSource = (mcpId: string, sourceTypeId: string): boolean =>
  onlineServiceUrl() !== undefined && switchOf(mcpId, sourceTypeId) !== undefined;

/** Why the account service can't read a source now; null when it can. Never waits for the network. */
export function managedSourceProblem(
  mcpId: string,
  sourceTypeId: string,
): 'missing_key' | 'managed_disabled' | 'status_unreachable' | 'signed_out' | null {
  const managed = switchOf(mcpId, sourceTypeId);
  if (!managed) return 'missing_key';
  const isOn = managed.isOn();
  if (!isOn) return isOn === null ? 'status_unreachable' : 'managed_disabled';
  return getAuthCredential('accessToken') ? null : 'signed_out';
}

/** What a managed source is read with now; null for other sources, and while the account service can't serve it. */
export function resolveManagedSource(mcpId: string, sourceTypeId: string): ManagedCredential | null {
  const managed = switchOf(mcpId, sourceTypeId);
  const base = onlineServiceUrl();
  if (!base || !managed?.isOn()) return null;
  const token = getAuthCredential('accessToken');
  return token ? { mode: 'managed', token, endpoint: base + managed.path } : null;
}

/** For whoever runs the account service; null when all is well. */
export function financeManagedConfigWarning(): string | null {
  if (!isPlatformManagedSource(FINANCE_MCP_ID, FINANCE_SOURCE) || financeSwitch.isOn()) return null;
  return 'finance.api is a managed source but the /finance proxy is not enabled. Deploy the proxy, set FINNHUB_API_KEY in Secrets Manager, and ensure MANAGED_FINANCE_ENABLED is not "false". Keyless morning-brief runs will fail until then (users can still add their own Finnhub key).';
}

/** Learns what the account service offers, and tells whoever runs it when something is missing. */
export async function warmManagedSources(): Promise<void> {
  await Promise.all([
    ensureManagedGovconConfigWarm(),
    ensureManagedHigherGovConfigWarm(),
    refreshManagedFinanceConfig(),
  ]);
  const warning = financeManagedConfigWarning();
  if (warning) log.warn(warning);
}
