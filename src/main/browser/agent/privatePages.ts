/** A link or a redirect can lead the browser anywhere. What it finds in the owner's own network is not the agent's to read. */
import { isIP } from 'node:net';
import { isPrivateAddress, resolveAll } from '#main/lib/index.ts';
import { hostMatches, type ShownHost } from '#shared/browser/index.ts';
import { browserSession } from '../session/BrowserSession.ts';

async function isPrivateHost(host: string): Promise<boolean> {
  // The browser answers these names itself.
  if (hostMatches(host, ['localhost'])) return true;
  const bare = host.replace(/^\[|\]$/g, '');
  // Behind a proxy no public name resolves here.
  const addresses = isIP(bare) ? [bare] : await resolveAll(host).catch(() => []);
  return addresses.some(isPrivateAddress);
}

/** The websites of all tabs, frames and downloads since the last call or replay began; undefined when the browser does not say. */
export const shownHosts = async (connectionId: string): Promise<ShownHost[] | undefined> =>
  browserSession
    .hostFor(connectionId)
    ?.request('shownHosts', null)
    .catch(() => undefined);

/** The first private one that the owner has neither allowed nor approved. */
export async function closedHostAmong(
  shown: readonly ShownHost[],
  allowed: readonly string[],
  approved?: ReadonlySet<string>,
): Promise<string | undefined> {
  const closed = await Promise.all(
    shown.map(async ({ host, tabHost }) => {
      if (hostMatches(host, allowed) || approved?.has(host) || !(await isPrivateHost(host))) return undefined;
      // A page of the owner's network is judged itself, and may be made of others there.
      const isPartOfPrivatePage = tabHost !== undefined && tabHost !== host && (await isPrivateHost(tabHost));
      return isPartOfPrivatePage ? undefined : host;
    }),
  );
  return closed.find(Boolean);
}
