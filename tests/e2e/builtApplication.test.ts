/*
 * Starts the built application as a process of its own and watches it from outside, through its
 * window, its child processes and its exit code. Each test has its own installation and removes it
 * in a finally block, so a failed check leaves no process or folder behind. The later tests need a
 * completed first start, because only the starts after it launch the browser early.
 */
import { once } from 'node:events';
import { readFileSync, writeFileSync } from 'node:fs';
import { constants } from 'node:os';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import { builtTavrin, childrenOf, signIn } from '../support/builtTavrin.ts';

test('what `npm start` builds opens its window, and a new owner comes to Home', async () => {
  const tavrin = builtTavrin();
  try {
    const { page } = await tavrin.start('main', { TAVRIN_AUTO_CONNECT: '0' });
    await signIn(page);
    expect(new URL(page.url()).pathname).toBe('/');
    await page.waitForSelector('::-p-text(Add a key for an AI model)');
    await page.waitForSelector('[aria-label="What should get done?"]');
  } finally {
    await tavrin.remove();
  }
});

test('the next start finds its browser started already, and learns how it ends', async () => {
  const tavrin = builtTavrin();
  const browsersOf = (pid: number | undefined) => childrenOf(pid, '--remote-debugging-pipe');
  try {
    const first = await tavrin.start('main');
    // On the first start the browser is not a child of the starting process. Later it is, and the
    // main program has none of its own.
    expect(browsersOf(first.process.pid)).toEqual([]);
    await first.end();
    for (const [signal, exitCode] of [
      ['SIGTERM', 0],
      ['SIGKILL', 1],
    ] as const) {
      const started = await tavrin.start('main');
      const [early] = browsersOf(started.process.pid);
      const [main] = childrenOf(started.process.pid, 'dist/main');
      expect(browsersOf(main?.pid)).toEqual([]);
      // Listened for before the signal is sent, or the event could be missed.
      const closed = once(started.process, 'close');
      // If no browser was found, NaN makes the call throw; 0 would signal the test's own process
      // group.
      process.kill(early?.pid ?? NaN, signal);
      expect(await closed).toEqual([exitCode, null]);
    }

    // A browser that hangs does not notice that Tavrin was killed.
    const started = await tavrin.start('main');
    const [early] = browsersOf(started.process.pid);
    const [main] = childrenOf(started.process.pid, 'dist/main');
    const closed = once(started.process, 'close');
    process.kill(early?.pid ?? NaN, 'SIGSTOP');
    process.kill(main?.pid ?? NaN, 'SIGKILL');
    // An ordinary exit whose code reports the signal: 128 + 9 = 137.
    expect(await closed).toEqual([128 + constants.signals.SIGKILL, null]);
  } finally {
    await tavrin.remove();
  }
});

test('a window that was closed before Tavrin took it over opens again', async () => {
  const tavrin = builtTavrin();
  try {
    const first = await tavrin.start('main');
    await first.end();
    const browser = join(dirname(tavrin.dataDir), 'browser');
    const program = readFileSync(browser, 'utf8');
    // Once it stays without a window, as browsers on a Mac do.
    const [, command] = /exec ('.+') /.exec(program) ?? [];
    // The first run leaves a marker file and starts the browser without a window. Later runs find
    // the marker and go on to the original line.
    const closed = `[ -e "$0-closed" ] || { : > "$0-closed"; exec ${command} "$@" --no-startup-window; }`;
    // Only the first exec is replaced, and it is put back on the line after the new one.
    writeFileSync(browser, program.replace('exec', `${closed}\nexec`));
    const { page } = await tavrin.start('main');
    expect(await page.title()).toBe('Tavrin');
  } finally {
    await tavrin.remove();
  }
});
