/*
 * Gives agents the tools that send from the mailbox or change its labels, and one that looks for
 * an answer already sent. A plain send checks its input, reads the answered message if there is
 * one, and passes headers, files and thread to sendPlainText. The checked reply and its search
 * hand the owner's snapshot on to checkedReply.ts, and the label tools are one function filled in
 * four times. The handlers share no state; each call is given its Gmail client.
 */
import { z } from 'zod';
import { requireRecipients } from '#shared/emailAddresses.ts';
import { attachSchema, readEnclosedFile } from '#shared/email/enclosedFile.ts';
import { googleTool } from '../google.ts';
import { encodeHeader } from '#shared/email/encodedWords.ts';
import { gmailSnapshotSchema } from '#shared/email/gmailSnapshot.ts';
import { headerOf, type MessagePart } from '#main/lib/mail/messagePart.ts';
import { findCheckedReply, replyToCheckedGmail } from './checkedReply.ts';
import { gmailIdSchema, ME, requireMessage } from './messages.ts';
import { sendPlainText } from './sendPlainText.ts';

/** By these every mail program sorts an answer to what it answers. */
function conversationHeaders(answered: MessagePart): Record<string, string> {
  // Keeps only ids in angle brackets with no blanks inside, so other text in the header is
  // dropped, and a header without ids gives an empty list.
  const idsIn = (name: string) => headerOf(answered, name).match(/<[^<>\s]+>/g) ?? [];
  const [id] = idsIn('Message-ID');
  return id ? { 'In-Reply-To': id, References: [...idsIn('References'), id].join(' ') } : {};
}

const send = googleTool({
  name: 'gmail_send',
  description: "Send a message from the owner's address: a new one, or an answer.",
  input: z.object({
    to: z.string().min(1).describe('Addresses, with commas between them'),
    subject: z.string(),
    body: z.string().min(1).describe('Plain text'),
    inReplyTo: gmailIdSchema
      .optional()
      .describe('The messageId that it answers, to stay in that conversation'),
    attach: attachSchema,
  }),
  isReadOnly: false,
  async run({ to, subject, body, inReplyTo, attach = [] }, { gmail }) {
    // Recipients and files are settled before Gmail is asked, so input that fails here costs no
    // request and sends nothing.
    const recipients = requireRecipients(to);
    const files = attach.map(readEnclosedFile);
    const answered = inReplyTo ? await requireMessage(gmail, inReplyTo, 'metadata') : undefined;
    const headers = {
      To: encodeHeader(recipients.join(', ')),
      Subject: encodeHeader(subject),
      ...(answered && conversationHeaders(answered.payload)),
    };
    // The thread id keeps the answer in the owner's own conversation; the headers do the same for
    // the recipient's mail program.
    const sent = await sendPlainText(gmail, headers, body, {
      threadId: answered?.threadId ?? undefined,
      files,
    });
    return `Sent to ${recipients.join(', ')}. Message ID: ${sent.id ?? 'unknown'}`;
  },
});

const expected = gmailSnapshotSchema.describe('The conversation as gmail_read_thread answered it');

const replyChecked = googleTool({
  name: 'gmail_reply_checked',
  description:
    'Answers a conversation, but only while it is still what the owner reviewed. Never sends twice.',
  input: z.object({ expected, body: z.string().describe('Plain text') }),
  isReadOnly: false,
  run: (input, { gmail }) => replyToCheckedGmail(gmail, input.expected, input.body),
});

const findReply = googleTool({
  name: 'gmail_find_checked_reply',
  description: 'Looks for the answer to a reviewed conversation whose delivery was not confirmed.',
  input: z.object({ expected }),
  isReadOnly: true,
  run: (input, { gmail }) => findCheckedReply(gmail, input.expected),
});

/** Gmail takes no more in one call. */
const MAX_MARK_READ_IDS = 1000;

const labelTool = (
  name: string,
  description: string,
  change: { addLabelIds?: string[]; removeLabelIds?: string[] },
  done: string,
) =>
  googleTool({
    name,
    description,
    input: z.object({ messageIds: z.array(gmailIdSchema).min(1).max(MAX_MARK_READ_IDS) }),
    isReadOnly: false,
    async run({ messageIds: ids }, { gmail }) {
      await gmail.users.messages.batchModify({ ...ME, requestBody: { ids, ...change } });
      // Counts the ids as given, so an id listed twice is counted twice.
      return `${ids.length} ${ids.length === 1 ? 'message' : 'messages'} ${done}.`;
    },
  });

export const writingTools = [
  send,
  replyChecked,
  findReply,
  labelTool('gmail_mark_read', 'Mark messages as read.', { removeLabelIds: ['UNREAD'] }, 'marked as read'),
  labelTool('gmail_mark_unread', 'Mark messages as unread.', { addLabelIds: ['UNREAD'] }, 'marked as unread'),
  labelTool(
    'gmail_archive',
    'Take messages out of the inbox; they stay in the mailbox.',
    { removeLabelIds: ['INBOX'] },
    'archived',
  ),
  labelTool(
    'gmail_unarchive',
    'Put archived messages back into the inbox.',
    { addLabelIds: ['INBOX'] },
    'put back into the inbox',
  ),
];
