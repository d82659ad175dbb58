/*
 * Runs the organization's background work against real worker threads, a database file and a
 * temporary folder, and checks what a caller sees when that work fails, is overtaken or repeats.
 * Workers come from source text packed into a data URL or, for the report, from the worker's own
 * source file. The folder is made anew before each test and removed after it, and real timers are
 * restored, so that one test leaves nothing to the next.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { getDb, getSqlite, projects } from '#main/db/index.ts';
import { OrgArmPayloadSchema } from '#shared/schemas/orgArmPayload.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { armInstallationId } from './armInstallationId.ts';
import { BACKGROUND_INTERVAL_MS, BACKGROUND_STARTUP_MS, registerBackgroundJob } from './backgroundJobs.ts';
import { runCodingWorker } from './codingJob.ts';
import { runWorkerOnce } from '#main/lib/index.ts';
import { buildArmSnapshotInWorker } from './snapshotJob.ts';

useTestDatabase();
let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'tavrin-jobs-'));
});
afterEach(() => {
  vi.useRealTimers();
  rmSync(folder, { recursive: true, force: true });
});

const worker = (code: string) => {
  const setup = `import { parentPort, workerData } from 'node:worker_threads'; ${code}`;
  return new URL(`data:text/javascript,${encodeURIComponent(setup)}`);
};
/**
 * The interval keeps the worker's event loop busy, so a worker with this code ends only when it is
 * terminated from outside.
 */
const STAYS = 'setInterval(() => {}, 1000);';

// Only the last row is meant to reach its limit, 50 ms against a worker that never ends. The 60
// seconds of the others leave room for the failure itself to become the reason.
test.each([
  ['throws', 'throw new Error("x")', 'errored', 60_000],
  ['ends without a word', '', 'exited', 60_000],
  ['takes too long', STAYS, 'timed_out', 50],
])('a worker that %s', async (_what, code, reason, timeoutMs) => {
  await expect(runWorkerOnce(worker(code), null, { timeoutMs })).rejects.toMatchObject({ reason });
});

test('a worker answers once, and is ended when nobody waits any more', async () => {
  // The worker receives 1 and posts 2, then 0. Getting 2 shows that the first message settles the
  // call and the later one changes nothing.
  const answers = worker(`parentPort.postMessage(workerData + 1); parentPort.postMessage(0); ${STAYS}`);
  expect(await runWorkerOnce(answers, 1, { timeoutMs: 60_000 })).toBe(2);
  const controller = new AbortController();
  const { signal } = controller;
  const waiting = runWorkerOnce(worker(STAYS), null, { signal, timeoutMs: 10_000 });
  controller.abort();
  await expect(waiting).rejects.toMatchObject({ reason: 'cancelled' });
  // The signal is aborted before this call begins, and that wins over both the missing file and
  // the limit of 1 ms.
  await expect(runWorkerOnce('no-such-file', null, { signal, timeoutMs: 1 })).rejects.toMatchObject({
    reason: 'cancelled',
  });
  const refuses = worker('parentPort.postMessage({ ok: false })');
  await expect(runCodingWorker(refuses, {})).rejects.toMatchObject({ code: 'read_failed' });
  await expect(runCodingWorker(worker(STAYS), {}, { timeoutMs: 50 })).rejects.toMatchObject({
    code: 'timed_out',
  });
});

test('a report is built on the database file beside the main thread', async () => {
  const now = Date.parse('2026-03-20T12:00:00.000Z');
  getDb().insert(projects).values({ id: 'w', name: 'Signs', createdAt: '2026', updatedAt: '2026' }).run();
  const databasePath = join(folder, 'workspace.db');
  // The worker opens a connection of its own by path, so the rows inserted above have to be in a
  // file before it starts.
  writeFileSync(databasePath, getSqlite().serialize());
  const workerPath = new URL('../../workers/arm-snapshot-worker.ts', import.meta.url);
  const build = (path: string, workspaceId = 'w', assertCurrent = () => {}) =>
    buildArmSnapshotInWorker(
      { databasePath: path, workspaceId, context: { origins: {} }, now },
      { assertCurrent, workerPath },
    );
  const report = await build(databasePath);
  expect(OrgArmPayloadSchema.parse(report).reportAsOf).toBe('2026-03-20T12:00:00.000Z');
  await expect(build(databasePath, 'gone')).rejects.toMatchObject({ code: 'workspace_closed' });
  await expect(build(':memory:')).rejects.toThrow('on-disk workspace database');
  // The check passes once, before the worker starts, and throws when it is repeated after the
  // answer, so a finished report is still dropped.
  const assertCurrent = vi.fn().mockImplementationOnce(() => {});
  assertCurrent.mockImplementation(() => {
    throw new Error('overtaken');
  });
  await expect(build(databasePath, 'w', assertCurrent)).rejects.toThrow('overtaken');
});

test('jobs share a clock that stops with the last of them, and none runs twice at once', async () => {
  vi.useFakeTimers();
  const slow = Promise.withResolvers<void>();
  const runs: string[] = [];
  const stopSlow = registerBackgroundJob((reason) => {
    runs.push(`slow ${reason}`);
    return slow.promise;
  });
  const stopQuick = registerBackgroundJob(async (reason) => {
    runs.push(reason);
    throw new Error('x');
  });
  await vi.advanceTimersByTimeAsync(BACKGROUND_STARTUP_MS);
  await vi.advanceTimersByTimeAsync(BACKGROUND_INTERVAL_MS);
  // The slow job appears once because its first run is still pending when the interval comes
  // round. The quick one rejects at startup and is called again all the same.
  expect(runs).toEqual(['slow startup', 'startup', 'interval']);
  stopSlow();
  stopQuick();
  expect(vi.getTimerCount()).toBe(0);
});

test('an installation has one identity, which is never made up again', () => {
  const id = armInstallationId(folder);
  expect(armInstallationId(folder)).toBe(id);
  const path = join(folder, 'org-arm-installation.json');
  expect(JSON.parse(readFileSync(path, 'utf8'))).toEqual({ version: 1, id });
  // This is valid JSON without an id. It has to fail instead of being replaced, since saved
  // consents are compared with the installation's id and a new one would match none of them.
  writeFileSync(path, '{"version":1}');
  expect(() => armInstallationId(folder)).toThrow('Reconnect from a fresh installation.');
});
