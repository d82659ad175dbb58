/*
 * Drives a real browser through the bridge, the session and the router's procedures, against a
 * shop that runs locally. Agent actions go through the bridge's tools, a person's through the
 * procedures, and some checks ask the host directly, so that one side's work can be compared with
 * what another side sees. The tests share the fixture's object, whose connection id and shop are
 * filled in before each test. Pages that the shop lacks are put into its page table just before
 * they are opened.
 */
import { existsSync, readdirSync, readFileSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import {
  configureConnection,
  installFromCatalog,
  mcpBridge,
  removeConnection,
} from '#main/connections/index.ts';
import { browserRouter } from '#main/router/browser.ts';
import {
  hashPageText,
  MASKED_PASSWORD,
  WITHOUT_SANDBOX_NOTICE,
  type BrowserInputEvent,
  type BrowserPointer,
  type RecipeStep,
} from '#shared/browser/index.ts';
import { SHOP_ACCOUNT } from '#tests/support/standIns/shop.ts';
import { useTestBrowser } from '../browser.fixture.ts';
import { browserSession } from '../session/BrowserSession.ts';
import { browserAgentDirs, profileDirOf } from './folders.ts';
import { addBrowserAllowedHost, readBrowserSettings } from './settings.ts';

const t = useTestBrowser();

const procedures = browserRouter.createCaller({});
/**
 * A function, as is the next one, because t.id is empty until beforeEach has run and the first
 * test puts another connection there midway.
 */
const host = () => browserSession.hostFor(t.id)!;
const state = () => browserSession.getState(t.id);
const until = <Value>(read: () => Value) => expect.poll(read);
const open = (path: string) => t.call('browser_navigate', { url: t.shop.url + path });
const click = async (element: string) => t.call('browser_click', { target: await t.ref(element) });
const type = async (element: string, text: string) =>
  t.call('browser_type', { target: await t.ref(element), text });

test('an order from the sign-in to the receipt leaves the password in no result and no file', async () => {
  // The field logs what is typed and turns into a plain text field at the first input, so masking
  // cannot go by the type that it has when the page is read.
  t.shop.pages['/loud'] =
    `<input type="password" aria-label="PIN" oninput="console.log(value); type = 'text'">`;
  t.shop.pages['/delivery'] = '<label>Gate code <input type="password"></label>';
  const results = [await open('/loud'), await type('textbox "PIN"', 'pin-4711')];
  results.push(
    await t.call('browser_snapshot', { filename: 'page.yml' }),
    await t.call('browser_console_messages'),
  );

  await open('/order');
  await type('textbox "Email"', SHOP_ACCOUNT.username);
  results.push(await type('textbox "Password"', SHOP_ACCOUNT.password), await t.call('browser_snapshot'));
  await click('button "Sign in"');

  // This field sits in a frame from the shop's other address, so the description must name the
  // frame's URL and not that of the page around it.
  const gate = await t.ref('textbox "Gate code"');
  expect(await browserSession.describeElement(t.id, { ref: gate })).toEqual({
    role: 'textbox',
    name: 'Gate code',
    type: 'password',
    frameUrl: `${t.shop.otherUrl}/delivery`,
  });
  const fields = [
    { name: 'Quantity', type: 'textbox', target: await t.ref('textbox "Quantity"'), value: '3' },
    { name: 'Gate', type: 'textbox', target: gate, value: 'gate-4711' },
  ];
  results.push(await t.call('browser_fill_form', { fields }));
  // The form is filled in the order of its fields, which leaves the focus in the last one.
  expect(await browserSession.describeElement(t.id, { focus: true })).toMatchObject({ name: 'Gate code' });
  // The first result is left out because nothing had been typed when /loud was opened. Each later
  // one has to show the mask, which proves that the secret's place was reached and not just
  // missed.
  for (const result of results.slice(1)) expect(result).toContain(MASKED_PASSWORD);
  expect(results.join()).not.toContain('4711');

  await click('button "Review"');
  await click('button "Place order"');
  expect(t.shop.orders).toEqual([{ item: 'Copy paper', quantity: '3', note: '' }]);
  let said = await click('link "Download receipt"');
  // The notice may come with the click or with a later snapshot, so the texts are added up until
  // it appears.
  await until(async () => (said += await t.call('browser_snapshot'))).toContain(
    '- Downloaded file receipt-1.txt',
  );
  const { root, output } = browserAgentDirs();
  expect(readFileSync(join(output, 'receipt-1.txt'), 'utf8')).toContain('total $18');
  // The snapshot above asked for page.yml, yet the receipt is the only file here: the filename has
  // led to no file in this folder.
  expect(readdirSync(output)).toEqual(['receipt-1.txt']);
  expect(statSync(root).mode & 0o777).toBe(0o700);
  expect(t.notifications).toEqual(state().withoutSandbox ? [WITHOUT_SANDBOX_NOTICE] : []);
  if (process.getuid?.() === 0) expect(state().withoutSandbox).toBe(true);

  // The sign-in outlives the host, but belongs to this connection alone and goes with it.
  await configureConnection({ id: t.id });
  expect(await open('/order')).toContain('New order');
  const first = t.id;
  // From here on the helpers act on the second connection, since they read t.id at each call. It
  // has no allowed websites, which does not matter to calls through the bridge.
  t.id = (await installFromCatalog('browser')).id;
  expect(await open('/order')).toContain('/sign-in');
  // Comes before the files are read, as a browser writes its profile when it ends. The fixture
  // installs a new connection for the next test if it finds no host for t.id.
  await mcpBridge.disconnectAll();
  const files = readdirSync(root, { recursive: true, withFileTypes: true }).filter((file) => file.isFile());
  // In UTF-16 a zero byte follows each plain letter, so a search for the UTF-8 bytes alone would
  // miss a password stored that way.
  const holdsPassword = (content: Buffer) =>
    (['utf8', 'utf16le'] as const).some((encoding) => content.includes(SHOP_ACCOUNT.password, 0, encoding));
  expect(files.filter((file) => holdsPassword(readFileSync(join(file.parentPath, file.name))))).toEqual([]);
  await removeConnection(first);
  expect([first, t.id].map((id) => existsSync(profileDirOf(id)))).toEqual([false, true]);
});

test('the tools do nothing that the policy could not judge, and are described where they act', async () => {
  const offered = mcpBridge.getToolsForConnection(t.id);
  expect(offered.map(({ name }) => name)).toEqual(
    expect.arrayContaining(['browser_click', 'browser_hand_off']),
  );
  expect(offered.find(({ name }) => name === 'browser_snapshot')?.contract.sideEffects).toBe('external_read');
  // Only tool names and the names of their top-level arguments are searched, so a description may
  // still mention one of these words.
  expect(
    JSON.stringify(offered.map(({ name, inputSchema }) => [name, Object.keys(inputSchema.properties ?? {})])),
  ).not.toMatch(/evaluate|run_code|filename|isolatedContext/);

  t.shop.pages['/a'] =
    `<button onclick="confirm('Sure?')">Pay now</button> <a href="/b" target="_blank">More</a>`;
  t.shop.pages['/b'] = '<button>Look</button>';
  // The first calls come together, and share one browser.
  await Promise.all([
    open('/a'),
    host().request('replay', { steps: [], checkpoints: [], allowed: [], actOnAllowed: true }),
  ]);
  // The bridge call returns an error as text, which is why a refusal is looked for in the answer
  // and not caught.
  for (const [tool, args, refusal] of [
    ['browser_evaluate', { function: '() => 1' }, 'not available'],
    ['browser_click', { target: 'button' }, 'Selectors are not accepted'],
    ['browser_fill_form', { fields: [{ name: 'a', type: 'textbox', target: '#a', value: '' }] }, 'Selectors'],
    ['browser_navigate', { url: 'javascript:alert(1)' }, 'Only web pages'],
    ['browser_tabs', { action: 'new', url: 'view-source:file:///etc/passwd' }, 'Only web pages'],
    ['browser_tabs', { action: 'new', isolatedContext: 'other' }, 'cannot be isolated'],
  ] as const) {
    expect(await t.call(tool, args)).toContain(refusal);
  }
  // The cast gets an unknown name past the types. The host replies with an error, so the request
  // rejects with its text and does not wait out the timeout.
  await expect(host().request('nonsense' as 'pages', null)).rejects.toThrow(
    'Unknown control request: nonsense',
  );

  // A pop-up is shown, but the tools stay in their tab.
  const pay = await t.ref('button "Pay now"');
  await click('link "More"');
  await until(() => state().pageUrl).toBe(`${t.shop.url}/b`);
  // The ref was taken before the pop-up opened and still resolves, although the state already
  // reports the pop-up's address.
  expect(await browserSession.describeElement(t.id, { ref: pay })).toMatchObject({ name: 'Pay now' });
  await t.call('browser_tabs', { action: 'select', index: 1 });
  const look = await t.ref('button "Look"');
  expect(await browserSession.describeElement(t.id, { ref: look })).toMatchObject({ name: 'Look' });
  // There is a button on the page, but the word is a selector and not a ref from a snapshot, so
  // nothing may be found.
  expect(await browserSession.describeElement(t.id, { ref: 'button' })).toBeNull();
  await t.call('browser_tabs', { action: 'close' });
  await until(() => state().pageUrl).toBe(`${t.shop.url}/a`);

  // A page with a dialog cannot be asked for its passwords; the result comes all the same.
  expect(await click('button "Pay now"')).toContain('Sure?');
  // An open dialog blocks its page, so it is answered before the screenshot is taken.
  await t.call('browser_handle_dialog', { accept: false });
  const picture = join(browserAgentDirs().output, 'run', '1.jpg');
  await host().request('screenshot', { path: picture });
  expect((await procedures.readScreenshot({ path: picture })).base64).toMatch(/^\/9j\//);

  await t.call('browser_close');
  // Closing the browser leaves its host running: it still answers here, and the next navigation
  // starts a browser again.
  expect(await host().request('status', null)).toEqual({ running: false, pageUrl: null, pageTitle: null });
  expect(browserSession.pageHosts(t.id)).toEqual([]);
  expect(await open('/catalog')).toContain('Catalog');

  // The address is cut down to its host in lower case. Adding that host again finds it in the list
  // and returns the list unchanged.
  expect(addBrowserAllowedHost(t.id, 'https://Mill.example/a')).toEqual([t.shop.host, 'mill.example']);
  expect(addBrowserAllowedHost(t.id, 'mill.example')).toEqual([t.shop.host, 'mill.example']);
  expect(readBrowserSettings(t.id)).toMatchObject({ actOnAllowed: true, liveWhileWorking: false });
});

test('the person watches, signs in during a hand-off, and the agent never reads what they typed', async () => {
  const connectionId = t.id;
  const send = (event: BrowserInputEvent) => procedures.input({ connectionId, event });
  const press = async (key: string, modifiers = 0) => {
    for (const type of ['down', 'up'] as const) await send({ kind: 'key', type, key, modifiers });
  };
  const frames = (await procedures.onFrame({ connectionId }))[Symbol.asyncIterator]();
  // Asked for before the page opens, so that somebody is already waiting when the first picture
  // comes.
  const firstFrame = frames.next();
  await open('/order');
  expect((await firstFrame).value).toMatchObject({
    width: 1280,
    height: 800,
    data: expect.stringMatching(/^\/9j\//),
  });
  await expect(send({ kind: 'text', text: 'a' })).rejects.toThrow('Take control of the page first.');

  let pointer: BrowserPointer | undefined;
  browserSession.onPointer(connectionId, (moved) => (pointer = moved));
  // Nobody waits long for a cursor, so that a busy page may miss it.
  await until(async () => {
    await browserSession.pointTo(connectionId, await t.ref('textbox "Email"'), 0);
    return pointer;
  }).toBeDefined();
  // Kept apart, because the listener replaces pointer at each move. The person's click below goes
  // to this place, the Email field.
  const { x, y } = pointer!;

  // Not awaited here: the promise settles when the hand-off ends, and the sign-in that ends it is
  // still to come.
  const outcome = browserSession.beginHandOff(connectionId, { reason: 'sign_in', message: 'Sign in.' });
  expect(await procedures.state()).toMatchObject({ connectionId, control: true, expanded: true });
  await send({ kind: 'mouse', type: 'click', x, y });
  await until(() => pointer?.press).toMatchObject({ x, y });
  await press('é');
  // Selects everything in the field, with the modifier that the platform uses, so that the
  // username replaces the é. Were it left there, the sign-in would have a wrong name.
  await press('a', process.platform === 'darwin' ? 4 : 2);
  await send({ kind: 'text', text: SHOP_ACCOUNT.username });
  await press('Tab');
  await send({ kind: 'text', text: SHOP_ACCOUNT.password });
  expect(await t.call('browser_snapshot')).not.toContain('4711');
  await press('Enter');

  // No call in this test ends the hand-off. It ends by itself after the sign-in, and takes the
  // person's control with it.
  expect(await outcome).toBe('continued');
  expect(state()).toMatchObject({ control: false, open: false, handOff: null, pageTitle: 'New order' });
  await frames.return?.();
});

test('a replay reads the pages as a recording does, and stops where an agent would have to ask', async () => {
  const goto = (path: string): RecipeStep => ({ op: 'goto', url: t.shop.url + path });
  const named = (role: string, value: string) => ({ by: 'role' as const, role, value });
  // Steps count from 0, so the one checkpoint falls after the last step: four steps give afterStep
  // 3, while ran is 4.
  const replay = (steps: RecipeStep[], stepTimeoutMs = 20_000) =>
    browserSession.replay(t.id, {
      steps,
      checkpoints: [{ afterStep: steps.length - 1 }],
      allowed: [t.shop.host],
      actOnAllowed: true,
      stepTimeoutMs,
    });

  const result = await replay([
    goto('/'),
    { op: 'click', locator: named('link', 'Catalog') },
    { op: 'fill', locator: named('searchbox', 'Search products'), value: 'toner' },
    { op: 'press', value: 'Enter' },
  ]);
  // Read separately from the host, as the measure for the replay: its checkpoint must hold the
  // very same address and text.
  const { url, text } = await host().request('pageText', null);
  expect(text).toMatch(/Catalog\nToner: \$48$/);
  expect(result).toEqual({
    status: 'completed',
    ran: 4,
    finalUrl: url,
    hashes: [{ afterStep: 3, url, text, hash: hashPageText(text) }],
  });

  // The price arrives after 1.5 seconds. A checkpoint read as soon as the page had loaded would
  // hold "Loading…" instead.
  t.shop.pages['/late'] =
    `<p>Loading…</p><script>setTimeout(() => (document.querySelector('p').textContent = 'Toner: $48'), 1500)</script>`;
  expect((await replay([goto('/late')])).hashes).toMatchObject([
    { text: expect.stringMatching(/Toner: \$48$/) as string },
  ]);

  t.shop.pages['/changed'] = `<button>Show and pay</button><input aria-label="Card" placeholder="Search">`;
  // The first two locators do find something, but a button that also says "pay" and a field
  // labelled Card. What is found counts, not what the recipe calls it.
  const stops: [RecipeStep, string, number?][] = [
    [{ op: 'click', locator: named('button', 'Show') }, 'policy'],
    [{ op: 'fill', locator: { by: 'placeholder', value: 'Search' }, value: 'x' }, 'policy'],
    [{ op: 'goto', url: t.shop.otherUrl }, 'policy'],
    [{ op: 'select', locator: named('combobox', 'Item'), value: '[' }, 'failed'],
    [{ op: 'click', locator: named('link', 'Gone') }, 'failed', 100],
    [goto('/order'), 'sign_in'],
  ];
  for (const [step, reason, timeout] of stops) {
    // The first step always succeeds, so one step has run and the stop is at index 1. An undefined
    // timeout takes the default of 20 seconds.
    expect(await replay([goto('/changed'), step], timeout)).toMatchObject({ reason, step: 1, ran: 1 });
  }

  // Left running without await, so that the person takes control in the middle. The replay then
  // resolves with a reason; it does not reject.
  const interrupted = replay([goto('/'), goto('/catalog')]);
  await procedures.setControl({ connectionId: t.id, control: true });
  expect(await interrupted).toMatchObject({ status: 'stopped', reason: 'took_over' });
});
