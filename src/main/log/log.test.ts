/*
 * Checks the log from its parts to the whole: the ring in memory, the rotating file, the writer
 * that turns records into JSON lines, and at last a separate process that uses them together.
 * Tests of files work in a temporary folder and compare everything in it, so a file too many fails
 * as well. Tests of the writer pass in a stream that gathers lines in an array, which leaves
 * console and disk out of it.
 */
import { execFile } from 'node:child_process';
import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import os from 'node:os';
import path from 'node:path';
import { promisify } from 'node:util';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { buildLogger } from './createLogger.ts';
import { FileLogStream, rotateLogFile } from './FileLogStream.ts';
import { LogCaptureStream } from './LogCaptureStream.ts';

let folder: string;
let logPath: string;

beforeEach(() => {
  folder = mkdtempSync(path.join(os.tmpdir(), 'tavrin-log-'));
  logPath = path.join(folder, 'app.log');
});
afterEach(() => rmSync(folder, { recursive: true }));

const contents = () =>
  Object.fromEntries(
    readdirSync(folder).map((name) => [name, readFileSync(path.join(folder, name), 'utf8')]),
  );

test('the ring keeps the latest entries and stops a chunk at a broken line', () => {
  const ring = new LogCaptureStream(2);
  const heard: unknown[] = [];
  // This listener throws at each entry and is registered first, so the next one hears entries only
  // if the ring catches the error.
  ring.onEntry(() => {
    throw new Error('a bad reader');
  });
  const stop = ring.onEntry((entry) => heard.push(entry.n));
  ring.write(Buffer.from('{"n":1}\nbroken\n{"n":2}\n'));
  expect(ring.entries()).toEqual([{ n: 1 }]);
  // The blank line is skipped. Entry 4 finds the ring full at two and pushes out entry 1.
  ring.write('{"n":3}\n\n{"n":4}\n');
  expect(ring.entries()).toEqual([{ n: 3 }, { n: 4 }]);
  stop();
  ring.write('{"n":5}');
  expect(heard).toEqual([1, 3, 4]);
});

test('rotation moves every file up by one and drops the oldest', () => {
  for (const [name, text] of [
    ['app.log', 'now'],
    ['app.log.1', 'one'],
    ['app.log.2', 'two'],
  ] as const) {
    writeFileSync(path.join(folder, name), text);
  }
  // Files move from the highest number down, as moving `app.log` first would overwrite
  // `app.log.1`. Nothing creates a new `app.log` here.
  rotateLogFile(logPath, 2);
  expect(contents()).toEqual({ 'app.log.1': 'now', 'app.log.2': 'one' });
});

test('the record that crosses the limit opens the next file', () => {
  // These 11 bytes reach the limit of 10, so the constructor already rotates. Three more rotations
  // follow, and the last one drops this text, as only three earlier files are kept.
  writeFileSync(logPath, 'full of old');
  const stream = new FileLogStream(logPath, { maxBytes: 10, keptFiles: 3 });
  stream.write('aéa\n');
  // Sizes count in bytes: "é" takes two, so 5 + 5 reaches 10 and rotates. Counted in characters, 4
  // + 5 would stay below the limit.
  stream.write('bbbb\n');
  stream.write('a record that is too long\n');
  stream.write('c\n');
  // Lines wait for the next turn of the event loop, so without closing, the last one would not be
  // on disk when the folder is read.
  stream.close();
  expect(contents()).toEqual({
    'app.log': 'c\n',
    'app.log.1': 'a record that is too long\n',
    'app.log.2': 'bbbb\n',
    'app.log.3': 'aéa\n',
  });
});

function capture(level?: string) {
  const lines: string[] = [];
  const write = buildLogger(level, () => [{ write: (line) => lines.push(line) }]);
  return { write, records: () => lines.map((line) => JSON.parse(line)) };
}

test('secrets never reach a stream, whatever surrounds them', () => {
  const { write, records } = capture();
  const request = {
    headers: { Authorization: 'Bearer abc', 'x-api-key': 'abc', accept: '*/*' },
    body: [{ refresh_token: 'abc', clientSecret: { value: 'abc' }, password: '' }],
  };
  const err = Object.assign(new Error('refused', { cause: { slackBotToken: 'abc' } }), { request });
  // `inputTokens` is kept because its name ends in "tokens", and `hasToken` because booleans do
  // not count as secrets.
  write('error', 'm', { err, inputTokens: 12, hasToken: true }, 'Call failed');
  const [record] = records();
  expect(JSON.stringify(record)).not.toContain('abc');
  expect(record).toMatchObject({
    level: 'error',
    module: 'm',
    msg: 'Call failed',
    inputTokens: 12,
    hasToken: true,
    err: { message: 'refused', request: { headers: { Authorization: '[REDACTED]', accept: '*/*' } } },
  });
  expect(record.err.stack).toContain('refused');
});

test('fields that JSON cannot hold do not cost the record', () => {
  const { write, records } = capture();
  const loop: Record<string, unknown> = { big: 1n, bytes: Buffer.alloc(3) };
  loop.self = loop;
  const shared = { a: 1 };
  // `shared` appears twice but not inside itself, so both copies are written out. The false
  // `level` loses to the writer's own, which is spread in last.
  write('info', 'm', { loop, level: 'fake', twice: [shared, shared] }, 'x');
  const bad = {
    toJSON: () => {
      throw new Error('no');
    },
  };
  // The error from `toJSON` makes the writer fall back to a line with its own fields and the
  // reason, so `msg` survives.
  write('info', 'm', { bad }, 'y');
  expect(records()).toMatchObject([
    {
      level: 'info',
      loop: { big: '1', bytes: '[3 bytes]', self: '[Circular]' },
      twice: [{ a: 1 }, { a: 1 }],
    },
    { msg: 'y' },
  ]);
});

test('debug records appear only when asked for', () => {
  for (const [level, expected] of [
    [undefined, 1],
    ['debug', 2],
    ['silent', 0],
  ] as const) {
    const { write, records } = capture(level);
    write('debug', 'm', {}, 'a');
    write('info', 'm', {}, 'b');
    expect(records()).toHaveLength(expected);
  }
});

test('a process that ends at once leaves its records and those of its workers', async () => {
  // The data folder is set after the import and still counts, because `app.log` is opened at a
  // write. The worker's record may arrive before or after its exit, so the script listens first
  // and then looks at what is there. `end` unsubscribes before it logs "last", or that record
  // would call it again.
  const script = `
    import { Worker } from 'node:worker_threads';
    const { createLogger, capturedLog } = await import('#main/log/index.ts');
    process.env.TAVRIN_USER_DATA = ${JSON.stringify(path.join(folder, 'data'))};
    createLogger('main-module').info('from main');
    const worker = new Worker(
      "import('#main/log/index.ts').then(({ createLogger }) => createLogger('worker-module').warn('from worker'))",
      { eval: true },
    );
    worker.on('exit', () => {
      const off = capturedLog.onEntry(end);
      if (capturedLog.entries().length > 1) end();
      function end() { off?.(); createLogger('main-module').error('last'); process.exit(0); }
    });`;
  const env = { ...process.env, LOG_LEVEL: 'info' };
  const { stdout } = await promisify(execFile)(process.execPath, ['--input-type=module', '-e', script], {
    env,
  });
  // `process.exit` leaves no turn of the event loop for pending lines, so "last" is in the file
  // only if they are flushed as the process ends.
  const written = readFileSync(path.join(folder, 'data/logs/app.log'), 'utf8');
  expect(written).toBe(stdout);
  const messages = written
    .trim()
    .split('\n')
    .map((line) => JSON.parse(line).msg);
  expect(messages).toEqual(['from main', 'from worker', 'last']);
  expect(existsSync(path.join(folder, 'data/workspaces/default'))).toBe(true);
});
