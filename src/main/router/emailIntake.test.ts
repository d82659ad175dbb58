import { eq } from 'drizzle-orm';
import { beforeEach, expect, it } from 'vitest';
import { addConnection } from '#main/connections/bridge/connectionRows.fixture.ts';
import { agents, connections, getDb } from '#main/db/index.ts';
import {
  addRooms,
  INTAKE,
  openChannel,
  queue,
  queued,
  received,
  ROOM,
  SETTINGS,
} from '#main/email/channel/channel.fixture.ts';
import {
  clearEmailChannelHistory,
  deleteEmailChannel,
  getEmailChannel,
  runEmailChannelCycle,
  updateEmailChannel,
} from '#main/email/index.ts';
import { setProgramFlag } from '#main/lib/index.ts';
import { GMAIL_CONNECTION, useGmail } from '#tests/support/standIns/gmail/useGmail.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { programsRouter } from './programs/index.ts';

// The database has to exist before addRooms fills it, so this comes ahead of the beforeEach below.
useTestDatabase();
const gmail = useGmail();
beforeEach(addRooms);

const programs = programsRouter.createCaller({});
/**
 * Reads the row afresh at each call, so an assertion sees the state after the latest change.
 */
const stored = () => getEmailChannel(ROOM.workspaceId, ROOM.programId);
/**
 * Checks the code as well as part of the message, so a refusal for another reason fails the test.
 */
const refused = (call: Promise<unknown>, words: string) =>
  expect(call).rejects.toMatchObject({
    code: 'PRECONDITION_FAILED',
    message: expect.stringContaining(words),
  });
/**
 * Edits the Gmail connection's row directly, to put it in states that the procedures under test
 * don't produce.
 */
const setConnection = (fields: Partial<typeof connections.$inferInsert>) =>
  getDb().update(connections).set(fields).where(eq(connections.id, GMAIL_CONNECTION)).run();
const invite = (address: string) => programs.inviteEmailSender({ ...ROOM, address, role: 'sender' });

// Each row spoils one field of otherwise valid settings, so the message shows which check refused
// it.
it.each([
  [{ programId: 'gone' }, 'Open this room before'],
  [{ agentId: 'nobody' }, 'Select an agent in this project'],
  [{ connectionId: 'none' }, 'Connect Google Workspace first'],
  [{ intakeTag: 'Travel' }, 'Choose a different tag.'],
])('refuses the set-up %o', async (change, words) => {
  // Another room takes the tag first, which is what makes the last row's 'Travel' a clash. The
  // differing capital shows that tags are compared without regard to case.
  await openChannel('travel', 'travel');
  await refused(programs.configureEmailIntake({ ...SETTINGS, ...change }), words);
  // A refused set-up must leave no channel behind, and the link is null only when there is none.
  expect(await programs.emailIntakeLink(ROOM)).toBeNull();
});

it('keeps a channel on for a new cap, and begins anew for a new identity', async () => {
  const channel = await openChannel();
  // Moves the channel's start back 24 hours, so that mail from an hour ago falls after the old
  // start but before the new one.
  const yesterday = new Date(Date.now() - 86_400_000).toISOString();
  updateEmailChannel(channel.id, { createdAt: yesterday, lastInboundAt: yesterday });
  queue(channel, 'a');
  // Only the cap differs from the stored settings, so the channel stays on and keeps its grant
  // version.
  await programs.configureEmailIntake({ ...SETTINGS, approvalCapCents: 1 });
  expect(stored()).toMatchObject({ enabled: true, grantVersion: channel.grantVersion, approvalCapCents: 1 });

  // Dated one hour back: later than yesterday's start, earlier than the set-up that follows.
  gmail.mailbox.ownerWrites({ to: INTAKE, at: Date.now() - 3_600_000 });
  // A new agent counts as a new identity: the channel goes off until it is enabled again, and work
  // already queued is cancelled.
  const status = await programs.configureEmailIntake({ ...SETTINGS, agentId: 'max' });
  expect([status.channel?.enabled, queued()[0]?.state]).toEqual([false, 'cancelled']);
  await programs.setEmailIntakeEnabled({ ...ROOM, enabled: true });
  // With its history expired the mailbox can't simply be read on from the last point, yet the
  // older mail must still stay out.
  gmail.mailbox.expireHistory();
  await runEmailChannelCycle();
  expect(received()).toEqual([]);
  // The probe names the reason, which proves that the mail was seen and turned down for its date
  // rather than missed.
  expect((await programs.probeEmailIntake(ROOM)).rows).toMatchObject([
    { admission: { reason: 'before_setup' } },
  ]);

  // Removing the agent under a running channel makes the next cycle switch it off and store an
  // error that tells the owner what to do.
  getDb().delete(agents).where(eq(agents.id, 'max')).run();
  await runEmailChannelCycle();
  expect(stored()).toMatchObject({
    enabled: false,
    error: expect.stringContaining('Set up email intake again.'),
  });
});

it('tells of a broken link, and moves it only to a connection of the same account', async () => {
  const channel = await openChannel();
  // Relinking is refused while the present link still works.
  await refused(programs.relinkEmailIntake(ROOM), 'link works');
  addConnection(
    'old',
    { transport: 'builtin', integrationId: 'google-workspace' },
    { status: 'needs_reauth' },
  );
  // Points the channel at the connection that needs a new sign-in, and sets failures to 2 so that
  // the reset to 0 at the end can be seen.
  updateEmailChannel(channel.id, {
    connectionId: 'old',
    lastSyncAt: '2026-03-04T12:00:00.000Z',
    failures: 2,
  });
  await refused(programs.setEmailIntakeEnabled({ ...ROOM, enabled: true }), 'Reconnect Google Workspace');
  // Noon UTC on March 4 is already March 5 in zones twelve or more hours ahead, so the pattern
  // allows both days. The proposed fix names the working connection, not the broken one.
  expect((await programs.emailIntakeLink(ROOM))?.link).toMatchObject({
    problem: 'needs_sign_in',
    text: expect.stringMatching(/^Emailed receipts haven’t been read since Mar [45]\. Google/),
    fix: { kind: 'relink', connectionId: GMAIL_CONNECTION },
  });

  // With the only other connection revoked there is nothing to move the link to.
  setConnection({ revoked: 1 });
  await refused(programs.relinkEmailIntake(ROOM), 'Connect Google Workspace in Settings');
  setConnection({ revoked: 0 });
  gmail.mailbox.account = 'other@example.com';
  await refused(programs.relinkEmailIntake(ROOM), 'reads other@example.com, not owner@example.com.');
  // Differs from the channel's account only in the capital letter, which must still count as the
  // same account.
  gmail.mailbox.account = 'Owner@example.com';
  expect((await programs.relinkEmailIntake(ROOM)).channel?.link).toEqual({ state: 'ok' });
  // Relinking keeps the grant version and leaves the channel on, unlike a change of identity.
  expect(stored()).toMatchObject({ enabled: true, grantVersion: channel.grantVersion, failures: 0 });
});

it('guards the list of senders', async () => {
  await refused(invite('dana@shop.example'), 'Set up email intake first.');
  await openChannel();
  const senderId = (await invite(' Dana@Shop.example ')).senders[0]!.id;
  // In order: a display name, two addresses at once, the intake address itself, a plus variant of
  // the owner's account, and a duplicate.
  for (const [address, words] of [
    ['Dana <d@shop.example>', 'Enter one email address'],
    ['a@shop.example,b@shop.example', 'Enter one email address'],
    [INTAKE, 'not a sender'],
    ['owner+x@example.com', 'own Gmail account'],
    ['dana@shop.example', 'already invited'],
  ] as const) {
    await refused(invite(address), words);
  }
  // The invitation went out just above, so sending it again falls within the waiting time.
  await refused(programs.resendEmailSenderInvite({ ...ROOM, senderId }), 'Wait a minute');
  await openChannel('travel', 'travel');
  // The sender id is real but belongs to the first room, so the second room must not accept it.
  await refused(
    programs.removeEmailSender({ ...ROOM, programId: 'travel', senderId }),
    "not on this room's list",
  );

  await programs.removeEmailSender({ ...ROOM, senderId });
  await refused(
    programs.setEmailSenderRole({ ...ROOM, senderId, role: 'approver' }),
    'Invite this address again',
  );
  // Inviting a removed address again revives the same row, with its old id, instead of adding a
  // second one.
  expect((await invite('dana@shop.example')).senders).toMatchObject([{ id: senderId, state: 'invited' }]);
  // Removal cancelled the first invitation, and the new invitation queued its own.
  expect(queued().map(({ state }) => state)).toEqual(['cancelled', 'pending']);
  // Adds 19 addresses, n from 1 to 19. With Dana that makes 20, so the next one exceeds the limit.
  for (let n = 1; n < 20; n++) await invite(`${n}@shop.example`);
  await refused(invite('one-more@shop.example'), 'at most 20 senders');

  setProgramFlag(ROOM.workspaceId, 'programs.expenseEmailSenders', false);
  // With the flag off even removal is refused, and the status shows an empty list.
  await refused(programs.removeEmailSender({ ...ROOM, senderId }), 'not enabled in this workspace');
  expect(await programs.emailIntakeStatus(ROOM)).toMatchObject({ sendersEnabled: false, senders: [] });
});

it("forgets a room's mail, or its whole channel, and nothing of another room", async () => {
  await openChannel();
  // Work queued for the second room, which must outlive both removals below.
  const kept = queue(await openChannel('travel', 'travel'), 'kept');
  await invite('dana@shop.example');
  gmail.mailbox.ownerWrites({ to: INTAKE });
  gmail.mailbox.receive({ from: 'eve@evil.example', to: INTAKE });
  await runEmailChannelCycle();
  expect(await programs.emailIntakeStatus(ROOM)).toMatchObject({
    counts: { pending: 1, held: 0, failed: 0, unconfirmed: 0 },
    notTakenIn: [{ sender: 'eve@evil.example', reason: 'not_listed' }],
  });

  // Clears this room's queue and received mail but not its senders: Dana is still listed, so
  // inviting Max makes two.
  clearEmailChannelHistory(ROOM.workspaceId, ROOM.programId);
  expect([queued(), received()]).toMatchObject([[{ id: kept }], []]);
  await invite('max@shop.example');
  expect((await programs.emailIntakeStatus(ROOM)).senders).toHaveLength(2);
  deleteEmailChannel(ROOM.workspaceId, ROOM.programId);
  expect([stored(), queued()]).toMatchObject([undefined, [{ id: kept }]]);
});
