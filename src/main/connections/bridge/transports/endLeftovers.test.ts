/*
 * Proves that a server which ignores its closed input still ends after the application is killed.
 * The test starts a small application, which starts the stubborn program, which starts a copy of
 * itself as its child.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { createInterface } from 'node:readline';
import { fileURLToPath } from 'node:url';
import { expect, test, vi } from 'vitest';

const module = fileURLToPath(new URL('./endLeftovers.ts', import.meta.url));

/** Starts another like a package runner does; neither minds that its input closes. */
const stubborn = `
  process.stdin.resume();
  setInterval(() => {}, 1000);
  if (process.argv[1] !== 'child') {
    const { pid } = require('node:child_process').spawn(process.execPath, ['-e', process.env.PROGRAM, 'child'], { stdio: 'inherit' });
    console.log(process.pid, pid);
  }`;

/**
 * The program inherits the application's output, so the line with both process ids reaches the
 * test.
 */
const application = `
  import { spawn } from 'node:child_process';
  const { endLeftovers } = await import(${JSON.stringify(module)});
  const { pid } = spawn(process.execPath, ['-e', process.env.PROGRAM], { stdio: ['pipe', 'inherit', 'inherit'] });
  endLeftovers(pid);`;

const isRunning = (pid: number): boolean => {
  try {
    // Signal 0 sends nothing; it throws when there is no such process.
    return process.kill(pid, 0);
  } catch {
    return false;
  }
};

test.skipIf(process.platform === 'win32')(
  'a server that does not listen ends with its children soon after a killed application',
  async () => {
    const child = spawn(process.execPath, ['--input-type=module', '-e', application], {
      env: { ...process.env, PROGRAM: stubborn },
      stdio: ['ignore', 'pipe', 'inherit'],
    });
    const [line] = (await once(createInterface(child.stdout), 'line')) as [string];
    const pids = line.split(' ').map(Number);
    expect(pids.map(isRunning)).toEqual([true, true]);
    // SIGKILL leaves the application no chance to tidy up, so only the guard can end the other
    // two.
    child.kill('SIGKILL');
    await vi.waitFor(() => expect(pids.map(isRunning)).toEqual([false, false]));
  },
);
