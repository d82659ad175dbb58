/*
 * Checks that `restart` ends the process with the code for starting again even when the clean-up
 * hangs, and that `watchBuild` compares the files on disk with those it read at first.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { beforeQuit, limitQuitting } from './quit.ts';
import { restart, watchBuild } from './restart.ts';
import { START_AGAIN } from './updates/installedVersions.js';

test('Tavrin starts again, although something would not stop', () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  const exit = vi.spyOn(process, 'exit').mockReturnValue(undefined as never);
  onTestFinished(() => exit.mockRestore());
  // `restart` must replace this limit: a stall under it would end the process with 1.
  limitQuitting({ ms: 30_000 });
  // Never settles, so the clean-up cannot finish and the stall timer has to end it.
  beforeQuit(() => new Promise(() => {}));

  restart();
  vi.advanceTimersByTime(120_000);
  // The mocked `exit` returns, so the stall timer goes on to its own `exit(1)`; the first call is
  // the one that counts.
  expect(exit.mock.calls[0]).toEqual([START_AGAIN]);
});

test('a build or packages that took the place of the running ones are noticed', () => {
  const project = mkdtempSync(join(tmpdir(), 'tavrin-project-'));
  onTestFinished(() => rmSync(project, { recursive: true }));
  const dist = join(project, 'dist');
  const build = (name: string, startedAt: string) => {
    mkdirSync(join(dist, name), { recursive: true });
    writeFileSync(join(dist, name, '.built'), startedAt);
  };
  build('main', '1');
  build('window', '1');
  const isReplaced = watchBuild(join(dist, 'main/main.js'));
  expect(isReplaced()).toBe(false);
  build('window', '2');
  expect(isReplaced()).toBe(true);
  // The stamps read "1" and "1" again, as at the beginning: contents are compared, not the time of
  // writing.
  build('window', '1');
  expect(isReplaced()).toBe(false);
  // Without this file its part of the comparison was empty, so its mere appearance counts as a
  // change.
  writeFileSync(join(project, 'package-lock.json'), '{}');
  expect(isReplaced()).toBe(true);
});
