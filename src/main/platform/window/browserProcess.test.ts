/*
 * Runs startBrowserProcess against shell scripts that play the browser over descriptors 3 and 4
 * and stderr. Each test writes its script over the last one, in a temporary folder that is also
 * the profile directory, so the tests must run one after another.
 */
import { chmodSync, existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, afterEach, expect, test, vi } from 'vitest';
import { startBrowserProcess } from './browserProcess.ts';

const folder = mkdtempSync(join(tmpdir(), 'browser-process-'));

afterEach(() => vi.useRealTimers());
afterAll(() => rmSync(folder, { recursive: true, force: true }));

/** Answers the first question, and ends with the second: to close. */
const ANSWER = `printf '{"id":1,"result":{}}\\0' >&4`;
/**
 * The first question alone is shorter than 60 bytes and both together are longer, so head ends
 * when the second arrives.
 */
const UNTIL_CLOSED = 'exec head -c 60 <&3 >/dev/null';

function writeBrowser(...lines: string[]): string {
  const browserPath = join(folder, 'browser');
  writeFileSync(browserPath, ['#!/bin/sh', ...lines, ''].join('\n'));
  chmodSync(browserPath, 0o755);
  return browserPath;
}

test('a browser that answered while Tavrin was busy for too long has started', async () => {
  const answered = join(folder, 'answered');
  const browserPath = writeBrowser(ANSWER, `: > '${answered}'`, UNTIL_CLOSED);
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const starting = startBrowserProcess({ browserPath, profileDir: folder, headless: true, args: [] });
  const sleeping = new Int32Array(new SharedArrayBuffer(4));
  // Blocks the thread, so the answer stays unread in the pipe while the script goes on.
  while (!existsSync(answered)) Atomics.wait(sleeping, 0, 0, 10);
  // Fires the 90,000 ms timer, which only then sets the one of 1,000 ms. That one stays pending,
  // so the answer wins.
  vi.advanceTimersByTime(90_000);

  const browser = await starting;
  // The kill that end() plans after 4,000 ms needs a running clock.
  vi.useRealTimers();
  expect(browser.hasCrashed()).toBe(false);
  await browser.end();
});

test('a browser that may not use its sandbox starts without it', async () => {
  const tried = join(folder, 'tried');
  // The first run leaves the file and fails; the second finds it and goes on.
  const refuse = `[ -e '${tried}' ] || { : > '${tried}'; echo 'FATAL: No usable sandbox!' >&2; exit 1; }`;
  const browserPath = writeBrowser(refuse, `echo "$*" > '${tried}'`, ANSWER, UNTIL_CLOSED);
  const browser = await startBrowserProcess({ browserPath, profileDir: folder, headless: true, args: [] });
  await browser.end();
  expect(readFileSync(tried, 'utf8')).toContain('--no-sandbox');
});

// The first complaint fits two patterns, and the one about permissions must win.
test.each([
  [
    'Failed to create SingletonLock: Permission denied (13)\nFailed to create a ProcessSingleton',
    'profile-barred',
  ],
  ['Failed to create a ProcessSingleton for your profile directory', 'profile-in-use'],
  ['Segmentation fault', 'failed'],
])('a browser that ends with "%s" has the reason %s', async (complaint, reason) => {
  // With code 0 the last case would count as profile-in-use.
  const browserPath = writeBrowser(`printf '${complaint}' >&2`, 'exit 21');
  const starting = startBrowserProcess({ browserPath, profileDir: folder, headless: true, args: [] });
  await expect(starting).rejects.toMatchObject({ reason });
});
