/*
 * Runs the pilot's outbox against a simulated Gmail mailbox and a test database, and checks which
 * queued mail leaves, in what order, and what its row says afterwards. Before each test a new
 * running pilot is added; the test then queues rows, makes the mailbox fail or changes the pilot's
 * settings, and runs passes through `flush` and `passLater`. The mailbox shows what was delivered,
 * while the rows, looked up by their key, show state, error and attempts. The clock moves only as
 * the tests need it, because doubted mail is looked at again after a fixed wait.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { getSqlite } from '#main/db/index.ts';
import { findClaim } from '#main/email/index.ts';
import { OUTBOX_RESEND_AFTER_MS } from '#main/email/outbox/outbox.ts';
import { useGmail } from '#tests/support/standIns/gmail/useGmail.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { configurePilot, setPilotEnabled } from '../configure.ts';
import {
  addActiveColleague,
  addConversation,
  addRunningPilot,
  addTask,
  COLLEAGUE,
  PILOT_SETTINGS,
  queueMail,
  RECIPIENT,
  WORKSPACE,
} from '../pilot.fixture.ts';
import { requirePilot, updatePilot, type Pilot } from '../pilotRows.ts';
import { mailByKey } from './mailRows.ts';
import { flushPilotOutbox, reconcilePilotOutbox, resendPilotDelivery } from './pilotOutbox.ts';
import { replyBinding } from './replyBinding.ts';
import { CANCELLED } from './rules.ts';

useTestDatabase();
const gmail = useGmail();

let pilot: Pilot;
beforeEach(async () => {
  // Only `Date` is faked, so real timers and promises still run while a test jumps ahead in time.
  vi.useFakeTimers({ toFake: ['Date'], shouldAdvanceTime: true });
  pilot = await addRunningPilot();
});
afterEach(() => void vi.useRealTimers());

const flush = () => flushPilotOutbox(pilot.id);
/**
 * The order matters: reconciling either finds a doubted mail or makes it pending again, and only
 * the flush after it can send it again.
 */
async function passLater() {
  vi.setSystemTime(Date.now() + OUTBOX_RESEND_AFTER_MS);
  await reconcilePilotOutbox(pilot.id);
  await flush();
}
/**
 * Subjects come in the order of sending. Those that start with "Please" are left out, so the exact
 * lists below hold only what a test queued itself.
 */
const left = () =>
  gmail.mailbox.sent.map(({ subject }) => subject).filter((subject) => !subject.startsWith('Please'));
const row = (key: string) => mailByKey(pilot.id, key);

it('sends a key once, with no link that the conversation does not know', async () => {
  const url = 'https://sam.example/opp/1';
  const { id: conversationId } = addConversation(pilot, {
    snapshots: [{ id: 'o', ref: 'RFP-1', title: 'Roads', url }],
  });
  // The first address is in the conversation's snapshot and stays a link. The second is in no
  // snapshot, so it must lose its `href`.
  const text = `See [it](${url}) and [this](https://evil.example/?secret)`;
  queueMail(pilot, 'a', {
    conversationId,
    text,
    subject: 'a\r\nBcc: x@evil.example',
    replyToMessageId: 'no id',
  });
  // This repeats the key of the mail above, so it must add no second mail and leave the first
  // one's subject as it was.
  queueMail(pilot, 'a');
  queueMail(pilot, 'b', { conversationId });
  // Two passes at once take turns for the same pilot, so the second finds nothing left to send.
  await Promise.all([flush(), flush()]);

  const [first, second] = gmail.mailbox.sent;
  // The line break in the subject became one space, so "Bcc" stays part of the subject and cannot
  // begin a header of its own.
  expect(left()).toEqual(['a Bcc: x@evil.example', 'b']);
  expect(first?.to).toBe(RECIPIENT);
  expect(first?.html.match(/href="[^"]*"/g)).toEqual([`href="${url}"`]);
  expect([first, second].map((mail) => mail?.text.includes('Sent by an AI coordinator'))).toEqual([
    true,
    false,
  ]);
  expect(findClaim(WORKSPACE, { messageId: first!.id })?.ownerKind).toBe('tavrin_outbound');
});

it('a later mail answers the one that was delivered, under the id that Gmail gave it', async () => {
  const { id: conversationId } = addConversation(pilot);
  queueMail(pilot, 'a', { conversationId });
  // The mail itself leaves, but its sent copy can't be read, so the row keeps the outbox's own id
  // and the binding gives an empty one.
  gmail.fail('message', 'drop', 99);
  await flush();
  gmail.heal();
  expect(replyBinding(conversationId).replyToMessageId).toBe('');
  // Nothing is pending here. The pass is needed because each flush ends by reading the ids that an
  // earlier one missed.
  await flush();
  queueMail(pilot, 'b', { conversationId, ...replyBinding(conversationId) });
  await flush();
  const [first, second] = gmail.mailbox.sent.filter(({ subject }) => left().includes(subject));
  expect(second?.header('In-Reply-To')).toBe(first?.messageId);
});

it.each([false, true])(
  'sends only what somebody may get and still waits for (after a pause: %s)',
  async (pauses) => {
    await addActiveColleague(gmail, pilot);
    const [hers, his, third] = [
      addConversation(pilot),
      addConversation(pilot, { recipient: COLLEAGUE }),
      addConversation(pilot),
    ];
    // The task is waited for in her conversation and, as a follower, in his. The third
    // conversation is neither, so its mail counts as replaced work.
    const taskId = addTask(hers, { followers: [{ conversationId: his.id, inputId: 'm' }] }).id;
    queueMail(pilot, 'asker', { conversationId: hers.id, taskId });
    queueMail(pilot, 'follower', { conversationId: his.id, taskId });
    queueMail(pilot, 'bystander', { conversationId: third.id, taskId });
    queueMail(pilot, 'replaced', {
      conversationId: hers.id,
      taskId: addTask(hers, { state: 'superseded' }).id,
    });
    queueMail(pilot, 'stranger', { to: 'eve@firm.example' });
    if (pauses) {
      setPilotEnabled(WORKSPACE, false);
      await flush();
      expect(left()).toEqual([]);
    }
    queueMail(pilot, 'late');
    if (pauses) setPilotEnabled(WORKSPACE, true);
    await flush();

    expect(left()).toEqual(['asker', 'follower', 'late']);
    expect(gmail.mailbox.sent.at(-2)?.to).toBe(COLLEAGUE);
    // The stranger's reason depends on the path: after a pause the mail is refused when it would
    // take the new grant, which names the address; without one it is refused at the claim, which
    // names the authorization. The other two get the same reason on both paths.
    expect(['bystander', 'replaced', 'stranger'].map((key) => row(key)?.error)).toEqual([
      CANCELLED.replaced,
      CANCELLED.replaced,
      pauses ? CANCELLED.address : CANCELLED.authorization,
    ]);
  },
);

it('sends waiting and doubted mail from a new sender, while Gmail allows that sender', async () => {
  // The dropped send leaves this mail in doubt, and the next one is queued but never tried. Both
  // need the new From address, since a claim cancels mail whose sender is not the pilot's.
  gmail.fail('send', 'drop');
  queueMail(pilot, 'doubted');
  await flush();
  queueMail(pilot, 'waiting');
  gmail.mailbox.sendAs = [{ sendAsEmail: 'bids@example.com' }];
  await configurePilot({ ...PILOT_SETTINGS, sender: 'bids@example.com' });
  await passLater();
  expect(left()).toEqual(['doubted', 'waiting']);
  for (const { from } of gmail.mailbox.sent) expect(from).toContain('<bids@example.com>');

  // The account check fails before any mail is claimed. The pilot stays enabled and the mail
  // pending, so both can go on once the address is back.
  gmail.mailbox.sendAs = [];
  queueMail(pilot, 'c');
  await expect(flush()).rejects.toThrow('bids@example.com is no longer a Send mail as address');
  expect([requirePilot(pilot.id).enabled, row('c')?.state]).toEqual([true, 'pending']);
});

it.each([
  ['another account', () => (gmail.mailbox.account = 'other@example.com'), { verified: false, cursor: null }],
  ['no agent', () => getSqlite().exec('DELETE FROM agents'), { verified: true }],
])('stops on finding %s', async (_, change, expected) => {
  queueMail(pilot, 'a');
  change();
  await expect(flush()).rejects.toThrow(/account changed|was removed/);
  expect(left()).toEqual([]);
  expect(requirePilot(pilot.id)).toMatchObject({ enabled: false, ...expected });
});

it('finds a mail whose receipt was lost, and has its thread read', async () => {
  // A value is set first, so that its reset to null at the end can be seen.
  updatePilot(pilot.id, { lastSync: pilot.createdAt });
  // The mail is delivered and only the answer to the send is lost. The later pass must find it
  // instead of sending a second one.
  gmail.fail('send', 'drop-after');
  queueMail(pilot, 'lost');
  await flush();
  await passLater();
  expect(left()).toEqual(['lost']);
  expect(row('lost')).toMatchObject({
    state: 'sent',
    threadId: gmail.mailbox.sent[0]?.threadId,
    error: null,
  });
  expect(requirePilot(pilot.id).lastSync).toBeNull();
});

it("tries a colleague's mail three times, across a pause, and then only at the owner's word", async () => {
  await addActiveColleague(gmail, pilot);
  // Three drops use up the three attempts: one in the first flush and one in each of the next two
  // late passes. The last late pass would succeed if it sent anything, so the empty mailbox proves
  // that it did not.
  gmail.fail('send', 'drop', 3);
  queueMail(pilot, 'a', { to: COLLEAGUE });
  await flush();
  await passLater();
  setPilotEnabled(WORKSPACE, false);
  expect(() => resendPilotDelivery(WORKSPACE, row('a')!.id)).toThrow('No unconfirmed email');
  setPilotEnabled(WORKSPACE, true);
  await passLater();
  await passLater();
  expect(left()).toEqual([]);
  expect(row('a')).toMatchObject({
    state: 'unconfirmed',
    sendAttempts: 3,
    error: expect.stringContaining('none of 3'),
  });
  // This sets the attempts back to 0 and the mail to pending, so the next flush may claim it.
  resendPilotDelivery(WORKSPACE, row('a')!.id);
  await flush();
  expect(left()).toEqual(['a']);
});
