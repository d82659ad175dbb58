import { headerOf } from '#main/lib/mail/messagePart.ts';
import { WRITTEN_SINCE } from '../../common/writtenSince.ts';
import { googleTool } from '../google.ts';
import { conversationOf, gmailIdSchema, ME, receivedIso, requireMessage } from './messages.ts';

export const writtenSinceTool = googleTool({
  ...WRITTEN_SINCE,
  async run({ messageId, since }, { gmail }) {
    const { threadId } = await requireMessage(gmail, gmailIdSchema.parse(messageId), 'metadata');
    const { data } = await gmail.users.threads.get({ ...ME, id: threadId ?? '', format: 'metadata' });
    const written = conversationOf(data).filter(
      (message) => message.labelIds?.includes('SENT') && (receivedIso(message) ?? '') > since,
    );
    return { to: written.flatMap(({ payload }) => [headerOf(payload, 'To'), headerOf(payload, 'Cc')]) };
  },
});
