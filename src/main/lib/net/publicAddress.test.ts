/*
 * Sorts sample addresses with `isPrivateAddress`; a failure lists those that were misjudged.
 */
import { expect, test } from 'vitest';
import { isPrivateAddress } from './publicAddress.ts';

test('an address is private unless it is surely public', () => {
  const isPrivate =
    '::ffff:10.1.2.3 ::1 :: fe80::1%eth0 fd00::1 64:ff9b::1 2002::1 2001:db8::1 2001:0:1::1 nonsense 100.64.0.1 198.19.255.255 224.0.0.1 172.16.0.1 169.254.169.254';
  const isPublic = '::ffff:8.8.8.8 2606:4700::1 100.128.0.1 172.32.0.1 223.255.255.255';
  expect(isPrivate.split(' ').filter((address) => !isPrivateAddress(address))).toEqual([]);
  expect(isPublic.split(' ').filter(isPrivateAddress)).toEqual([]);
});
