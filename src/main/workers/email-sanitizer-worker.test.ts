/*
 * Tests the email sanitizer through its real worker thread, and the check of links directly. One
 * worker serves all tests, and the sanitize helper sends it a mail and waits for the answer. The
 * hostile samples are also loaded into a browser, which shows whether anything runs or is
 * requested; the other tests compare the exact markup, counts and error texts.
 */
import { once } from 'node:events';
import { Worker } from 'node:worker_threads';
import { chromium } from 'playwright-core';
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest';
import { quietSwitches } from '#main/platform/window/browserSwitches.ts';
import { emailLinkOf, type EmailHtmlInput, type SanitizerMessage } from '#shared/email/sanitizedHtml.ts';
import { ATTACKS } from './email-sanitizer/attacks.fixture.ts';

let worker: Worker;
let lastId = 0;

beforeAll(async () => {
  worker = new Worker(new URL('./email-sanitizer-worker.ts', import.meta.url));
  // The worker reports ready once its set-up is done. Waiting for it here keeps that message from
  // being taken for the answer to the first mail.
  expect(await once(worker, 'message')).toEqual([{ ready: true }]);
});
afterAll(() => worker.terminate());

/**
 * Calls must not overlap: the helper takes the next message from the worker as its own, so two
 * calls at once would both receive the first answer, and the check of the id would fail for one. A
 * refusal by the sanitizer is thrown as an error. The body is undefined if the body tag bears
 * attributes.
 */
async function sanitize(html: string, more: Partial<EmailHtmlInput> = {}) {
  worker.postMessage({ id: ++lastId, input: { html, ...more } });
  const [answer] = (await once(worker, 'message')) as [Exclude<SanitizerMessage, { ready: true }>];
  expect(answer.id).toBe(lastId);
  if (!answer.ok) throw new Error(answer.error);
  return { ...answer.result, body: /<body>([^]*)<\/body>/.exec(answer.result.document)?.[1] };
}

test('in a real browser nothing runs and nothing is fetched, even without policy and sandbox', async () => {
  const browser = await chromium.launch({
    executablePath: process.env.TAVRIN_BROWSER ?? '/usr/bin/chromium',
    args: quietSwitches(),
  });
  onTestFinished(() => browser.close());
  const page = await browser.newPage();
  const fetched: string[] = [];
  // Each request is noted and then aborted, so no server has to exist at the addresses used.
  await page.route('**/*', (route) => {
    fetched.push(route.request().url());
    return route.abort();
  });
  /** Shows each document in a frame, and tells what ran and what could still act. */
  const show = (documents: string[]) =>
    page.evaluate(async (sources) => {
      const ran: string[] = [];
      // The frames share the page's origin, so the samples can reach this list as top.ran and the
      // page can look into their documents.
      Object.assign(window, { ran });
      const frames = sources.map((srcdoc) => Object.assign(document.createElement('iframe'), { srcdoc }));
      document.body.replaceChildren(...frames);
      await Promise.all(
        frames.map((frame) => new Promise((loaded) => frame.addEventListener('load', loaded))),
      );
      // Also finds what has not acted yet but could, such as a handler that waits for a click or a
      // link that does not begin with http.
      const active = frames
        .flatMap((frame) => [...(frame.contentDocument?.querySelectorAll('*') ?? [])])
        .filter(
          (element) =>
            element.matches('script, iframe, object, form, svg, math, [href]:not([href^=http]), img[src]') ||
            element.getAttributeNames().some((name) => /^on|^data-tavrin-src/.test(name)),
        );
      return { ran, active: active.map((element) => element.outerHTML) };
    }, documents);

  // The index goes into both the script and the address, so a failure tells which sample caused
  // it.
  const attacks = ATTACKS.map((attack, index) =>
    attack.replaceAll('RUN', `top.ran.push(${index})`).replaceAll('FAR', `http://127.0.0.1:59/${index}`),
  );
  // The policy tag is taken out again, so the cleaned markup has to pass without its help.
  const cleaned: string[] = [];
  for (const attack of attacks)
    cleaned.push((await sanitize(attack)).document.replace(/<meta http-equiv[^>]*>/, ''));
  expect(await show(cleaned)).toEqual({ ran: [], active: [] });
  // Taking the picture makes the browser render the page, which gives styles their chance to
  // request something before the list is checked.
  await page.screenshot({ fullPage: true });
  expect(fetched).toEqual([]);

  // The judge does notice both.
  expect((await show(attacks.slice(0, 1))).ran).toEqual([0]);
  await show(['<p style="background:url(http://127.0.0.1:59/style)">x']);
  // Polled, because a background may be requested only after the frame has loaded.
  await expect.poll(() => fetched).toContain('http://127.0.0.1:59/style');
});

// Each pair is a mail and the exact body it must become. The last sheet is 210,000 characters long
// and comes out empty, while its element and the text before it stay.
test.each([
  ['<form>Text<button>Buy</button><select><option>A</select></form>', 'Text'],
  ['<a href="ftp://a.example" target="_top" name="n">x</a>', '<a>x</a>'],
  [
    '<a href="HTTPS://A.example" title="Your bank">x</a>',
    '<a href="https://a.example/" title="https://a.example/" target="_blank" rel="noopener noreferrer">x</a>',
  ],
  [
    `<p style="background:url('a)b') red;behavior:x;top:url(a;b:c">`,
    '<p style="background:none red;x-behavior:x;top:none"></p>',
  ],
  ['x<style><!-- p{color:red}/* a */ --></style>', 'x<style>  p{color:red}   </style>'],
  [`x<style>${'p{}'.repeat(70_000)}</style>`, 'x<style></style>'],
])('what stays of mail %#', async (html, body) => {
  expect(await sanitize(html)).toMatchObject({
    body,
    document: expect.stringMatching(
      /^<!doctype html><html><head><meta charset="utf-8"><meta http-equiv="Content-Security-Policy" content="default-src 'none';/,
    ),
  });
});

test('images are shown, proxied, held or dropped', async () => {
  const png = 'data:image/png;base64,AAAA';
  const proxied = `tavrin-email-image://image/${'a'.repeat(16)}/${'b'.repeat(16)}`;
  const html = [
    '<img src="https://t.example/1" width="1"><img src="https://t.example/2" style="max-height: 2px">',
    '<b style="color:red; opacity:0.0"><i><img src="https://t.example/3"></i></b>',
    '<img src="https://A.example/a" width="5000" alt=" Logo "><img src="https://a.example/a" style="opacity:0.5">',
    '<picture><img src="https://a.example/b"></picture><img src="cid:Part%401"><img src="cid:drawing">',
    '<img src="https://me:pw@a.example/c">',
  ].join('');
  // Three images count as pixels: width 1, max-height 2px, and one inside an element of opacity
  // 0.0. Four are blank: both copies of /a, whose proxy address is one character short, the SVG
  // part and the address with a password. The width of 5000 is capped at 2000px, and the two
  // copies of /a appear once in remote. The part "Part%401" is found as "pART@1" because ids are
  // decoded and compared without regard to case.
  expect(
    await sanitize(html, {
      inline: { 'pART@1': png, drawing: 'data:image/svg+xml;base64,AAAA' },
      imageUrls: { 'https://a.example/a': proxied.slice(0, -1), 'https://a.example/b': proxied },
    }),
  ).toMatchObject({
    body: [
      '<b style="color:red; opacity:0.0"><i></i></b><span data-tavrin-image-off="" style="width:2000px">Logo</span>',
      `<img data-tavrin-src="${proxied}" loading="lazy" decoding="async"><img src="${png}">`,
    ].join(''),
    remote: ['https://a.example/a', 'https://a.example/b'],
    blank: 4,
    pixels: 3,
  });
});

test('a refusal is a sentence, and the next mail is read', async () => {
  await expect(sanitize('</i>'.repeat(20_001))).rejects.toThrow(
    'This email is too large to show as it was sent.',
  );
  for (const html of ['<frameset><frame src=x></frameset>', '<script>x</script>'])
    await expect(sanitize(html)).rejects.toThrow('This email could not be read safely.');
  // One closing tag fewer than in the refused mail above. That it is answered also shows that the
  // worker outlived the refusals.
  expect((await sanitize(`x${'</i>'.repeat(20_000)}`)).body).toBe('x');
});

// Pairs of a raw link and what it must become, null being a refusal. In the long mailto the emoji
// is two UTF-16 units and only the first fits within 1,000, so the half left over is written as
// the replacement character. Unknown fields such as attach are dropped, while an encoded line
// break refuses the whole link.
test.each([
  [" https://a.example/it's ", 'https://a.example/it%27s'],
  ['https://a.example/?q=`x`', null],
  [
    'mailto:a@b.co,%20c@d.co?Subject=Hi%20there&attach=/etc/passwd',
    'mailto:a@b.co,c@d.co?subject=Hi%20there',
  ],
  ['mailto:a@b.co?cc=x+y@b.co&bcc=c@d.co,bad', 'mailto:a@b.co?cc=x%2By%40b.co'],
  [`mailto:?body=${'a'.repeat(999)}😀`, `mailto:?body=${'a'.repeat(999)}%EF%BF%BD`],
  ...['', '/a', 'file:///a', 'mailto:', 'mailto:%ff@b.co', 'mailto:a@b.co%0Abcc:c@d.co'].map((raw) => [
    raw,
    null,
  ]),
])('link %#', (raw, link) => expect(emailLinkOf(raw)).toBe(link));
