/*
 * Drives the worker's passes with a mocked handler and checks when a channel runs, waits or is
 * left out. Some tests call the cycle directly; others start the worker and move fake time. The
 * channel's row carries the outcome from pass to pass as failures, retryAfter and error, while the
 * handler's calls show which passes got that far.
 */
import { afterEach, beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import { emailChannelMessages, getDb, timestamp, workflowRuns } from '#main/db/index.ts';
import { eventBus, setProgramFlag } from '#main/lib/index.ts';
import { useGmail } from '#tests/support/standIns/gmail/useGmail.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { INTAKE, openChannel, queue, received, ROOM } from '../channel/channel.fixture.ts';
import { requireEmailChannel, updateEmailChannel, type EmailChannel } from '../channel/channels.ts';
import { registerChannelPurpose } from '../channel/purposes.ts';
import { gmailTransport } from '../gmail/transports.ts';
import { runEmailChannelCycle, startEmailChannelWorker } from './channelWorker.ts';

useTestDatabase();
const gmail = useGmail();

let channel: EmailChannel;
const handle = vi.fn<(channelId: string) => Promise<void>>();
beforeEach(async () => {
  channel = await openChannel();
  handle.mockReset();
  // Registered anew for each test and taken back at its end, so the handler serves no later test.
  onTestFinished(registerChannelPurpose('expense_intake', { handle, servesRoom: () => true }));
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

/**
 * Reads the row again, since the channel variable keeps the state from before the passes.
 */
const health = () => requireEmailChannel(channel.id);

it('backs a failing channel off, and touches none while the feature is withdrawn', async () => {
  handle.mockRejectedValue(new Error('No books'));
  const waits: number[] = [];
  for (let failures = 0; failures < 6; failures++) {
    // With an id the pass ignores the back-off, so six failures can follow each other at once.
    await runEmailChannelCycle(channel.id);
    waits.push(Math.round((Date.parse(health().retryAfter!) - Date.parse(health().updatedAt)) / 60_000));
  }
  // The wait is 5 * 2 ** failures minutes, at most 60: the fifth would be 80 and the sixth 160.
  expect([waits, health().error]).toEqual([[5, 10, 20, 40, 60, 60], 'No books']);

  handle.mockReset();
  // Left out by the back-off. The next call names the channel and is stopped by the flag alone.
  await runEmailChannelCycle();
  setProgramFlag('default', 'programs.expenseEmailIntake', false);
  await runEmailChannelCycle(channel.id);
  expect(handle).not.toHaveBeenCalled();
  setProgramFlag('default', 'programs.expenseEmailIntake', true);
  await runEmailChannelCycle(channel.id);
  expect(health()).toMatchObject({ failures: 0, retryAfter: null, error: null });
});

it("keeps the handler's trouble until a pass without one", async () => {
  // The handler reports trouble without throwing, so no back-off is set and the passes below need
  // no id. Each pass clears the old error before the handler runs, so what remains is fresh.
  handle.mockImplementation(async (id) => updateEmailChannel(id, { error: 'A receipt could not be filed.' }));
  await runEmailChannelCycle();
  await runEmailChannelCycle();
  expect(health().error).toBe('A receipt could not be filed.');
  handle.mockReset();
  await runEmailChannelCycle();
  expect(health().error).toBeNull();
});

it("goes on with other rooms while one room's call hangs", async () => {
  const other = await openChannel('travel', 'travel');
  const hang = Promise.withResolvers<never>();
  // Only the first call hangs. The channel is marked as running before anything is awaited, so the
  // second cycle passes it by.
  const profile = vi.fn(gmailTransport.profile).mockReturnValueOnce(hang.promise);
  const stuck = runEmailChannelCycle(channel.id, { ...gmailTransport, profile });
  queue(other, 'a');
  await runEmailChannelCycle();
  expect([handle.mock.calls, gmail.mailbox.sent.length]).toEqual([[[other.id]], 1]);
  hang.reject(new Error('Timed out'));
  await stuck;
  expect(health().error).toBe('Timed out');
});

it('waits for a connection that is coming up, but not for ever', async () => {
  vi.useFakeTimers();
  vi.spyOn(gmailTransport, 'ready').mockResolvedValue(false);
  vi.spyOn(gmailTransport, 'profile').mockRejectedValue(new Error('Not connected'));
  onTestFinished(startEmailChannelWorker());
  // Tries come every 5 seconds from the start, so at 30 seconds the limit of 12 is not reached and
  // nothing counts as a failure.
  await vi.advanceTimersByTimeAsync(30_000);
  expect(health()).toMatchObject({ failures: 0, error: expect.stringContaining('Connecting') });
  // The twelfth try falls at 55 seconds. The one at 60 goes ahead without a ready connection, and
  // its error starts the back-off.
  await vi.advanceTimersByTimeAsync(40_000);
  expect(health().error).toBe('Not connected');
  expect(health().retryAfter).not.toBeNull();
});

it('is woken by its own cards and their runs, also during a pass, and not after its stop', async () => {
  gmail.mailbox.ownerWrites({ to: INTAKE });
  await runEmailChannelCycle();
  expect(received()).toHaveLength(1);
  // Ties the stored mail to the card. Without this the worker would not take the card's events for
  // its own.
  getDb().update(emailChannelMessages).set({ resultId: 'card' }).run();
  const now = timestamp();
  getDb()
    .insert(workflowRuns)
    .values({ id: 'run', workspaceId: 'default', agentId: 'penny', startTime: now, roomItemId: 'card' })
    .run();
  const change = (itemId: string) => eventBus.emit({ type: 'program.room.work_changed', ...ROOM, itemId });

  // Gmail is left out from here on, so that time can be held.
  vi.spyOn(gmailTransport, 'profile').mockResolvedValue({ account: channel.account, historyId: '1' });
  vi.spyOn(gmailTransport, 'history').mockResolvedValue({});
  vi.spyOn(gmailTransport, 'inbound').mockResolvedValue({ messages: [] });
  vi.useFakeTimers();
  const slow = Promise.withResolvers<void>();
  // Holds the first pass open inside the handler.
  handle.mockReset().mockReturnValueOnce(slow.promise);
  const stop = startEmailChannelWorker();
  onTestFinished(stop);
  // Counts all handler calls since the reset, not just those of this step. Five steps take 25
  // seconds, so the poll at 60 adds no pass.
  const passesAfter = async (cause: () => void) => {
    cause();
    await vi.advanceTimersByTimeAsync(5000);
    return handle.mock.calls.length;
  };
  // The one call is from the start. The wake finds that pass still running and sets itself again
  // each second.
  expect(await passesAfter(() => change('card'))).toBe(1);
  expect(await passesAfter(slow.resolve)).toBe(2);
  expect(await passesAfter(() => change('another card'))).toBe(2);
  // The event names only the run, and its row leads to the card.
  expect(await passesAfter(() => eventBus.emit({ type: 'run.failed', runId: 'run', error: '' }))).toBe(3);
  // Leaves a wake pending that the stop has to clear.
  change('card');
  expect(await passesAfter(stop)).toBe(3);
});
