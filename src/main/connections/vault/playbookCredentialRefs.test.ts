/*
 * Checks how credential references are read out of playbook text, gathered over a whole playbook
 * and turned round into a list of playbooks per credential. The functions are pure, so plain
 * objects serve as input.
 */
import { expect, test } from 'vitest';
import {
  collectPlaybookCredentialRefs,
  credentialUsage,
  extractCredentialRefs,
} from './playbookCredentialRefs.ts';

// A repeated argument keeps its last value, so "new" replaces "old". The call for "c" names no
// field and is dropped, as are unquoted values.
test.each([
  ['Sign in with use_credential(name="bank", field="password").', [{ name: 'bank', field: 'password' }]],
  [
    `use_credential({ "name": 'a', 'field': "b" }), then use_credential(name: "c")`,
    [{ name: 'a', field: 'b' }],
  ],
  ['use_credential(name="old", field="f", name="new")', [{ name: 'new', field: 'f' }]],
  ['use_credential(name=bank, field=password)', []],
  [null, []],
])('%j', (text, refs) => {
  expect(extractCredentialRefs(text)).toEqual(refs);
});

test('instructions come before steps and explicit entries, and a repeat counts once', () => {
  // The second step has no instructions and "d" has no field; neither adds a reference.
  const refs = collectPlaybookCredentialRefs({
    instructions: 'use_credential(name="a", field="x")',
    steps: [{ instructions: 'use_credential(name="b", field="x") use_credential(name="a", field="x")' }, {}],
    requiredCredentials: [{ name: 'c', field: 'x' }, { name: 'd' }],
  });
  expect(refs.map(({ name }) => name)).toEqual(['a', 'b', 'c']);
});

test('a playbook counts once for each credential, sorted by its name', () => {
  // Two fields per name make each playbook mention a credential twice, which must still count as
  // one use.
  const uses = (...names: string[]) =>
    names.map(
      (name) => `use_credential(name="${name}", field="f") use_credential(name="${name}", field="g")`,
    );
  expect(
    credentialUsage([
      { id: '1', name: 'Orders', instructions: uses('shop', 'bank').join(' ') },
      { id: '2', name: 'Bills', steps: uses('bank').map((instructions) => ({ instructions })) },
    ]),
  ).toEqual([
    { name: 'shop', playbooks: [{ id: '1', name: 'Orders' }] },
    {
      name: 'bank',
      playbooks: [
        { id: '2', name: 'Bills' },
        { id: '1', name: 'Orders' },
      ],
    },
  ]);
});
