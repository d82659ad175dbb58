/*
 * Reads one attachment of an Outlook mail as text. The tool lists what the message carries and
 * passes the list with the caller's request to readAttachment, whose callback then handles the
 * file by its kind. A cloud link is refused, an attached Outlook item is fetched expanded and
 * rendered like a mail, and a plain file is fetched and decoded from base64.
 */
import { z } from 'zod';
import type { Attachment } from '#main/lib/mail/extractMessage.ts';
import { htmlToText } from '#shared/email/htmlToText.ts';
import { fieldLines } from '../common/fieldLines.ts';
import { mailTime } from '../common/ownersClock.ts';
import { occurrenceSchema, READ_ATTACHMENT, readAttachment, textOfFile } from '../common/readAttachment.ts';
import { formatEmailAddress, graphTool, recipientSchema, type GraphFetch } from './graph.ts';

const nullishText = z.string().nullish();
const listSchema = z.object({
  value: z.array(
    z.object({
      '@odata.type': nullishText,
      id: z.string(),
      name: nullishText,
      contentType: nullishText,
      size: z.number().nullish(),
    }),
  ),
  '@odata.nextLink': nullishText,
});
const fileSchema = z.object({ contentBytes: z.string() }, 'Outlook did not hand out this file.');
/**
 * Serves mails and calendar events alike: a mail has receivedDateTime, an event has start. Only
 * the item itself is required.
 */
const itemSchema = z.object({
  item: z.object({
    subject: nullishText,
    from: recipientSchema.nullish(),
    receivedDateTime: nullishText,
    start: z.object({ dateTime: nullishText }).nullish(),
    body: z.object({ contentType: nullishText, content: nullishText }).nullish(),
    hasAttachments: z.boolean().nullish(),
  }),
});

/** A file; an item of Outlook, such as a mail; or a reference to a file that lies in the cloud. */
interface OutlookAttachment extends Attachment {
  isItem: boolean;
  isReference: boolean;
}

/**
 * Follows Graph's pages until one has no next link. The first path is relative and the later ones
 * are whole addresses; graphFetch takes both. The selected fields leave out the content, so
 * listing does not download the files.
 */
async function listAttachments(path: string, graphFetch: GraphFetch): Promise<OutlookAttachment[]> {
  const found: OutlookAttachment[] = [];
  let next: string | null | undefined =
    `${path}?${new URLSearchParams({ $select: 'id,name,contentType,size' })}`;
  while (next) {
    const page: z.output<typeof listSchema> = listSchema.parse(await graphFetch(next));
    for (const { '@odata.type': kind, id, name, contentType, size } of page.value) {
      // The kind is known by the end of its type name, such as #microsoft.graph.itemAttachment.
      // What matches neither pattern is treated as a plain file.
      const isItem = /itemAttachment$/i.test(kind ?? '');
      const isReference = /referenceAttachment$/i.test(kind ?? '');
      // An empty content type counts as missing too, hence || and not ??.
      const mimeType = contentType || (isItem ? 'message/rfc822' : 'application/octet-stream');
      found.push({ attachmentId: id, filename: name ?? '', mimeType, size: size ?? 0, isItem, isReference });
    }
    next = page['@odata.nextLink'];
  }
  return found;
}

function renderItem(answer: unknown): string {
  const { subject, from, receivedDateTime, start, body, hasAttachments } = itemSchema.parse(answer).item;
  // An event's start names no zone, so a Z is added to have it read as UTC: 09:00:00 becomes
  // 09:00:00Z. The received time goes first and is passed on as it is.
  const headers = fieldLines({
    ...(from && { From: formatEmailAddress(from.emailAddress) }),
    Subject: subject,
    Date: mailTime(receivedDateTime ?? (start?.dateTime && `${start.dateTime}Z`)),
    ...(hasAttachments && { Attachments: 'some, which only Outlook can open' }),
  });
  const content = body?.content ?? '';
  return `${headers}\n\n${body?.contentType?.toLowerCase() === 'html' ? htmlToText(content) : content}`;
}

export const attachmentTool = graphTool({
  name: 'outlook_read_attachment',
  description: READ_ATTACHMENT,
  input: z.object({ messageId: z.string().min(1), filename: z.string(), occurrence: occurrenceSchema }),
  isReadOnly: true,
  async run(input, graphFetch) {
    const path = `/me/messages/${encodeURIComponent(input.messageId)}/attachments`;
    return readAttachment(await listAttachments(path, graphFetch), input, async (file) => {
      // The ids are encoded because a slash in one would otherwise split the path.
      const address = `${path}/${encodeURIComponent(file.attachmentId)}`;
      // Must come before any request for content: a reference holds only a link, so there are no
      // bytes to decode.
      if (file.isReference) {
        throw new Error(`"${file.filename}" is a link to a file in the cloud. Ask the owner for the file.`);
      }
      if (file.isItem) {
        // Graph leaves the item out unless it is asked to expand it, and itemSchema would then
        // reject the answer.
        const query = new URLSearchParams({ $expand: 'microsoft.graph.itemattachment/item' });
        return renderItem(await graphFetch(`${address}?${query}`));
      }
      // Passed as a function, so the content is not requested until textOfFile calls it.
      return textOfFile(file, async () =>
        Buffer.from(fileSchema.parse(await graphFetch(address)).contentBytes, 'base64'),
      );
    });
  },
});
