/*
 * Opens the app's screens one after another, first empty and then with work in them, and holds
 * each to the same standard: finished loading, accessible, no sideways scrolling, no errors in the
 * console. `openAll` collects the places from the navigation itself, so a new entry is covered
 * without a change here. `open` goes there by keyboard and hands over to `expectSound`. Errors
 * gather in `complaints` from before the sign-in and are never cleared, so an early one also fails
 * the checks that follow.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { addKnowledgeDoc } from '#main/knowledge/index.ts';
import { addCard } from '#main/rooms/cards/store/cards.fixture.ts';
import { addRoom } from '#main/rooms/definitions/room.fixture.ts';
import { DEFAULT_WORKSPACE_ID as workspaceId } from '#shared/workspace.ts';
import { callFromPage } from '../support/callFromPage.ts';
import { expectAccessible } from '../support/expectAccessible.ts';
import { openScreen } from '../support/openScreen.ts';
import { answerFriendly } from '../support/standIns/friendlyAnswer.ts';
import { startModelStandIns, type ModelStandIns } from '../support/standIns/modelStandIns.ts';
import { testApp, type TestApp } from '../support/testApp.ts';

/** There are many screens, and machines are busy. */
const patiently = { timeout: 600_000 };
/**
 * These selectors serve both to list the places and to find the link to press.
 */
const RAIL = 'nav[aria-label=Main]';
const SECTIONS = 'nav[aria-label=Settings]';
/** Reached from a screen, not from the rail. */
const FURTHER = ['/?view=chat', '/playbooks/new', '/playbooks/automations', '/operations', '/programs/gone'];

let models: ModelStandIns;
let app: TestApp;
const complaints: string[] = [];

beforeAll(async () => {
  models = await startModelStandIns({ answer: answerFriendly });
  const baseUrls = Object.entries(models.env).filter(([name]) => name.endsWith('_BASE_URL'));
  // Started signed out, so that the listeners below are in place before the first signed-in screen
  // loads.
  app = await testApp({ env: Object.fromEntries(baseUrls) });
  app.page.on('console', (message) => message.type() === 'error' && complaints.push(message.text()));
  app.page.on('pageerror', (error) => complaints.push(String(error)));
  await app.signIn();
  await app.page.setViewport({ width: 900, height: 600 });
  // A link under the pointer has no address.
  await app.page.mouse.move(890, 590);
});

afterAll(async () => {
  await app.stop();
  await models.stop();
});

/**
 * Returns plain addresses rather than elements, because the list is walked while the page keeps
 * changing.
 */
const placesIn = (list: string) =>
  app.page.$$eval(`${list} a`, (links) => links.map((link) => link.getAttribute('href') ?? ''));

/**
 * Waits until there is content and nothing is marked busy; a check on a half-loaded screen would
 * prove little.
 */
async function expectSound(place: string): Promise<void> {
  await app.page.waitForFunction(
    () => document.querySelector('main, h1') && !document.querySelector('[aria-busy=true]'),
  );
  await expectAccessible(app.page);
  // Looks at the page as a whole and at elements in `main` that may scroll sideways. One pixel of
  // slack allows for rounding: at a width of 900, content of 901 passes and 902 is reported, with
  // the start of its HTML.
  const sideways = await app.page.$$eval('html, main, main *', (elements) =>
    elements
      .filter(
        (one) => one === document.documentElement || /auto|scroll/.test(getComputedStyle(one).overflowX),
      )
      .filter(({ scrollWidth, clientWidth }) => scrollWidth > clientWidth + 1)
      .map((one) => one.outerHTML.slice(0, 200)),
  );
  // The place stands on both sides so that a failure names the screen it happened on.
  expect({ place, sideways, complaints }).toEqual({ place, sideways: [], complaints: [] });
}

/** By keyboard alone: the place opens, and the next Tab is in it. */
async function open(list: string, place: string): Promise<void> {
  const { page } = app;
  // Quoted as a string because addresses may hold characters such as "?" and "=" that a bare
  // attribute value does not allow.
  const link = `${list} a[href=${JSON.stringify(place)}]`;
  await page.waitForSelector(link);
  const name = await page.$eval(link, ({ textContent }) => textContent);
  // Gives null after ten seconds instead of throwing, which lets the loop below press the link
  // again.
  const isOpen = () =>
    page
      .waitForFunction(
        (places, address, text) => {
          const current = document.querySelector(`${places} [aria-current=page]`);
          // Its text may count what waits, which is read meanwhile.
          return current?.getAttribute('href') === address || current?.textContent === text;
        },
        { timeout: 10_000 },
        list,
        place,
        name,
      )
      .catch(() => null);
  // The place before may settle its address late, and takes the focus with it once more.
  do {
    await page.focus(link);
    await page.keyboard.press('Enter');
  } while (!(await isOpen()));
  await expectSound(place);
}

async function openAll(): Promise<void> {
  const { page } = app;
  for (const place of await placesIn(RAIL)) {
    await open(RAIL, place);
    // One Tab from a freshly opened place must land outside the rail. If the focus had stayed on
    // the link, the next Tab could stop at its neighbour.
    await page.keyboard.press('Tab');
    const isInRail = await page.evaluate(() => !!document.activeElement?.closest('nav[data-places]'));
    expect({ place, isInRail }).toEqual({ place, isInRail: false });
  }
  // The list of sections can be read only once the settings are open.
  await open(RAIL, '/settings');
  for (const section of await placesIn(SECTIONS)) await open(SECTIONS, section);
}

test('every place opens by keyboard, is accessible and complains of nothing', patiently, async () => {
  await openAll();
  for (const path of FURTHER) {
    await openScreen(app.page, path);
    await expectSound(path);
  }
});

// Builds on the same app and store as the test before, which saw the screens without this content.
// Some of it is written directly to the store, the rest through the page's own calls.
test('and so it does with work in it', patiently, async () => {
  const room = addRoom();
  addCard(workspaceId, room.programId, { title: 'Renew the lease?' });
  addKnowledgeDoc({ workspaceId, title: 'Warranty', content: 'Lit signs are covered for 3 years.' });
  await callFromPage(app.page, 'mutation', 'solutionPacks.install', { workspaceId, packId: 'stock-watch' });
  await callFromPage(app.page, 'mutation', 'todos.create', { workspaceId, title: 'Call the mill' });
  await openScreen(app.page, '/');
  // `openAll` reads the rail once at its start, so the link to the newly installed program has to
  // be there already or its screen would be skipped.
  await app.page.waitForSelector(`${RAIL} a[href="/programs/orders"]`);
  await openAll();
});
