import { afterEach, beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import { getDb, rfpEmailMessages, timestamp } from '#main/db/index.ts';
import { gmailPilotTransport } from '#main/email/index.ts';
import { eventBus } from '#main/lib/index.ts';
import { useGmail } from '#tests/support/standIns/gmail/useGmail.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { setPilotEnabled } from './configure.ts';
import {
  addConversation,
  addRunningPilot,
  addTask,
  answerPilot,
  askedBy,
  queueMail,
  receivedMail,
  WORKSPACE,
} from './pilot.fixture.ts';
import { findTask, HELD_EMAIL_ERROR, requirePilot, updatePilot } from './pilotRows.ts';
import { retryPilotReply, retryPilotTask } from './retries.ts';
import { mailByKey } from './sending/mailRows.ts';
import { runEmailPilotCycle, startEmailPilotWorker } from './worker.ts';

useTestDatabase();
const gmail = useGmail();

// An hour before the day's search.
beforeEach(
  () =>
    void vi.useFakeTimers({
      toFake: ['Date'],
      now: new Date().setUTCHours(24 + 7, 0),
      shouldAdvanceTime: true,
    }),
);
afterEach(() => void vi.useRealTimers());

const SETTINGS = { timezone: 'UTC' };
/**
 * A function, not a value, so that each check reads the mailbox as it is at that moment.
 */
const subjects = () => gmail.mailbox.sent.map(({ subject }) => subject);

it('sends what is queued though the pass fails, backs off, and shows held mail again afterwards', async () => {
  const pilot = await addRunningPilot(SETTINGS);
  queueMail(pilot, 'first', { conversationId: addConversation(pilot).id });
  await runEmailPilotCycle();
  answerPilot(gmail, 'Draft it', { dmarc: 'fail' });
  // The first call passes through and brings the answer in; the second fails. A pass reads the
  // mailbox twice, so the failure comes after the reply about the held mail was queued, and that
  // reply must still leave.
  const history = vi.fn(gmailPilotTransport.history);
  history
    .mockImplementationOnce(gmailPilotTransport.history)
    .mockRejectedValueOnce(new Error('Gmail is down'));
  await runEmailPilotCycle(undefined, { ...gmailPilotTransport, history });
  expect(subjects().at(-1)).toMatch(/haven't acted/);

  // This cycle falls within the back-off and changes nothing. The first failure waits 2 ** 0 = 1
  // minute, and `failures` is still 1 afterwards.
  await runEmailPilotCycle();
  expect(requirePilot(pilot.id)).toMatchObject({ failures: 1, error: 'Gmail is down' });
  // Naming the workspace gets past the back-off. The good pass resets the count, and since the row
  // still shows the old failure's text, that text gives way to the one for held mail.
  await runEmailPilotCycle(WORKSPACE);
  expect(requirePilot(pilot.id)).toMatchObject({ failures: 0, retryAfter: null, error: HELD_EMAIL_ERROR });
});

it('makes no owner wait for the end of a back-off', async () => {
  const pilot = await addRunningPilot(SETTINGS);
  // Puts the end of the wait half an hour ahead, far beyond the moments that the test takes.
  const backOff = () => updatePilot(pilot.id, { failures: 5, retryAfter: timestamp(Date.now() + 1_800_000) });
  backOff();
  queueMail(pilot, 'first');
  await runEmailPilotCycle();
  expect(subjects()).toEqual([]);
  // Switching the pilot on again ends the wait, so the next cycle sends what the one before had to
  // leave.
  setPilotEnabled(WORKSPACE, true);
  await runEmailPilotCycle();
  expect(subjects()).toEqual(['first']);

  // The same wait is set again, to show that retrying a task clears it too, even before a cycle
  // runs.
  backOff();
  const task = addTask(addConversation(pilot), { state: 'failed' });
  retryPilotTask(WORKSPACE, task.id);
  expect(requirePilot(pilot.id).retryAfter).toBeNull();
});

it('waits for a connection that is coming up, without counting that as a failure', async () => {
  const pilot = await addRunningPilot(SETTINGS);
  queueMail(pilot, 'first');
  // With `ready` false on a live connection the pass ends before the outbox is touched. The row
  // gets the connecting text, but `failures` stays 0 and no back-off is set.
  await runEmailPilotCycle(undefined, { ...gmailPilotTransport, ready: async () => false });
  expect(requirePilot(pilot.id)).toMatchObject({ failures: 0, error: expect.stringMatching(/^Connecting/) });
  expect(subjects()).toEqual([]);
  await runEmailPilotCycle();
  // The connecting text goes away with the first pass that succeeds, although no failure was
  // counted.
  expect([requirePilot(pilot.id).error, ...subjects()]).toEqual([null, 'first']);
});

it("works as soon as it starts, and again when a draft's run ends", async () => {
  const pilot = await addRunningPilot(SETTINGS);
  // The task carries the run id that the event below names, which ties that event to this pilot's
  // draft.
  addTask(addConversation(pilot), { state: 'ready', workflowRunId: 'run' });
  // No poll comes.
  vi.useFakeTimers({ toFake: ['Date', 'setInterval', 'clearInterval'], now: Date.now() });
  queueMail(pilot, 'first');
  // Starting returns the function that stops the worker; it is registered at once so that a failed
  // check cannot leave the worker running into the next test.
  onTestFinished(startEmailPilotWorker());
  const isSent = (key: string) => expect(mailByKey(pilot.id, key)?.state).toBe('sent');
  await vi.waitFor(() => isSent('first'));
  // Queued after the first mail has left, so the cycle at the start cannot be what sends it.
  queueMail(pilot, 'second');
  eventBus.emit({ type: 'run.failed', runId: 'run', error: 'No' });
  await vi.waitFor(() => isSent('second'));
});

it("retries only what has failed, in the owner's own pilot", async () => {
  const pilot = await addRunningPilot(SETTINGS);
  const { messageId } = (await askedBy(gmail, pilot, null)).origin;
  // The message has not failed yet, and a retry must not run a reply twice.
  expect(() => retryPilotReply(WORKSPACE, messageId)).toThrow('No failed private reply');
  // Has no condition, so it marks all stored messages as failed; the test has one.
  getDb().update(rfpEmailMessages).set({ state: 'failed', attempts: 3, coordinatorRunId: 'run' }).run();
  // Another workspace gets the same error as for a message that never failed, so the answer does
  // not tell that the message exists.
  expect(() => retryPilotReply('other', messageId)).toThrow('No failed private reply');
  retryPilotReply(WORKSPACE, messageId);
  // A retry starts from scratch: the three attempts are forgotten and the old run is let go, or
  // the reply would stay bound to a run that is over.
  expect(receivedMail()).toMatchObject([{ state: 'pending', attempts: 0, coordinatorRunId: null }]);

  const conversation = addConversation(pilot);
  const unstarted = addTask(conversation, { state: 'failed', attempts: 3 });
  // Has a run id, unlike `unstarted`. A task without a run goes back to the queue, while one with
  // a run needs a failed stage to resume from.
  const stageless = addTask(conversation, { state: 'failed', workflowRunId: 'run' });
  retryPilotTask(WORKSPACE, unstarted.id);
  expect(() => retryPilotTask(WORKSPACE, stageless.id)).toThrow('no retryable failed stage');
  // The refused retry must leave its task as it was.
  expect([unstarted, stageless].map(({ id }) => findTask(id)?.state)).toEqual(['queued', 'failed']);
});
