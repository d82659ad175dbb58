/*
 * Checks the Linux question box with shell scripts that take the place of zenity, kdialog and
 * xwininfo in a temporary folder, which is the whole PATH. The dialog scripts note their arguments
 * and exit with a chosen code, which askToConfirm must turn into yes, no or an error.
 */
import { chmodSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { askToConfirm } from './confirmBox.ts';

const question = {
  title: 'Run it?',
  message: '"<b>Acme</b>" wants to run',
  detail: 'rm -rf ~',
  cancelLabel: 'Cancel',
  confirmLabel: 'Run this command',
};
let folder: string;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'tavrin-confirm-'));
  vi.stubEnv('PATH', folder);
  vi.stubEnv('DISPLAY', ':0');
});
afterEach(() => {
  vi.unstubAllEnvs();
  rmSync(folder, { recursive: true, force: true });
});

/**
 * WINDOWID is printed after the arguments, so the record ends in its value between two bars, or in
 * two bars when it is empty.
 */
const standIn = (name: string, exitCode: number, stderr = '') => {
  writeFileSync(
    join(folder, name),
    `#!/bin/sh\nprintf '%s|' "$@" "$WINDOWID" > '${folder}/asked'\necho '${stderr}' >&2\nexit ${exitCode}\n`,
  );
  chmodSync(join(folder, name), 0o755);
};

test.each(['zenity', 'kdialog'])('%s: only the confirming button is a yes', async (program) => {
  standIn(program, 0);
  expect(await askToConfirm(question)).toBe(true);
  expect(readFileSync(join(folder, 'asked'), 'utf8')).toContain('"<b>Acme</b>" wants to run\n\nrm -rf ~|');
  standIn(program, 1);
  expect(await askToConfirm(question)).toBe(false);
});

test('a long command is broken into lines and loses nothing', async () => {
  standIn('zenity', 0);
  // Needs both ways of breaking: the words end lines at a space, while the run of folders has 281
  // characters without one and is cut at 64.
  const detail = `npx -y ${'word '.repeat(40)}/${'folder/'.repeat(40)} --last`;
  await askToConfirm({ ...question, detail });
  const text = /--text=([^|]*)/.exec(readFileSync(join(folder, 'asked'), 'utf8'))?.[1] ?? '';
  expect(text.split('\n').filter((line) => line.length > 64)).toEqual([]);
  expect(text.replaceAll('\n', '')).toBe(question.message + detail);
});

test.each([
  ['IsViewable', '|4194307|'],
  ['IsUnMapped', '||'],
])('the box belongs to the window only while that can be seen (%s)', async (state, end) => {
  standIn('zenity', 0);
  // Only the second window has the expected class in both places, and its 0x400003 is 4194307 in
  // decimal.
  const windows = `0x600003 "chromium": ("chromium" "Tavrin")\n0x400003 "Tavrin": ("Tavrin" "Tavrin")`;
  const script = `#!/bin/sh\n[ "$1" = -id ] && echo 'Map State: ${state}' || echo '${windows}'\n`;
  writeFileSync(join(folder, 'xwininfo'), script, { mode: 0o755 });
  await askToConfirm(question);
  expect(readFileSync(join(folder, 'asked'), 'utf8').slice(-end.length)).toBe(end);
});

test.each([
  [255, 'This option is not available.'],
  [1, 'cannot open display: :0'],
])('a box that could not be shown is no answer (%i)', async (exitCode, stderr) => {
  standIn('zenity', exitCode, stderr);
  // Exit code 1 is otherwise a no, but here the text on standard error tells that the display
  // could not be opened.
  await expect(askToConfirm(question)).rejects.toMatchObject({
    code: 'question-failed',
    cause: { message: stderr },
  });
});

test('a question that nobody can see is no answer', async () => {
  // The folder is still empty, so neither program is found. Without a display the call fails
  // before it looks for one.
  await expect(askToConfirm(question)).rejects.toThrow('Install zenity or kdialog');
  vi.stubEnv('DISPLAY', '');
  vi.stubEnv('WAYLAND_DISPLAY', '');
  await expect(askToConfirm(question)).rejects.toThrow('without a screen');
});
