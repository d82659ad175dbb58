/*
 * Finds to whom the owner has written in a conversation since a given time. The message is named
 * either by its Gmail id or by its Message-ID header; a header is first looked up in this account,
 * and then the whole thread is read and filtered.
 */
import { headerOf } from '#main/lib/mail/messagePart.ts';
import { isMessageIdHeader, WRITTEN_SINCE, type WrittenSince } from '../../common/writtenSince.ts';
import { googleTool } from '../google.ts';
import { conversationOf, gmailIdSchema, ME, receivedIso, requireMessage, type Gmail } from './messages.ts';

export const writtenSinceTool = googleTool({
  ...WRITTEN_SINCE,
  async run({ messageId, since }, { gmail }): Promise<WrittenSince> {
    const isCopy = isMessageIdHeader(messageId);
    const id = isCopy ? await findCopy(gmail, messageId) : gmailIdSchema.parse(messageId);
    if (!id) return { to: [] };
    const message = await requireMessage(gmail, id, 'metadata');
    const { data } = await gmail.users.threads.get({ ...ME, id: message.threadId ?? '', format: 'metadata' });
    // For a copy the later of the two times counts, so mail sent before the copy arrived is left
    // out. The times are compared as text, which orders ISO times only in one common format.
    const after = [since, (isCopy && receivedIso(message)) || ''].sort().at(-1) ?? since;
    const written = conversationOf(data).filter(
      (each) => each.labelIds?.includes('SENT') && (receivedIso(each) ?? '') > after,
    );
    return {
      to: written.flatMap(({ payload }) => [headerOf(payload, 'To'), headerOf(payload, 'Cc')]),
      id,
      header: headerOf(message.payload, 'Message-ID'),
    };
  },
});

async function findCopy(gmail: Gmail, header: string): Promise<string | null | undefined> {
  const q = `rfc822msgid:${header.slice(1, -1)}`;
  const { data } = await gmail.users.messages.list({ ...ME, q, maxResults: 1 });
  return data.messages?.[0]?.id;
}
