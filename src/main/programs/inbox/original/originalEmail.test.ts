/*
 * Drives the view, the signature check and the image proxy end to end, with only the Gmail read
 * and the image hosts stood in for. A test builds a mail with `mailOf`, opens it, takes the
 * private image addresses out of the resulting document and hands them to the proxy through
 * `statusOf`. `hosts.requests` then tells which fetches really went out. Opened mails live in
 * module state shared by the tests, so they are forgotten after each one.
 */
import { afterEach, describe, expect, it, onTestFinished, vi } from 'vitest';
import { timestamp } from '#main/db/index.ts';
import { ADOPTED_TRIAGE } from '#shared/inbox/index.ts';
import { PNG, useImageHosts } from '#tests/support/standIns/imageHosts.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { addRow, theMailbox, WORKSPACE } from '../ledger/ledger.fixture.ts';
import { theRow, updateRows, type RowColumns } from '../ledger/rows.ts';
import { gmailInboxTransport } from '../sync/transport.ts';
import { inboxEmailImageResponse } from './imageProxy.ts';
import { setInboxAutoImages, setInboxImageSender } from './imageSenders.ts';
import { EMAIL_IMAGE_LIMITS, KEPT_LIFETIME_MS, KEPT_MAX_BYTES } from './limits.ts';
import { inboxOriginalEmail, openInboxEmailLink } from './originalEmail.ts';
import { gmailSignedBy } from './signedBy.ts';
import { forgetInboxOriginals, type KeptOriginal } from './store.ts';

useTestDatabase();
const hosts = useImageHosts();
afterEach(forgetInboxOriginals);

const ANA = 'ana@mill.example';
/**
 * The quoted `header.b` value has to be replaced before parsing, because a header with any other
 * quote left in it proves nothing.
 */
const PASS = 'dkim=pass header.i=@mill.example header.s=k1 header.b="Ab/+cd=="';
/**
 * Called without an argument it leaves `suspicious` undefined, which the strict verdict schema
 * rejects, so the mail counts as unsorted and not as harmless.
 */
const judged = (suspicious?: boolean, category = 'newsletter') => ({
  triageJson: { category, signals: { suspicious } },
  triageModel: 'model',
});
const part = (contentId: string, base64: string) => ({ contentId, mimeType: 'image/png', base64 });
/**
 * Each picture gets an address of its own, since equal addresses within one mail share a token.
 * The number is also the path to give to `hosts.routes`.
 */
const pictures = (count: number) =>
  Array.from({ length: count }, (_, n) => `<img src="http://shop.example/${n}">`).join('');

/**
 * Adds a row and a Gmail answer for it, in which the given fields replace the defaults. `read`
 * belongs to this one mail, so its call count tells how often the store had to go back to Gmail.
 */
function mailOf(original: Partial<KeptOriginal['original']> = {}, columns: RowColumns = judged(false)) {
  const row = addRow();
  updateRows(theRow(row.id), columns, timestamp());
  const read = vi.fn<typeof gmailInboxTransport.original>(async (_, id) => ({
    id,
    threadId: id,
    html: pictures(1),
    htmlTooLarge: false,
    text: 'In words',
    inline: [],
    authResults: [`mx.google.com; ${PASS}`],
    from: `Ana <${ANA}>`,
    ...original,
  }));
  const open = (images = false, workspaceId = WORKSPACE) =>
    inboxOriginalEmail(workspaceId, row.id, {
      images,
      transport: { ...gmailInboxTransport, original: read },
    });
  // Opens with a click, so images load without a standing permission. In the JSON a backslash
  // precedes the closing quote of an attribute, and the match ends there.
  const imageUrls = async () =>
    JSON.stringify(await open(true)).match(/tavrin-email-image:\/\/[\w/-]+/g) ?? [];
  return { open, read, imageUrls };
}

/**
 * A successful response carries no status, hence the 200.
 */
const statusOf = async (url = '') => (await inboxEmailImageResponse(url)).status ?? 200;

// A signature by mill.example also covers news.mill.example, but not the other way round, and
// windmill.example fails because a dot must precede the signing domain. A display name, a comment
// or a quoted string that imitates a result counts for nothing, nor does a dkim result that
// follows one of another kind.
it.each([
  [`mx.google.com;\r\n ${PASS}; spf=pass (a; b)`, 'ana@news.mill.example', 'mill.example'],
  [
    'MX.google.com; dkim=fail header.d=x.example; DKIM = Pass (a; b) header.d=Mill.example',
    ANA,
    'mill.example',
  ],
  [`mx.google.com; ${PASS}`, 'ana@windmill.example', null],
  [`mx.google.com; ${PASS}`, `"${ANA}" <x@evil.example>`, null],
  ['mx.google.com; dkim=pass header.d=news.mill.example', ANA, null],
  ['mx.google.com; dkim=fail header.d=mill.example', ANA, null],
  [
    'mx.google.com; dkim=pass (header.d=mill.example ) header.i=header.d=mill.example@evil.example',
    ANA,
    null,
  ],
  [`mx.google.com; spf=pass smtp.mailfrom=x; ${PASS}`, ANA, null],
  ['mx.google.com; dkim=pass header.i="x header.d=mill.example "@evil.example', ANA, null],
  [`mx.google.com.evil.example; ${PASS}`, ANA, null],
])('reads who signed from %j for %s', (header, from, domain) => {
  // The second header would prove mill.example in every case, so each expected null also shows
  // that only the topmost header is read.
  expect(gmailSignedBy([header, `mx.google.com; ${PASS}`], from)).toBe(domain);
});

describe('the view', () => {
  // Signature and From header agree with each other here, but not with the sender stored in the
  // row.
  const other = { from: 'x@evil.example', authResults: ['mx.google.com; dkim=pass header.d=evil.example'] };
  it.each([
    ['unverified', { authResults: [] }, judged(false)],
    ['unverified', other, judged(false)],
    ['unsorted', {}, judged()],
    ['unsorted', {}, { ...judged(false), triageModel: ADOPTED_TRIAGE }],
    ['suspicious', {}, judged(true)],
    ['suspicious', {}, judged(false, 'untrusted_instruction')],
  ])('holds the images of %s mail against every standing permission', async (alwaysHeld, original, row) => {
    const mail = mailOf(original, row);
    // With no standing permission there is nothing to hold back, so no reason is reported yet.
    expect(await mail.open()).toMatchObject({ alwaysHeld: null, canAlways: false });
    setInboxImageSender(WORKSPACE, ANA, true);
    setInboxAutoImages(WORKSPACE, true);
    expect(await mail.open()).toMatchObject({
      alwaysHeld,
      imagesShown: false,
      document: expect.not.stringContaining('://image/'),
    });
    expect(await mail.open(true)).toMatchObject({
      alwaysHeld: null,
      imagesShown: true,
      imagesWhy: 'clicked',
    });
  });

  it('shows images only on the owner’s word, and reads Gmail once', async () => {
    const mail = mailOf();
    expect(await mail.open()).toMatchObject({ imagesShown: false, canAlways: true, remoteImages: 1 });
    setInboxImageSender(WORKSPACE, ANA, true);
    setInboxImageSender(WORKSPACE, 'b@b.example', true);
    expect(setInboxImageSender(WORKSPACE, ' Ana@Mill.example', true)).toEqual([ANA, 'b@b.example']);
    expect(await mail.open()).toMatchObject({ imagesWhy: 'always', canAlways: false });
    setInboxAutoImages(WORKSPACE, true);
    expect(await mail.open()).toMatchObject({ imagesWhy: 'automatic' });
    // Three openings and one read: a change of permissions leaves the kept mail itself in place.
    expect(mail.read).toHaveBeenCalledOnce();
    // Showing images only puts private addresses into the document. A host is contacted when the
    // proxy is asked for one.
    expect(hosts.requests).toEqual([]);
  });

  it('falls back to text, and says what Gmail could not do', async () => {
    expect(await mailOf({ html: '<br>'.repeat(20_001) }).open()).toEqual({
      kind: 'text',
      text: 'In words',
      sender: ANA,
    });
    // The script leaves no HTML to show and the text is blank once trimmed, so neither fallback
    // remains.
    expect(await mailOf({ html: '<script>1</script>', text: ' ' }).open()).toEqual({ kind: 'none' });
    const mail = mailOf();
    // The failed read keeps nothing, so the second opening asks Gmail again and gets the null that
    // means the message is gone.
    mail.read
      .mockRejectedValueOnce(new Error('Gmail gmail_inbox_original failed: Too busy'))
      .mockResolvedValueOnce(null);
    await expect(mail.open()).rejects.toThrow('Gmail couldn’t give this email: Too busy');
    expect(await mail.open()).toEqual({ kind: 'gone' });
    await expect(openInboxEmailLink('file:///etc/passwd')).rejects.toThrow('only web and email links');
  });

  it('refuses a mail of another mailbox, and one forgotten while it was read', async () => {
    const mail = mailOf();
    await expect(mail.open(false, 'other')).rejects.toThrow('isn’t on Work anymore');
    // The call runs up to its first wait before it returns, so the mail is forgotten while the
    // Gmail read is under way.
    const opening = mail.open();
    forgetInboxOriginals();
    await expect(opening).rejects.toThrow('isn’t on Work anymore');
    theMailbox('new@example.com');
    await expect(mail.open()).rejects.toThrow('isn’t on Work anymore');
  });

  it('puts in the images that a mail carries, within bounds, and only what is base64', async () => {
    // The content id matches whatever its case, and the data that is not base64 ends up empty. A
    // hundred uses of the large image would make 130 million characters, so most of them must be
    // left out.
    const inline = [part('Logo', 'QUJD'), part('bad', '"><script>'), part('large', 'A'.repeat(1_300_000))];
    const html = `<img src="cid:logo"><img src="cid:bad">${'<img src="cid:large">'.repeat(100)}`;
    const view = JSON.stringify(await mailOf({ html, inline }).open());
    expect(view.slice(0, 3000)).toMatch(/base64,QUJD\\"><img src=\\"data:image\/png;base64,\\"><img .*AAAA/);
    expect(view.length).toBeLessThan(7_000_000);
  });

  it('lets go of mails when they are too many or too old', async () => {
    // Six such mails exceed the bound by a few bytes because their text counts too, so only five
    // fit. After seven openings the last is still kept, while the first has to be read again.
    const inline = [part('a', 'A'.repeat(KEPT_MAX_BYTES / 6))];
    const mails = Array.from({ length: 7 }, () => mailOf({ html: null, inline }));
    for (const mail of [...mails, mails[6], mails[0]]) await mail?.open();
    expect([mails[6], mails[0]].map((mail) => mail?.read.mock.calls.length)).toEqual([1, 2]);

    // Only the clock moves, and the sweep timer does not fire. Opening another mail runs the sweep
    // inside `keep`, which drops the expired ones.
    vi.setSystemTime(Date.now() + KEPT_LIFETIME_MS + 1);
    onTestFinished(() => void vi.useRealTimers());
    await mailOf().open();
    await mails[0]?.open();
    expect(mails[0]?.read).toHaveBeenCalledTimes(3);
  });
});

describe('the proxy', () => {
  it('fetches an image once, a failing one twice', async () => {
    hosts.routes['/1'] = (_, response) => response.writeHead(500).end();
    const [good = '', bad] = await mailOf({ html: pictures(2) }).imageUrls();
    // Both ask at the same moment and have to share one fetch.
    const [response] = await Promise.all([inboxEmailImageResponse(good), statusOf(good)]);
    expect(response.body).toEqual(PNG);
    expect(response.headers).toMatchObject({
      'Content-Type': 'image/png',
      'Cache-Control': 'no-store',
      'X-Content-Type-Options': 'nosniff',
    });
    // The third try at the failing image is refused without a request, and so is an address
    // altered by a single character.
    for (const url of [bad, bad, bad, `${good}x`, `${good}?a`]) expect(await statusOf(url)).toBe(404);
    expect(await statusOf(good)).toBe(200);
    expect(hosts.requests).toEqual(['shop.example/0', 'shop.example/1', 'shop.example/1']);
  });

  it('keeps a mail within its number of images and its bytes', async () => {
    const { images, bytes, totalBytes } = EMAIL_IMAGE_LIMITS;
    const urls = await mailOf({ html: pictures(images + 1) }).imageUrls();
    expect(urls).toHaveLength(images);
    // With 20 MB for a mail and 5 MB for an image four fit, so two of these six must fail.
    const large = urls.slice(0, totalBytes / bytes + 2);
    for (const n of large.keys())
      hosts.routes[`/${n}`] = (_, response) => response.end(Buffer.concat([PNG], bytes));
    expect((await Promise.all(large.map(statusOf))).filter((status) => status === 404)).toHaveLength(2);
  });

  it.each([
    ['a sender is taken off the list', () => setInboxImageSender('default', 'b@b.example', false)],
    ['automatic images are switched off', () => setInboxAutoImages(WORKSPACE, false)],
    ['the room is forgotten', forgetInboxOriginals],
    ['the room has another account', () => theMailbox('new@example.com')],
  ])('serves nothing more and starts no waiting fetch once %s', async (_, withdraw) => {
    const [served, ...others] = await mailOf({ html: pictures(12) }).imageUrls();
    expect(await statusOf(served)).toBe(200);
    // Of the eleven left, four start at once and seven wait. The withdrawal comes before any of
    // them is answered, so the hosts see five requests in all.
    const underWay = Promise.all(others.map(statusOf));
    withdraw();
    expect(await statusOf(served)).toBe(404);
    expect(new Set(await underWay)).toEqual(new Set([404]));
    expect(hosts.requests).toHaveLength(1 + EMAIL_IMAGE_LIMITS.parallel);
  });

  it('does not keep a document whose images were withdrawn while it was made', async () => {
    const mail = mailOf();
    // With the plain document already kept, the next opening goes straight to making the one with
    // images, and the revocation falls into that step.
    await mail.open();
    const making = mail.imageUrls();
    setInboxImageSender(WORKSPACE, ANA, false);
    expect(await statusOf((await making)[0])).toBe(404);
    // The outdated document was not kept, so this opening makes a new one with addresses that
    // answer.
    expect(await statusOf((await mail.imageUrls())[0])).toBe(200);
  });
});
