/** The Inbox room at work: the real module, rooms, gateway and Google server, with Gmail and the models stood in. */
import { beforeEach, onTestFinished } from 'vitest';
import { useModelStandIns } from '#main/models/models.fixture.ts';
import { changeGmailConnection } from '#main/rooms/cards/replies/replyRoom.fixture.ts';
import { providePrograms } from '#main/rooms/directory/directory.ts';
import { addRoom } from '#main/rooms/definitions/room.fixture.ts';
import { editRoomRecord } from '#main/rooms/cards/index.ts';
import { verifyEmailSource } from '#main/rooms/definitions/index.ts';
import { INBOX_PROGRAM_ID, type RoomResult } from '#shared/rooms/index.ts';
import { answerFriendly } from '#tests/support/standIns/friendlyAnswer.ts';
import type { Mail, NewMail } from '#tests/support/standIns/gmail/mailbox.ts';
import { GMAIL_CONNECTION, useGmail } from '#tests/support/standIns/gmail/useGmail.ts';
import { inboxCard } from '../cards/roomCards.ts';
import { fresh, WORKSPACE } from '../ledger/ledger.fixture.ts';
import { rowOf } from '../sync/sync.fixture.ts';
import { runInboxCycle } from './cycle.ts';
import { registerInboxProgram } from './module.ts';
import { startInboxJobs } from './timers.ts';

/**
 * The `manual` default keeps tests clear of the debounce that `runCycle` puts on `open`. Whatever
 * is in `more` wins over the defaults.
 */
export const check = (more: Partial<Parameters<typeof runInboxCycle>[0]> = {}) =>
  runInboxCycle({ workspaceId: WORKSPACE, trigger: 'manual', ...more });

/**
 * Looks the row up again at each call, so it shows the card as it stands after earlier steps. A
 * mail without a card throws, which fails a test at the cause and not at a later comparison.
 */
export function cardOf(mail: Pick<Mail, 'id'>): RoomResult & { id: string } {
  const id = fresh(rowOf(mail)).resultId ?? '';
  const card = inboxCard(WORKSPACE, id);
  if (!card) throw new Error('The mail has no card');
  return { ...card, id };
}

/** The arguments of an operation on the mail's card, as it is now. */
export function onCard(mail: Mail) {
  const { id, revision } = cardOf(mail);
  // A fixed tuple, so that it can be spread into the room operations. Call it again after each
  // edit and do not keep the result, since the revision in it belongs to the moment of the call.
  return [WORKSPACE, INBOX_PROGRAM_ID, id, revision] as const;
}

/**
 * Saves the draft as the owner would. With `reviewed` false it is only a half-done text, which is
 * not yet cleared for sending.
 */
export const ownerTypes = (mail: Mail, draft: string, reviewed = true) =>
  editRoomRecord(...onCard(mail), { draft, values: {}, reviewed });

/** Call it after `useTestDatabase()`. */
export function useInbox() {
  const gmail = useGmail();
  const { models } = useModelStandIns({ answer: answerFriendly });
  beforeEach(async () => {
    // Each of the three calls returns its own stop function, which is run when the test ends, so
    // that no program, registration or timer reaches into the next test.
    for (const stop of [providePrograms(), registerInboxProgram(), startInboxJobs()]) onTestFinished(stop);
    // The room and the Gmail scope are set up before the source is verified. The sorting job gives
    // up with null unless the verified connection is the mailbox's own, so a test that skipped
    // this would sort nothing.
    addRoom({ programId: INBOX_PROGRAM_ID });
    changeGmailConnection({ oauthScopes: ['https://www.googleapis.com/auth/gmail.modify'] });
    await verifyEmailSource({
      workspaceId: WORKSPACE,
      programId: INBOX_PROGRAM_ID,
      connectionId: GMAIL_CONNECTION,
    });
  });

  /** Unless told otherwise, a question that the offline model drafts a reply to. */
  const receive = (mail: NewMail = {}) =>
    gmail.mailbox.receive({
      from: 'Ana Ruiz <ana@mill.example>',
      ...(!mail.inReplyTo && { subject: 'Shop sign' }),
      text: 'Could you make us a new sign?',
      ...mail,
    });
  const markRead = ({ id }: Mail) => gmail.mailbox.relabel(id, { remove: ['UNREAD'] });
  const markUnread = ({ id }: Mail) => gmail.mailbox.relabel(id, { add: ['UNREAD'] });
  return { gmail, models, receive, markRead, markUnread };
}
