import { lookup } from 'node:dns/promises';
import { isIPv4, isIPv6, type LookupFunction } from 'node:net';
import { callbackify } from 'node:util';

export function isPrivateIpv4(address: string): boolean {
  const [a = 0, b = 0, c = 0] = address.split('.').map(Number);
  switch (a) {
    case 0:
    case 10:
    case 127:
      return true;
    case 100:
      return b >= 64 && b <= 127;
    case 169:
      return b === 254;
    case 172:
      return b >= 16 && b <= 31;
    case 192:
      return b === 168 || (b === 0 && (c === 0 || c === 2));
    case 198:
      return b === 18 || b === 19 || (b === 51 && c === 100);
    case 203:
      return b === 0 && c === 113;
    default:
      return a >= 224;
  }
}

/** The 16 bytes of an IPv6 address; null for any other text. */
export function ipv6Bytes(address: string): number[] | null {
  if (!isIPv6(address)) return null;
  const plain = address
    .toLowerCase()
    .replace(/%.*$/, '')
    .replace(/(\d+)\.(\d+)\.(\d+)\.(\d+)$/, (_, ...parts: string[]) => {
      const [a = 0, b = 0, c = 0, d = 0] = parts.slice(0, 4).map(Number);
      return `${(a * 256 + b).toString(16)}:${(c * 256 + d).toString(16)}`;
    });
  const [head = '', tail] = plain.split('::');
  const before = head.split(':').filter(Boolean);
  const after = tail?.split(':').filter(Boolean) ?? [];
  const zeros = Array.from({ length: tail === undefined ? 0 : 8 - before.length - after.length }, () => '0');
  const groups = [...before, ...zeros, ...after];
  if (groups.length !== 8) return null;
  return groups.flatMap((group) => {
    const value = Number.parseInt(group, 16);
    return [value >> 8, value & 255];
  });
}

/** Whether an address belongs to this computer or its network, or is none at all. Anything else is public. */
export function isPrivateAddress(address: string): boolean {
  if (isIPv4(address)) return isPrivateIpv4(address);
  const bytes = ipv6Bytes(address);
  if (!bytes) return true;
  const [a = 0, b = 0, c = 0, d = 0] = bytes;
  const ipv4 = bytes.slice(12);
  if (bytes.slice(0, 10).every((byte) => byte === 0)) {
    const isMapped = bytes[10] === 255 && bytes[11] === 255;
    const isCompatible = bytes[10] === 0 && bytes[11] === 0 && ipv4.some((byte) => byte !== 0);
    if (isMapped || isCompatible) return isPrivateIpv4(ipv4.join('.'));
  }
  // Only 2000::/3 is given out to the public; in it 6to4, Teredo and the examples of documents lead elsewhere.
  if (a >> 5 !== 1) return true;
  if (a === 0x20 && b === 0x02) return true;
  return a === 0x20 && b === 0x01 && ((c === 0 && d === 0) || (c === 0x0d && d === 0xb8));
}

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
