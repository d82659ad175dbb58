import { fork } from 'node:child_process';
import { once } from 'node:events';
import { fileURLToPath } from 'node:url';

/** Runs a script with Tavrin in a process of its own, and kills it as soon as it reports something: that is the answer. */
export async function untilKilled<Report>(
  script: URL,
  dataDir: string,
  env: Record<string, string>,
): Promise<Report> {
  const tavrin = fork(fileURLToPath(script), [dataDir], {
    env: { ...process.env, ...env },
    // In place of those of the test runner.
    execArgv: ['--import', new URL('./setupLoading.js', import.meta.url).href],
  });
  const died = once(tavrin, 'exit').then(() => Promise.reject(new Error('Tavrin did not start')));
  const [report] = (await Promise.race([once(tavrin, 'message'), died])) as [Report];
  tavrin.kill('SIGKILL');
  await died.catch(() => {});
  return report;
}
