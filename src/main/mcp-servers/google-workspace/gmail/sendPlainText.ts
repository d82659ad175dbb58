import { textPart } from '#main/lib/mail/buildGmailMime.ts';
import { SENT_BY_TAVRIN_HEADER } from '#shared/email/emailEnvelope.ts';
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
  threadId?: string,
): Promise<GmailMessage> {
  const lines = [
    ...Object.entries(headers).map(([name, value]) => `${name}: ${value}`),
    `${SENT_BY_TAVRIN_HEADER}: 1`,
    'MIME-Version: 1.0',
    ...textPart('plain', body.replace(/\r?\n/g, '\r\n')),
  ];
  return sendOnce(gmail, Buffer.from(lines.join('\r\n'), 'utf8').toString('base64url'), threadId);
}
