/*
 * Gives a model tools to search and read Gmail. Search answers short text blocks with ids, which
 * the reading tools take as input; an attachment is then picked by its file name and occurrence.
 * Messages are fetched anew on each call and no state is kept between calls. Reading a
 * conversation hands back the snapshot object from readGmailSnapshot, while search and single
 * reads answer formatted text.
 */
import { z } from 'zod';
import { ANSWERS_ELSEWHERE } from '../../common/answersElsewhere.ts';
import { fieldLines } from '../../common/fieldLines.ts';
import { mailTime } from '../../common/ownersClock.ts';
import {
  occurrenceSchema,
  READ_ATTACHMENT,
  readAttachment,
  textOfFile,
} from '../../common/readAttachment.ts';
import { googleTool } from '../google.ts';
import { renderAttachments } from '#main/lib/mail/attachments.ts';
import { extractMessage } from '#main/lib/mail/extractMessage.ts';
import { decodeHtmlEntities } from '#shared/email/htmlToText.ts';
import { charsetOf, headerOf } from '#main/lib/mail/messagePart.ts';
import { withCutNote } from '../readableText.ts';
import {
  findPart,
  gmailIdSchema,
  ME,
  readFound,
  readPartBytes,
  requireMessage,
  type GmailMessage,
} from './messages.ts';
import { readGmailSnapshot } from './readGmailSnapshot.ts';

/**
 * Works from metadata alone: headers and snippet are there, the body is not. Gmail's snippets
 * carry HTML entities, so "Tom &amp; Anna" is decoded to "Tom & Anna".
 */
const searchBlock = ({ id, threadId, payload, snippet }: GmailMessage): string =>
  fieldLines({
    'Message ID': id,
    'Thread ID': threadId,
    From: headerOf(payload, 'From'),
    Subject: headerOf(payload, 'Subject'),
    Date: mailTime(headerOf(payload, 'Date')),
    Snippet: decodeHtmlEntities(snippet ?? ''),
  });

const search = googleTool({
  name: 'gmail_search',
  description: `Find the owner's mail, newest first. Gives each message's first words; gmail_read gives all. ${ANSWERS_ELSEWHERE}`,
  input: z.object({
    query: z.string().describe('As in Gmail, such as "from:anna is:unread newer_than:7d"'),
    maxResults: z.int().min(1).max(100).default(20),
    pageToken: z.string().optional(),
  }),
  isReadOnly: true,
  async run({ query, maxResults, pageToken }, { gmail }) {
    const { data } = await gmail.users.messages.list({ ...ME, q: query, maxResults, pageToken });
    const blocks = (await readFound(gmail, data.messages)).map(searchBlock);
    const { nextPageToken, resultSizeEstimate } = data;
    // A page can be empty though more follow, when all its messages were deleted after the search.
    // Only the lack of a token as well means that nothing was found.
    if (blocks.length === 0 && !nextPageToken) return 'No messages found.';
    // The first number counts the messages that could still be read, so it can be lower than
    // maxResults even with a next page. An estimate of 0 is left out.
    const notes = [
      `${blocks.length} shown.`,
      ...(nextPageToken ? [`pageToken: "${nextPageToken}" gives the next page.`] : []),
      ...(resultSizeEstimate ? [`Gmail estimates about ${resultSizeEstimate} messages.`] : []),
    ];
    return [...blocks, `[${notes.join(' ')}]`].join('\n\n---\n\n');
  },
});

const read = googleTool({
  name: 'gmail_read',
  description: 'Read one message, with the names of its attachments.',
  input: z.object({ messageId: gmailIdSchema }),
  isReadOnly: true,
  async run(input, { gmail }) {
    // Throws when the message is gone or has no payload, so the code below can rely on one.
    const { id, threadId, labelIds, payload } = await requireMessage(gmail, input.messageId, 'full');
    const { body, attachments } = extractMessage(payload);
    // Cc is spread in only when it has a value, so the line is missing for mail without copies.
    const headers = fieldLines({
      'Message ID': id,
      'Thread ID': threadId,
      From: headerOf(payload, 'From'),
      To: headerOf(payload, 'To'),
      ...(headerOf(payload, 'Cc') && { Cc: headerOf(payload, 'Cc') }),
      Subject: headerOf(payload, 'Subject'),
      Date: mailTime(headerOf(payload, 'Date')),
      Labels: labelIds?.join(', '),
    });
    return `${headers}\n\n${withCutNote(body)}${renderAttachments(attachments)}`;
  },
});

const readThread = googleTool({
  name: 'gmail_read_thread',
  description: 'Read the latest message of the conversation that a message belongs to.',
  input: z.object({ messageId: gmailIdSchema }),
  isReadOnly: true,
  run: (input, { gmail }) => readGmailSnapshot(gmail, input.messageId),
});

const readAttachmentTool = googleTool({
  name: 'gmail_read_attachment',
  description: READ_ATTACHMENT,
  input: z.object({ messageId: gmailIdSchema, filename: z.string(), occurrence: occurrenceSchema }),
  isReadOnly: true,
  async run(input, { gmail }) {
    // The full format is needed, as metadata holds no parts to search for the file.
    const { payload } = await requireMessage(gmail, input.messageId, 'full');
    return readAttachment(extractMessage(payload).attachments, input, (file) => {
      // Occurrence counts from 1 among the parts that share the name and have bytes: with two
      // files called scan.pdf, 2 picks the second.
      const part = findPart(payload, file.filename, input.occurrence) ?? {};
      // Passed on as a function, so the bytes are fetched only if textOfFile asks for them. Data
      // already inside the part is decoded without another request.
      const fetchBytes = () => readPartBytes(gmail, input.messageId, part.body ?? {});
      return textOfFile(file, fetchBytes, charsetOf(part));
    });
  },
});

const listLabels = googleTool({
  name: 'gmail_list_labels',
  description: "List the mailbox's labels.",
  input: z.object({}),
  isReadOnly: true,
  async run(_, { gmail }) {
    const { data } = await gmail.users.labels.list(ME);
    // Only these three fields are passed on; a mailbox without labels gives an empty list.
    return { labels: (data.labels ?? []).map(({ id, name, type }) => ({ id, name, type })) };
  },
});

export const readingTools = [search, read, readThread, readAttachmentTool, listLabels];
