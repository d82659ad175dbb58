import { fileURLToPath } from 'node:url';
import { build, type Rolldown } from 'vite';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { addLine } from '#main/programs/inbox/ledger/ledger.fixture.ts';
import { ATTACKS } from '#main/workers/email-sanitizer/attacks.fixture.ts';
import { expectAccessible } from '../support/expectAccessible.ts';
import { connectGmail } from '../support/standIns/gmail/connectGmail.ts';
import { GmailStandIn } from '../support/standIns/gmail/gmailStandIn.ts';
import { useImageHosts } from '../support/standIns/imageHosts.ts';
import { testApp, type TestApp } from '../support/testApp.ts';

const VIEW = new URL('../../src/renderer/programs/inbox/email/showEmails.fixture.tsx', import.meta.url);

const hosts = useImageHosts();
const gmail = new GmailStandIn();
/** What the browser set out to load, whether or not a policy then stopped it. */
const asked: string[] = [];
let app: TestApp;

beforeAll(async () => {
  await gmail.start();
  app = await testApp({ env: { ...gmail.env, TAVRIN_OFFLINE: '1' } });
  await connectGmail();
  // The bundle stays in memory and is read from the build's output. It is one self-contained
  // function because it is evaluated as a plain script, and `process.env.NODE_ENV` is replaced
  // because a browser has no `process`.
  const [bundle] = (await build({
    configFile: false,
    logLevel: 'error',
    define: { 'process.env.NODE_ENV': '"development"' },
    build: {
      write: false,
      minify: false,
      lib: { entry: fileURLToPath(VIEW), formats: ['iife'], name: 'view' },
    },
  })) as Rolldown.RolldownOutput[];

  // The real page with its policy and its bridge, and the mail view in place of the screens.
  const session = await app.page.createCDPSession();
  await session.send('Network.enable');
  // The block must be in place before the reload, or the app's own screens would start as well.
  await session.send('Network.setBlockedURLs', { urls: ['*/assets/*.js'] });
  await app.page.reload();
  await app.page.evaluate(bundle!.output[0].code);
  // Listening starts after the reload and the view's script, so `asked` leaves out the page's own
  // start.
  session.on('Network.requestWillBeSent', ({ request: { url } }) => {
    if (!url.startsWith('https://app.tavrin.invalid/assets/')) asked.push(url);
  });
});
afterAll(async () => {
  await app.stop();
  gmail.stop();
});

async function show(...mails: string[]) {
  const from = 'Ana Ruiz <ana@mill.example>';
  // Each mail is received first, since its ledger line needs the message id; the row ids keep the
  // order of the mails.
  const rowIds = mails.map(
    (html) => addLine({ id: gmail.mailbox.receive({ from, html, text: 'Plain' }).id, from }).id,
  );
  await app.page.evaluate(`showEmails(${JSON.stringify(rowIds)})`);
}
/**
 * Reads a property, not an HTML attribute, from each match in all the frames. A frame whose
 * document cannot be reached adds nothing to the list.
 */
const inFrames = (selector: string, attribute: string) =>
  app.page.$$eval(
    'iframe',
    (frames, query, name) =>
      frames.flatMap(({ contentDocument }) =>
        [...(contentDocument?.querySelectorAll(query) ?? [])].map((found): unknown =>
          Reflect.get(found, name),
        ),
      ),
    selector,
    attribute,
  );
const see = (text: string) => app.page.locator(`::-p-text(${text})`).wait();

test('hostile mail runs no script, loads nothing and leads nowhere', async () => {
  const address = app.page.url();
  await show(
    ...ATTACKS.map((attack) =>
      attack.replaceAll('RUN', 'top.ran=1').replaceAll('FAR', `${hosts.origin}/far`),
    ),
  );
  const shown = async () =>
    (await inFrames('body', 'textContent')).filter((text) => String(text).includes('Hello'));
  // Waiting until every mail is on show keeps the empty results below from passing merely because
  // nothing was drawn.
  await expect.poll(shown).toHaveLength(ATTACKS.length);
  for (const frame of await app.page.$$('iframe')) {
    await frame.evaluate(async (element) => {
      // Scrolling gives lazily loaded content its chance to load, and the clicks give links and
      // handlers theirs.
      element.scrollIntoView();
      for (const part of element.contentDocument!.querySelectorAll('a, details, p'))
        part.dispatchEvent(new MouseEvent('click', { bubbles: true, cancelable: true }));
      await new Promise(requestAnimationFrame);
    });
  }

  expect(await app.page.evaluate('window.ran')).toBeUndefined();
  expect({ asked, reached: hosts.requests, opened: app.opened }).toEqual({
    asked: [],
    reached: [],
    opened: [],
  });
  expect(app.page.url()).toBe(address);
});

test('images load on the owner’s click, for that mail only, and from no private address', async () => {
  const sources = [
    'http://shop.example/logo',
    `${hosts.origin}/port`,
    'http://169.254.169.254/written',
    'http://router.example/resolved',
    'http://rerouted.example/connected',
    'http://shop.example/to/http://127.0.0.1/redirected',
  ];
  const html = `<h2>Autumn flours</h2><p><a href="https://mill.example/offer">See the offer</a></p>
    ${sources.map((source) => `<img src="${source}" width="60" height="60" alt="Flour">`).join(' ')}
    <img src="http://shop.example/tracker" width="1" height="1">`;
  await show(html);
  await expect.poll(() => inFrames('h2', 'textContent')).toEqual(['Autumn flours']);
  await expectAccessible(app.page);
  expect(hosts.dialled).toEqual([]);

  await app.page.locator('button::-p-text(Show images)').click();
  await see('Some images could not load.');
  // Those that failed have lost their source again.
  await expect.poll(() => inFrames('img[src]', 'naturalWidth')).toEqual([1]);
  // The host named by a port, the bare address and `router.example` are refused before any
  // connection. `rerouted.example` is dialled but gets no request. `shop.example` is dialled
  // twice, for the logo and for the redirect, whose target is not followed; a third time would
  // mean the one-pixel tracker was loaded.
  expect(hosts.dialled.toSorted()).toEqual(['rerouted.example', 'shop.example', 'shop.example']);
  expect(hosts.requests.toSorted()).toEqual([
    'shop.example/logo',
    'shop.example/to/http://127.0.0.1/redirected',
  ]);
  // Pictures reach the page through the app's own scheme, so the browser itself asks no outside
  // host for them.
  expect(asked.filter((url) => !url.startsWith('tavrin-email-image:'))).toEqual([]);

  await (await (await app.page.$('iframe'))!.contentFrame()).click('a');
  await expect.poll(() => app.opened).toEqual(['https://mill.example/offer']);

  // The same HTML arrives as a new mail, so the earlier click must not count for it, and the
  // number of dialled hosts stays at three.
  await show(html);
  await see('Images are hidden');
  expect(hosts.dialled).toHaveLength(3);
});
