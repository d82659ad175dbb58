import type { GmailStandIn } from '#tests/support/standIns/gmail/gmailStandIn.ts';
import { OWNER } from '#tests/support/standIns/gmail/mailbox.ts';

/**
 * Starts with the %PDF- mark by which a file is taken for a PDF whatever its name. Its one page
 * says "Total 420 EUR", the same price as the mail it is attached to.
 */
const pdf = `%PDF-1.4
1 0 obj<</Type/Catalog/Pages 2 0 R>>endobj
2 0 obj<</Type/Pages/Kids[3 0 R]/Count 1>>endobj
3 0 obj<</Type/Page/Parent 2 0 R/MediaBox[0 0 300 100]/Contents 4 0 R/Resources<</Font<</F 5 0 R>>>>>>endobj
4 0 obj<</Length 41>>stream
BT /F 12 Tf 10 50 Td (Total 420 EUR) Tj ET
endstream endobj
5 0 obj<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>endobj
trailer<</Root 1 0 R>>`;

/** Anna's offer, which the owner had asked for, and a newsletter; a calendar and a drive. */
export function fillAccount(google: GmailStandIn): void {
  const { mailbox } = google;
  mailbox.account = 'Owner@Example.com';
  // One address of each state, so that a sender still waiting for verification can be told from an
  // accepted one.
  mailbox.sendAs = [
    { sendAsEmail: OWNER, verificationStatus: 'accepted' },
    { sendAsEmail: 'new@example.com', verificationStatus: 'pending' },
  ];
  // Times are in milliseconds. The answer comes 86,400,000 later, which is one day, and the
  // newsletter an hour after that, so the order of the calls is also the order in time.
  const request = mailbox.ownerWrites({
    id: 'o1',
    at: 1_767_600_000_000,
    from: `The Owner <${OWNER}>`,
    to: 'anna@berg.example',
    subject: 'Offer',
    text: 'Please send me an offer.',
    headers: { 'Message-ID': '<o1@example.com>', 'X-Tavrin-Outbox-Id': 'outbox-1' },
  });
  // The sender's address has capitals that the request's recipient lacks, so matching the two must
  // ignore case. The picture without a filename is the one that the HTML shows by cid:logo; the
  // other two are files in their own right.
  mailbox.receive({
    id: 'a1',
    at: 1_767_686_400_000,
    inReplyTo: request,
    from: '"Anna Berg" <Anna@Berg.example>',
    subject: 'Offer',
    headers: { 'Message-ID': '<a1@berg.example>' },
    text: "It's 420 EUR. Details: https://berg.example/offer.",
    html: '<p>It is <a href="https://berg.example/offer">420 EUR</a></p><img src="cid:logo">',
    attachments: [
      { filename: '', mimeType: 'image/png', content: 'pixels', contentId: 'logo' },
      { filename: 'offer.pdf', mimeType: 'application/pdf', content: pdf },
      { filename: 'roof.jpg', mimeType: 'image/jpeg', content: 'photo' },
    ],
  });
  // Has HTML only, so its text must come from there. The subject in the unsubscribe address is
  // percent-encoded: leave%20n1 stands for "leave n1".
  mailbox.receive({
    id: 'n1',
    at: 1_767_690_000_000,
    from: 'news@shop.example',
    to: 'owner+room1@example.com',
    labels: ['INBOX', 'UNREAD', 'CATEGORY_PROMOTIONS'],
    headers: { 'List-Unsubscribe': '<mailto:leave@shop.example?subject=leave%20n1>', Precedence: 'bulk' },
    html: '<h1>Sale</h1>',
  });
  // The second event has neither id nor title and gives dates instead of times; its end date is
  // exclusive, so it lasts one day. The room among the first event's guests is marked as a
  // resource.
  google.others = {
    '/calendar/v3/calendars/primary': { id: OWNER },
    '/calendar/v3/calendars/primary/events': {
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
        { location: 'Roof', start: { date: '2026-01-06' }, end: { date: '2026-01-07' } },
      ],
    },
    '/drive/v3/files': { files: [{ id: 'f1', name: 'Prices', driveId: 'shared' }], incompleteSearch: true },
    '/drive/v3/files/f1': {
      id: 'f1',
      name: 'Prices',
      mimeType: 'application/vnd.google-apps.spreadsheet',
      driveId: 'shared',
    },
    '/drive/v3/files/f1/export': 'roof,420',
  };
}
