import { expect, test } from 'vitest';
import { classifyConnectionError, classifyRestoreError } from './classifyConnectionError.ts';
import { friendlyError } from './friendlyError.ts';
import { redactSecrets, redactSecretsDeep } from './redactSecrets.ts';

const named = (name: string, message: string) => Object.assign(new Error(message), { name });

test.each([
  ['Request timed out', 'connect', 'Connection timed out.', 'timeout', 'transient'],
  ['Request timed out', 'callTool', 'Tool execution timed out.', 'timeout', 'transient'],
  [
    '"uvx" is not installed or not on your PATH. Install uv first.',
    'connect',
    'uvx is not installed or not on your PATH. Make sure',
    'command_not_found',
    'permanent',
  ],
  [
    '"uvx" is not installed or not on your PATH. Please install uv first: as its page says.',
    'connect',
    'uvx is not installed or not on your PATH. Please install uv first: as its page says.',
    'command_not_found',
    'permanent',
  ],
  ['spawn ENOENT', 'connect', 'The command is not installed', 'command_not_found', 'permanent'],
  ['getaddrinfo ENOTFOUND a.example', undefined, 'Server not found.', 'generic', 'transient'],
  ['connect ECONNREFUSED ::1', undefined, 'Connection refused.', 'connection_refused', 'transient'],
  ['socket hang up', undefined, 'Connection was reset.', 'generic', 'transient'],
  ['EACCES: /x', undefined, 'Permission denied.', 'generic', 'permanent'],
  ['got http 401', undefined, 'got http 401', 'auth_expired', 'auth'],
  ['HTTP 403: no', undefined, 'Authentication failed.', 'auth_expired', 'auth'],
  ['Unknown integration: x', undefined, 'Unknown integration: x', 'unknown_integration', 'transient'],
  ['PKCE code_verifier missing', undefined, 'PKCE code_verifier missing', 'pkce_mismatch', 'transient'],
] as const)('%s (%s)', (message, context, sentence, code, restoreClass) => {
  const error = new Error(message);
  expect(friendlyError(error, context)).toMatch(sentence);
  expect(classifyConnectionError(error)).toBe(code);
  expect(classifyRestoreError(error)).toBe(restoreClass);
});

test('the kind of an error counts, not only its words', () => {
  expect(classifyConnectionError(Object.assign(new Error('odd'), { code: -32001 }))).toBe('timeout');
  const reauth = named('ReauthRequiredError', 'The owner has to come back');
  expect(friendlyError(reauth)).toMatch('try reconnecting');
  expect(classifyConnectionError(reauth)).toBe('auth_expired');
  expect(classifyRestoreError(reauth)).toBe('auth');
});

test('what is no error is told too, without markup and secrets', () => {
  expect(friendlyError('<h1>Gateway</h1> token=abc123\n    at run (/srv/x.js:1:2)')).toBe(
    'Gateway token=[redacted]',
  );
  expect(friendlyError(undefined)).toBe('undefined');
  expect(friendlyError('')).toMatch('without saying why');
  expect(friendlyError('x'.repeat(5000))).toHaveLength(300);
});

test.each([
  ['Authorization: Bearer abcdef.123456', 'abcdef'],
  ['postgres://ann:hunter2@db/x', 'hunter2'],
  ['{"api_key": "k-1 2", "n": 1}', 'k-1 2'],
  ['--client-secret s3cr3t --port 1', 's3cr3t'],
  ['https://a.example/?access_token=zzz&q=1', 'zzz'],
  ['refused ghp_0123456789abcdef', 'ghp_0123456789abcdef'],
  ['jwt eyJhbGciOiJI.eyJzdWIiOiIx.c2ln end', 'eyJzdWIiOiIx'],
])('no secret is left of %s', (text, secret) => {
  const redacted = redactSecrets(text);
  expect(redacted).not.toContain(secret);
  expect(redacted).toContain('[redacted]');
});

test('plain sentences stay as they are', () => {
  const text =
    'Found 3 keys for the monkey: the secretary took a token of thanks at 10:30. Basic information, max_tokens: 4096';
  expect(redactSecrets(text)).toBe(text);
});

test.each(['a-', 'a.', 'a', 'token', 'eyJa', 'x:'])('a long text of %j costs little', (part) => {
  const before = process.threadCpuUsage();
  redactSecrets(part.repeat(500_000 / part.length));
  // What it took of the processor: on a busy machine everything takes long.
  expect(process.threadCpuUsage(before).user).toBeLessThan(3_000_000);
});

test('a value keeps its shape, and the original its texts', () => {
  const value = { list: [{ text: 'password=x1' }, 1, null, true], at: new Date(0), loop: {} as unknown };
  value.loop = value;
  const redacted = redactSecretsDeep(value);
  expect(redacted.list).toEqual([{ text: 'password=[redacted]' }, 1, null, true]);
  expect(redacted.at).toBe(value.at);
  expect(redacted.loop).toBe(redacted);
  expect(value.list[0]).toEqual({ text: 'password=x1' });
});
