/** The owner sends one mail of the Inbox straight to a room that takes receipts. */
import { and, eq } from 'drizzle-orm';
import { emailChannelMessages as messages, emailChannels, getDb } from '#main/db/index.ts';
import {
  emailChannelLink,
  emailHeader,
  getEmailChannel,
  gmailTransport,
  ingestChannelMessage,
  type ChannelMessage,
  type EmailChannel,
} from '#main/email/index.ts';
import { getProgramFlag, ServiceError } from '#main/lib/index.ts';
import { connectionRow } from '#main/rooms/cards/index.ts';
import { getProgramRoomBudget } from '#main/rooms/jobs/index.ts';
import { localProgramDefinition } from '#main/rooms/definitions/index.ts';
import { localDate } from '#shared/localDate.ts';
import { createEmailExpenseCard } from './intake.ts';
import { changeMessage, readMessages, reasonOf } from './messages.ts';

/** Of the purposes that take hand-offs. */
const PURPOSE_NOTES = new Map([['expense_intake', 'Nothing goes to QuickBooks until you approve it there.']]);

/** The owner reads its message. */
export class EmailHandoffRefused extends ServiceError {
  constructor(message: string, options?: ErrorOptions) {
    super('BAD_REQUEST', message, options);
  }
}

/**
 * All three must hold: the channel is on, its purpose has a note in PURPOSE_NOTES, and the
 * workspace's flag is set. Adding a purpose to that map therefore also opens it to hand-offs.
 */
const takesEmail = ({ enabled, purpose, workspaceId }: EmailChannel): boolean =>
  enabled && PURPOSE_NOTES.has(purpose) && getProgramFlag(workspaceId, 'programs.expenseEmailIntake');

/**
 * Addresses are compared without regard to case, so the spelling saved with the channel need not
 * match the Inbox's.
 */
const reads = (channel: EmailChannel, account: string) =>
  channel.account.toLowerCase() === account.toLowerCase();

const roomNameOf = (workspaceId: string, programId: string): string =>
  localProgramDefinition(workspaceId, programId)?.name ?? 'That room';

/**
 * A channel whose link is broken is still listed, marked with needsLink; a hand-off to it is
 * refused later by whyNotNow.
 */
export function emailHandoffTargets(workspaceId: string, account: string) {
  return getDb()
    .select()
    .from(emailChannels)
    .where(eq(emailChannels.workspaceId, workspaceId))
    .all()
    .filter((channel) => takesEmail(channel) && reads(channel, account))
    .map((channel) => ({
      programId: channel.programId,
      name: roomNameOf(workspaceId, channel.programId),
      needsLink: emailChannelLink(channel).state === 'broken',
    }))
    .toSorted((a, b) => a.name.localeCompare(b.name));
}

/** A receipt often leaves it to the mail's head who was paid, and when. A forward quotes that too. */
function withItsHead(message: ChannelMessage): ChannelMessage {
  // The date arrives as milliseconds in text. A value that is missing, zero or not a number falls
  // back to the present day.
  const day = localDate(new Date(Number(message.internalDate) || Date.now()));
  const head = `From: ${emailHeader(message, 'From')}\nEmail of: ${day}\nSubject: ${emailHeader(message, 'Subject')}`;
  return { ...message, body: `${head}\n\n${message.body}` };
}

/**
 * Answers the first obstacle as a sentence for the owner, or null if there is none. Checks on
 * local data come before the one that has to wait for Gmail's transport.
 */
async function whyNotNow(channel: EmailChannel, account: string, room: string): Promise<string | null> {
  const { workspaceId, programId, connectionId } = channel;
  if (!reads(channel, account)) return `${room} reads ${channel.account}, not this inbox.`;
  const link = emailChannelLink(channel);
  if (link.state === 'broken') return `${room} can’t take email right now. ${link.text}`;
  if (connectionRow(connectionId)?.status !== 'connected' || !(await gmailTransport.ready(connectionId)))
    return `Gmail for ${room} is still connecting. Try again in a moment.`;
  try {
    const { remainingCredits } = getProgramRoomBudget(workspaceId, programId);
    // Null means that the room has no limit, and is not the same as 0, at which the budget is used
    // up.
    return remainingCredits !== null && remainingCredits <= 0
      ? `${room}’s budget for this month is used up. Raise it in the room’s settings, then send it again.`
      : null;
  } catch {
    return `Open ${room} in Tavrin once, then send it again.`;
  }
}

/** Answers the card that the mail became: the same one when the room has had the mail before. */
export async function handOffEmailToRoom(
  workspaceId: string,
  {
    programId,
    account,
    messageId,
    said,
  }: {
    programId: string;
    account: string;
    messageId: string;
    /** By the owner, and not in the mail. */
    said?: string | undefined;
  },
): Promise<{ cardId: string; isNew: boolean; roomName: string; note: string }> {
  const roomName = roomNameOf(workspaceId, programId);
  const channel = getEmailChannel(workspaceId, programId);
  if (!channel || !takesEmail(channel)) {
    throw new EmailHandoffRefused(
      `${roomName} doesn’t take email right now. Turn on its email in the room’s settings.`,
    );
  }
  // Asked before the mail is fetched or stored, so a refusal here leaves nothing behind and the
  // owner can send it again.
  const problem = await whyNotNow(channel, account, roomName);
  if (problem) throw new EmailHandoffRefused(problem);
  // The note is sure to exist, because takesEmail has just required the purpose to be in the map.
  const sent = { roomName, note: `Sent to ${roomName}. ${PURPOSE_NOTES.get(channel.purpose)}` };

  // A mail that the channel has turned away was stored without its content.
  const stored = () =>
    readMessages(and(eq(messages.channelId, channel.id), eq(messages.providerId, messageId))).find(
      ({ state }) => state !== 'skipped',
    );
  if (!stored()) {
    const full = await gmailTransport.message(channel.connectionId, messageId, 'full');
    if (!full) throw new EmailHandoffRefused('Gmail no longer has this email.');
    const { message, attachments } = full;
    const origin = 'owner_handoff';
    // The head is put into the body before storing, so the card is later made from a text that
    // names the sender, the day and the subject.
    await ingestChannelMessage(
      channel,
      withItsHead(message),
      attachments,
      { kind: 'intake' },
      gmailTransport,
      channel.account,
      { origin },
    );
  }
  // Read back from the table, for the card has to be made from what was stored. A mail the room
  // had already handled carries the id of its card and is answered with that one.
  const intake = stored();
  if (intake?.resultId) return { ...sent, cardId: intake.resultId, isNew: false };
  // A reply about an expense is no receipt.
  if (intake?.kind !== 'intake')
    throw new EmailHandoffRefused(`${roomName} could not take this email. Try again.`);

  try {
    const { id: cardId, isNew } = createEmailExpenseCard(channel, intake, said);
    // Ties the mail to its card, which is how a second hand-off of the same mail finds the card
    // and does not make another.
    changeMessage(intake, { state: 'processed', resultId: cardId, error: null });
    return { ...sent, cardId, isNew };
  } catch (cause) {
    // The stored mail is left as it was, without a card id, so sending it again skips the fetch
    // and tries only to make the card.
    throw new EmailHandoffRefused(reasonOf(cause, `${roomName} could not make a card for this email.`), {
      cause,
    });
  }
}
