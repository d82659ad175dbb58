import { afterAll, beforeAll, expect, test } from 'vitest';
import { storeNamedCredential } from '#main/connections/vault/namedCredentials.ts';
import { getDb, rfpOpportunities } from '#main/db/index.ts';
import { upsertUserProfile } from '#main/knowledge/index.ts';
import { preloadMarkdownConversion } from '#main/lib/index.ts';
import { installSolutionPack, waitForPackConnections } from '#main/packs/installPack.ts';
import { FEDERAL_RFP_PACK } from '#shared/packs/definitions/rfpPacks.ts';
import { RFP_APIS_MCP_ID } from '#shared/rfpSources.ts';
import { expectAccessible } from '../support/expectAccessible.ts';
import { openScreen } from '../support/openScreen.ts';
import { answerFriendly } from '../support/standIns/friendlyAnswer.ts';
import { startModelStandIns } from '../support/standIns/modelStandIns.ts';
import { startRfpStandIns } from '../support/standIns/rfpStandIns.ts';
import { startWebStandIn } from '../support/standIns/web/webStandIn.ts';
import { testApp, type TestApp } from '../support/testApp.ts';

const workspaceId = 'default';
const [SIGNS, BANNERS] = ['Wayfinding signs for the county parks', 'Street banners for the harbour festival'];
const SUMMARY = 'Signs are wanted for the trailheads of the parks, made and installed.';
const DEMAND = 'The contractor shall make and install forty signs at the trailheads of nine parks.';
/**
 * Spread into both notices, so they differ in id, title and text alone, and a difference in how
 * they are treated comes from those.
 */
const listed = { dueIn: 30, naics: '339950', state: 'TX' };
const NOTICES = [
  { ...listed, id: '201', title: SIGNS, text: SUMMARY },
  { ...listed, id: '202', title: BANNERS, text: 'The contractor shall print sixty banners.' },
];

let app: TestApp;
let outside: { stop: () => unknown }[];

beforeAll(async () => {
  const [models, sources, web] = await Promise.all([
    startModelStandIns({ answer: answerFriendly }),
    startRfpStandIns(NOTICES),
    startWebStandIn(),
  ]);
  outside = [models, sources, web];
  // Set before the app starts, so the first search already meets the refusal. The test expects
  // both notices to be listed in spite of it.
  sources.trouble('highergov.api', { status: 403, body: { detail: 'Invalid API key' } });
  const flags = { TAVRIN_OFFLINE: '1', TAVRIN_ROOM_SETUP_INTERVIEW: '0' };
  app = await testApp({ signedIn: true, env: { ...models.env, ...sources.env, ...web.env, ...flags } });
  await app.page.setViewport({ width: 1280, height: 800 });
  await preloadMarkdownConversion();
  upsertUserProfile({
    workspaceId,
    company: 'Lindqvist Signworks',
    profileText: 'We make signs and banners.',
  });
  // Both sources get a key, so the refused one fails by its 403 answer and not for want of a key.
  for (const source of ['govcon.api', 'highergov.api'])
    storeNamedCredential(workspaceId, `mcp:${RFP_APIS_MCP_ID}:${source}`, 'apiKey', `key-of-${source}`);
  installSolutionPack(FEDERAL_RFP_PACK.id, workspaceId);
  await waitForPackConnections(FEDERAL_RFP_PACK, workspaceId);
});

afterAll(async () => {
  await app.stop();
  for (const standIn of outside) await standIn.stop();
});

const WALL = 'aside[aria-label=Wall]';
const card = (title: string) => `${WALL} article[aria-label="${title}"]`;
const eventually = <Value>(read: () => Value | Promise<Value>) => expect.poll(read);
/**
 * Joins the visible text of all matches with line breaks. No match gives an empty string, so a
 * check that text is absent also passes when the element itself is gone.
 */
const textOf = (where: string) =>
  app.page.$$eval(where, (found) => found.map((one) => (one as HTMLElement).innerText).join('\n'));
const see = (text: string, where = WALL) => eventually(() => textOf(where)).toContain(text);
/** By keyboard: a toast may lie over the control. */
async function press(text: string, within = WALL) {
  // The :is() group keeps the scope in front of all three kinds of control. Without it, a comma
  // would let links or menu items outside the scope match.
  const controls = `${within} :is(a, button:enabled:not([aria-disabled]), [role=menuitem])`;
  // Runs inside the page, so it can use nothing from this module but its arguments. It takes the
  // first control in document order that contains the text, and returns false when there is none
  // or when focus did not land.
  const focus = (found: Element[], wanted: string) => {
    const control = found.find((one) => one.textContent.includes(wanted)) as HTMLElement | undefined;
    control?.focus();
    return control === document.activeElement;
  };
  // Retried until the control holds the focus, because Enter goes to whatever is focused at that
  // moment.
  await eventually(() => app.page.$$eval(controls, focus, text)).toBe(true);
  await app.page.keyboard.press('Enter');
}
const showPhase = (label: string) => press(label, '[aria-label=Pipeline]');
/**
 * Keyed by title, which works because the two notices have different titles; rows with equal
 * titles would collapse into one.
 */
const stages = () =>
  Object.fromEntries(
    getDb()
      .select()
      .from(rfpOpportunities)
      .all()
      .map(({ title, stage }) => [title, stage]),
  );

test('from a search with a failing source to a proposal that is submitted and won', async () => {
  const { page } = app;
  await openScreen(page, '/programs/rfp');
  await see('No new opportunities');
  await press('Find opportunities', 'body');
  await see('State/local search did not run', '[aria-label="Last search"]');
  await see(SIGNS);
  await see(BANNERS);
  await press('Search report');
  await see('HigherGov does not accept the API key', '[aria-label="Last search"]');
  await press('All that was weighed');
  // The line break is part of the check: the verdict must stand directly under this title, not
  // merely somewhere in the report.
  await see(`${SIGNS}\nnew · fit`, '[aria-label="Last search"]');
  await expectAccessible(page);

  await press('More', card(SIGNS));
  await press('Open details', '[role=menu]');
  await see(SUMMARY, '[aria-label="Why it was picked"] blockquote');
  await expectAccessible(page);
  await press('Pursue', 'main');
  await see('Draft for me', 'main');

  await press('Opportunities', 'body');
  await see(BANNERS, 'main');
  // Waits until the row has left the list, so that what follows acts on the settled screen. The
  // scope picks the list item by the start of its link's title.
  const pass = async () => {
    await press('Pass', `main li:has(a[title^="${BANNERS}"])`);
    await eventually(() => textOf('main')).not.toContain(BANNERS);
  };
  // Passed, restored and passed again: the second round shows that an undone notice can still be
  // rejected, and leaves the stage that the check below expects.
  await pass();
  await press('Undo', 'body');
  await see(BANNERS, 'main');
  await pass();
  expect(stages()).toMatchObject({ [SIGNS]: 'pursuing', [BANNERS]: 'rejected' });
  await expectAccessible(page);

  await press('RFP room', 'body');
  await showPhase('In progress');
  await press('Draft for me', card(SIGNS));
  await see('Last search', `${WALL} [aria-label=Searches]`);
  await see('Past activity');
  // Read once without polling, since the lines above have waited for the wall's content. Two
  // asterisks would be Markdown shown raw.
  expect(await textOf(WALL)).not.toContain('**');
  // The notice's page cannot be reached, and its listing states no demand, so the owner is asked for its text.
  const answer = await page.waitForSelector('[role=log] [placeholder^="Type your answer"]');
  await answer?.focus();
  // Enters the whole text at once instead of key by key, into the field focused just above.
  await page.keyboard.sendCharacter(`${DEMAND} Each sign must last ten years outdoors.`);
  await press('Send', '[role=log]');
  await press('Work', `${WALL} [role=tablist]`);
  await press('Open proposal', card(SIGNS));
  await see('Compliance Matrix', 'body');
  expect(page.url()).toContain('/artifacts/');

  await page.goBack();
  await see('Mark as submitted', card(SIGNS));
  await press('Mark as submitted', card(SIGNS));
  // The button on the card and the one in the dialog share a label, so the scope is what tells the
  // confirmation from the request.
  await press('Mark as submitted', '[role=alertdialog]');
  await see('No bids in progress');
  await showPhase('Submitted');
  await press('Won', card(SIGNS));
  await press('Record as won', '[role=alertdialog]');
  // Polled because the row may change after the key press returns. The rejected notice is not
  // named here, and toMatchObject lets it pass.
  await eventually(stages).toMatchObject({ [SIGNS]: 'won' });
}, 480_000);
