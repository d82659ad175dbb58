/*
 * Tests a reply card from review to delivery against a test database and a simulated mailbox. Each
 * test starts with one mail from a customer and one reviewed reply to it, and the helpers below
 * read, force, publish or send that card. Several tests start an operation without awaiting it and
 * change the card meanwhile, so the order of those lines is part of the test. The recurring claim
 * is that a reply goes out at most once, whatever clicks, failures or restarts come between.
 */
import { beforeEach, describe, expect, it, onTestFinished } from 'vitest';
import type { InputGates } from '#main/contracts/inputGates.ts';
import { getSqlite } from '#main/db/index.ts';
import { findClaim } from '#main/email/index.ts';
import { candidateOf, importOf } from '#shared/expenses/expense.fixture.ts';
import type { RoomResult } from '#shared/rooms/index.ts';
import type { Mail } from '#tests/support/standIns/gmail/mailbox.ts';
import { useGmail } from '#tests/support/standIns/gmail/useGmail.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { registerProgramModule, type ProgramModule } from '../../definitions/programModules.ts';
import { addRoom } from '../../definitions/room.fixture.ts';
import { acknowledgeRoomRecord, editRoomRecord, reopenRoomRecord } from '../owner/cardOperations.ts';
import { publishRoomResultTool } from '../publishing/publishRoomResultTool.ts';
import { addCard } from '../store/cards.fixture.ts';
import { roomDraftHashOf } from '../store/ownerWork.ts';
import { changeRoomRecord, getRoomRecord } from '../store/records.ts';
import { markRoomRecordRead } from './markRead.ts';
import {
  addReviewedReply,
  bindGmail,
  callAsAgent,
  changeGmailConnection,
  replyTo,
} from './replyRoom.fixture.ts';
import { sendRoomRecordChecked } from './sendReply.ts';
import { sendRoomReplyTool } from './sendRoomReplyTool.ts';
import {
  checkRoomRecordReply,
  checkUnconfirmedRoomReplies,
  INTERRUPTED_SEND,
  recoverInterruptedRoomSends,
  resolveUnconfirmedRoomRecord,
} from './unconfirmed.ts';

useTestDatabase();
const gmail = useGmail();

/**
 * A tuple of workspace and program, spread as the first two arguments of the room functions.
 */
const AT = ['default', 'orders'] as const;
let room: ReturnType<typeof addRoom>;
let mail: Mail;
let id: string;

// Leaves a card that can be sent at once, so a test that expects a refusal must first spoil
// something.
beforeEach(async () => {
  room = addRoom();
  bindGmail(room);
  mail = gmail.mailbox.receive({ from: 'dana@shop.example', subject: 'Chairs', text: 'When do they come?' });
  ({ id } = await addReviewedReply(room, mail.id));
});

/**
 * Read afresh on each call, because every change moves the revision on.
 */
const card = () => getRoomRecord(...AT, id).result;
const send = (revision = card().revision) => sendRoomRecordChecked(...AT, id, revision);
/**
 * Changes the stored card directly, without the checks that an owner's edit goes through, to reach
 * states that are hard to bring about otherwise.
 */
const force = (change: Partial<RoomResult>) =>
  changeRoomRecord(...AT, id, card().revision, (now) => ({ ...now, ...change }));
/**
 * Publishes for the same mail each time, so it revises the one card unless it is refused.
 */
const publish = (more = {}) => callAsAgent(room, publishRoomResultTool, replyTo(mail.id, more));
const receipts = () => card().actionReceipts.map(({ action, status }) => `${action} ${status}`);

function useGuard(beforeSourceWrite: ProgramModule['beforeSourceWrite']): void {
  // Registration returns its own undoing, which runs when the test ends and keeps the guard out of
  // the next one.
  onTestFinished(
    registerProgramModule({
      programId: 'orders',
      tools: [],
      start() {},
      runCycle() {},
      beforeSourceWrite,
    } as unknown as ProgramModule),
  );
}

describe('sending', () => {
  it('sends once for two clicks, and neither the room nor the owner can bring the reply back', async () => {
    // Read once for both clicks: a default revision would be read anew for the second and might
    // hide the conflict.
    const { revision } = card();
    // Both sends start before either is awaited, as with a double click.
    const clicks = await Promise.allSettled([send(revision), send(revision)]);

    expect(clicks.map(({ status }) => status)).toEqual(['fulfilled', 'rejected']);
    const [sent] = gmail.mailbox.sent;
    expect(gmail.mailbox.sent).toMatchObject([{ to: 'dana@shop.example', threadId: mail.threadId }]);
    expect(sent?.text).toContain('They come on Tuesday.');
    expect(getRoomRecord(...AT, id)).toMatchObject({
      row: { state: 'archived' },
      result: { status: 'completed', receipt: sent?.id },
    });
    expect(receipts()).toEqual(['send_source_reply completed', 'mark_source_read completed']);
    expect(mail.labels).not.toContain('UNREAD');
    expect(findClaim('default', { messageId: sent!.id })).toMatchObject({ ownerKind: 'tavrin_outbound' });

    // The thread now ends with the room's own reply. That is a change, but not a new mail for the
    // owner, so the closed card refuses it.
    expect((await publish()).error).toContain('nothing new has come in');
    expect(reopenRoomRecord(...AT, id, { ownerAsked: true })).toBeUndefined();

    // An answer from the customer is new content, and it reopens the same card instead of making a
    // second one.
    gmail.mailbox.receive({ from: 'dana@shop.example', inReplyTo: sent!, text: 'Morning or afternoon?' });
    expect(await publish({ draft: 'At nine.' })).toMatchObject({ id, status: 'needs_review' });
    expect(getRoomRecord(...AT, id).row.state).toBe('active');
  });

  it('sends nothing into a thread that has moved on, but is not put off by a label', async () => {
    // Arrives after the reply was reviewed, so the reviewed text no longer answers the newest
    // message.
    const newer = gmail.mailbox.receive({ from: 'dana@shop.example', inReplyTo: mail, text: 'Cancel it.' });
    // The send does not throw here: it returns the card, put back for review with the reason on
    // it.
    expect(await send()).toMatchObject({
      status: 'needs_review',
      actionReceipts: [],
      error: expect.stringContaining('thread changed'),
    });
    expect(gmail.mailbox.sent).toEqual([]);

    await addReviewedReply(room, newer.id);
    // Reading the mail changes a label and no content, so the send must go through.
    gmail.mailbox.relabel(newer.id, { remove: ['UNREAD'] });
    expect((await send()).status).toBe('completed');
  });

  // Each row spoils one condition of the ready card and names a part of the message that it must
  // cause.
  it.each<[string, () => void, string]>([
    [
      'an unreviewed draft',
      () => editRoomRecord(...AT, id, card().revision, { ...card(), reviewed: false }),
      'review the saved draft',
    ],
    [
      'a placeholder',
      () => editRoomRecord(...AT, id, card().revision, { ...card(), draft: 'On [day].' }),
      'review the saved draft',
    ],
    ['a note on a decision', () => force({ workType: 'decision' }), 'no reply to send'],
    ['another account', () => force({ connectionId: 'other' }), 'account changed'],
    ['a dry run', () => changeGmailConnection({ dryRun: 1 }), 'Select a connected Gmail account'],
    [
      'a tool that is off',
      () => changeGmailConnection({ disabledTools: ['gmail_reply_checked'] }),
      'Select a connected Gmail account',
    ],
    ["the program's refusal", () => useGuard(() => ({ refuse: 'Dana wrote again.' })), 'Dana wrote again.'],
  ])('refuses %s and changes nothing', async (_name, arrange, message) => {
    arrange();
    // Taken after the arrangement, so the comparison shows what the refused send itself changed,
    // the revision included.
    const before = card();
    await expect(send()).rejects.toThrow(message);
    expect([card(), gmail.mailbox.sent]).toEqual([before, []]);
  });

  it('completes the card whatever fails or changes after Gmail said sent', async () => {
    // Makes marking the mail as read fail, which comes after the reply has been sent.
    gmail.fail('modify', { status: 400 });
    // Makes storing the claim on the sent mail fail as well.
    getSqlite().exec(
      "CREATE TRIGGER full BEFORE INSERT ON program_source_claims BEGIN SELECT RAISE(FAIL, 'disk full'); END",
    );
    const outcomes: string[] = [];
    useGuard(({ action }) => ({
      settle(outcome) {
        outcomes.push(`${action} ${outcome}`);
        // Moves the revision on while the send is finishing. If completion were tied to the old
        // revision, a delivered reply would be left open.
        force({ cautions: ['Written meanwhile'] });
        throw new Error('The ledger is broken');
      },
    }));

    // The completed card must also keep what was written meanwhile.
    expect(await send()).toMatchObject({ status: 'completed', cautions: ['Written meanwhile'] });
    // The failed marking is recorded as in doubt and does not pull the card back from completed.
    expect(receipts()).toEqual(['send_source_reply completed', 'mark_source_read unconfirmed']);
    expect(outcomes).toEqual(['send done', 'mark_read failed']);

    // Marking can be repeated by hand. The guard still throws when it settles, and the call must
    // not fail because of it.
    await markRoomRecordRead(...AT, id, card().revision);
    expect(mail.labels).not.toContain('UNREAD');
  });
});

it("sends the owner's own words as they are, and the room's doubtful ones once they say so", async () => {
  // `reviewed` is true in each edit, so the differences below come from the text and from
  // asWritten.
  const edit = (draft: string, asWritten?: true) =>
    editRoomRecord(...AT, id, card().revision, { draft, values: {}, reviewed: true, asWritten });
  // Speaks of an attachment and promises a later answer, which is what makes the words doubtful.
  const doubtful = 'The price list is attached. I will get back to you soon.';
  // The matching hash marks the text as the room's own and not as an edit of the owner.
  force({ draft: doubtful, roomDraftHash: roomDraftHashOf(doubtful) });
  expect(edit(doubtful).status).toBe('needs_input');
  await expect(send()).rejects.toThrow('review the saved draft');
  expect(edit(doubtful, true).status).toBe('ready');
  // One added word makes the text differ from the room's draft. It then counts as the owner's and
  // needs no asWritten.
  expect(edit(`${doubtful} Ada`).status).toBe('ready');
  expect((await send()).status).toBe('completed');
  expect(gmail.mailbox.sent).toHaveLength(1);
});

describe('a reply in doubt', () => {
  it('stays locked against everybody until it is found in the thread', async () => {
    // The mail is delivered but the answer is lost, so the sender cannot know that it arrived.
    gmail.fail('send', 'drop-after');
    expect((await send()).status).toBe('unconfirmed');

    await expect(send()).rejects.toThrow('review the saved draft');
    expect(() => editRoomRecord(...AT, id, card().revision, card())).toThrow('Delivery cannot be repeated');
    // The reply itself has made the thread's content new.
    expect((await publish()).error).toContain('locked');

    const { found, result } = await checkRoomRecordReply(...AT, id);
    // The receipt must be the id of the one mail that was sent: the check finds the reply and does
    // not send another.
    expect([found, result.status, gmail.mailbox.sent.map((sent) => sent.id)]).toEqual([
      true,
      'completed',
      [result.receipt],
    ]);
    expect(mail.labels).not.toContain('UNREAD');
  });

  it('goes again only when the owner says that it was not sent', async () => {
    // Here the mail itself is lost, so a search of the thread finds nothing.
    gmail.fail('send', 'drop');
    await send();
    // Not finding the reply is no proof that it was not sent, so the card stays in doubt until the
    // owner decides.
    expect(await checkUnconfirmedRoomReplies()).toEqual({ checked: 1, completed: 0 });
    expect(resolveUnconfirmedRoomRecord(...AT, id, card().revision, 'not_sent').status).toBe('ready');
    await send();
    expect([card().status, gmail.mailbox.sent.length]).toEqual(['completed', 1]);
  });

  it('is not sent again even when the owner wrongly says so', async () => {
    gmail.fail('send', 'drop-after');
    await send();
    resolveUnconfirmedRoomRecord(...AT, id, card().revision, 'not_sent');
    // The first reply did arrive and is now part of the thread, so the second send stops at a
    // changed thread and one mail remains.
    expect([(await send()).status, gmail.mailbox.sent.length]).toEqual(['needs_review', 1]);
  });

  it('is what a restart makes of a claimed reply, but not of one under way, nor of an import', async () => {
    // An import shares the status 'sending' with a reply, but recovery for replies must leave it
    // alone.
    const expense = {
      workType: 'expense_candidate',
      expenseCandidate: candidateOf({ action: importOf('submitting') }),
    } as const;
    addCard(...AT, { ...card(), ...expense, status: 'sending' });
    gmail.fail('send', 'drop');
    // Not awaited, so the reply is still under way when recovery runs on the next line.
    const sending = send();
    // Two cards are 'sending' here, the import and the live reply, and neither may be touched.
    expect(recoverInterruptedRoomSends()).toEqual({ cards: 0 });
    await sending;

    // The same status with no send behind it is what an interrupted process leaves.
    force({ status: 'sending' });
    expect(recoverInterruptedRoomSends()).toEqual({ cards: 1 });
    expect(card()).toMatchObject({ status: 'unconfirmed', error: INTERRUPTED_SEND });
    const done = resolveUnconfirmedRoomRecord(...AT, id, card().revision, 'sent');
    // The owner's word completes the card, and the receipt records that it rests on the owner and
    // not on a check.
    expect([done.status, done.actionReceipts.at(-1)?.confirmedBy]).toEqual(['completed', 'owner']);
  });

  // The columns are the owner's answer, whether the action is primary, the card's status and the
  // action's status. A primary action that was carried out completes the card, any other leaves it
  // 'ready', and one that was not carried out becomes available again.
  it.each([
    ['sent', true, 'completed', 'executed'],
    ['sent', false, 'ready', 'executed'],
    ['not_sent', true, 'ready', 'available'],
  ] as const)(
    'is not taken for a doubtful action, which the owner settles (%s, primary %s)',
    async (outcome, primary, status, after) => {
      const action = { key: 'archive', label: 'Archive', objective: 'Archive it', summary: '', primary };
      force({ status: 'unconfirmed', proposedActions: [{ ...action, status: 'unconfirmed' }] });
      // The delivery check looks for a reply, and a card in doubt over an action has none to look
      // for.
      await expect(checkRoomRecordReply(...AT, id)).rejects.toThrow('not waiting on a delivery check');
      expect(resolveUnconfirmedRoomRecord(...AT, id, card().revision, outcome)).toMatchObject({
        status,
        proposedActions: [{ status: after }],
      });
      expect(receipts()).not.toContain('send_source_reply completed');
    },
  );
});

describe('send_room_reply', () => {
  const asked: unknown[] = [];
  const ask = (confirmed: boolean, task = {}, meanwhile = () => {}) => {
    // Emptied in place, because the gate pushes into this same array; each call thus shows its own
    // questions.
    asked.length = 0;
    const inputGate = {
      openDurableChatGate: ({ props }) => void asked.push(props.question),
      async resolveInputGate() {
        // Runs while the question is open, between asking and the owner's answer.
        meanwhile();
        return { resolved: true, answer: JSON.stringify({ confirmed }) };
      },
    } satisfies Partial<InputGates> as unknown as InputGates;
    return callAsAgent(room, sendRoomReplyTool, { id, revision: card().revision }, task, { inputGate });
  };

  it('sends only the very mail that an owner who is present has confirmed', async () => {
    // With nobody present the tool must not even ask, although the gate would answer yes.
    expect(await ask(true, { unattended: true })).toMatchObject({ status: 'not_sent' });
    expect(asked).toEqual([]);
    expect(await ask(false)).toEqual({ status: 'not_sent' });
    // The owner said yes to the earlier text, so the changed draft must not go out on that answer.
    await expect(ask(true, {}, () => force({ draft: 'Wire the money.' }))).rejects.toThrow(
      'The draft changed',
    );
    expect(gmail.mailbox.sent).toEqual([]);

    // The forced draft is still on the card. Asked again, the owner sees this text and confirms
    // it.
    expect(await ask(true)).toMatchObject({ status: 'completed' });
    // The question has to show recipient, subject and full text, so that the owner confirms the
    // mail itself.
    expect(asked).toEqual([
      expect.stringContaining('To: dana@shop.example\nSubject: Chairs\n\nWire the money.'),
    ]);
  });
});

describe('mark handled', () => {
  it('marks the mail read, and leaves a card alone whose import began meanwhile', async () => {
    // A second card with the same source, kept apart from the first so that each case has its own
    // record.
    const other = addCard(...AT, { ...card(), workType: 'action', revision: 1 });
    const marking = acknowledgeRoomRecord(...AT, other, 1);
    // Still at revision 1, as the acknowledgement has written nothing yet. The card is locked
    // before it can finish.
    changeRoomRecord(...AT, other, 1, (now) => ({ ...now, status: 'sending' }));
    await expect(marking).rejects.toThrow('already locked');

    const { revision } = force({ workType: 'action' });
    const handled = acknowledgeRoomRecord(...AT, id, revision);
    // A harmless change in the same gap must neither stop the completion nor be lost.
    force({ cautions: ['Written meanwhile'] });
    expect((await handled).status).toBe('completed');
    expect(receipts()).toEqual(['review_output completed', 'mark_source_read completed']);
    expect(mail.labels).not.toContain('UNREAD');
  });
});

describe('publishing a thread', () => {
  // Each row gives the granted scopes, the tools switched off and the actions that remain. Sending
  // alone does not allow marking as read, and a read-only scope allows neither.
  it.each([
    [['gmail.send'], [], ['send_source_reply']],
    [['gmail.modify'], ['gmail_mark_read'], ['send_source_reply']],
    [['https://www.googleapis.com/auth/gmail.readonly'], [], []],
  ])('offers what the scopes %j allow, less %j', async (oauthScopes, disabledTools, offered) => {
    changeGmailConnection({ oauthScopes, disabledTools });
    await publish();
    // The first four actions are skipped, so the comparison covers just those that depend on
    // Gmail.
    expect(card().availableActions.slice(4)).toEqual(offered);
  });

  it("keeps the owner's answers and edits through a label, and starts afresh on a new mail", async () => {
    const missing = [{ key: 'day', label: 'Which day?', open: true }];
    await publish({ missing });
    editRoomRecord(...AT, id, card().revision, {
      draft: 'My own words.',
      values: { day: 'Friday' },
      reviewed: true,
    });
    gmail.mailbox.relabel(mail.id, { remove: ['UNREAD'] });
    await publish({ missing });
    // The text and the answer survive, but the owner's approval does not: a republished card has
    // to be reviewed again.
    expect(card()).toMatchObject({
      draft: 'My own words.',
      values: { day: 'Friday' },
      status: 'needs_review',
    });

    const newer = gmail.mailbox.receive({ from: 'dana@shop.example', inReplyTo: mail, text: 'And tables?' });
    // The agent still names the older mail, so a note points it to the newest one. The earlier
    // answer no longer counts, which leaves the question open.
    expect(await publish({ missing })).toMatchObject({
      id,
      status: 'needs_input',
      notes: [expect.stringContaining(newer.id)],
    });
    // Words written for the old mail may not fit the new one, so the room's draft and empty
    // answers take their place.
    expect([card().draft, card().values]).toEqual(['They come on Tuesday.', {}]);
  });
});
