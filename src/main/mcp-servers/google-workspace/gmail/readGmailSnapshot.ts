/*
 * Takes a snapshot of a whole Gmail thread, starting from any message in it. The message leads to
 * its thread, the newest message that is not a draft supplies the headers and body, and all
 * messages that are not drafts feed the two hashes and the facts. Replies are later compared with
 * such a snapshot, so a change to its fields or hashes affects whether a reviewed draft may still
 * be sent.
 */
import { createHash } from 'node:crypto';
import { extractMessage } from '#main/lib/mail/extractMessage.ts';
import { gmailSnapshotSchema, type GmailSnapshot } from '#shared/email/gmailSnapshot.ts';
import { headerOf } from '#main/lib/mail/messagePart.ts';
import { conversationOf, ME, type Gmail } from './messages.ts';
import { deriveFacts, plainReplyAddress } from './threadFacts.ts';

/**
 * The hash depends on the order of keys and items, so reordering either makes older hashes differ.
 */
const sha256 = (value: object): string => createHash('sha256').update(JSON.stringify(value)).digest('hex');

/** The thread of a message as it stands now. */
export async function readGmailSnapshot(gmail: Gmail, messageId: string): Promise<GmailSnapshot> {
  const [{ data: profile }, { data: message }] = await Promise.all([
    gmail.users.getProfile(ME),
    gmail.users.messages.get({ ...ME, id: messageId, format: 'metadata' }),
  ]);
  if (!message.threadId) throw new Error('Message has no thread');
  const { data: thread } = await gmail.users.threads.get({ ...ME, id: message.threadId, format: 'full' });
  const messages = conversationOf(thread);
  // This may be another message than the one asked for: asking for the first of three gives the
  // third.
  const latest = messages.at(-1);
  if (!latest?.id || !latest.payload) throw new Error('Thread has no readable latest message');

  const { payload } = latest;
  const { body, attachments, calendarInvite } = extractMessage(payload);
  const account = profile.emailAddress ?? '';
  // The parse throws when a value breaks the schema, so no partial snapshot gets out.
  return gmailSnapshotSchema.parse({
    account,
    threadId: message.threadId,
    messageId: latest.id,
    version: sha256({
      historyId: thread.historyId ?? undefined,
      messages: messages.map(({ id, historyId, labelIds }) => [
        id ?? null,
        historyId ?? null,
        labelIds ?? null,
      ]),
    }),
    // Labels change when the owner reads a message. That must not stop an answer that they reviewed.
    contentVersion: sha256({ messages: messages.map(({ id }) => id ?? null), latest: latest.id }),
    recipient: plainReplyAddress(headerOf(payload, 'Reply-To') || headerOf(payload, 'From')),
    rfcMessageId: headerOf(payload, 'Message-ID'),
    subject: headerOf(payload, 'Subject'),
    date: headerOf(payload, 'Date'),
    body,
    attachments,
    facts: deriveFacts(messages, account.toLowerCase(), calendarInvite),
  });
}
