/*
 * Builds a multipart message as a list of lines, joins them with CRLF and encodes the whole as
 * base64url. The headers come first, then the body, then one part for each document. The body
 * nests as far as it must: plain text alone, text and HTML as alternatives, or HTML bundled with
 * its inline image. Each container has its own boundary, and texts, image and documents all pass
 * through base64Lines.
 */
import { randomUUID } from 'node:crypto';
import { TAVRIN_MARK_CID, TAVRIN_MARK_FILENAME, TAVRIN_MARK_PNG_BASE64 } from '#shared/email/brandMark.ts';
import { emailEnvelopeSchema, type EmailEnvelope } from '#shared/email/emailEnvelope.ts';
import { toEncodedWord } from '#shared/email/encodedWords.ts';

const MAX_DOCUMENT_BYTES = 10_000_000;

/** The message of an envelope, in the form in which Gmail takes it. */
export function buildGmailMime(input: EmailEnvelope): string {
  const envelope = emailEnvelopeSchema.parse(input);
  // Base64 has neither dashes nor underscores, so no encoded text can contain a line that looks
  // like this delimiter.
  const boundary = `tavrin_${randomUUID()}`;
  // The first empty string ends the message headers, and the last one gives the closing delimiter
  // its line break.
  const lines = [
    ...headersOf(envelope),
    `Content-Type: multipart/mixed; boundary="${boundary}"`,
    '',
    `--${boundary}`,
    ...bodyOf(envelope),
    ...(envelope.attachments ?? []).flatMap((document) => [`--${boundary}`, ...documentPart(document)]),
    `--${boundary}--`,
    '',
  ];
  return Buffer.from(lines.join('\r\n'), 'utf8').toString('base64url');
}

function headersOf(envelope: EmailEnvelope): string[] {
  const { from, fromName, to, replyTo, subject, messageId, channelId, outboxId, replyToMessageId } = envelope;
  // An optional id that is missing or empty drops its whole header line. Name and subject are
  // encoded because they may hold letters outside ASCII, or commas and angle brackets that would
  // change how From is read.
  return [
    `From: ${fromName ? `${toEncodedWord(fromName)} <${from}>` : from}`,
    `To: ${to}`,
    `Reply-To: ${replyTo ?? from}`,
    `Subject: ${toEncodedWord(subject)}`,
    `Message-ID: ${messageId}`,
    'MIME-Version: 1.0',
    'Auto-Submitted: auto-generated',
    'X-Auto-Response-Suppress: All',
    ...(channelId ? [`X-Tavrin-Channel: ${channelId}`] : []),
    ...(outboxId ? [`X-Tavrin-Outbox-Id: ${outboxId}`] : []),
    ...(replyToMessageId ? [`In-Reply-To: ${replyToMessageId}`, `References: ${replyToMessageId}`] : []),
  ];
}

function bodyOf({ body, htmlBody }: EmailEnvelope): string[] {
  const plain = textPart('plain', body);
  if (!htmlBody) return plain;
  const boundary = `tavrin_alt_${randomUUID()}`;
  // Mail readers show the last alternative they can handle, so plain text has to stand before
  // HTML.
  return [
    `Content-Type: multipart/alternative; boundary="${boundary}"`,
    '',
    `--${boundary}`,
    ...plain,
    `--${boundary}`,
    ...(htmlBody.includes(`src="cid:${TAVRIN_MARK_CID}"`) ? withMark(htmlBody) : textPart('html', htmlBody)),
    `--${boundary}--`,
  ];
}

function withMark(html: string): string[] {
  const boundary = `tavrin_rel_${randomUUID()}`;
  // The HTML comes first because it is the root of the bundle; its cid reference finds the image
  // by Content-ID, which must stay the same constant.
  return [
    `Content-Type: multipart/related; type="text/html"; boundary="${boundary}"`,
    '',
    `--${boundary}`,
    ...textPart('html', html),
    `--${boundary}`,
    `Content-Type: image/png; name="${TAVRIN_MARK_FILENAME}"`,
    `Content-ID: <${TAVRIN_MARK_CID}>`,
    `Content-Disposition: inline; filename="${TAVRIN_MARK_FILENAME}"`,
    ...base64Lines(TAVRIN_MARK_PNG_BASE64),
    `--${boundary}--`,
  ];
}

/** In base64 no line is too long and no letter is lost, whatever the text. */
export const textPart = (kind: 'plain' | 'html', text: string): string[] => [
  `Content-Type: text/${kind}; charset=UTF-8`,
  ...base64Lines(Buffer.from(text, 'utf8').toString('base64')),
];

function documentPart({ filename, data }: { filename: string; data: string }): string[] {
  // This counts the decoded bytes, not the longer base64 text: 10,000,000 bytes pass although they
  // take 13,333,336 characters.
  if (Buffer.byteLength(data, 'base64') > MAX_DOCUMENT_BYTES) {
    throw new Error('DOCX exceeds the 10 MB pilot limit');
  }
  // "Offer 1.docx" becomes "Offer_1.docx". A name of dots alone ends up empty and takes the
  // fallback.
  const safeName = filename.replace(/[^A-Za-z\d._-]/g, '_').replace(/^\.+/, '') || 'proposal.docx';
  return [
    'Content-Type: application/vnd.openxmlformats-officedocument.wordprocessingml.document',
    `Content-Disposition: attachment; filename="${safeName}"`,
    ...base64Lines(data),
  ];
}

/** A part's body with the header that says how it is written. */
export const base64Lines = (data: string): string[] => [
  'Content-Transfer-Encoding: base64',
  '',
  ...(data.match(/.{1,76}/g) ?? ['']),
];
