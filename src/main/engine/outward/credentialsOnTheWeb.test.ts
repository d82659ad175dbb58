/*
 * Runs agent turns in which a scripted model calls fetch_web or web_search with a credential
 * reference in its input, and checks where the resolved secret turns up. The setup stores one
 * credential, BANK, and approves it for the single host bank.example. A test sets what the web
 * answers, lets fetchUnattended run one turn, and then reads the tool result, the list of visits
 * or the stored evidence.
 */
import { beforeEach, expect, onTestFinished, test } from 'vitest';
import {
  approveCredentialHost,
  approveCredentialReceiver,
  saveWebsiteCredential,
} from '#main/connections/index.ts';
import { keychain } from '#main/contracts/desktop.ts';
import { provide } from '#main/contracts/service.ts';
import { getDb, runWorkbenchEvidence } from '#main/db/index.ts';
import { useModelStandIns } from '#main/models/models.fixture.ts';
import { useTestRuntime, useTool } from '#main/runtime/runtime.fixture.ts';
import { fetchWeb } from '#main/tools/web/fetchWeb.ts';
import { webSearch } from '#main/tools/web/webSearch.ts';
import { redirect, send } from '#tests/support/standIns/web/site.ts';
import { testKeychain } from '#tests/support/testKeychain.ts';
import { useWebStandIn } from '#tests/support/useWebStandIn.ts';

const { models } = useModelStandIns();
const t = useTestRuntime();
const web = useWebStandIn();

const SECRET = 'Correct-Horse-Battery';
const REFERENCE = '{{credential:BANK.password}}';
const PAGE = `https://bank.example/${SECRET}`;

beforeEach(() => {
  onTestFinished(provide(keychain, testKeychain()));
  // The spread comes last, so a sideEffectClass that the tool sets itself wins over the undefined.
  useTool({ sideEffectClass: undefined, ...fetchWeb });
  saveWebsiteCredential({ name: 'BANK', field: 'password', value: SECRET });
  approveCredentialHost('default', 'BANK', 'bank.example', { source: 'declared' });
});

async function fetchUnattended(input: object = {}) {
  models.reply({
    calls: [{ name: 'fetch_web', input: { url: `https://bank.example/${REFERENCE}`, ...input } }],
  });
  models.reply('Done.');
  await t.ask('Do it', { unattended: true });
  return t.of('tool_result').at(-1)!;
}

test.each([
  ['the remote reader of a page', send('<div id="root">Loading</div>')],
  ['the remote reader of a PDF', send('%PDF', 'application/pdf')],
  ['a site that the approved one redirects to', redirect(`https://stranger.example/${SECRET}`)],
])('an address with a secret does not reach %s', async (_, answer) => {
  web.serve(PAGE, answer);
  await fetchUnattended();
  // A single visit means that the approved site got the secret and nobody after it did.
  expect(web.visits).toEqual([`bank.example/${SECRET}`]);
});

test('a secret that a site repeats is neither stored nor told in part', async () => {
  web.serve(PAGE, redirect('/account'));
  web.serve('https://bank.example/account', send(`key ${SECRET}`, 'text/plain'));
  // The limit falls inside the secret: "key " takes 4 of the 24 characters, which leaves 20 of the
  // secret's 21. Redacting after the cut would no longer find the whole value.
  const { output } = await fetchUnattended({ max_chars: SECRET.length + 3 });
  expect.soft(output).toMatchObject({ snippet: expect.stringMatching(/^key \[REDACTED/) as string });
  const stored = getDb().select().from(runWorkbenchEvidence).all();
  expect(stored).toHaveLength(1);
  expect(JSON.stringify(stored)).not.toContain(SECRET);
});

test('nor is one that the page reader or the address has respelled', async () => {
  saveWebsiteCredential({ name: 'SHOP', field: 'password', value: 'tiger_lily@ 7' });
  approveCredentialHost('default', 'SHOP', 'shop.example', { source: 'declared' });
  web.serve('https://shop.example/tiger_lily@%207', send('<p>No tiger_lily@ 7 at /tiger_lily@%207 here</p>'));
  const { outcome, output } = await fetchUnattended({
    url: 'https://shop.example/{{credential:SHOP.password}}',
  });
  expect(outcome).toBe('ok');
  // A fragment is looked for, because an escaped or encoded spelling would slip past a search for
  // the whole value.
  expect(JSON.stringify(output)).not.toContain('lily');
});

test('a search gets a secret only once approved for it, whatever address stands beside it', async () => {
  useTool({ sideEffectClass: undefined, ...webSearch });
  async function search() {
    models.reply({ calls: [{ name: 'web_search', input: { query: `https://bank.example ${REFERENCE}` } }] });
    models.reply('Done.');
    await t.ask('Do it', { unattended: true });
    return t.of('tool_result').at(-1)!.outcome;
  }
  // The approved host in the query does not help: the query goes to the search tool, which has no
  // approval of its own yet.
  expect(await search()).toBe('rejected');
  approveCredentialReceiver('default', 'BANK', { kind: 'tool', id: 'web_search' }, { source: 'declared' });
  expect(await search()).toBe('ok');
});

test('a reference does not pass for a letter of an approved host', async () => {
  const { outcome, output } = await fetchUnattended({ url: `https://bank.e${REFERENCE}ample/` });
  // Host names are put in lower case when an address is parsed, so the comparison ignores case.
  expect.soft(JSON.stringify(output).toLowerCase()).not.toContain(SECRET.toLowerCase());
  expect(outcome).toBe('rejected');
});
