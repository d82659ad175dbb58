/*
 * Checks which hosts are reported as closed to the agent, with name lookups replaced:
 * router.example gets a private address and other looked-up names a public one.
 */
import { expect, test, vi } from 'vitest';
import { closedHostAmong } from './privatePages.ts';

vi.mock('node:dns/promises', () => ({
  lookup: async (host: string) => [{ address: host === 'router.example' ? '192.168.1.1' : '93.184.215.14' }],
}));

// In the last row a private host passes because its tab is an allowed private page.
test.each([
  ['sign-in.example', 'sign-in.example', false],
  ['router.example', 'router.example', true],
  ['admin.localhost', 'admin.localhost', true],
  ['[::1]', 'shop.example', true],
  ['10.0.0.1', undefined, true],
  ['10.0.0.7', 'shop.example', false],
  ['10.0.0.1', '10.0.0.7', false],
])('%s in a tab of %s is closed to the agent: %s', async (host, tabHost, isClosed) => {
  const closed = await closedHostAmong([{ host, tabHost }], ['shop.example', '10.0.0.7']);
  expect(closed).toBe(isClosed ? host : undefined);
});
