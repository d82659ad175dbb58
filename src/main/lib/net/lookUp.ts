import { lookup } from 'node:dns/promises';
import { isIPv6, type LookupFunction } from 'node:net';
import { callbackify } from 'node:util';

/** Gives every address of a host name. */
export type Resolver = (host: string) => Promise<string[]>;

export const resolveAll: Resolver = async (host) =>
  (await lookup(host, { all: true })).map(({ address }) => address);

/** Takes the place of a socket's own look-up, so that it connects to these addresses and to no others. */
export const lookUpWith =
  (resolve: Resolver): LookupFunction =>
  (host, { all }, callback) =>
    callbackify(resolve)(host, (error, addresses) => {
      if (error) return callback(error, '');
      const found = addresses.map((address) => ({ address, family: isIPv6(address) ? 6 : 4 }));
      if (all) callback(null, found);
      else callback(null, found[0]?.address ?? '', found[0]?.family);
    });
