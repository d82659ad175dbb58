/*
 * Starts Tavrin as separate processes on throwaway data folders and checks that it keeps saved
 * work when killed, hands over to a running instance, and explains in one sentence why it cannot
 * start. The tests run concurrently, so each takes a folder of its own from dataFolder, and the
 * scenarios end by waiting until no process of that folder is left. The entries in troubles become
 * one test each; those that need a mount are skipped where the probe at load time could not make
 * one.
 */
import { spawnSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import Database from 'better-sqlite3';
import { afterAll, describe, expect, test, vi } from 'vitest';
import { processesOf, startProcess } from '#tests/support/ownProcess.ts';

const parent = mkdtempSync(join(tmpdir(), 'tavrin-withstand-'));
// The retries help when an entry is still busy or a folder is not empty yet; force by itself just
// ignores paths that are missing.
afterAll(() => rmSync(parent, { recursive: true, force: true, maxRetries: 5 }));

const databaseIn = (dataDir: string) => join(dataDir, 'workspaces/default/workspace.db');

/** A folder for each test, with a name that every layer must quote. */
function dataFolder(name: string): string {
  const folder = join(parent, `Søren's "Büro" 公司 ${name}`);
  // better-sqlite3 creates a database file but not the folders above it, so they must exist before
  // a prepare step opens the database.
  mkdirSync(dirname(databaseIn(folder)), { recursive: true });
  return folder;
}

const expectNothingLeft = (dataDir: string) =>
  vi.waitFor(() => expect(processesOf(dataDir)).toEqual([]), { interval: 100 });

/**
 * The arguments go to the program without a shell, so the quotes and spaces in the folder names
 * need no escaping. If the program cannot be started, status is null and the answer is false.
 */
function mount(folder: string, options: string): boolean {
  return spawnSync('/bin/mount', ['-t', 'tmpfs', '-o', options, 'tmpfs', folder]).status === 0;
}
const unmount = (folder: string) => spawnSync('/bin/umount', [folder]);

/**
 * Probed once while the module loads, because skipIf needs the answer when the tests are
 * collected. A mount that works but cannot be undone counts as no, since the folder could not be
 * removed afterwards.
 */
const mayMount = (() => {
  const folder = join(parent, 'mount');
  mkdirSync(folder);
  return mount(folder, 'size=4k') && unmount(folder).status === 0;
})();

interface Trouble {
  name: string;
  /**
   * Left out, the test starts 'main' instead.
   */
  program?: 'npm start';
  prepare?: (dataDir: string) => void;
  env?: Record<string, string>;
  sentence: RegExp;
  /**
   * Decides both whether the test may be skipped and whether the folder is unmounted at its end.
   */
  needsMount?: true;
}

const troubles: Trouble[] = [
  {
    name: 'a browser that is not there',
    program: 'npm start',
    env: { TAVRIN_BROWSER: '/nowhere/chrome' },
    sentence: /names \/nowhere\/chrome, which is no program\. Correct it/,
  },
  {
    name: 'a browser that dies at once',
    env: { TAVRIN_BROWSER: '/bin/false' },
    sentence: /ended while it was starting\. Start Tavrin again; if that does not help, update the browser/,
  },
  {
    name: 'data of a newer version',
    // Records 9999 migrations: the recursion starts at 1 and adds 1 while i is below 9999, so 9998
    // gives the last row. The database is closed before Tavrin opens it.
    prepare(dataDir) {
      const sqlite = new Database(databaseIn(dataDir));
      sqlite.exec(`CREATE TABLE __migrations (hash TEXT, created_at INTEGER);
        WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 9999)
        INSERT INTO __migrations SELECT 'later', i FROM n`);
      sqlite.close();
    },
    sentence: /created by a newer version .+ Please update Tavrin/,
  },
  {
    name: 'a folder that may not be written',
    program: 'npm start',
    needsMount: true,
    // The mount covers the folders that dataFolder made, so Tavrin finds an empty folder that
    // refuses writing.
    prepare: (dataDir) => mount(dataDir, 'ro'),
    sentence: /cannot write to .+ or set TAVRIN_USER_DATA to another folder/,
  },
  {
    name: 'a full disk',
    needsMount: true,
    prepare: (dataDir) => mount(dataDir, 'size=400k'),
    // Which of the two depends on how much the browser had time to write.
    sentence: /(disk is full\. Free some space|connected and not full), then start Tavrin again/,
  },
  {
    name: 'a disk without room for a single byte',
    needsMount: true,
    // The size of 4k is 4096 bytes, and the file takes exactly those, so nothing is left for
    // Tavrin.
    prepare(dataDir) {
      mount(dataDir, 'size=4k');
      writeFileSync(join(dataDir, 'films'), Buffer.alloc(4096));
    },
    sentence: /cannot write to its folder .+ Make room on the disk/,
  },
];

const FIRST_RECORD = '{';
/** What Tavrin prints when its window is there and its services start. */
const RUNNING = 'auto-updater';
const env = { LOG_LEVEL: 'info' };

test.concurrent(
  'whatever moment it is killed at, everything that was saved is there',
  { timeout: 400_000 },
  async ({ expect }) => {
    const dataDir = dataFolder('killed');
    // Collects the ids from the four rounds, which share one folder: each later start has to cope
    // with what the kill before it left behind.
    const added: string[] = [];
    // The last round gets as far as that on any machine.
    for (const [text, wait] of [
      [FIRST_RECORD, 400],
      [FIRST_RECORD, 1400],
      [FIRST_RECORD, 2600],
      ['added', 0],
    ] as const) {
      const tavrin = startProcess('busy', dataDir, { env });
      await tavrin.prints(text);
      await pause(wait);
      // SIGKILL cannot be caught, so no code of the process gets to tidy up or finish a write.
      tavrin.kill('SIGKILL');
      const { stdout } = await tavrin.ended;
      // With the m flag, ^ and $ match at line ends: the line 'added p1' yields p1, and other
      // output is passed over.
      added.push(...[...stdout.matchAll(/^added (.+)$/gm)].map(([, id]) => id!));
    }
    await expectNothingLeft(dataDir);

    // Also shows that the main process works as it is built for daily use.
    const tavrin = startProcess('npm start', dataDir, { env });
    await tavrin.prints(RUNNING);
    tavrin.kill('SIGTERM');
    expect(await tavrin.ended).toMatchObject({ end: 0, stderr: '' });
    // Opened after the process has ended, and read-only, so that the check itself changes nothing.
    const sqlite = new Database(databaseIn(dataDir), { readonly: true });
    const column = (sql: string) => sqlite.prepare<[], string>(sql).pluck().all();
    expect(column('PRAGMA integrity_check')).toEqual(['ok']);
    // Compares in one direction. With a and b printed and a, b and c stored, the difference is
    // empty and the test passes, because a kill may fall between saving c and printing it. A
    // printed id without a row fails.
    expect(new Set(added).difference(new Set(column('SELECT id FROM projects')))).toEqual(new Set());
    sqlite.close();
    await expectNothingLeft(dataDir);
  },
);

test.concurrent(
  'a second start hands its links over, and one that is ended while it starts leaves nothing',
  {
    timeout: 400_000,
  },
  async ({ expect }) => {
    const dataDir = dataFolder('twice');
    const early = startProcess('main', dataDir, { env });
    await early.prints(FIRST_RECORD);
    early.kill('SIGTERM');
    expect(await early.ended).toMatchObject({ end: 0, stderr: '' });
    await expectNothingLeft(dataDir);

    // As it stays behind when the power fails and the computer has another name afterwards.
    mkdirSync(join(dataDir, 'window'), { recursive: true });
    // The early start may have got far enough to leave one itself.
    rmSync(join(dataDir, 'window/SingletonLock'), { force: true });
    // The target of the link need not exist. An existing link would make symlinkSync throw, hence
    // the removal before it.
    symlinkSync('another-name-4711', join(dataDir, 'window/SingletonLock'));
    const first = startProcess('main', dataDir, { env });
    await first.prints(RUNNING);
    // Runs to its end while the first is still up; the link it was given must then turn up in the
    // output of the first.
    const second = await startProcess('main', dataDir, { args: ['tavrin://somewhere/else'] }).ended;
    expect(second).toEqual({
      end: 0,
      stdout: 'Tavrin is running already; its window comes to the front.\n',
      stderr: '',
    });
    await first.prints('tavrin://somewhere/else');
    first.kill('SIGKILL');
    await first.ended;
    await expectNothingLeft(dataDir);
  },
);

describe.concurrent('a start that cannot be ends with one sentence that says what to do', () => {
  for (const { name, program = 'main', prepare, env: settings, sentence, needsMount } of troubles) {
    // Concurrent tests take expect from their own context, so that an assertion is counted for the
    // right test.
    test.skipIf(needsMount && !mayMount)(`${name}`, { timeout: 400_000 }, async ({ expect }) => {
      const dataDir = dataFolder(name);
      try {
        prepare?.(dataDir);
        const { end, stdout, stderr } = await startProcess(program, dataDir, { env: settings }).ended;
        expect(stderr).toMatch(sentence);
        // An empty stderr would also count as one line, since splitting '' gives one element; the
        // match on the sentence before it rules that out.
        expect({ end, stdout, lines: stderr.trim().split('\n').length }).toEqual({
          end: 1,
          stdout: '',
          lines: 1,
        });
        await expectNothingLeft(dataDir);
      } finally {
        // Has to happen even after a failed check, because afterAll cannot remove a folder that is
        // still a mount point. If the mount never came about, the failing umount is ignored.
        if (needsMount) unmount(dataDir);
      }
    });
  }
});
