/*
 * Registers a link scheme in a home folder made afresh for each test and checks what the Linux
 * desktop tools make of it. The first test uses the real tools: it registers a small shell script,
 * opens a link and reads back the arguments that the script wrote down. The second puts a fake
 * `xdg-mime` first in the path, to count the calls and to make one fail.
 */
import { execFileSync } from 'node:child_process';
import { chmodSync, existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { delimiter, join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { registerUrlScheme } from './registerUrlScheme.ts';

const icon = '/opt/tavrin/icon.png';
let home: string;

beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'tavrin-scheme-test-'));
  vi.stubEnv('HOME', home);
  // Unset, so that the desktop entry goes below the test's own home instead of the developer's
  // data folder.
  vi.stubEnv('XDG_DATA_HOME', undefined);
  vi.stubEnv('XDG_CONFIG_HOME', undefined);
});

afterEach(() => {
  vi.unstubAllEnvs();
  rmSync(home, { recursive: true, force: true });
});

function program(path: string, script: string): string {
  writeFileSync(path, `#!/bin/sh\n${script}\n`);
  chmodSync(path, 0o755);
  return path;
}

test('the system starts the registered command with the link', async () => {
  const received = join(home, 'received');
  // The space in the program's path forces quotes, and the second argument holds each character
  // that needs escaping inside them. Its `%`, for example, is written as `%%` and must come back
  // single.
  const command = [
    program(join(home, 'tavrin start'), `printf '%s\\n' "$@" > '${received}'`),
    '100% "$HOME" `x` \\',
  ];
  expect(await registerUrlScheme('tavrin', command, icon)).toBe(true);

  const link = 'tavrin://oauth/callback?code=a%20b&state=$(id)';
  execFileSync('gio', ['open', link], {
    env: { ...process.env, DBUS_SESSION_BUS_ADDRESS: 'unix:path=/nowhere' },
  });
  // The shell creates the file before `printf` fills it, so existence is not enough. The link is
  // written last and ends with `)`.
  await vi.waitUntil(() => existsSync(received) && readFileSync(received, 'utf8').endsWith(')\n'));
  expect(readFileSync(received, 'utf8').split('\n').slice(0, 2)).toEqual([command[1], link]);
});

test('registers once, again for another command, and again after a failure', async () => {
  const bin = join(home, 'bin');
  mkdirSync(bin);
  const calls = join(home, 'calls');
  vi.stubEnv('PATH', `${bin}${delimiter}${process.env.PATH}`);

  program(join(bin, 'xdg-mime'), 'exit 4');
  expect(await registerUrlScheme('tavrin', ['/opt/tavrin'], icon)).toBe(false);
  // Among the applications it stands all the same.
  const entry = readFileSync(join(home, '.local/share/applications/tavrin-links.desktop'), 'utf8');
  expect(entry).toContain(`\nIcon=${icon}\n`);
  expect(entry).not.toContain('NoDisplay');
  program(join(bin, 'xdg-mime'), `echo "$@" >> '${calls}'`);
  for (const command of ['/opt/tavrin', '/opt/tavrin', '/opt/moved']) {
    expect(await registerUrlScheme('tavrin', [command], icon)).toBe(true);
  }
  const call = 'default tavrin-links.desktop x-scheme-handler/tavrin\n';
  // Of the three successful runs only two call the tool: the first because the failure left a
  // differing entry, the third because the command changed. The second finds its entry unchanged.
  expect(readFileSync(calls, 'utf8')).toBe(call + call);
});
