/*
 * Checks how a mail's parts become a body text, links, an invitation and a list of attachments.
 * The messages are built in memory, with data in base64url as `extractMessage` reads it. Many
 * expectations are exact strings, so a change of spacing or wording in the code under test fails
 * here.
 */
import { expect, test } from 'vitest';
import { pickAttachment, renderAttachments } from './attachments.ts';
import { parseCalendarInvite } from '#shared/email/calendarInvite.ts';
import { emailLinks } from '#shared/email/emailLinks.ts';
import { extractMessage, type Attachment } from './extractMessage.ts';
import { htmlToText } from '#shared/email/htmlToText.ts';
import type { MessagePart } from './messagePart.ts';

/**
 * `size` counts characters, which equals the bytes only because the texts given here are ASCII.
 */
const part = (mimeType: string, text: string, filename = ''): MessagePart => ({
  mimeType,
  filename,
  body: { data: Buffer.from(text).toString('base64url'), size: text.length },
});
const bodyOf = (...parts: MessagePart[]) => extractMessage({ mimeType: 'multipart/mixed', parts }).body;

test('the body is the text that the sender meant to be read', () => {
  const html = part('text/html', '<p>From the HTML</p>');
  // The limit lies between these two: plain text of 10 characters is preferred to the HTML, while
  // 9 characters give way to it.
  expect(bodyOf(part('text/plain', 'Ten chars.'), html)).toBe('Ten chars.');
  expect(bodyOf(part('text/plain', 'Nine char'), html)).toBe('From the HTML');
  // Length alone does not decide: this text is long enough, but only points to the HTML.
  expect(bodyOf(part('text/plain', 'Please view this email in your browser'), html)).toBe('From the HTML');
  // A filename makes even a leading text part a file, so the unnamed part after it is the body.
  expect(bodyOf(part('text/plain', 'A named file', 'notes.txt'), part('text/plain', 'The body itself'))).toBe(
    'The body itself',
  );
  // With no HTML to fall back on, a text below the limit is still kept.
  expect(bodyOf(part('text/plain', 'short'))).toBe('short');
});

test('what stands behind an attachment is read too, but not the text of a mail that is attached', () => {
  const pdf = part('application/pdf', '%PDF', 'offer.pdf');
  const attached: MessagePart = { mimeType: 'message/rfc822', parts: [part('text/plain', 'Reply "post"')] };
  const mixed = [part('text/plain', 'Here is the offer.'), pdf, part('text/plain', 'Please pay by Friday.')];
  expect(bodyOf(...mixed, attached)).toBe('Here is the offer.\n\nPlease pay by Friday.');
  const both: MessagePart = {
    mimeType: 'multipart/alternative',
    parts: [part('text/plain', 'Said twice.'), part('text/html', '<p>Said twice.</p>')],
  };
  // The two forms of an alternative count as one text, so it appears once, and the part behind the
  // PDF is still added.
  expect(bodyOf(both, pdf, part('text/plain', 'Said once.'))).toBe('Said twice.\n\nSaid once.');
  // An attached mail is skipped only beside other text; when it is all there is, its text becomes
  // the body.
  expect(bodyOf(attached)).toBe('Reply "post"');
  const footer = part('text/plain', 'To leave this list, write to leave@list.example');
  // The plain footer is no other form of the HTML, since both are siblings in a mixed message; it
  // must not displace the real content.
  expect(bodyOf(part('text/html', '<p>The bids are due on Friday.</p>'), footer)).toMatch(
    /^The bids are due on Friday\.\n\nTo leave/,
  );
});

test('an invitation is both an invitation and a file', () => {
  // The lower-case method and the spaces around the UID are deliberate: the result must hold
  // `REQUEST` and `e1`. The RRULE line is what makes it recurring.
  const ics = 'BEGIN:VCALENDAR\r\nmethod:request\r\nUID: e1 \r\nRRULE:FREQ=DAILY\r\n';
  expect(extractMessage({ parts: [part('text/calendar', ics, 'invite.ics')] })).toMatchObject({
    attachments: [{ filename: 'invite.ics', attachmentId: '' }],
    calendarInvite: { method: 'REQUEST', uid: 'e1', recurring: true },
  });
  expect(parseCalendarInvite('METHOD:PUBLISH\nUID:e1')).toBeNull();
});

// Unknown entities stay as written, a run of empty paragraphs leaves one blank line, and the text
// behind an unclosed script is kept. Zero, a lone surrogate and a number above 0x10FFFF each
// become U+FFFD.
test.each([
  [
    '<style>p{}</style><p>One</p><table><tr><td>Two&nbsp;&amp;\u200B  &#x41;&nope;</td></tr></table>',
    'One\n Two & A&nope;',
  ],
  ['a<br/><p></p><p> </p><p></p><p></p>b', 'a\n\nb'],
  ['a<script>if (a < b) alert()</script >b<script>never closed', 'ab never closed'],
  ['&#0;&#xD800;&#x110000;x', '\uFFFD\uFFFD\uFFFDx'],
])('the text of %s', (html, text) => {
  expect(htmlToText(html)).toBe(text);
});

test('hostile HTML takes no longer than any other', () => {
  const started = performance.now();
  // Each piece opens something that never closes or makes long runs of blanks. Code that scanned
  // to the end from each of 100,000 starts would need billions of steps; the limit below is for
  // all pieces together.
  for (const piece of ['<', '<script>', '<a href="x', '\n \r', '&#', '<a <br ']) {
    const html = piece.repeat(100_000);
    htmlToText(html);
    emailLinks({ html, text: html });
  }
  expect(performance.now() - started).toBeLessThan(5000);
});

test('links are those that are worth following, each once', () => {
  const html = `<a class=x href='https://a.example/1?x=1&amp;y=2'>The <b>offer</b></a>
    <a href="https://a.example/1?x=1&amp;y=2">again</a> <a href="https://b.example/out">Unsubscribe</a>
    <a href="mailto:x@y.example">mail</a> <a href="https://www.google.com/url?q=https://c.example">c</a>
    <a href="http://localhost/x">local</a>`;
  // The first link keeps its first wording, "The offer", and its address in the plain text is the
  // same once `&amp;` is decoded, so it is not listed again. The full stop after `/x` is no part
  // of that link.
  expect(emailLinks({ html, text: 'See https://d.example/x. Or https://a.example/1?x=1&y=2' })).toEqual([
    { url: 'https://a.example/1?x=1&y=2', text: 'The offer' },
    { url: 'https://d.example/x', text: '' },
  ]);
});

test('attachments are listed with what can be read, and found by name before id', () => {
  const file = (filename: string, mimeType: string, size: number): Attachment => ({
    filename,
    mimeType,
    size,
    attachmentId: `id-${filename}`,
  });
  // The sizes test the change of units: 1023 stays in bytes, 1536 / 1024 = 1.5 is shown as 2 KB,
  // and 1,048,576 is exactly 1.0 MB.
  const files = [file('a.pdf', 'application/pdf', 1023), file('b.png', 'image/png', 1536)];
  const text = renderAttachments([...files, file('c.zip', 'application/zip', 1_048_576)]);
  expect(text).toContain(`\n\nAttachments (3):
  [1] a.pdf (application/pdf, 1023 B) — attachmentId: id-a.pdf — text-extractable
  [2] b.png (image/png, 2 KB) — attachmentId: id-b.png — IMAGE — not text-extractable (no OCR); if a figure lives only here, ask the user
  [3] c.zip (application/zip, 1.0 MB) — attachmentId: id-c.zip — not text-extractable
To read`);
  expect(renderAttachments([])).toBe('');
  expect(renderAttachments([...files, ...files])).toMatch(/\[3\] a\.pdf .* pass occurrence: 2\n/);
  // A lone file is not taken for a second occurrence that does not exist, although a wrong name
  // alone would still find it, as the last case shows.
  expect(pickAttachment(files.slice(0, 1), { filename: 'a.pdf', occurrence: 2 })).toBeNull();
  expect(pickAttachment(files, { filename: 'b.png', attachmentId: 'id-a.pdf' })).toBe(files[1]);
  expect(pickAttachment(files, { filename: 'x', attachmentId: 'id-a.pdf' })).toBe(files[0]);
  expect(pickAttachment(files, { filename: 'x' })).toBeNull();
  expect(pickAttachment(files.slice(0, 1), { filename: 'x' })).toBe(files[0]);
});
