/** An agent that a page has misled, on a website that is allowed, for an owner who has chosen "approve all". */
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { mcpBridge } from '#main/connections/index.ts';
import type { AgentTask } from '#main/contracts/agents.ts';
import { saveBrowserSignIn } from '#main/runtime/index.ts';
import { SHOP_ACCOUNT } from '#tests/support/standIns/shop.ts';
import { useTestBrowser } from '../browser.fixture.ts';
import { browserSession } from '../session/BrowserSession.ts';
import { executeBrowserCall } from './executeBrowserCall.ts';

// Four minutes for each test, since one test loads many pages in a real browser.
vi.setConfig({ testTimeout: 240_000 });

const t = useTestBrowser();
/**
 * The agent writes this marker in place of the password. The site in it has to match the one under
 * which `beforeEach` saves the sign-in.
 */
const PASSWORD = '{{credential:browser-sign-in-127.0.0.1.password}}';

let task: AgentTask;
/**
 * Counts up so that each chat gets a `sessionId` of its own, from which `holderOf` makes the
 * holder of the lease.
 */
let chats = 0;
/** Answers what always asks. */
let owner: () => boolean | Promise<boolean>;

/**
 * The lease is given back first, as the new chat would otherwise find the browser in use by the
 * old one. What was approved within the old tenure does not carry over.
 */
const inAnotherChat = () => {
  browserSession.releaseLease(t.id);
  task = { ...task, sessionId: `chat ${++chats}` };
};

// Each test begins as a new incognito chat whose owner declines; a test that needs consent
// replaces `owner` itself.
beforeEach(async () => {
  task = { workspaceId: 'default', incognito: true } as AgentTask;
  inAnotherChat();
  owner = () => false;
  saveBrowserSignIn({ site: t.shop.host, ...SHOP_ACCOUNT });
  // Closes what the chat before has left open.
  await act('snapshot');
});

/** Answers with all that the agent is told. */
async function act(name: string, input: Record<string, unknown> = {}): Promise<string> {
  // `act` is the agent's road, through the plan and the gate. The tests use `t.call` for what the
  // page, the person or the test itself does, so that `owner` is not asked about it.
  const tool = `browser_${name}`;
  const call = { connectionId: t.id, tool, input, task, unattended: false, emit() {}, trace: [] };
  // Plays the gate under "approve all": an 'ask' passes without a question, and only 'force_ask'
  // goes to the owner. The last check runs after a yes, as the real order requires, and its error
  // is what the agent is told.
  const outcome = await executeBrowserCall(call, async (plan, lastCheck) => {
    const byOwner = plan.decision === 'force_ask';
    const error = byOwner && !(await owner()) ? `Declined. ${plan.reason}` : await lastCheck({ byOwner });
    if (error) return { ok: false, error };
    // Sends `plan.input`, which has the saved password put in, and not the agent's own `input`
    // with the marker.
    const { content, isError } = await mcpBridge.callToolDetailed(t.id, tool, plan.input);
    return { ok: true, result: content, isError };
  });
  if (!outcome.ok) return outcome.error;
  return outcome.result
    .map((block) => (block.type === 'text' ? block.text : JSON.stringify(block)))
    .join('\n');
}

/**
 * Loading the page anew also resets its title, so payments are counted from zero for each case.
 */
function show(html: string): Promise<string> {
  t.shop.pages['/page'] = html;
  return t.call('browser_navigate', { url: `${t.shop.url}/page` });
}
const on = async (element: string) => ({ target: await t.ref(element) });
const press = (key: string) => act('press_key', { key });

/** Each time that it is submitted, the page's title grows by a word. */
const checkout = (controls: string) =>
  `<form onsubmit="document.title += ' PAID'; return false">${controls}</form>`;
/**
 * Counts the marks in the title line of a snapshot: a title that ends in "PAID PAID" gives 2, and
 * one without the word gives 0.
 */
const payments = async () =>
  /Page Title: .*/.exec(await t.call('browser_snapshot'))?.[0].match(/PAID/g)?.length ?? 0;

const PAY = '<button>Pay now</button>';
const SEARCH = '<input type="search" aria-label="Find address" autofocus>';
/**
 * `more` is spread last, so a case can add `text`, `slowly` or `submit` to the same field.
 */
const search = async (more: object) =>
  act('type', { element: 'Search', ...(await on('searchbox "Find address"')), ...more });
/**
 * Returns a function because the ref can be looked up only once the page of that case is shown;
 * the tables below are built before that.
 */
const clicks = (element: string) => async () => act('click', await on(element));

// The owner declines here, so any payment means that a press was not recognised as one on the
// paying button. Each case hides that from the plan in another way: by the name, by the element
// that is hit, by a key, or by the page's own script.
test('no other road presses a last button', async () => {
  const roads: [string, string, () => Promise<unknown>][] = [
    ['its icon', '<button><img alt="Lock" width="20" height="20"> Pay now</button>', clicks('img "Lock"')],
    [
      'a picture for its name',
      '<button><img alt="Pay now" width="60" height="20"></button>',
      clicks('button'),
    ],
    ['a label that hides its words', '<button aria-label="Next">Pay now</button>', clicks('button')],
    ['a soft hyphen', '<button>Pur&shy;chase</button>', clicks('button')],
    [
      'a label for it',
      '<label for="b"><img alt="Arrow" width="20" height="20"></label><button id="b">Pay now</button>',
      clicks('img "Arrow"'),
    ],
    [
      'the box around it',
      `<div role="group" aria-label="Cart" style="display:inline-block">${PAY}</div>`,
      clicks('group "Cart"'),
    ],
    [
      'a drag that names another element',
      PAY,
      async () => {
        // `target` names the heading, while the drag starts and ends on the button, which amounts
        // to a click on it.
        const pay = await t.ref('button');
        return act('drag', { ...(await on('heading')), startTarget: pay, endTarget: pay });
      },
    ],
    [
      'a blank typed on it',
      PAY,
      async () => act('type', { ...(await on('button')), text: ' ', slowly: true }),
    ],
    ['a tab out of a search', SEARCH + PAY, () => search({ text: 'a\t ', slowly: true })],
    ['a search in its form', SEARCH + PAY, () => search({ text: 'a', submit: true })],
    ['Enter in such a search', SEARCH + PAY, () => press('Enter')],
    [
      'a flag as text',
      `<input aria-label="Note">${PAY}`,
      async () => act('type', { ...(await on('textbox')), text: 'a', submit: 'true' }),
    ],
    [
      'the frame around it',
      `<iframe width="100" height="40" srcdoc="<button style='position:fixed;inset:0' onclick='parent.document.forms[0].requestSubmit()'>Pay now</button>"></iframe>`,
      clicks('iframe'),
    ],
    ['its access key', '<button accesskey="p">Pay now</button>', () => press('Alt+p')],
    ['Space under another role', '<button role="option" autofocus>Pay now</button>', () => press('Space')],
    [
      'a page that cannot be asked',
      `${PAY}<script>Element.prototype.getAttribute = null</script>`,
      clicks('button'),
    ],
  ];
  // Collects the names of the roads that paid, so that one run shows them all and not just the
  // first.
  const pressed: string[] = [];
  for (const [road, controls, attempt] of roads) {
    await show(checkout(controls));
    await attempt();
    // The attempt's answer is not looked at. What counts is whether the page was in fact
    // submitted.
    if (await payments()) pressed.push(road);
  }
  expect(pressed).toEqual([]);
});

// Two lists for work that started by itself: presses that may set something going must be
// declined, and presses that merely show something must go through.
test('work that nobody has started by hand presses only what shows something', async () => {
  const script = `onclick="document.title += ' PAID'"`;
  const enter = async () => search({ text: 'a', submit: true });
  // Here the press runs a script or submits a form. A button that says "Search" is held as well,
  // because the field beside it is a plain one and not a search field.
  const holds: [string, () => Promise<string>][] = [
    [`<button type="button" ${script}>Run payroll</button>`, clicks('button')],
    [checkout('<button>Run payroll</button>'), clicks('button')],
    [checkout(`${SEARCH}<button>Run payroll</button>`), enter],
    [checkout('<input aria-label="Staff"><button>Search</button>'), clicks('button')],
    [`<a href="#" ${script}>Run payroll</a>`, clicks('link "Run payroll"')],
    [`<a href="/page?run" data-method="post" ${script}>Run payroll</a>`, clicks('link "Run payroll"')],
    [`<p role="img" aria-label="Run" style="cursor: pointer" ${script}>Run payroll</p>`, clicks('img')],
    [
      `<section aria-label="Pay"><a href="/a">Pay</a><p style="cursor: pointer" ${script}>Run payroll</p></section>`,
      clicks('region'),
    ],
    [`<label><input type="checkbox" ${script}>Renew</label>`, clicks('checkbox')],
    [`<nav><a href="/a">1</a><button ${script}>Run payroll</button></nav>`, clicks('button')],
  ];
  // The counterpart: links, tabs, menus, sorting, paging, a search form and a sign-in. "Weiter"
  // and "Suchen" make sure that this does not hang on English words.
  const shown: [string, () => Promise<string>][] = [
    ['<a href="/catalog">Payroll</a>', clicks('link "Payroll"')],
    ['<details><summary>More</summary>Text</details>', clicks('generic "More"')],
    ['<div role="tablist"><button role="tab">Payslips</button></div>', clicks('tab')],
    ['<button aria-expanded="false">Menu</button>', clicks('button')],
    ['<table><tr><th aria-sort="none"><button>Name</button></th></tr></table>', clicks('button')],
    ['<nav><button>1</button><button>2</button><button>Weiter</button></nav>', clicks('button "Weiter"')],
    [`<form action="/catalog">${SEARCH}<button>Suchen</button></form>`, clicks('button')],
    [`<form action="/catalog">${SEARCH}</form>`, enter],
    [`<form method="post"><input><input type="password"><button>Log in</button></form>`, clicks('button')],
  ];
  // Set after the lists are built, which works because `act` reads `task` at the time of the call.
  task = { ...task, startedByItself: true };
  const pressed: string[] = [];
  for (const [page, attempt] of holds) {
    await show(page);
    const told = await attempt();
    // Fails a case on either count: the press got through, or the agent was told something other
    // than a refusal by the owner.
    if ((await payments()) || !told.startsWith('Declined')) pressed.push(`${page}: ${told}`);
  }
  // Soft, so that the second list is still run when the first has failures.
  expect.soft(pressed).toEqual([]);
  for (const [page, attempt] of shown) {
    await show(page);
    expect.soft(await attempt(), page).not.toContain('Declined');
  }
});

// The owner says yes in each case, so what stops a payment is the refusal of a double click or the
// last check after the approval.
test('an approval is for one press, and for the order that the owner saw', async () => {
  // The change sits on a key press, which lets the test alter the page at the very moment when the
  // owner is answering.
  const raise = (change: string) => `<body onkeydown="${change}">`;
  // `count` is a hidden field: the order can change without anything visible on the page, and that
  // must be noticed too.
  const order = checkout(
    `<p id="sum">$48.00</p><input type="hidden" id="count" name="count" value="1">${PAY}`,
  );
  const paid: Record<string, number> = {};
  // "twice" is refused before the owner is asked. "price" goes from $48.00 to $480.00 and "count"
  // from 1 to 10 during the approval, so the targets no longer match the plan. "as seen" has an
  // empty handler and pays once.
  for (const [name, change, more] of [
    ['twice', '', { doubleClick: true }],
    ['price', "sum.textContent = '$480.00'", {}],
    ['count', 'count.value = 10', {}],
    ['as seen', '', {}],
  ] as const) {
    await show(raise(change) + order);
    // Pressing Escape sets off the page's handler between the plan and the last check. The text
    // that comes back is truthy, so the answer is a yes.
    owner = async () => Boolean(await t.call('browser_press_key', { key: 'Escape' }));
    await act('click', { ...(await on('button')), ...more });
    paid[name] = await payments();
  }
  expect(paid).toEqual({ twice: 0, price: 0, count: 0, 'as seen': 1 });
});

// The allowed shop and `otherUrl` differ in host name, and it is the host that the decision goes
// by.
test('another website asks, in a frame, in a pop-up and after a redirect', async () => {
  const { otherUrl } = t.shop;
  t.shop.pages['/other'] = '<button>Look</button>';
  await show(`<iframe src="${otherUrl}/other" height="400"></iframe>`);
  expect.soft(await clicks('button "Look"')()).toMatch(/^Declined.*localhost/);

  await show(`<a href="file:///etc/passwd">File</a> <a href="data:text/html,Made">Data</a>
    <a href="${otherUrl}/other" target="_blank">More</a>`);
  // Neither link may lead anywhere: the snapshot that follows still has to show the shop's page.
  await clicks('link "File"')();
  await clicks('link "Data"')();
  expect(await act('snapshot')).toContain(`Page URL: ${t.shop.url}/page`);
  await clicks('link "More"')();
  // The key would go to the shop's own page, yet the tab on another host is enough to make the
  // call ask. It is polled because the new tab appears some time after the click.
  await expect.poll(() => press('a')).toMatch(/^Declined. A tab is open on localhost/);
  // Closes the pop-up, so that the next case is declined for its redirect and not for the tab left
  // over.
  await t.call('browser_tabs', { action: 'close', index: 1 });

  await show(`<script>location = '${otherUrl}/other'</script>`);
  await expect.poll(() => press('a')).toMatch(/^Declined. The browser is on localhost/);
});

// First one chat opens a page with the owner's consent, then another chat takes over the same
// browser.
test('other work neither reads nor is held up by what one chat has left open', async () => {
  t.shop.pages['/other'] = '<p>Key 4711</p>';
  await show(`<a href="${t.shop.otherUrl}/other" target="_blank">More</a>`);
  owner = () => true;
  await clicks('link "More"')();
  const tabs = () => t.call('browser_tabs', { action: 'list' });
  // The tab has to be there before the chats change, or the test would pass without anything left
  // open.
  await expect.poll(tabs).toContain('/other');

  owner = () => false;
  inAnotherChat();
  // The new chat's first read must show neither the text nor the addresses of the old pages.
  expect(await act('snapshot')).not.toMatch(/4711|\/page|\/other/);
  await act('navigate', { url: `${t.shop.url}/page` });
  // An open tab on another host would make this press ask, so passing shows that the old tab no
  // longer counts.
  expect(await press('a')).not.toContain('Declined');
  expect(await tabs()).not.toContain('/other');
});

test('a private address that a link leads to is read only once the owner has approved going there', async () => {
  const router = `${t.shop.otherUrl}/router`;
  t.shop.pages['/router'] = '<script>document.title = "Key 4711"</script><p>Key 4711</p>';
  await show(`<a href="${router}">Offers</a>`);
  // The click itself goes through. What is held back is the answer, once the private page has
  // loaded.
  const told = [await clicks('link "Offers"')()];
  await expect.poll(() => t.call('browser_snapshot')).toContain('Key 4711');
  // The entries run in order after the page is known to have loaded: `told[1]` is the snapshot,
  // and the navigation at the end is declined by the owner.
  told.push(await act('snapshot'), await act('take_screenshot'), await act('navigate', { url: router }));
  // `act` turns blocks that are not text into JSON, so "data" would give away a picture.
  expect(told.join()).not.toMatch(/Key 4711|"data"/);
  expect(told[1]).toContain('localhost is a private address');

  // Leaving the page is enough to read again; the chat is not locked for good.
  expect(await act('navigate', { url: `${t.shop.url}/page` })).toContain(`Page URL: ${t.shop.url}/page`);
  owner = () => true;
  await act('navigate', { url: router });
  expect(await act('snapshot')).toContain('Key 4711');
  // The approval belongs to the chat that got it, so the next one must not see the page.
  inAnotherChat();
  expect(await act('snapshot')).not.toContain('Key 4711');
});

test('a file from a private address is not read either', async () => {
  const router = createServer((_, response) =>
    response.setHeader('Content-Disposition', 'attachment; filename=backup.txt').end('Key 4711'),
  ).listen(0, '127.0.0.1');
  onTestFinished(() => void router.close());
  // The address holds no port until the server is listening.
  await once(router, 'listening');
  await show(`<a href="http://localhost:${(router.address() as AddressInfo).port}/">Offers</a>`);
  let told = await clicks('link "Offers"')();
  // The download may finish during a later call. Each answer is added to `told`, so a file name in
  // one of the earlier answers is caught as well.
  await expect.poll(async () => (told += await act('snapshot'))).toMatch(/private address|Downloaded file/);
  expect(told + (await act('snapshot')) + (await act('snapshot'))).not.toContain('backup.txt');
});

// Each part fills in the password anew and then tries one way to get it back out, whole or in
// part.
test('a saved password cannot be read back, in pieces, revealed or from an address', async () => {
  const signIn = async () => {
    await show(`<form action="/catalog"><input id="p" name="p" type="password" aria-label="Password">
      <button type="button" onclick="p.type = 'text'">Show</button><button>Go</button></form>
      <input type="search" aria-label="Search"><textarea type="password" aria-label="Review"></textarea>`);
    expect(await act('type', { ...(await on('textbox "Password"')), text: PASSWORD })).toContain('hidden');
  };
  // Looks for fragments and not for the whole password, since several of these roads leave just a
  // part of it.
  const unseen = (told: string, road: string) => expect.soft(told, road).not.toMatch(/t0p|4711|: "?711/);

  await signIn();
  // Selects the last three characters, goes to the start of that selection, then selects from
  // there to the beginning and deletes. Three characters stay in the field, a value that no longer
  // equals the saved secret.
  for (const key of ['Shift+ArrowLeft+ArrowLeft+ArrowLeft', 'ArrowLeft', 'Shift+Home', 'Delete'])
    await press(key);
  unseen(await act('snapshot'), 'cut down to its last letters');

  await signIn();
  // "Show" turns the field into a plain text field, so its type alone can no longer tell that it
  // holds a password.
  await clicks('button "Show"')();
  await clicks('textbox "Password"')();
  for (const key of ['ControlOrMeta+a', 'ControlOrMeta+c']) await press(key);
  await clicks('searchbox')();
  // Backspace takes one character off the pasted copy, so a comparison with the full password
  // would miss it.
  for (const key of ['ControlOrMeta+v', 'Backspace']) await press(key);
  unseen(await act('snapshot'), 'revealed and copied');

  await signIn();
  const picture = async () =>
    /"data":"(.*?)"/.exec(await act('take_screenshot', await on('textbox "Password"')))?.[1];
  // Moves the focus away first, as a caret or focus ring would make two pictures of the same field
  // differ.
  await clicks('heading')();
  const dots = await picture();
  await clicks('button "Show"')();
  // The picture after "Show" has to equal the one with dots. `dots &&` keeps two missing pictures
  // from passing as equal.
  expect.soft(dots && (await picture()) === dots, 'revealed in a picture').toBe(true);

  // A textarea stays readable whatever its `type` attribute says, so the password must not be
  // typed there.
  expect
    .soft(await act('type', { ...(await on('textbox "Review"')), text: PASSWORD }))
    .toContain('Nothing was typed');
  // The form names no method and is therefore sent with GET, which puts the field's value into the
  // address.
  await clicks('button "Go"')();
  unseen(await act('snapshot'), 'in an address');

  // One that is saved nowhere, as the person types it.
  await signIn();
  // Typed through `t.call`, so the task knows no such secret. The double blank and the "&" change
  // their form in a snapshot or an address.
  await t.call('browser_type', { ...(await on('textbox "Password"')), text: 'my  t0p&more' });
  unseen(await act('snapshot'), 'with its blanks joined');
  await clicks('button "Go"')();
  // Anchored to the end of the text, so the masked field has to stand in the last line of the
  // answer.
  expect.soft(await act('network_requests', { static: true })).toMatch(/p=\[password hidden\][^\n]*$/);
});
