import { connect } from 'node:net';
import type { Dispatcher } from 'undici';
import { goesByProxy, isPrivateAddress, lookUpWith, resolveAll, type Resolver } from '#main/lib/index.ts';

/** What the names of the stood-in web resolve to. It is public, and never dialled. */
const STAND_IN_ADDRESS = '1.2.3.4';

/**
 * Offline, a server on this computer plays the public web. It stands behind the guard, which decides as it
 * always does: only the wire to an address that is public ends there.
 */
function standInPort(): number | undefined {
  const { TAVRIN_OFFLINE, TAVRIN_STAND_IN_WEB_PORT } = process.env;
  return (TAVRIN_OFFLINE === '1' && Number(TAVRIN_STAND_IN_WEB_PORT)) || undefined;
}

export const resolveHost: Resolver = async (host) => {
  if (!standInPort() || host === 'localhost') return resolveAll(host);
  if (host.endsWith('.example')) return [STAND_IN_ADDRESS];
  throw new Error(`The stood-in web has no ${host}`);
};

/**
 * Connects to these addresses whatever their name says by then; certificates are still checked by the name.
 * For one request: a connection that is kept open would serve addresses that nobody checked.
 *
 * A company's proxy gets the name, since it judges by it, and looks it up itself. It is asked for nothing private.
 */
export async function connectionTo(addresses: string[]): Promise<Dispatcher> {
  const { Agent, buildConnector, EnvHttpProxyAgent } = await import('undici');
  const port = standInPort();
  const connector = buildConnector({
    lookup: lookUpWith(async (host) => {
      if (addresses.length > 0) return addresses;
      throw Object.assign(new Error(`No address of ${host} is known`), { code: 'ENOTFOUND' });
    }),
  });
  if (addresses.some(isPrivateAddress)) return new Agent({ connect: connector });
  if (!port)
    return goesByProxy() ? new EnvHttpProxyAgent({ connect: connector }) : new Agent({ connect: connector });
  return new Agent({
    connect(_, done) {
      const fail = (error: Error) => done(error, null);
      const socket = connect(port, '127.0.0.1', () => done(null, socket.off('error', fail))).once(
        'error',
        fail,
      );
    },
  });
}
