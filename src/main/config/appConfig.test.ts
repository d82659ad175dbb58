/*
 * Checks where the data folder lies on each platform and when its subfolders come into being. The
 * table passes environment, platform and home as arguments, so it needs no disk. The other test
 * works in a temporary root and imports the module only after `vi.resetModules()`, because the
 * config record is cached in module state and would otherwise outlive a test.
 */
import { existsSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import os from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { resolveUserDataDir } from './userDataDir.js';

let root: string;

beforeEach(() => {
  root = mkdtempSync(path.join(os.tmpdir(), 'tavrin-config-'));
  vi.resetModules();
});
afterEach(() => {
  vi.unstubAllEnvs();
  rmSync(root, { recursive: true });
});

// Skipped on Windows, where `path` would not produce these forward-slash results. The relative
// `data` falls back to the home folder, and `/mine/` loses its slash in `path.resolve`.
test.skipIf(process.platform === 'win32').each([
  ['linux', {}, '/home/ann/.local/share/Tavrin'],
  ['linux', { XDG_DATA_HOME: '/data' }, '/data/Tavrin'],
  ['linux', { XDG_DATA_HOME: 'data' }, '/home/ann/.local/share/Tavrin'],
  ['darwin', { XDG_DATA_HOME: '/data' }, '/home/ann/Library/Application Support/Tavrin'],
  ['win32', { APPDATA: '/roaming' }, '/roaming/Tavrin'],
  ['linux', { TAVRIN_USER_DATA: '/mine/' }, '/mine'],
])('the data folder on %s with %o', (platform, env, expected) => {
  expect(resolveUserDataDir(env, platform, '/home/ann')).toBe(expected);
});

test('folders appear on the first successful call and the record stays', async () => {
  const { getAppConfig, getWorkspaceDir } = await import('./index.ts');
  const userData = path.join(root, 'data');
  // A plain file where the folder should be makes `mkdirSync` fail. Nothing is cached then, so the
  // call after its removal starts afresh.
  writeFileSync(userData, 'in the way');
  vi.stubEnv('TAVRIN_USER_DATA', userData);
  expect(getAppConfig).toThrow(expect.objectContaining({ code: 'DATA_FOLDER_UNAVAILABLE' }));

  rmSync(userData);
  const config = getAppConfig();
  expect(config).toEqual({
    userDataDir: userData,
    workspacesDir: path.join(userData, 'workspaces'),
    logsDir: path.join(userData, 'logs'),
    dbPath: path.join(userData, 'workspaces', 'default', 'workspace.db'),
  });
  const subfolders = ['artifacts', 'context', 'files', 'memory'];
  expect(readdirSync(path.join(config.workspacesDir, 'default')).toSorted()).toEqual(subfolders);
  expect(existsSync(config.logsDir)).toBe(true);

  const folder = getWorkspaceDir('w1');
  writeFileSync(path.join(folder, 'files', 'kept.txt'), 'x');
  expect(getWorkspaceDir('w1')).toBe(folder);
  expect(readdirSync(folder).toSorted()).toEqual(subfolders);
  expect(existsSync(path.join(folder, 'files', 'kept.txt'))).toBe(true);

  // The same object comes back, not just an equal one: the cached record wins over the changed
  // environment.
  vi.stubEnv('TAVRIN_USER_DATA', path.join(root, 'elsewhere'));
  expect(getAppConfig()).toBe(config);
});
