/*
 * Puts in rename functions that fail twice and then succeed, has waitForScanners wrap them, and
 * counts the calls.
 */
import fs, { renameSync } from 'node:fs';
import { rename } from 'node:fs/promises';
import { syncBuiltinESMExports } from 'node:module';
import { afterEach, expect, test, vi } from 'vitest';
import { waitForScanners } from './waitForScanners.ts';

const original = { renameSync: fs.renameSync, rename: fs.promises.rename };

afterEach(() => {
  fs.renameSync = original.renameSync;
  fs.promises.rename = original.rename;
  // Named imports of a built-in module follow changes to its object only after this call.
  syncBuiltinESMExports();
});

test.each([
  ['EPERM', 3],
  ['ENOENT', 1],
])('a file that cannot be renamed for %s is tried %i times', async (code, tries) => {
  const fail = () => {
    throw Object.assign(new Error(code), { code });
  };
  // EPERM is retried past both failures, so the third call succeeds; ENOENT is thrown on at the
  // first.
  const inTurn = vi.fn().mockImplementationOnce(fail).mockImplementationOnce(fail);
  const atOnce = vi.fn().mockImplementationOnce(fail).mockImplementationOnce(fail);
  fs.renameSync = atOnce;
  fs.promises.rename = inTurn;
  // Comes after the mocks, because it wraps the functions it finds when called.
  waitForScanners();

  const isHeld = code === 'EPERM';
  // As every module imports them.
  await expect(
    rename('new', 'kept').then(
      () => true,
      () => false,
    ),
  ).resolves.toBe(isHeld);
  if (isHeld) renameSync('new', 'kept');
  else expect(() => renameSync('new', 'kept')).toThrow(code);
  expect([inTurn.mock.calls.length, atOnce.mock.calls.length]).toEqual([tries, tries]);
});
