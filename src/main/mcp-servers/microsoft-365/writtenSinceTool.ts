import { z } from 'zod';
import { recordsOf } from '../common/recordsOf.ts';
import { WRITTEN_SINCE } from '../common/writtenSince.ts';
import { formatEmailAddress, graphTool, recipientSchema } from './graph.ts';

const sentSchema = z.object({
  sentDateTime: z.iso.datetime(),
  toRecipients: z.array(recipientSchema).nullish(),
  ccRecipients: z.array(recipientSchema).nullish(),
});

export const writtenSinceTool = graphTool({
  ...WRITTEN_SINCE,
  async run({ messageId, since }, graphFetch) {
    const message = `/me/messages/${encodeURIComponent(messageId)}?$select=conversationId`;
    const { conversationId } = z.object({ conversationId: z.string() }).parse(await graphFetch(message));
    const query = new URLSearchParams({
      // In a long conversation the latest would be missing among the first fifty.
      $filter: `sentDateTime ge ${since} and conversationId eq '${conversationId.replaceAll("'", "''")}'`,
      $select: 'sentDateTime,toRecipients,ccRecipients',
      $top: '50',
    });
    const answer = await graphFetch(`/me/mailFolders/sentitems/messages?${query}`);
    const { records } = z.object({ value: recordsOf(sentSchema) }).parse(answer).value;
    const written = records.filter(({ sentDateTime }) => Date.parse(sentDateTime) > Date.parse(since));
    const people = written.flatMap(({ toRecipients, ccRecipients }) => [
      toRecipients ?? [],
      ccRecipients ?? [],
    ]);
    return { to: people.flat().map(({ emailAddress }) => formatEmailAddress(emailAddress)) };
  },
});
