/*
 * Follows the retry decision through its three steps: which tool names a run yields, which profile
 * these lead to, and what the owner's setting makes of it. The middle step registers its tools
 * first, since the profile rests on what the registry knows of a name; the other two work on plain
 * values.
 */
import { expect, test } from 'vitest';
import { useTool } from '#main/runtime/runtime.fixture.ts';
import { applyConfiguredRetryPolicy, collectRunToolNames, resolveRunRetryPolicy } from './runRetryPolicy.ts';

test('names each tool of a run once, in order', () => {
  // The blank and the number drop out, and a repeated name keeps the place where it first stood.
  expect(
    collectRunToolNames({
      playbookRequiredTools: ['b', ' ', 7],
      playbookSteps: [{ allowedTools: ['a', 'b'], tool: 'a' }, { tool: 'c' }],
      agentTools: ['d'],
    }),
  ).toEqual(['b', 'a', 'c', 'd']);
});

// A name that nobody registered and an empty list both end as `side_effecting`: not knowing is
// enough to refuse.
test.each<[string[], string, boolean]>([
  [['read_it'], 'read_only', true],
  [['read_it', 'file_it'], 'internal', true],
  [['file_it', 'mail_it'], 'side_effecting', false],
  [['unheard_of'], 'side_effecting', false],
  [[], 'side_effecting', false],
])('a run with %j is %s', (names, profile, autoRetryAllowed) => {
  const execute = async () => null;
  useTool({ name: 'read_it', execute });
  useTool({ name: 'file_it', sideEffects: 'internal_write', sideEffectClass: 'write', execute });
  useTool({ name: 'mail_it', sideEffects: 'external_send', sideEffectClass: 'write', execute });
  const policy = resolveRunRetryPolicy(names);
  expect(policy).toMatchObject({ profile, autoRetryAllowed });
  expect(policy.autoRetrySkipReason !== undefined).toBe(!autoRetryAllowed);
});

const policy = { profile: 'internal', autoRetryAllowed: true, maxVerifierRetries: 2 };
// In the third row the limit stays at 2, because a policy that already refuses is returned
// untouched.
test.each([
  ['none', true, { autoRetryAllowed: false, maxVerifierRetries: 0 }],
  ['retry_once', true, { autoRetryAllowed: true, maxVerifierRetries: 1 }],
  ['retry_once', false, { autoRetryAllowed: false, maxVerifierRetries: 2 }],
  [undefined, true, policy],
])('the setting %s on a policy that allows retries: %s', (configured, autoRetryAllowed, expected) =>
  expect(applyConfiguredRetryPolicy({ ...policy, autoRetryAllowed }, configured)).toMatchObject(expected),
);
