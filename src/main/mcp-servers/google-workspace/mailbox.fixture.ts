import type { gmail_v1 } from '@googleapis/gmail';
import type { ApiAnswer, ApiRequest } from '../common/serverProgram.fixture.ts';

type Part = gmail_v1.Schema$MessagePart;

export const encode = (content: string | Buffer): string => Buffer.from(content).toString('base64url');

const part = (mimeType: string, content: string, more: Part = {}): Part => ({
  mimeType,
  body: { data: encode(content), size: Buffer.byteLength(content) },
  ...more,
});

const headers = (values: Record<string, string>): Part['headers'] =>
  Object.entries(values).map(([name, value]) => ({ name, value }));

const pdf = `%PDF-1.4
1 0 obj<</Type/Catalog/Pages 2 0 R>>endobj
2 0 obj<</Type/Pages/Kids[3 0 R]/Count 1>>endobj
3 0 obj<</Type/Page/Parent 2 0 R/MediaBox[0 0 300 100]/Contents 4 0 R/Resources<</Font<</F 5 0 R>>>>>>endobj
4 0 obj<</Length 41>>stream
BT /F 12 Tf 10 50 Td (Total 420 EUR) Tj ET
endstream endobj
5 0 obj<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>endobj
trailer<</Root 1 0 R>>`;

export const OWNER = 'owner@example.com';

/** An offer from Anna to which the owner has answered once before, and a newsletter. */
export const messages: gmail_v1.Schema$Message[] = [
  {
    id: 'o1',
    threadId: 't1',
    historyId: '10',
    internalDate: '1767600000000',
    labelIds: ['SENT'],
    payload: {
      ...part('text/plain', 'Please send me an offer.'),
      headers: headers({
        From: `The Owner <${OWNER}>`,
        'Message-ID': '<o1@example.com>',
        'X-Tavrin-Outbox-Id': 'outbox-1',
      }),
    },
  },
  {
    id: 'a1',
    threadId: 't1',
    historyId: '12',
    internalDate: '1767686400000',
    labelIds: ['INBOX', 'UNREAD', 'CATEGORY_PERSONAL'],
    snippet: 'It&#39;s 420 EUR',
    payload: {
      mimeType: 'multipart/mixed',
      headers: headers({
        From: '"Anna Berg" <Anna@Berg.example>',
        To: OWNER,
        Subject: 'Offer',
        Date: 'Tue, 6 Jan 2026 08:00:00 +0000',
        'Message-ID': '<a1@berg.example>',
        'Authentication-Results': 'mx.google.com; dkim=pass',
      }),
      parts: [
        part('text/plain', "It's 420 EUR. Details: https://berg.example/offer."),
        part(
          'text/html',
          '<p>It is <a href="https://berg.example/offer">420 EUR</a></p><img src="cid:logo">',
        ),
        part('image/png', 'pixels', { headers: headers({ 'Content-ID': '<logo>' }) }),
        {
          mimeType: 'application/pdf',
          filename: 'offer.pdf',
          body: { attachmentId: 'big', size: Buffer.byteLength(pdf) },
        },
        part('image/jpeg', 'photo', { filename: 'roof.jpg' }),
      ],
    },
  },
  {
    id: 'n1',
    threadId: 't2',
    internalDate: '1767690000000',
    labelIds: ['INBOX', 'UNREAD', 'CATEGORY_PROMOTIONS'],
    payload: {
      ...part('text/html', '<h1>Sale</h1>'),
      headers: headers({
        From: 'news@shop.example',
        'List-Unsubscribe': '<mailto:leave@shop.example?subject=leave%20n1>',
        Precedence: 'bulk',
      }),
    },
  },
];

const metadataOf = (message: gmail_v1.Schema$Message): gmail_v1.Schema$Message => ({
  ...message,
  payload: { headers: message.payload?.headers },
});

/** Answers what Google would of this mailbox, calendar and drive. */
export function answerAsGoogle({ method, path, query, body }: ApiRequest): ApiAnswer | undefined {
  const user = path.replace('/gmail/v1/users/me/', `${method} `);
  const [, kind, id] = /^GET (messages|threads)\/(\w+)$/.exec(user) ?? [];
  const view = query.format === 'metadata' ? metadataOf : (message: gmail_v1.Schema$Message) => message;
  if (kind === 'messages') {
    const message = messages.find((candidate) => candidate.id === id);
    return message && { body: view(message) };
  }
  if (kind === 'threads') {
    const found = messages.filter(({ threadId }) => threadId === id);
    // Gmail promises no order.
    return found.length > 0
      ? { body: { id, historyId: '99', messages: found.toReversed().map(view) } }
      : undefined;
  }
  switch (user) {
    case 'GET profile':
      return { body: { emailAddress: 'Owner@Example.com', historyId: '99' } };
    case 'GET messages':
    case 'GET threads': {
      const found = query.q?.includes('in:sent') ? [messages[0]] : messages.slice(1);
      const list = found.map((message) => ({ id: message?.id, threadId: message?.threadId }));
      const key = user.slice('GET '.length);
      return {
        body: { [key]: list, nextPageToken: query.pageToken ? undefined : 'next', resultSizeEstimate: 201 },
      };
    }
    case 'GET messages/a1/attachments/big':
      return { body: { data: encode(pdf) } };
    case 'POST messages/send':
      return { body: { id: 's1', threadId: (JSON.parse(body) as { threadId?: string }).threadId ?? 't9' } };
    case 'POST messages/batchModify':
      return { status: 204 };
    case 'GET labels':
      return { body: { labels: [{ id: 'INBOX', name: 'INBOX', type: 'system', color: {} }] } };
    case 'GET settings/sendAs':
      return {
        body: {
          sendAs: [
            { sendAsEmail: 'Owner@example.com' },
            { sendAsEmail: 'owner@example.com', verificationStatus: 'accepted' },
            { sendAsEmail: 'new@example.com', verificationStatus: 'pending' },
          ],
        },
      };
    case 'GET history': {
      if (query.startHistoryId === '1') return undefined;
      const a1 = { id: 'a1', threadId: 't1', labelIds: ['INBOX'] };
      const read = { message: { ...a1, labelIds: [] } };
      return {
        body: {
          historyId: '99',
          history: [
            { messagesAdded: [{ message: a1 }], labelsAdded: [{ message: a1 }, { message: { id: 'x' } }] },
            {
              labelsRemoved: [read],
              messagesDeleted: [{ message: { id: 'd1' } }, { message: { id: 'd1' } }],
            },
          ],
        },
      };
    }
  }
  switch (path) {
    case '/calendar/v3/calendars/primary':
      return { body: { id: OWNER } };
    case '/calendar/v3/calendars/primary/events':
      return {
        body: {
          items: [
            {
              id: 'e1',
              summary: ' Roof ',
              start: { dateTime: '2026-01-06T09:00:00+01:00' },
              end: { dateTime: '2026-01-06T10:00:00+01:00' },
              htmlLink: 'https://www.google.com/calendar/event?eid=1&authuser=0',
              hangoutLink: 'https://meet.google.com/abc',
              attendees: [{ email: 'anna@berg.example' }, { email: 'room@x.example', resource: true }],
            },
            { start: { date: '2026-01-06' }, end: { date: '2026-01-07' } },
          ],
        },
      };
    case '/drive/v3/files':
      return { body: { files: [{ id: 'f1', name: 'Prices' }] } };
    case '/drive/v3/files/f1':
      return { body: { id: 'f1', name: 'Prices', mimeType: 'application/vnd.google-apps.spreadsheet' } };
    case '/drive/v3/files/f1/export':
      return { body: 'roof,420' };
  }
  return undefined;
}
