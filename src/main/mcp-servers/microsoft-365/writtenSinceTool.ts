/*
 * Finds out to whom the owner has written in a message's conversation since a given time. The
 * message is fetched by its Graph id, or searched for by its Message-ID header; its conversationId
 * then narrows a query of the sent items. What comes back is filtered once more by time before the
 * recipients are gathered.
 */
import { z } from 'zod';
import { recordsOf } from '../common/recordsOf.ts';
import { isMessageIdHeader, WRITTEN_SINCE, type WrittenSince } from '../common/writtenSince.ts';
import { formatEmailAddress, graphTool, recipientSchema, type GraphFetch } from './graph.ts';

/**
 * The date must be a valid one: a NaN would compare as false below and drop the message silently.
 */
const sentSchema = z.object({
  sentDateTime: z.iso.datetime(),
  toRecipients: z.array(recipientSchema).nullish(),
  ccRecipients: z.array(recipientSchema).nullish(),
});

const messageSchema = z.object({
  id: z.string().optional(),
  conversationId: z.string(),
  internetMessageId: z.string().optional().catch(undefined),
  receivedDateTime: z.iso.datetime().optional().catch(undefined),
});
const $select = 'id,conversationId,internetMessageId,receivedDateTime';

/**
 * OData ends a string at a single quote, so one inside is doubled: it's becomes 'it''s'.
 */
const quoted = (text: string): string => `'${text.replaceAll("'", "''")}'`;

export const writtenSinceTool = graphTool({
  ...WRITTEN_SINCE,
  async run({ messageId, since }, graphFetch): Promise<WrittenSince> {
    const isCopy = isMessageIdHeader(messageId);
    const message = isCopy
      ? await findCopy(graphFetch, messageId)
      : messageSchema.parse(
          await graphFetch(`/me/messages/${encodeURIComponent(messageId)}?$select=${$select}`),
        );
    // With no copy in this mailbox there is no conversation to search, so the answer names nobody.
    if (!message) return { to: [] };
    // For a copy the later of the two times counts: since 5 January with a copy received on 6
    // January at 08:00 starts from the latter. An unknown arrival time falls back to since.
    const after = Math.max(Date.parse(since), Date.parse((isCopy && message.receivedDateTime) || since));
    const query = new URLSearchParams({
      // In a long conversation the latest would be missing among the first fifty.
      $filter: `sentDateTime ge ${since} and conversationId eq ${quoted(message.conversationId)}`,
      $select: 'sentDateTime,toRecipients,ccRecipients',
      $top: '50',
    });
    const answer = await graphFetch(`/me/mailFolders/sentitems/messages?${query}`);
    const { records } = z.object({ value: recordsOf(sentSchema) }).parse(answer).value;
    // The query's ge lets in a message sent exactly at since; this strict comparison leaves it
    // out, and applies the later start of a copy.
    const written = records.filter(({ sentDateTime }) => Date.parse(sentDateTime) > after);
    const people = written.flatMap(({ toRecipients, ccRecipients }) => [
      toRecipients ?? [],
      ccRecipients ?? [],
    ]);
    return {
      to: people.flat().map(({ emailAddress }) => formatEmailAddress(emailAddress)),
      id: message.id,
      header: message.internetMessageId,
    };
  },
});

async function findCopy(graphFetch: GraphFetch, header: string) {
  const query = new URLSearchParams({
    $filter: `internetMessageId eq ${quoted(header)}`,
    $select,
    $top: '1',
  });
  const answer = await graphFetch(`/me/messages?${query}`);
  // Undefined when nothing matched, which the caller tests for.
  return z.object({ value: z.array(messageSchema) }).parse(answer).value[0];
}
