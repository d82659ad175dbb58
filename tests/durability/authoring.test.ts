import type { ChildProcess } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { answerFriendly } from '#tests/support/standIns/friendlyAnswer.ts';
import { GmailStandIn } from '#tests/support/standIns/gmail/gmailStandIn.ts';
import { startModelStandIns } from '#tests/support/standIns/modelStandIns.ts';
import { FOLDER_SUMMARY_WORDS } from '#tests/support/standIns/offline/planner.ts';
import type { Answer, Call, Commands } from './authoringProcess.ts';
import { preloadWorkers, ready } from './processes.ts';

/**
 * The first start and one after each of the four kills. Another `isKilled` with its restart needs
 * one more.
 */
const LIVES = 5;
const FRIDAY = Date.parse('2027-01-01T09:00:00Z');
const MONDAY_AT_EIGHT = Date.parse('2027-01-04T08:00:00Z');
const HOUR_MS = 3_600_000;
const workspaceId = 'default';

/**
 * Tries again every 50 ms while the check throws or rejects, then resolves to its result.
 */
const until = <Result>(check: () => Promise<Result>) => vi.waitFor(check, { interval: 50 });

/** Starts Tavrin in the process. Its procedures are called as if they were here. */
async function startIn(worker: ChildProcess, now: number) {
  // Listens before the process is ready, so that an early exit is not missed. The event carries
  // the exit code and then the signal, and only the signal is kept.
  const died = once(worker, 'exit').then(([, signal]) => signal as string);
  await ready(worker);
  let calls = 0;
  // Answers may come in any order, so each call has its own number and listener, and ignores the
  // answers to others. If the process dies first, the promise stays pending.
  const call = (group: Call['group'], name: string, input: unknown) =>
    new Promise((resolve, reject) => {
      const id = ++calls;
      const listener = ({ id: answered, result, error }: Answer) => {
        if (answered !== id) return;
        worker.off('message', listener);
        if (error === undefined) resolve(result);
        else reject(new Error(error));
      };
      worker.on('message', listener).send({ id, group, name, input } satisfies Call);
    });
  // The target is empty: reading any property gives a function that sends that name as the
  // procedure. `authoring.get(ids)` thus becomes the message with group `authoring`, name `get`
  // and input `ids`.
  const group = <Group extends Call['group']>(name: Group) =>
    new Proxy({} as Commands[Group], {
      get: (_, procedure: string) => (input: unknown) => call(name, procedure, input),
    });
  const { start, dieAt, reachTime, rows } = group('process');
  await start(now);
  return {
    authoring: group('authoring'),
    chat: group('chat'),
    runs: group('runs'),
    reachTime,
    rows,
    // The trigger must be in place before the work begins. Work that succeeds without dying leaves
    // the race waiting for the exit, and work that rejects fails the test at once.
    async isKilled(trigger: string, work: () => Promise<unknown>) {
      await dieAt(trigger);
      // Its last call is never answered; only a failure counts.
      expect(await Promise.race([died, work().then(() => died)])).toBe('SIGKILL');
    },
  };
}

test('a sentence becomes a workflow that mails once, though the process is killed at every stage', async () => {
  const dataDir = mkdtempSync(join(tmpdir(), 'tavrin-authoring-'));
  const gmail = await new GmailStandIn().start();
  const models = await startModelStandIns({ answer: answerFriendly });
  onTestFinished(async () => {
    gmail.stop();
    await models.stop();
    rmSync(dataDir, { recursive: true, force: true });
  });
  // With `TZ` at UTC, the local time of the process agrees with the UTC constants above.
  const env = { ...models.env, ...gmail.env, TAVRIN_OFFLINE: '1', TAVRIN_USER_DATA: dataDir, TZ: 'UTC' };
  const nextWorker = preloadWorkers(new URL('authoringProcess.ts', import.meta.url), [], env, LIVES);
  let lives = 0;
  // Each life begins an hour after the one before: the first at 09:00 on Friday, the fifth at
  // 13:00, still well before Monday.
  const nextLife = () => startIn(nextWorker(), FRIDAY + lives++ * HOUR_MS);
  let app = await nextLife();

  const content = `${FOLDER_SUMMARY_WORDS}, from the wrong folder`;
  const started = await app.authoring.start({ workspaceId, createdBy: 'user', goal: content });
  const ids = { workspaceId, authoringSessionId: started.authoringSessionId };
  const chat = { workspaceId, sessionId: started.chatSessionId };
  const states = async () => (await app.authoring.listSteps(ids)).map(({ state }) => state);

  // In mid-compile, with two of three steps written.
  await app.chat.sendMessage({ ...chat, content });
  const confirm = () =>
    until(async () => {
      // The id of the open question is read from the replayed stream. Until the question is there
      // the id is empty, the expectation throws and `until` tries again.
      const asked = JSON.stringify(await app.chat.getStreamReplay(chat));
      const [, inputId = ''] = /"inputId":"(.*?)"/.exec(asked) ?? [];
      expect(inputId).not.toBe('');
      await app.chat.answerPanel({ ...chat, inputId, answer: '{"confirmed":true}' });
    });
  await app.isKilled("AFTER INSERT ON authoring_step_states WHEN NEW.step_id = 'summarize'", confirm);
  app = await nextLife();
  // The kill fell inside the insert, so the steps written before it are gone too: the compile is
  // stored whole or not at all.
  expect(await states()).toEqual([]);
  // The planner's turn starts again by itself.
  await confirm();
  await until(async () => expect(await states()).toEqual(['proposed', 'proposed', 'proposed']));

  // The first step fails its test, and the planner repairs it. The kill comes in the test of the second.
  await app.isKilled(
    "BEFORE UPDATE OF status ON workflow_runs WHEN OLD.playbook_name = '[authoring-test] summarize'",
    () => app.authoring.runBuildPlaybook(ids),
  );
  app = await nextLife();
  expect(await states()).toEqual(['validated', 'failed', 'proposed']);
  expect(
    await app.rows('SELECT step_id, status FROM authoring_compile_step_attempts ORDER BY rowid'),
  ).toEqual([
    { step_id: 'list_files', status: 'failed' },
    { step_id: 'list_files', status: 'succeeded' },
  ]);
  // Not awaited, since progress is judged by the stored rehearsal that the next check polls.
  void app.authoring.runBuildPlaybook(ids);
  await until(async () =>
    expect(await app.authoring.getChainRehearsal(ids)).toMatchObject({
      status: 'passed',
      partialMocks: [{ toolName: 'mcp_gmail_gmail_send' }],
    }),
  );
  expect(JSON.stringify(await app.authoring.getOutputPreview(ids))).toContain('invoice-1042.txt');

  // In mid-promotion: after the playbook's row and before the commit, then between the commit and its schedule.
  const promote = () => app.authoring.promote({ ...ids, promotedBy: 'user' });
  const saved = () => app.rows('SELECT id FROM playbooks WHERE source_authoring_session_id IS NOT NULL');
  await app.isKilled("AFTER UPDATE OF state ON authoring_sessions WHEN NEW.state = 'promoted'", promote);
  app = await nextLife();
  // Killed before the commit, the promotion leaves no playbook behind, so it can simply be asked
  // for again.
  expect(await saved()).toEqual([]);
  await app.isKilled('BEFORE INSERT ON hooks', promote);
  app = await nextLife();
  // Killed after the commit, it leaves exactly the one playbook that the session names. Promoting
  // once more is refused, so no second one arises.
  expect(await saved()).toEqual([{ id: (await app.authoring.get(ids)).promotedPlaybookId }]);
  expect(await promote()).toMatchObject({ ok: false });
  expect(gmail.mailbox.sent).toEqual([]);

  // The clock leaps from Friday to the hour of the schedule. One run and one mail also show that
  // the schedule, whose insert was cut off by the last kill, was made up for by the restart.
  await app.reachTime(MONDAY_AT_EIGHT);
  const runs = () => app.rows("SELECT * FROM workflow_runs WHERE trigger_kind = 'schedule'");
  // A mail to the owner alone needs no approval of his.
  await until(async () => expect(await runs()).toMatchObject([{ status: 'completed' }]));
  expect(gmail.mailbox.sent).toHaveLength(1);
  expect(JSON.stringify(gmail.mailbox.sent)).toMatch(/owner@example\.com.*invoice-1042\.txt/);
}, 600_000);
