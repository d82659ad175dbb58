/*
 * Pins down how a connection's settings, a tool's annotations and a third flag together lead to a
 * refusal, a warning or plain permission.
 */
import { expect, test } from 'vitest';
import { checkToolPermission } from './toolPermissions.ts';

// The flag refuses even a read-only tool. With `exec: false`, `readOnlyHint` outweighs
// `destructiveHint`. Missing annotations (null) warn, while an empty object doesn't.
test.each<[Parameters<typeof checkToolPermission>, 'allowed' | 'warned' | 'refused']>([
  [[{}, { readOnlyHint: true }, true], 'refused'],
  [[null, { readOnlyHint: true }, false], 'allowed'],
  [[null, null, false], 'warned'],
  [[{ exec: false }, { destructiveHint: true }, false], 'refused'],
  [[{ exec: false }, { readOnlyHint: true, destructiveHint: true }, false], 'allowed'],
  [[{ filesystem: false }, { readOnlyHint: false }, false], 'warned'],
  [[{ filesystem: false }, {}, false], 'allowed'],
])('of a connection with %j the tool is %s', (asked, expected) => {
  const answer = checkToolPermission(...asked);
  const outcome = !answer.allowed ? 'refused' : answer.warning ? 'warned' : 'allowed';
  expect(outcome).toBe(expected);
});
