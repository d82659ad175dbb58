/*
 * Runs pruning and screenshot reading on real files in a temporary folder made anew for each test,
 * with times, sizes and a link set to reach the limits on age, size and place.
 */
import fs from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { pruneOldScreenshots, readBrowserScreenshot } from './folders.ts';

let output: string;
beforeEach(() => {
  // Only the parent exists at first, so the opening prune meets a missing folder and has to return
  // 0.
  output = join(fs.mkdtempSync(join(tmpdir(), 'tavrin-output-')), 'output');
  return () => fs.rmSync(dirname(output), { recursive: true });
});

function write(name: string, bytes = 1): string {
  const path = join(output, name);
  fs.mkdirSync(dirname(path), { recursive: true });
  fs.writeFileSync(path, Buffer.alloc(bytes));
  return path;
}

test('a folder goes only when the newest file in it is old', async () => {
  expect(await pruneOldScreenshots(output)).toBe(0);
  for (const name of ['old/1.jpg', 'chat/1.jpg', 'chat/downloads/2-new.pdf', 'new.png']) write(name);
  // One day past the default limit of 7. The chat folder stays all the same, because the search
  // goes down to 2-new.pdf, whose time is left alone.
  const longAgo = new Date(Date.now() - 8 * 86_400_000);
  for (const name of ['old', 'old/1.jpg', 'chat', 'chat/1.jpg', 'chat/downloads']) {
    fs.utimesSync(join(output, name), longAgo, longAgo);
  }
  expect(await pruneOldScreenshots(output)).toBe(1);
  expect(fs.readdirSync(output).toSorted()).toEqual(['chat', 'new.png']);
});

test('only pictures inside the folder are shown', async () => {
  const limit = 5 * 1024 * 1024;
  expect((await readBrowserScreenshot(write('a/1.JPG', limit), output)).mimeType).toBe('image/jpeg');
  // The target lies beside the output folder: its real path is ../private.png from there, which is
  // refused although the link itself is inside.
  fs.symlinkSync(write('../private.png'), join(output, 'link.png'));
  for (const [file, refusal] of [
    [write('a.gif'), 'That is not a screenshot.'],
    [join(output, 'gone.png'), 'no longer available'],
    [join(output, 'link.png'), 'not a screenshot the browser took'],
    [write('large.png', limit + 1), 'too large'],
  ] as const) {
    await expect(readBrowserScreenshot(file, output)).rejects.toThrow(refusal);
  }
});
