import { z } from 'zod';
import { requireRecipients } from '#shared/emailAddresses.ts';
import { googleTool } from '../google.ts';
import { encodeHeader } from '#shared/email/encodedWords.ts';
import { gmailSnapshotSchema } from '#shared/email/gmailSnapshot.ts';
import { findCheckedReply, replyToCheckedGmail } from './checkedReply.ts';
import { gmailIdSchema, ME } from './messages.ts';
import { sendPlainText } from './sendPlainText.ts';

const send = googleTool({
  name: 'gmail_send',
  description: "Sends a new message from the owner's address.",
  input: z.object({
    to: z.string().min(1).describe('One address, or several with commas between them'),
    subject: z.string(),
    body: z.string().min(1).describe('Plain text'),
  }),
  isReadOnly: false,
  async run({ to, subject, body }, { gmail }) {
    const recipients = requireRecipients(to);
    const headers = { To: encodeHeader(recipients.join(', ')), Subject: encodeHeader(subject) };
    const sent = await sendPlainText(gmail, headers, body);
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
      return `${ids.length} ${ids.length === 1 ? 'message' : 'messages'} ${done}.`;
    },
  });

export const writingTools = [
  send,
  replyChecked,
  findReply,
  labelTool('gmail_mark_read', 'Marks messages as read.', { removeLabelIds: ['UNREAD'] }, 'marked as read'),
  labelTool(
    'gmail_mark_unread',
    'Marks messages as unread.',
    { addLabelIds: ['UNREAD'] },
    'marked as unread',
  ),
  labelTool(
    'gmail_archive',
    'Takes messages out of the inbox. They stay in the mailbox.',
    { removeLabelIds: ['INBOX'] },
    'archived',
  ),
  labelTool(
    'gmail_unarchive',
    'Puts archived messages back into the inbox.',
    { addLabelIds: ['INBOX'] },
    'put back into the inbox',
  ),
];
