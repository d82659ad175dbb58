import { getConnectionCredential, storeConnectionCredential } from '#main/connections/index.ts';
import { parseAllowedHosts } from '#shared/webHosts.ts';

export interface BrowserSettings {
  allowedHosts: string[];
  /** Calls on allowed websites may run without asking. */
  actOnAllowed: boolean;
  /** The live view opens by itself while an agent works. */
  liveWhileWorking: boolean;
}

export function readBrowserSettings(connectionId: string): BrowserSettings {
  const isOn = (field: string, byDefault: boolean) => {
    const value = getConnectionCredential(connectionId, field)?.trim();
    return value ? /^(true|1|on|yes)$/i.test(value) : byDefault;
  };
  return {
    allowedHosts: parseAllowedHosts(getConnectionCredential(connectionId, 'ALLOWED_HOSTS')),
    actOnAllowed: isOn('ACT_ON_ALLOWED', true),
    liveWhileWorking: isOn('LIVE_WHILE_WORKING', false),
  };
}

/** Returns the allowed websites as they are afterwards. */
export function addBrowserAllowedHost(connectionId: string, website: string): string[] {
  const { allowedHosts } = readBrowserSettings(connectionId);
  const [host] = parseAllowedHosts(website);
  if (!host || allowedHosts.includes(host)) return allowedHosts;
  const hosts = [...allowedHosts, host];
  storeConnectionCredential(connectionId, 'ALLOWED_HOSTS', hosts.join(', '));
  return hosts;
}
