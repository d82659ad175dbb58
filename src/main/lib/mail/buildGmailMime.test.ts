/*
 * Decodes what buildGmailMime returns and compares its headers, the order of its parts and its
 * line lengths as text. The first two tests go through build, which lays changes over one shared
 * envelope and evens out boundaries and line ends. The size test calls buildGmailMime directly,
 * since there only throwing or not throwing matters.
 */
import { expect, test } from 'vitest';
import { TAVRIN_MARK_CID } from '#shared/email/brandMark.ts';
import { buildGmailMime } from './buildGmailMime.ts';
import type { EmailEnvelope } from '#shared/email/emailEnvelope.ts';

const envelope: EmailEnvelope = {
  from: 'owner@example.com',
  to: 'anna@berg.example',
  subject: 'Offer',
  body: 'Hello Anna',
  messageId: '<1@mail.example>',
};

/** Boundaries are random; their names are what matters. */
function build(more: Partial<EmailEnvelope> = {}): string {
  const raw = buildGmailMime({ ...envelope, ...more });
  // Node also decodes ordinary base64 under the name base64url, so decoding alone would not notice
  // a plus, a slash or padding.
  expect(raw).toMatch(/^[\w-]+$/);
  // A UUID is 8 hex digits, a dash and 27 more characters. Cutting it off leaves tavrin_,
  // tavrin_alt_ or tavrin_rel_, which still tells the three levels apart.
  return Buffer.from(raw, 'base64url')
    .toString()
    .replace(/(tavrin_(?:alt_|rel_)?)[\da-f]{8}-[\da-f-]{27}/g, '$1')
    .replaceAll('\r\n', '\n');
}

test('a plain message is complete', () => {
  expect(build()).toBe(`From: owner@example.com
To: anna@berg.example
Reply-To: owner@example.com
Subject: =?UTF-8?B?${btoa('Offer')}?=
Message-ID: <1@mail.example>
MIME-Version: 1.0
Auto-Submitted: auto-generated
X-Auto-Response-Suppress: All
Content-Type: multipart/mixed; boundary="tavrin_"

--tavrin_
Content-Type: text/plain; charset=UTF-8
Content-Transfer-Encoding: base64

${btoa('Hello Anna')}
--tavrin_--
`);
});

test('an answer with HTML and a document carries the marks of its outbox', () => {
  const htmlBody = `<img src="cid:${TAVRIN_MARK_CID}">`;
  const message = build({
    fromName: 'Jo <x@y.example>,',
    htmlBody,
    channelId: 'c1',
    outboxId: '',
    replyToMessageId: '<0@berg.example>',
    attachments: [{ filename: '../Angebot ü.docx', data: btoa('x'.repeat(90)) }],
  });
  expect(message).toContain(`From: =?UTF-8?B?${btoa('Jo <x@y.example>,')}?= <owner@example.com>\n`);
  // The empty outboxId adds no header, so the channel is followed at once by the threading
  // headers.
  expect(message).toContain(
    'X-Tavrin-Channel: c1\nIn-Reply-To: <0@berg.example>\nReferences: <0@berg.example>\nContent-Type: multipart/mixed',
  );
  // The slice drops the outermost Content-Type, which belongs to the message headers. In the file
  // name the slash, the space and the ü each become an underscore, and the two leading dots go.
  expect(message.match(/^(?:--|Content-(?:Type|ID|Disposition)).*/gm)?.slice(1)).toEqual([
    '--tavrin_',
    'Content-Type: multipart/alternative; boundary="tavrin_alt_"',
    '--tavrin_alt_',
    'Content-Type: text/plain; charset=UTF-8',
    '--tavrin_alt_',
    'Content-Type: multipart/related; type="text/html"; boundary="tavrin_rel_"',
    '--tavrin_rel_',
    'Content-Type: text/html; charset=UTF-8',
    '--tavrin_rel_',
    'Content-Type: image/png; name="tavrin-mark.png"',
    `Content-ID: <${TAVRIN_MARK_CID}>`,
    'Content-Disposition: inline; filename="tavrin-mark.png"',
    '--tavrin_rel_--',
    '--tavrin_alt_--',
    '--tavrin_',
    'Content-Type: application/vnd.openxmlformats-officedocument.wordprocessingml.document',
    'Content-Disposition: attachment; filename="_Angebot__.docx"',
    '--tavrin_--',
  ]);
  // The last block is the document: 90 bytes give 120 base64 characters, split into lines of 76
  // and 44.
  expect(
    Math.max(
      ...message
        .split('\n\n')
        .at(-1)!
        .split('\n')
        .map((line) => line.length),
    ),
  ).toBe(76);
  // Only a double-quoted src counts as a use of the mark; otherwise the HTML goes out without the
  // image.
  expect(build({ htmlBody: htmlBody.replaceAll('"', "'") })).not.toContain('multipart/related');
});

test('a document may have ten million bytes and no more', () => {
  const attachment = (bytes: number) => ({
    attachments: [{ filename: 'a.docx', data: Buffer.alloc(bytes).toString('base64') }],
  });
  expect(() => buildGmailMime({ ...envelope, ...attachment(10_000_000) })).not.toThrow();
  expect(() => buildGmailMime({ ...envelope, ...attachment(10_000_001) })).toThrow(
    'DOCX exceeds the 10 MB pilot limit',
  );
});
