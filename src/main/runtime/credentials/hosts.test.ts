/*
 * Pins down which hosts the arguments of a call are taken to lead to, and which arguments name a
 * network address of another kind. Both tables feed plain strings and nested values to the real
 * functions.
 */
import { expect, test } from 'vitest';
import { extractHosts, namesOtherNetworkAddress } from './hosts.ts';

// The order of the expected hosts counts, and each appears once. Where programs read an address
// differently, as with a quotation mark or a backslash before `@`, both hosts are expected. An
// address in a query names no host of its own.
test.each<[unknown, string[]]>([
  ['See https://API.Example.org.:8443/x, then http://example.org', ['api.example.org', 'example.org']],
  [{ a: [{ b: 'http://[2001:db8::1]:80/x' }] }, ['[2001:db8::1]']],
  ['https:example.org/x and https:\\\\evil.example', ['example.org', 'evil.example']],
  ['https://good.example@evil.example/', ['evil.example']],
  ['https://{{credential:shop.user}}:{{credential:shop.key}}@shop.example/', ['shop.example']],
  ['https://a.example/?next=https://b.example', ['a.example']],
  ['https:/\t/evil.example/', ['evil.example']],
  ['https://good.example"@evil.example/', ['good.example', 'evil.example']],
  ['https://good.example\\@evil.example/', ['good.example', 'evil.example']],
  ['evil.example/?key={{credential:shop.key}}', ['evil.example']],
  ['//203.0.113.9:8080/x', ['203.0.113.9']],
  ['{{credential:shop.key}}.evil.example', ['saved-value.evil.example']],
  [{ host: 'db.shop.example', to: 'ada@example.org', key: 'id.{{credential:shop.key}}' }, []],
  ['wss://socket.example and mailto:ada@example.org', []],
  [{ port: 80, host: null }, []],
])('%j goes to %j', (args, hosts) => expect(extractHosts(args)).toEqual(hosts));

test.each([
  ['wss://socket.example', true],
  [{ deep: ['FTP://files.example'] }, true],
  ['wss:socket.example/x', true],
  ['put it on FTP:files.example', true],
  [' w\tss:socket.example', true],
  ['file://nas.example/share', true],
  ['see file:////nas.example/share', true],
  ['fi\nle:\\\\nas.example\\share', true],
  ['\\\\nas.example\\share', true],
  ['file://localhost/home/ada', false],
  ['About FTP: mailto:ada@example.org', false],
  ['https://example.org', false],
  ['file:///home/ada/notes.txt', false],
  ['a ratio of 3://4', false],
])('%j names another kind of network address: %s', (args, expected) =>
  expect(namesOtherNetworkAddress(args)).toBe(expected),
);
