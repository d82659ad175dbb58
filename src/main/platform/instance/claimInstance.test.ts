/*
 * Checks that one process at a time holds a data folder and that later starts hand it their
 * arguments. Every test gets a fresh temporary folder. Most claims happen inside the test process
 * through claim, while start spawns real processes where a separate pid or a sudden death matters.
 * A claim ends in one of three ways: an instance, null after handing over, or an
 * InstanceBusyError.
 */
import { spawn, type ChildProcess } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createConnection } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import { fileURLToPath } from 'node:url';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { claimInstance, InstanceBusyError } from './claimInstance.ts';
import { readInstanceAddress } from './instanceAddress.ts';

let folder: string;
const children: ChildProcess[] = [];

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'tavrin-instance-test-'));
});

afterEach(async () => {
  // Emptying the list while killing leaves none for the next test. The processes must be gone
  // before the folder they use is removed.
  for (const child of children.splice(0)) await kill(child);
  rmSync(folder, { recursive: true, force: true });
});

/**
 * The short patience keeps the tests that expect a busy folder quick.
 */
const claim = (...args: string[]) => claimInstance({ folder, args, patienceMs: 300 });

/** Another process that claims the folder, prints "first" or "second", and as the first stays. */
function start() {
  const index = fileURLToPath(new URL('index.ts', import.meta.url));
  // JSON.stringify turns the paths into valid string literals, even with backslashes or quotes in
  // them. The interval keeps the first process alive, while a second one has nothing left to do
  // and exits with 0.
  const script = `
    import { claimInstance } from ${JSON.stringify(index)};
    const only = await claimInstance({ folder: ${JSON.stringify(folder)}, args: [String(process.pid)] });
    only?.onSecondStart((args) => console.log(args.join()));
    console.log(only ? 'first' : 'second');
    if (only) setInterval(() => {}, 1000);`;
  const child = spawn(process.execPath, ['--input-type=module', '-e', script], {
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  children.push(child);
  return child;
}

async function kill(child: ChildProcess) {
  // A process that has ended emits no further exit event, so waiting for one would hang.
  if (child.exitCode !== null || child.signalCode !== null) return;
  // Listens before the kill, so the event cannot be missed.
  const ended = once(child, 'exit');
  child.kill('SIGKILL');
  await ended;
}

test('later starts hand their arguments over, also before anyone listens', async () => {
  const only = (await claim())!;
  // Nobody listens yet, so these arguments must be kept until onSecondStart is called below.
  expect(await claim('tavrin://oauth/callback?code=1&state=ü')).toBeNull();
  const received: string[][] = [];
  only.onSecondStart((args) => received.push(args));
  expect(await claim('--flag', 'two\nlines')).toBeNull();
  expect(received).toEqual([['tavrin://oauth/callback?code=1&state=ü'], ['--flag', 'two\nlines']]);
  await only.release();
});

test('of many starts at once one stays, and a killed one leaves nothing in the way', async () => {
  // The second round claims the folder in the state in which the killed process of the first round
  // left it.
  for (let round = 0; round < 2; round += 1) {
    const started = Array.from({ length: 5 }, start);
    // Promise.any skips rejections, so the processes that print "second" drop out by throwing.
    const first = await Promise.any(
      started.map(async (child) => {
        const [line] = (await once(child.stdout!, 'data')) as [Buffer];
        if (!line.toString().startsWith('first')) throw new Error('Handed over');
        return child;
      }),
    );
    const others = started.filter((child) => child !== first);
    // A process may have ended already, and then its stored code is used. Code 0 is kept too,
    // since only null leads to the wait.
    const codes = await Promise.all(
      others.map(async (child) => child.exitCode ?? (await once(child, 'exit'))[0]),
    );
    expect(codes).toEqual([0, 0, 0, 0]);
    await kill(first);
  }
  const next = (await claim())!;
  expect(readdirSync(folder).filter((name) => name.startsWith('tavrin-'))).toHaveLength(1);
  await next.release();
});

test('of two starts at once the one that has its browser already goes first, as long as it lives', async () => {
  const starting = join(folder, 'starting');
  // This process claims nothing; only its living pid matters.
  const other = spawn(process.execPath, ['-e', 'setInterval(() => {}, 1000)']);
  children.push(other);
  writeFileSync(starting, String(other.pid));
  await expect(claim()).rejects.toThrow(InstanceBusyError);
  await kill(other);
  // The file still names the killed process, but a dead pid no longer blocks the claim.
  await (await claim())!.release();

  // This process's own.
  writeFileSync(starting, String(process.ppid));
  // The parent of this process is alive as well, yet its pid does not count as a rival.
  const only = (await claim())!;
  expect(existsSync(starting)).toBe(false);
  await only.release();
});

test('a copy of the data folder made by the running instance lets no second one in', async () => {
  const only = (await claim())!;
  const received: string[][] = [];
  only.onSecondStart((args) => received.push(args));
  // Opens and closes the file within the owning process, as a copy would. Under POSIX record
  // locks, closing any descriptor of a file drops all locks the process holds on it.
  readFileSync(join(folder, 'instance.lock'));
  const second = start();
  // Reads until the output closes, so the arguments have been handed over before the next check.
  expect(await text(second.stdout!)).toBe('second\n');
  expect(received).toEqual([[String(second.pid)]]);
  await only.release();
});

test('a start during quitting waits for the end and takes over', async () => {
  const quitting = (await claim())!;
  // From here the folder is still held but nobody answers, so a claim can neither hand over nor
  // take it.
  await quitting.stopListening();
  await expect(claim()).rejects.toThrow(InstanceBusyError);
  // Is not awaited yet, because it can succeed only after the release on the next line.
  const next = claimInstance({ folder, args: [] });
  await quitting.release();
  await (await next)!.release();
});

test('a message without the word of this owner is not heard', async () => {
  const only = (await claim())!;
  const received: string[][] = [];
  only.onSecondStart((args) => received.push(args));
  // Uses the real address, so the messages fail only by their content.
  const { socket: path } = (await readInstanceAddress(folder))!;
  for (const message of ['{"token":"guess","args":["tavrin://x"]}\n', 'no json\n', '{}\n']) {
    const socket = createConnection(path);
    socket.write(message);
    // The text resolves once the other side closes the connection, and an empty one shows that no
    // reply came.
    expect(await text(socket)).toBe('');
  }
  expect(received).toEqual([]);
  await only.release();
});
