import { existsSync, mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { ensureBrowser } from '../browser.js';
import { ensureBuilds } from '../builds.js';
import { ensureKeychainTools, startOwnKeychain } from '../keychain.js';
import { follow, inProject, nothingStarted, spawnNode } from '../project.js';
import { openUserDataDir } from '../userData.js';

/**
 * Vitest gives a browser as many pages as it has workers, and each must first load and warm up the whole window. With
 * fewer pages the window's tests take less time, so they have a run of their own beside the others.
 */
const WHOLE = [['--project=!window*'], ['--project=window*', '--maxWorkers=3']];

/** Runs the tests on data and a keychain of their own. Its last lines name those that failed and count them all. */
export async function run({ args }) {
  const browser = await ensureBrowser(openUserDataDir());
  await ensureBuilds('window', 'main');
  const folder = mkdtempSync(path.join(tmpdir(), 'tavrin-test-'));
  const needsKeychain = process.platform === 'linux' && (await ensureKeychainTools());
  const keychain = needsKeychain ? await startOwnKeychain(path.join(folder, 'keychain')) : nothingStarted;
  const reporters = args.some((arg) => arg.startsWith('--reporter')) ? [] : ['--reporter=default'];
  reporters.push(`--reporter=${inProject('scripts/testCountReporter.js')}`);
  const runs = args.length > 0 ? [args] : WHOLE;
  const report = [];
  const runTests = async (chosen, index) => {
    const countsFile = path.join(folder, `counts-${index}.json`);
    const vitest = [inProject('node_modules/vitest/vitest.mjs'), 'run', ...reporters, ...chosen];
    const env = {
      ...keychain.env,
      TAVRIN_BROWSER: browser,
      TAVRIN_USER_DATA: path.join(folder, 'data'),
      TAVRIN_TEST_COUNTS: countsFile,
    };
    // A terminal can follow only one run. What the other has to say comes when both have ended.
    const child = spawnNode(vitest, { env, stdio: index === 0 ? 'inherit' : ['ignore', 'pipe', 'pipe'] });
    for (const stream of [child.stdout, child.stderr]) stream?.on('data', (chunk) => report.push(chunk));
    const code = await follow(child);
    return {
      code,
      counts: existsSync(countsFile) ? JSON.parse(readFileSync(countsFile, 'utf8')) : undefined,
    };
  };
  try {
    const results = await Promise.all(runs.map(runTests));
    process.stdout.write(Buffer.concat(report));
    const code = results.find((result) => result.code !== 0)?.code ?? 0;
    const failures = results.flatMap(({ counts }) => counts?.failures ?? []);
    if (failures.length > 0)
      console.log(`Failed:\n${failures.map((failure) => `  ${failure}`).join('\n')}\n`);
    const { line, failed } = summarise(addUp(results.map(({ counts }) => counts)), code);
    console.log(line);
    return failed ? code || 1 : 0;
  } finally {
    await keychain.close();
    rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
  }
}

/** A run that has ended badly may have left no counts. */
const addUp = (counts) =>
  counts.filter(Boolean).reduce(
    (sum, { passed, failed, skipped }) => ({
      passed: sum.passed + passed,
      failed: sum.failed + failed,
      skipped: sum.skipped + skipped,
    }),
    { passed: 0, failed: 0, skipped: 0 },
  );

/** A run that counted no failure but ended badly, or ran no test at all, has failed too. */
export function summarise({ passed, failed, skipped } = { passed: 0, failed: 0, skipped: 0 }, code = 0) {
  const failures = failed === 0 && code !== 0 ? 1 : failed;
  const line = `${passed} passed, ${failures} failed${skipped ? `, ${skipped} skipped` : ''}`;
  return { line, failed: failures > 0 || passed === 0 };
}
