import { chmodSync, existsSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, expect, test, vi } from 'vitest';
import { startBrowserProcess } from './browserProcess.ts';

const folder = mkdtempSync(join(tmpdir(), 'browser-process-'));

afterEach(() => {
  vi.useRealTimers();
  rmSync(folder, { recursive: true, force: true });
});

test('a browser that answered while Tavrin was busy for too long has started', async () => {
  const browserPath = join(folder, 'browser');
  const answered = join(folder, 'answered');
  // Answers the first question, and ends with the second: to close.
  writeFileSync(
    browserPath,
    `#!/bin/sh\nprintf '{"id":1,"result":{}}\\0' >&4\n: > '${answered}'\nexec head -c 60 <&3 >/dev/null\n`,
  );
  chmodSync(browserPath, 0o755);
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const starting = startBrowserProcess({ browserPath, profileDir: folder, headless: true, args: [] });
  const sleeping = new Int32Array(new SharedArrayBuffer(4));
  while (!existsSync(answered)) Atomics.wait(sleeping, 0, 0, 10);
  vi.advanceTimersByTime(90_000);

  const browser = await starting;
  vi.useRealTimers();
  expect(browser.hasCrashed()).toBe(false);
  await browser.end();
});
