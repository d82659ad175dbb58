import { beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest';
import { mcpBridge } from '#main/connections/index.ts';
import type { ProgramWorkClassificationInput as Item } from '#shared/rooms/index.ts';
import type { Mail } from '#tests/support/standIns/gmail/mailbox.ts';
import { GMAIL_CONNECTION, useGmail } from '#tests/support/standIns/gmail/useGmail.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { deferRoomRecord } from '../cards/owner/cardOperations.ts';
import { addReviewedReply, bindGmail, changeGmailConnection } from '../cards/replies/replyRoom.fixture.ts';
import { sendRoomRecordChecked } from '../cards/replies/sendReply.ts';
import { addCard } from '../cards/store/cards.fixture.ts';
import { changeCardAsItIsNow } from '../cards/store/changeCard.ts';
import { getRoomRecord, listRoomRecords } from '../cards/store/records.ts';
import {
  applyWorkProviderAction,
  promoteProgramWorkMember,
  type ProviderActionRequest,
} from './digestActions.ts';
import {
  executeRoomProposedActionFast,
  executeWorkLineAction,
  recoverInterruptedFastActions,
} from './fastActions.ts';
import { recordProgramWorkCorrection, updateProgramWorkLineAction } from './followUps.ts';
import { addReviewingRoom, factsOf, itemOf } from './review.fixture.ts';
import { listRoomSenderCards } from './roomSenderCards.ts';
import { getProgramWorkSession } from './sessionRows.ts';

useTestDatabase();
const gmail = useGmail();

const WS = 'default';
/**
 * Workspace and room, spread as the first two arguments of the card functions. It has to name the
 * same room that addReviewingRoom makes, or the lookups would find nothing.
 */
const AT = [WS, 'orders'] as const;
let room: ReturnType<typeof addReviewingRoom>;
let mails: [Mail, Mail, Mail];
let id: string;

beforeEach(() => {
  room = addReviewingRoom();
  bindGmail(room);
  // One sender and one subject for all three, so that tests can tell the mails apart by their ids
  // alone and the sender grouping has something to group.
  const receive = () =>
    gmail.mailbox.receive({ from: 'dana@shop.example', subject: 'Chairs', text: 'When do they come?' });
  mails = [receive(), receive(), receive()];
  id = room.begin();
});

/**
 * The thread is the source item and the message is its source message. An action is later compared
 * with the message id, so the two must not be swapped.
 */
const cleared = (mail: Mail, more: Partial<Item> = {}) =>
  itemOf(mail.threadId, { sourceMessageId: mail.id, ...more });
/**
 * Read anew on each call, because the actions under test rewrite the stored session.
 */
const session = () => getProgramWorkSession(WS, id);
/**
 * The first deliverable that is not of kind "action", which is the card that the lines are marked
 * or promoted from.
 */
const digest = () => session().deliverables.find(({ kind }) => kind !== 'action')!;
/**
 * What the owner would see on each line: the label of the stage if it has one, otherwise its kind.
 */
const stages = () =>
  listRoomSenderCards(...AT).cards.flatMap(({ lines }) =>
    lines.map(({ stage }) => ('label' in stage ? stage.label : stage.kind)),
  );
/**
 * What an agent might claim. The status "executed" and the connection "forged" are there to be
 * ignored: a stored action starts as "available", with the connection that screening gave it.
 */
const suggest = (tool: string, messageId: string) => ({
  proposedAction: {
    key: 'k',
    label: tool,
    objective: 'Archive these messages',
    status: 'executed' as const,
    fastPath: { tool, input: { messageId }, connectionId: 'forged' },
  },
});

describe('moving to Work', () => {
  const promote = (mail = mails[0]) =>
    promoteProgramWorkMember(WS, id, { deliverableId: digest().id, sourceItemId: mail.threadId });

  it('makes one card for two clicks, and loses nothing that was written while Gmail answered', async () => {
    room.finish(
      id,
      mails.map((mail) => cleared(mail)),
    );
    // Both calls start before either is awaited, so the second cannot rely on the first one's
    // result.
    const clicks = [promote(), promote()];
    recordProgramWorkCorrection(WS, id, { sourceItemId: mails[1].threadId, kind: 'keep_unread' });
    await Promise.all(clicks);

    // toMatchObject compares array lengths too, so two clicks left exactly one should_be_action.
    // The keep_unread written in between survived and stands first.
    expect(session()).toMatchObject({
      status: 'ready',
      corrections: [{ kind: 'keep_unread' }, { kind: 'should_be_action' }],
      coverage: { needsUser: 1, cleared: 2 },
    });
    // One element means one card. It is the same card that the session lists, and its first
    // revision names the message that was promoted.
    expect(listRoomRecords(...AT)).toMatchObject([
      {
        row: { id: session().itemIds[0], state: 'archived' },
        result: { revision: 1, gmail: { messageId: mails[0].id } },
      },
    ]);
    expect(stages()[0]).toBe('Review action');
  });

  it('reopens the card of an earlier review with its draft, and never offers a sent reply again', async () => {
    const [kept, sent] = [
      await addReviewedReply(room, mails[0].id),
      await addReviewedReply(room, mails[1].id),
    ];
    // The first draft is put off and the second is sent, so the two cards enter the new review in
    // different states.
    deferRoomRecord(...AT, kept.id, kept.revision);
    await sendRoomRecordChecked(...AT, sent.id, sent.revision);
    room.finish(
      id,
      mails.map((mail) => cleared(mail)),
    );
    await promote(mails[0]);
    await promote(mails[1]);

    // The earlier cards are taken up again under their own ids; no new ones are made.
    expect(session().itemIds).toEqual([kept.id, sent.id]);
    const [reopened, answered] = [kept, sent].map((card) => getRoomRecord(...AT, card.id).result);
    expect(reopened).toMatchObject({
      status: 'needs_review',
      workType: 'draft',
      draft: 'They come on Tuesday.',
      lastSeenWorkSessionId: id,
    });
    // Reopening is a write of its own, so a caller that still holds the old revision is out of
    // date.
    expect(reopened!.revision).toBeGreaterThan(kept.revision);
    // The answered card comes back as an action with the id of the sent mail as its receipt, and
    // sending is no longer among its actions.
    expect(answered).toMatchObject({
      status: 'needs_review',
      workType: 'action',
      receipt: gmail.mailbox.sent[0]?.id,
    });
    expect(answered!.availableActions).not.toContain('send_source_reply');
  });
});

describe('marking read', () => {
  // Reads the digest for every call, so the revision is current unless a test passes an older or
  // invented one.
  const mark = (more: Partial<ProviderActionRequest> = {}) =>
    applyWorkProviderAction(WS, id, {
      deliverableId: digest().id,
      revision: digest().revision,
      action: 'mark_members_read',
      ...more,
    });
  const unread = () => mails.map(({ labels }) => labels.includes('UNREAD'));

  it('touches only what a fact backs and the owner did not keep, and can be undone and done again', async () => {
    const sourceFacts = new Map(
      mails.slice(0, 2).map(({ threadId }) => [threadId, factsOf({ precedenceBulk: true })]),
    );
    room.finish(
      id,
      mails.map((mail) => cleared(mail)),
      { sourceFacts },
    );
    // Taken before the correction and the marking, and used below for the undo, which has to work
    // with the revision that the owner started from.
    const { revision } = digest();
    recordProgramWorkCorrection(WS, id, { sourceItemId: mails[1].threadId, kind: 'keep_unread' });

    // Mails 0 and 1 have a fact, and mail 1 was kept unread. That leaves mail 0: mail 2 has no
    // fact behind it.
    await mark({ scope: { kind: 'fact_backed' } });
    expect(unread()).toEqual([false, true, true]);
    expect(stages().toSorted()).toEqual(['Kept unread', 'Mark read', 'Read']);
    await mark({
      action: 'mark_members_unread',
      revision,
      scope: { kind: 'members', sourceItemIds: [mails[0].threadId] },
    });
    expect(unread()).toEqual([true, true, true]);
    // Without a scope no fact is asked for, so mail 2 is marked along with mail 0. The owner's
    // wish for mail 1 still holds.
    await mark();
    expect(unread()).toEqual([false, true, false]);
  });

  it('says so when it is refused or fails, and shows nothing as read', async () => {
    room.finish(id, [cleared(mails[0])]);
    await expect(mark({ revision: 99 })).rejects.toThrow('This deliverable changed');
    // Mail 1 was received but never classified in this review, so it is not a member even though
    // it exists in the mailbox.
    await expect(mark({ scope: { kind: 'members', sourceItemIds: [mails[1].threadId] } })).rejects.toThrow(
      'not part of this card',
    );
    gmail.fail('modify', { status: 400 });
    await expect(mark()).rejects.toThrow('Gmail could not mark 1 message read');
    changeGmailConnection({ oauthScopes: ['gmail.readonly'] });
    await expect(mark()).rejects.toThrow('modify access');
    // After four refusals of different kinds, neither the line nor the mailbox may show the
    // message as read.
    expect([stages(), unread()[0]]).toEqual([['Mark read'], true]);
  });
});

describe("a line's action", () => {
  const run = (mail = mails[0]) => executeWorkLineAction(WS, id, mail.threadId);

  it('is kept only for its own e-mail, runs once, and may be tried again after a refusal', async () => {
    const [own, other, third] = mails;
    // Three cases: a call aimed at its own message, a call aimed at another line's message, and a
    // tool that is not a one-click line action.
    room.finish(id, [
      cleared(own, suggest('gmail_archive', own.id)),
      cleared(other, suggest('gmail_archive', own.id)),
      cleared(third, suggest('gmail_send', third.id)),
    ]);
    const [kept, aimedElsewhere, plain] = session().classifications.map(
      ({ proposedAction }) => proposedAction,
    );
    // The single messageId has become a messageIds list, and the forged connection has given way
    // to the bound one.
    expect(kept).toMatchObject({
      status: 'available',
      fastPath: { input: { messageIds: [own.id] }, connectionId: GMAIL_CONNECTION },
    });
    // A wrong target costs the whole suggestion, hence null. The send suggestion stays as words
    // without a direct call, hence undefined.
    expect([aimedElsewhere, plain?.fastPath]).toEqual([null, undefined]);

    gmail.fail('modify', { status: 400 });
    // A refusal by Gmail does not reject the promise. The line returns to "available" with the
    // error on it, which is what allows the next attempt.
    expect((await run()).classifications[0]?.proposedAction).toMatchObject({
      status: 'available',
      error: expect.any(String),
    });
    // Started together: the first claims the action and the second is turned away, so the message
    // is archived once.
    expect((await Promise.allSettled([run(), run()])).map(({ status }) => status)).toEqual([
      'fulfilled',
      'rejected',
    ]);
    expect(own.labels).not.toContain('INBOX');
    expect(stages()).toContain('Archived');
  });

  it('offers one unsubscribe for a sender, and none once it is done', () => {
    room.finish(
      id,
      mails.map((mail) => cleared(mail, suggest('gmail_unsubscribe', mail.id))),
    );
    // All three lines carry the same suggestion, but the sender's card offers it on one line and
    // lets the others fall back to marking read.
    expect(stages()).toEqual(['gmail_unsubscribe', 'Mark read', 'Mark read']);
    // The third line is the one set to executed, not the one that showed the offer. The offer must
    // vanish for the sender as a whole.
    updateProgramWorkLineAction(WS, id, mails[2].threadId, (action) => ({ ...action, status: 'executed' }));
    expect(stages().toSorted()).toEqual(['Mark read', 'Mark read', 'Unsubscribed']);
  });
});

describe("a card's action", () => {
  // With "executing" the card looks as it would if the process had ended in the middle of a call.
  const addArchiving = (status: 'available' | 'executing' = 'available') => {
    const fastPath = {
      tool: 'gmail_archive',
      input: { messageIds: [mails[0].id] },
      connectionId: GMAIL_CONNECTION,
    };
    return addCard(...AT, {
      proposedActions: [
        { key: 'k', label: 'Archive', objective: 'Archive it', summary: '', primary: true, fastPath, status },
      ],
    });
  };

  it('records its outcome although the card changed during the call', async () => {
    const cardId = addArchiving();
    // Left unawaited so that the draft can change before the outcome is written.
    const running = executeRoomProposedActionFast(...AT, cardId, 1, 'k');
    changeCardAsItIsNow({ ...room, id: cardId }, (card) => ({ ...card, draft: 'A note' }));
    // Asked with a later revision than the first call, and refused because of the action's own
    // state.
    await expect(executeRoomProposedActionFast(...AT, cardId, 3, 'k')).rejects.toThrow(
      'already ran or is running',
    );

    // Both writes survive: the note made during the call and the outcome recorded after it.
    expect(await running).toMatchObject({
      status: 'completed',
      draft: 'A note',
      proposedActions: [{ status: 'executed' }],
      actionReceipts: [{ via: 'fast_path', status: 'completed' }],
    });
    expect(mails[0].labels).not.toContain('INBOX');
  });

  it('is in doubt when no answer came, or when Tavrin stopped during the call', async () => {
    // Rejects one call without an answer. Unlike a refusal, a timeout does not tell whether Gmail
    // acted, so the action must not simply become available again.
    const silent = vi
      .spyOn(mcpBridge, 'callToolDetailed')
      .mockRejectedValueOnce(new Error('Request timed out'));
    // Restored even if an expectation fails, so that later tests reach the real bridge again.
    onTestFinished(() => silent.mockRestore());
    const inDoubt = {
      status: 'unconfirmed',
      proposedActions: [{ status: 'unconfirmed' }],
      actionReceipts: [{ status: 'unconfirmed' }],
    };
    expect(await executeRoomProposedActionFast(...AT, addArchiving(), 1, 'k')).toMatchObject(inDoubt);

    const cutOff = addArchiving('executing');
    room.finish(id, [cleared(mails[1], suggest('gmail_archive', mails[1].id))]);
    updateProgramWorkLineAction(WS, id, mails[1].threadId, (action) => ({ ...action, status: 'executing' }));
    // One card and one line were left executing. The card from the timeout above is already
    // unconfirmed and is not counted.
    expect(recoverInterruptedFastActions()).toEqual({ cards: 1, lines: 1 });
    expect(getRoomRecord(...AT, cutOff).result).toMatchObject(inDoubt);
    expect(stages()).toEqual(['Check Gmail']);
  });
});
