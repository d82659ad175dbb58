import { existsSync, mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { ensureBrowser } from '../browser.js';
import { ensureBuilds } from '../builds.js';
import { ensureKeychainTools, startOwnKeychain } from '../keychain.js';
import { inProject, nothingStarted, runNode } from '../project.js';
import { openUserDataDir } from '../userData.js';

/** Runs the tests on data and a keychain of their own, and closes with one line that counts them. */
export async function run({ args }) {
  const browser = await ensureBrowser(openUserDataDir());
  await ensureBuilds('window', 'main');
  const folder = mkdtempSync(path.join(tmpdir(), 'tavrin-test-'));
  const needsKeychain = process.platform === 'linux' && (await ensureKeychainTools());
  const keychain = needsKeychain ? await startOwnKeychain(path.join(folder, 'keychain')) : nothingStarted;
  const countsFile = path.join(folder, 'counts.json');
  const reporters = args.some((arg) => arg.startsWith('--reporter')) ? [] : ['--reporter=default'];
  reporters.push(`--reporter=${inProject('scripts/testCountReporter.js')}`);
  try {
    const code = await runNode([inProject('node_modules/vitest/vitest.mjs'), 'run', ...reporters, ...args], {
      ...keychain.env,
      TAVRIN_BROWSER: browser,
      TAVRIN_USER_DATA: path.join(folder, 'data'),
      TAVRIN_TEST_COUNTS: countsFile,
    });
    const counts = existsSync(countsFile) ? JSON.parse(readFileSync(countsFile, 'utf8')) : undefined;
    const { line, failed } = summarise(counts, code);
    console.log(line);
    return failed ? code || 1 : 0;
  } finally {
    await keychain.close();
    rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
  }
}

/** A run that counted no failure but ended badly, or ran no test at all, has failed too. */
export function summarise({ passed, failed, skipped } = { passed: 0, failed: 0, skipped: 0 }, code = 0) {
  const failures = failed === 0 && code !== 0 ? 1 : failed;
  const line = `${passed} passed, ${failures} failed${skipped ? `, ${skipped} skipped` : ''}`;
  return { line, failed: failures > 0 || passed === 0 };
}
