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

/** Where more files have failed than this, no chance has done it. */
const REPEATED_FILES = 3;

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
  const runTests = async (chosen, index, isFollowed = index === 0) => {
    const countsFile = path.join(folder, `counts-${index}.json`);
    const vitest = [inProject('node_modules/vitest/vitest.mjs'), 'run', ...reporters, ...chosen];
    const env = {
      ...keychain.env,
      TAVRIN_BROWSER: browser,
      TAVRIN_USER_DATA: path.join(folder, 'data'),
      TAVRIN_TEST_COUNTS: countsFile,
    };
    // A terminal can follow only one run. What the other has to say comes when both have ended.
    const child = spawnNode(vitest, { env, stdio: isFollowed ? 'inherit' : ['ignore', 'pipe', 'pipe'] });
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
    const files = args.length === 0 && process.env.CI ? filesToRepeat(results) : [];
    if (files.length > 0) {
      console.log(`Repeating ${files.join(', ')} ...`);
      const again = await runTests(files, runs.length, true);
      if (again.code === 0) {
        console.log(list('Failed at first, passed when repeated', results));
        const counts = addUp(results.map((result) => result.counts));
        console.log(summarise({ ...counts, passed: counts.passed + counts.failed, failed: 0 }).line);
        return 0;
      }
    }
    const code = results.find((result) => result.code !== 0)?.code ?? 0;
    if (results.some(({ counts }) => counts?.failures.length > 0)) console.log(list('Failed', results));
    const { line, failed } = summarise(addUp(results.map(({ counts }) => counts)), code);
    console.log(line);
    return failed ? code || 1 : 0;
  } finally {
    await keychain.close();
    rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
  }
}

const list = (title, results) => {
  const failures = results.flatMap(({ counts }) => counts?.failures ?? []);
  return `${title}:\n${failures.map((failure) => `  ${failure}`).join('\n')}\n`;
};

/**
 * On a busy machine one of many thousand tests may fail by chance. That keeps no change back if its file passes when it
 * is repeated, but it is named, since an owner's machine may be as busy. A failure outside the tests is no such chance.
 */
export function filesToRepeat(results) {
  const failed = results.filter(({ code }) => code !== 0);
  if (failed.some(({ counts }) => !counts?.failedFiles.length || counts.failedOutside > 0)) return [];
  const files = failed.flatMap(({ counts }) => counts.failedFiles);
  return files.length > REPEATED_FILES ? [] : files;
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
