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

const standIn = (name: string, exitCode: number, stderr = '') => {
  writeFileSync(
    join(folder, name),
    `#!/bin/sh\nprintf '%s|' "$@" > '${folder}/asked'\necho '${stderr}' >&2\nexit ${exitCode}\n`,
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

test.each([
  [255, 'This option is not available.'],
  [1, 'cannot open display: :0'],
])('a box that could not be shown is no answer (%i)', async (exitCode, stderr) => {
  standIn('zenity', exitCode, stderr);
  await expect(askToConfirm(question)).rejects.toMatchObject({
    code: 'question-failed',
    cause: { message: stderr },
  });
});

test('a question that nobody can see is no answer', async () => {
  await expect(askToConfirm(question)).rejects.toThrow('Install zenity or kdialog');
  vi.stubEnv('DISPLAY', '');
  vi.stubEnv('WAYLAND_DISPLAY', '');
  await expect(askToConfirm(question)).rejects.toThrow('without a screen');
});
