import { expect, test } from 'vitest';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { noteUse, targetOf } from './callTargets.ts';

useTestDatabase();

const page = (database_id: string, Name: string) => ({ parent: { database_id }, properties: { Name } });
const order = (folder: string, product_id: string) => ({
  file: { folder },
  lines: [{ product_id, count: 1 }],
});

test.each([
  ['another entry in the same place', [page('orders', 'Kim')], page('orders', 'Bo Lee'), 'known'],
  ['the same entry in another place', [page('orders', 'Kim')], page('public', 'Kim'), 'new'],
  ['other goods into the same folder', [order('in', 'p1')], order('in', 'p2'), 'known'],
  ['the same goods into another folder', [order('in', 'p1')], order('out', 'p1'), 'new'],
  ['a folder of several words', [{ folder: 'Our team' }], { folder: 'Open to all' }, 'new'],
  [
    'what another one was paid',
    [
      { payee: 'mill', amount: 9 },
      { payee: 'dana', amount: 900 },
    ],
    { payee: 'mill', amount: 900 },
    'new',
  ],
  ['the same as last month', [{ payee: 'mill', amount: 9 }], { payee: 'mill', amount: 9, memo: '' }, 'known'],
])('a standing approval and %s', (_, before, input, known) => {
  const use = { workspaceId: 'w', tool: 'mcp_a_use' };
  for (const earlier of before) noteUse({ ...use, input: earlier });
  expect(targetOf({ ...use, input })).toBe(known);
});
