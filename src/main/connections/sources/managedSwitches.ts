import { createLogger } from '#main/log/index.ts';
import { onlineServiceUrl } from '#main/models/index.ts';

const log = createLogger('managed-sources');

const STATUS_TIMEOUT_MS = 8000;
const STATUS_LIFETIME_MS = 10 * 60_000;
const ERROR_RETRY_MS = 30_000;

/** Whether the account service reads one source for owners without a key, as last heard of. */
export interface ManagedSwitch {
  /** Below the address of the account service. */
  path: string;
  /** Never waits for the network. Null while the service has not answered. */
  isOn(): boolean | null;
  /** One request for the status. Never fails. */
  refresh(): Promise<void>;
  /** Waits only for a first answer, or for another try after a failure. Never fails. */
  ensureWarm(): Promise<void>;
}

interface Status {
  base: string;
  lastFetchAt: number;
  lastFetchOk: boolean;
  cachedEnabled: boolean | null;
  asking?: Promise<void>;
}

/** `lever` is what the environment has decided; null leaves it to the service. */
function managedSwitch(name: string, path: string, lever: () => boolean | null): ManagedSwitch {
  let heard: Status | undefined;

  /** Undefined where there is nothing to ask. */
  function status(): Status | undefined {
    const base = onlineServiceUrl();
    if (!base || lever() !== null) return undefined;
    if (heard?.base !== base) heard = { base, lastFetchAt: 0, lastFetchOk: false, cachedEnabled: null };
    return heard;
  }

  async function ask(known: Status): Promise<void> {
    known.lastFetchAt = Date.now();
    known.lastFetchOk = false;
    try {
      const signal = AbortSignal.timeout(STATUS_TIMEOUT_MS);
      const response = await fetch(`${known.base}${path}/status`, { signal });
      if (!response.ok) return;
      const answer = (await response.json()) as { enabled?: unknown } | null;
      known.cachedEnabled = answer?.enabled === true;
      known.lastFetchOk = true;
    } catch (err) {
      log.debug({ err }, `managed ${name} status fetch failed — keeping prior cache`);
    }
  }

  async function refresh(): Promise<void> {
    const known = status();
    if (known) await (known.asking ??= ask(known).finally(() => delete known.asking));
  }

  async function ensureWarm(): Promise<void> {
    const known = status();
    if (!known) return;
    // Going on without the first answer would refuse a source that is there.
    if (known.asking) return known.cachedEnabled === null ? known.asking : undefined;
    const age = Date.now() - known.lastFetchAt;
    if (!known.lastFetchOk && age > ERROR_RETRY_MS) await refresh();
    else if (age > STATUS_LIFETIME_MS) void refresh();
  }

  function isOn(): boolean | null {
    // The account service on this computer has no key to lend.
    if (!onlineServiceUrl()) return false;
    void ensureWarm();
    return lever() ?? status()?.cachedEnabled ?? null;
  }

  return { path, isOn, refresh, ensureWarm };
}

const levers = (off: string, on: string) => () =>
  process.env[off] === '1' ? false : process.env[on] === '1' ? true : null;

export const govconSwitch = managedSwitch(
  'GovCon',
  '/govcon',
  levers('TAVRIN_DISABLE_MANAGED_GOVCON', 'TAVRIN_MANAGED_GOVCON'),
);
export const higherGovSwitch = managedSwitch(
  'HigherGov',
  '/highergov',
  levers('TAVRIN_DISABLE_MANAGED_HIGHERGOV', 'TAVRIN_MANAGED_HIGHERGOV'),
);
export const financeSwitch = managedSwitch('finance', '/finance', () =>
  process.env.MANAGED_FINANCE_ENABLED === 'false' ? false : null,
);

export const refreshManagedGovconConfig = govconSwitch.refresh;
export const refreshManagedHigherGovConfig = higherGovSwitch.refresh;
export const refreshManagedFinanceConfig = financeSwitch.refresh;
export const ensureManagedGovconConfigWarm = govconSwitch.ensureWarm;
export const ensureManagedHigherGovConfigWarm = higherGovSwitch.ensureWarm;
