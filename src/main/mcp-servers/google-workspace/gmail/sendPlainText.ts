import { randomUUID } from 'node:crypto';
import { base64Lines, textPart } from '#main/lib/mail/buildGmailMime.ts';
import { SENT_BY_TAVRIN_HEADER } from '#shared/email/emailEnvelope.ts';
import type { EnclosedFile } from '#shared/email/enclosedFile.ts';
import { ME, type Gmail, type GmailMessage } from './messages.ts';

/** Sends a message once. A failure may come after Gmail took it, so it is never tried again. */
export async function sendOnce(
  gmail: Gmail,
  raw: string,
  threadId: string | undefined,
): Promise<GmailMessage> {
  const { data } = await gmail.users.messages.send(
    { ...ME, requestBody: { raw, ...(threadId && { threadId }) } },
    { retry: false },
  );
  return data;
}

/** The values of the headers must be one line each. */
export function sendPlainText(
  gmail: Gmail,
  headers: Readonly<Record<string, string>>,
  body: string,
  { threadId, files = [] }: { threadId?: string | undefined; files?: readonly EnclosedFile[] } = {},
): Promise<GmailMessage> {
  const text = textPart('plain', body.replace(/\r?\n/g, '\r\n'));
  const lines = [
    ...Object.entries(headers).map(([name, value]) => `${name}: ${value}`),
    `${SENT_BY_TAVRIN_HEADER}: 1`,
    'MIME-Version: 1.0',
    ...(files.length > 0 ? withFiles(text, files) : text),
  ];
  return sendOnce(gmail, Buffer.from(lines.join('\r\n'), 'utf8').toString('base64url'), threadId);
}

function withFiles(text: readonly string[], files: readonly EnclosedFile[]): string[] {
  const boundary = `tavrin_${randomUUID()}`;
  return [
    `Content-Type: multipart/mixed; boundary="${boundary}"`,
    '',
    `--${boundary}`,
    ...text,
    ...files.flatMap(({ name, mimeType, base64 }) => [
      `--${boundary}`,
      `Content-Type: ${mimeType}`,
      // The second form is for names beyond ASCII, and programs that know it prefer it.
      `Content-Disposition: attachment; filename="${name.replace(/[^ -~]|["\\]/g, '_')}"; filename*=UTF-8''${encodeURIComponent(name).replace(/['()*]/g, (sign) => `%${sign.charCodeAt(0).toString(16).toUpperCase()}`)}`,
      ...base64Lines(base64),
    ]),
    `--${boundary}--`,
    '',
  ];
}
