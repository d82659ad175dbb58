/*
 * Drives ConnectionsView in a browser with prepared answers to its procedures, and checks both
 * what the owner sees and what was sent. `open` renders the view and returns `sent`, which gives
 * the inputs that a procedure received; `press`, `see` and `choose` act and look as the owner
 * would. The `rows` array plays the stored connections: `create` adds to it, `list` reads it, and
 * a test can inspect or change it from outside. Where a call is expected, a text on the page is
 * awaited before the inputs are compared.
 */
import { expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { renderInWindow } from '#renderer/testing/renderInWindow.tsx';
import { configOf, type CatalogEntry } from '#shared/integrationTemplate.ts';
import { ConnectionsView } from './ConnectionsView.tsx';

/**
 * The id doubles as the name, so the card of 'browser' has the button 'Install browser'. `more`
 * comes last and overrides the defaults.
 */
const entry = (id: string, more: Partial<CatalogEntry> = {}): CatalogEntry => ({
  id,
  name: id,
  description: '',
  skill: 'custom',
  trust: 'verified',
  permissions: { network: true },
  ...more,
});
const oauth = { authUrl: '', tokenUrl: '', scopes: '', tokenField: 'TOKEN' };
const pages = entry('Pages', { kind: 'remote', remoteUrl: 'https://pages.example/mcp', trust: 'community' });
const chat = entry('Chat', { credentialFields: [{ key: 'TOKEN', label: 'Bot token', required: true }] });
/**
 * One entry for each way to install: a remote sign-in, a key, nothing to ask, a built-in client,
 * the owner's client, a device code and the server's own tool. The order counts, as a test below
 * takes Mail by its index 3.
 */
const catalog = [
  pages,
  chat,
  entry('browser'),
  entry('Mail', { oauth, hasEmbeddedOAuth: true }),
  entry('Post', { oauth }),
  entry('Office', { oauth: { ...oauth, deviceCodeUrl: 'https://office.example' }, hasEmbeddedOAuth: true }),
  entry('Notes', { kind: 'server-auth', serverAuth: { toolName: 'login' } }),
];

/**
 * A connected row whose config is derived from the entry, so that the view can match the two. The
 * id 'old' tells it from the 'new-' ids that `create` gives out.
 */
const row = (of: CatalogEntry, more = {}) => ({
  id: 'old',
  name: of.name,
  status: 'connected',
  toolCount: 2,
  config: configOf(of),
  grantedPermissions: of.permissions,
  ...more,
});

async function open(rows: object[] = [], answers: Record<string, (input: unknown) => unknown> = {}) {
  // These need only succeed, so they share an empty answer. Answers of the test are spread last
  // and replace them.
  const done = ['configure', 'installFromCatalog', 'startOAuth', 'startRemoteOAuth', 'startEmbeddedOAuth'];
  const all = {
    ...Object.fromEntries(done.map((name) => [name, () => ({})])),
    catalog: () => catalog,
    // A new array each time, so a row that is pushed later does not alter a list that was already
    // given out.
    list: () => [...rows],
    getStats: () => null,
    getSetup: () => ({ values: {}, storedKeys: ['TOKEN'], clientId: null }),
    create(input: unknown) {
      // The length is read before the push, so the first row in an empty list becomes 'new-0', the
      // id that several tests expect.
      rows.push({ id: `new-${rows.length}`, toolCount: 0, ...(input as object) });
      return rows.at(-1);
    },
    ...answers,
  };
  // Tests name the procedures without their prefix; it is added here, and in `sent` for the
  // comparison.
  const { main } = await renderInWindow(<ConnectionsView />, {
    answers: Object.fromEntries(Object.entries(all).map(([name, answer]) => [`connections.${name}`, answer])),
  });
  const sent = (name: string) =>
    main.calls.filter(({ path }) => path === `connections.${name}`).map(({ input }) => input);
  return { sent };
}

/**
 * `exact` keeps 'Install' from matching 'Install Chat' as well. Waiting for the button to be idle
 * lets a second press come after the first attempt has ended.
 */
async function press(name: string) {
  const button = page.getByRole('button', { name, exact: true });
  await expect.element(button).not.toHaveAttribute('aria-busy');
  await button.click();
}
/**
 * Takes the first match, as a message can stand in a toast and on the page at the same time.
 */
const see = (text: string) =>
  expect.element(page.getByText(text, { exact: false }).first()).toBeInTheDocument();
async function choose(name: string, item: string) {
  await press(`More for ${name}`);
  await page.getByRole('menuitem', { name: item }).click();
}

test.each([
  ['browser', 'installFromCatalog'],
  ['Pages', 'startRemoteOAuth'],
  ['Mail', 'startEmbeddedOAuth'],
])(
  '%s is installed with one press, and a second try after a failure adds no second row',
  async (name, way) => {
    const rows: object[] = [];
    // Throws at the first call and answers with an empty object from then on, since the one-time
    // implementation goes before the default.
    const failOnce = vi.fn<() => object>().mockReturnValue({});
    failOnce.mockImplementationOnce(() => {
      // Installing from the catalog makes the row itself, even if it then fails. For the two
      // sign-ins the row comes from `create`.
      if (way === 'installFromCatalog') rows.push(row(entry(name), { status: 'error', toolCount: 0 }));
      throw new Error('It was refused');
    });
    const { sent } = await open(rows, { [way]: failOnce });
    await press(`Install ${name}`);
    await see('It was refused');
    await press(`Install ${name}`);
    await see(`${name} connected`);
    expect(rows).toHaveLength(1);
    // Counted together, because a second try can go through 'configure' and not through the first
    // procedure again. Either way it is one call for each press.
    expect([...sent(way), ...sent('configure')]).toHaveLength(2);
  },
);

test.each([pages, catalog[3]!])('$name is removed only when the owner confirms it', async (of) => {
  // What uses the connection has to be named in the question before the owner confirms.
  const uses = { workflows: ['Weekly orders'], rooms: ['Inbox'], jobs: [] };
  const { sent } = await open([row(of)], { delete: () => null, usesOf: () => uses });
  await choose(of.name, 'Remove');
  await see('Weekly orders');
  await press('Cancel');
  await choose(of.name, 'Remove');
  // By now the question was opened twice and cancelled once; neither may delete anything.
  expect(sent('delete')).toEqual([]);
  await press('Remove connection');
  await see(`${of.name} removed`);
  expect(sent('delete')).toHaveLength(1);
});

test('the dialog goes on with the consent, and then asks only for the key', async () => {
  const { sent } = await open();
  await press('Install Chat');
  await press('Grant All & Continue');
  await see('Bot token is required');
  const field = page.getByLabelText('Bot token');
  await expect.element(field).toHaveFocus();
  // The message is tied to the field as its description, so a screen reader that lands on the
  // focused field tells what is missing.
  await expect.element(field).toHaveAccessibleDescription('Bot token is required');
  await page.getByLabelText('Bot token').fill('xoxb');
  await press('Install');
  await see('Chat connected');
  // One call in all: the attempt without a key sent nothing.
  expect(sent('installFromCatalog')).toEqual([{ integrationId: 'Chat', credentials: { TOKEN: 'xoxb' } }]);
});

test('without a client of the application the owner brings one', async () => {
  const { sent } = await open();
  await press('Install Post');
  // The spaces are there to be trimmed: the call at the end carries 'mine'.
  await page.getByLabelText('Client ID').fill(' mine ');
  await press('Grant All & Continue');
  await see('Client ID and Client Secret are required');
  await page.getByLabelText('Client Secret').fill('hush-hush');
  // Its service may show it only once.
  await userEvent.keyboard('{Escape}');
  // The typed secret outlives the closed dialog, as the next lines check, but must not be written
  // to localStorage, which outlasts the window.
  expect(JSON.stringify(localStorage)).not.toContain('hush-hush');
  await press('Install Post');
  await expect.element(page.getByLabelText('Client Secret')).toHaveValue('hush-hush');
  await press('Grant All & Continue');
  await see('Post connected');
  expect(sent('startOAuth')).toEqual([{ id: 'new-0', clientId: 'mine', clientSecret: 'hush-hush' }]);
  await press('Install Post');
  // After a success the kept secret is gone. The card still offers Install, because the created
  // row does not count as connected.
  await expect.element(page.getByLabelText('Client Secret')).toHaveValue('');
});

test('a sign-in that leaves the mail out is told, and can be done again for the same connection', async () => {
  // The keys are scopes that the owner can refuse, and the values finish the sentence 'agents
  // cannot …'.
  const refusable = { 'mail.read': 'read your mail', calendar: 'use your calendar' };
  const mail = entry('Mail', { oauth: { ...oauth, refusable }, hasEmbeddedOAuth: true });
  // This scope is written as a full address and the one added later as a bare name; both have to
  // count as granted.
  const granted = { oauthScopes: ['https://mail.example/auth/calendar'] };
  const rows: object[] = [];
  const { sent } = await open(rows, {
    catalog: () => [mail],
    startEmbeddedOAuth() {
      // Plays the end of the sign-in: the row that `create` made becomes connected, with the
      // scopes granted so far.
      Object.assign(rows[0]!, row(mail, { id: 'new-0', ...granted }));
      return {};
    },
  });
  await press('Install Mail');
  await see('Mail is connected, but agents cannot read your mail');
  await see('Your sign-in does not let agents read your mail.');
  // The second sign-in then finds both scopes, so the warning has to disappear.
  granted.oauthScopes.push('mail.read');
  await press('Reconnect Mail');
  await see('Mail connected');
  await expect.element(page.getByText(/agents cannot|let agents/)).not.toBeInTheDocument();
  // The same id twice: Reconnect signs in for the existing row and makes no second one.
  expect(sent('startEmbeddedOAuth')).toEqual([{ id: 'new-0' }, { id: 'new-0' }]);
});

test('a device code is shown until the provider has it', async () => {
  // Held open by the test, so the code can be looked at while the sign-in is still waiting.
  const granted = Promise.withResolvers<object>();
  await open([], {
    startDeviceOAuth: () => ({ userCode: 'WXYZ-1234', verificationUri: 'https://office.example' }),
    completeDeviceOAuth: () => granted.promise,
  });
  await press('Install Office');
  await press('Grant All & Continue');
  await see('WXYZ-1234');
  granted.resolve({ toolCount: 1 });
  await see('Connected via Office — 1 tool available');
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument();
});

test("a server's own sign-in page is opened", async () => {
  // Replaced so that no real window opens, and so that the address can be read from the call.
  const opened = vi.spyOn(window, 'open').mockReturnValue(null);
  // The address is hard to reach here: an image comes before the text, and angle brackets surround
  // the address within a sentence. It must come out whole, with its query and without the
  // brackets.
  const result = [{ type: 'image' }, { type: 'text', text: 'Go to <https://notes.example/in?a=1> now' }];
  const { sent } = await open([], { callTool: () => ({ result }) });
  await press('Install Notes');
  await see('Browser opened for authentication');
  expect(sent('configure')).toEqual([{ id: 'new-0', credentials: {} }]);
  expect(opened.mock.calls[0]?.[0]).toBe('https://notes.example/in?a=1');
});

test.each([pages, chat])('saving $name untouched keeps its address and its key', async (of) => {
  // The row was granted something else than the entry asks for, so the network permission is
  // marked as new and has to be approved.
  const { sent } = await open([row(of, { grantedPermissions: { exec: true } })]);
  await choose(of.name, 'Edit');
  await see('(new)');
  await press('Approve Changes & Continue');
  await see(`${of.name} reconfigured`);
  // The empty credentials are the point for Chat: `getSetup` reports that TOKEN is stored but
  // gives no value, and an untouched field is not sent, so no blank replaces the key.
  expect(sent('configure')).toEqual([{ id: 'old', config: configOf(of), credentials: {} }]);
});

test('a server of the registry fills the form in, unless it is connected already', async () => {
  const server = (name: string) => ({
    id: name,
    name,
    description: '',
    packages: [{ registry: 'npm', name: `mcp-${name}` }],
    publisher: { name: 'acme' },
  });
  const { sent } = await open([row(chat)], {
    // 'CHAT' differs from the connected Chat only in case and must be left out, so 'maps' remains.
    browseRegistry: () => ({ servers: ['CHAT', 'maps'].map(server) }),
  });
  await press('More servers from the public registry');
  await press('Add maps');
  await expect.element(page.getByText('mcp-CHAT')).not.toBeInTheDocument();
  await press('Connect');
  await see('maps connected');
  // Compares just the command and its arguments; other parts of the input may differ.
  expect(sent('configure')).toMatchObject([{ config: { command: 'npx', args: ['-y', 'mcp-maps'] } }]);
});

test('a sign-in for the browser is saved under its host', async () => {
  const { sent } = await open([row(entry('browser'))], {
    listBrowserSignIns: () => [],
    saveBrowserSignIn: (input) => input,
  });
  await choose('browser', 'Saved sign-ins');
  await page.getByLabelText('Website').fill('https://Shop.example:8443/login');
  await page.getByLabelText('Username').fill(' ada ');
  // Pressed without a password first. The single call expected at the end shows that this attempt
  // sent nothing.
  await press('Save sign-in');
  await see('Password is required');
  await page.getByLabelText('Password', { exact: true }).fill(' pass ');
  await press('Save sign-in');
  await see('Sign-in for shop.example saved');
  expect(sent('saveBrowserSignIn')).toEqual([{ site: 'shop.example', username: 'ada', password: ' pass ' }]);
});

test('an import says when there was nothing in it, and names what it brought', async () => {
  // Taken one by one: the first import brings nothing, the second brings two.
  const imports = [[], ['files', 'notes']];
  const { sent } = await open([], {
    importConfig() {
      const imported = imports.shift() ?? [];
      return { imported, count: imported.length };
    },
  });
  await press('Import');
  // The page has an Import button of its own, so the one in the dialog is looked up within it.
  const dialog = page.getByRole('dialog');
  await dialog.getByRole('textbox').fill('{}');
  await dialog.getByRole('button', { name: 'Import', exact: true }).click();
  await see('There are no connections in this text.');
  // Works only because the empty import left the dialog open.
  await dialog.getByRole('textbox').fill('{"mcpServers":{}}');
  await dialog.getByRole('button', { name: 'Import', exact: true }).click();
  await see('files, notes. Press Connect on each');
  await expect.element(dialog).not.toBeInTheDocument();
  expect(sent('importConfig')).toHaveLength(2);
});
