/*
 * One long test in which the owner works on the agent's web page through its live picture. Clicks
 * are converted from page coordinates to points on the canvas, and keys go to the page while the
 * canvas has the focus. The scripted order advances only when the owner signs in or approves, so
 * each step waits for the text that announces it. The shop is local, and its state and the browser
 * session's are read directly.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { browserSession } from '#main/browser/index.ts';
import { storeApiKey } from '#main/models/index.ts';
import { appRouter } from '#main/router/index.ts';
import { BROWSER_VIEWPORT } from '#shared/browser/index.ts';
import { expectAccessible } from '../support/expectAccessible.ts';
import { answerFriendly } from '../support/standIns/friendlyAnswer.ts';
import { startModelStandIns, type ModelStandIns } from '../support/standIns/modelStandIns.ts';
import { offlineShop } from '../support/standIns/offline/shopOrder.ts';
import { SHOP_ACCOUNT, startShop, type Shop } from '../support/standIns/shop.ts';
import { testApp, type TestApp } from '../support/testApp.ts';

let models: ModelStandIns;
let shop: Shop;
let app: TestApp;

beforeAll(async () => {
  shop = await startShop();
  // The address is known only once the shop runs, and it is set before any model request can be
  // answered.
  offlineShop.url = shop.url;
  models = await startModelStandIns({ answer: answerFriendly });
  app = await testApp({
    signedIn: true,
    before: () => storeApiKey('anthropic', 'stand-in-key'),
    env: models.env,
  });
});

afterAll(async () => {
  await app.stop();
  await models.stop();
  await shop.stop();
});

const see = (text: string) =>
  expect.poll(() => app.page.$eval('body', (body) => body.textContent)).toContain(text);
const press = (name: string) => app.page.locator(`::-p-aria([name="${name}"][role="button"])`).click();

/** Clicks a point of the agent's page in its picture. */
async function clickPage(x: number, y: number): Promise<void> {
  // A panel still sliding in would move the canvas between measuring and clicking. Endless
  // animations, such as spinners, are left out because they would never finish.
  await app.page.waitForFunction(() =>
    document.getAnimations().every((animation) => animation.effect?.getTiming().iterations === Infinity),
  );
  const canvas = await app.page.waitForSelector('canvas', { visible: true });
  const box = (await canvas!.boundingBox())!;
  const { width, height } = BROWSER_VIEWPORT;
  // The picture keeps its proportions and is centred, so offsets are taken from the middle. If a
  // page of 1000 by 500 lay in a box of 500 by 500, the scale would be 0.5, and the point 100, 100
  // would land at 50, 175 in the box.
  const scale = Math.min(box.width / width, box.height / height);
  await app.page.mouse.click(
    box.x + box.width / 2 + (x - width / 2) * scale,
    box.y + box.height / 2 + (y - height / 2) * scale,
  );
}

test('the owner signs in for the agent, and later takes the page over, types and hands it back', async () => {
  const { page } = app;
  const { keyboard } = page;
  const { connections } = appRouter.createCaller({});
  await connections.installFromCatalog({
    integrationId: 'browser',
    credentials: { ALLOWED_HOSTS: shop.host },
  });
  await page.locator('textarea[aria-label="What should get done?"]').fill('browser order');
  await keyboard.press('Enter');

  await see('This website needs you to sign in');
  await keyboard.press('Escape');
  // The click hands the keyboard to the page, and Tab then moves to its first field.
  await clickPage(100, 100);
  await keyboard.press('Tab');
  await keyboard.type('a slip');
  // Ctrl is let go first, and must not stay down on the page.
  await keyboard.down('Control');
  // Selects the slip, so that the user name replaces it. With Ctrl still held on the page, the
  // letters that follow would act as shortcuts.
  await keyboard.down('a');
  await keyboard.up('Control');
  await keyboard.up('a');
  await keyboard.type(SHOP_ACCOUNT.username);
  await keyboard.press('Tab');
  await keyboard.type(SHOP_ACCOUNT.password);
  await expectAccessible(page);
  await keyboard.press('Enter');

  await see('Type into "Quantity"');
  await press('Watch live');
  await see('Showing live');
  await press('Type');
  await see('Click "Place order"');
  await press('Click');
  await see('I ordered two toners');

  // The same point is clicked twice. While watching it only brings up a notice; with control it
  // follows the link to the catalog.
  await clickPage(65, 46);
  await see('You are only watching.');
  await press('Take control');
  await see('You have the page');
  await clickPage(65, 46);
  await see(`${shop.url.slice('http://'.length)}/catalog`);
  await press('Enlarge the live view');
  // Waits for the enlarged picture, so that the next click is measured on that canvas.
  await page.waitForSelector('[role=dialog] canvas');
  await clickPage(100, 100);
  await keyboard.press('Tab');
  await keyboard.type('toner');
  await keyboard.press('Enter');
  await expect.poll(() => browserSession.shownState()?.pageUrl).toBe(`${shop.url}/catalog?q=toner`);
  // Escape takes the keyboard back from the page and leaves the view enlarged; Enter then hands
  // control back.
  await keyboard.press('Escape');
  await keyboard.press('Enter');
  await see('Take control');
  expect(browserSession.shownState()).toMatchObject({ control: false, expanded: true });

  await keyboard.press('Escape');
  const edge = await page.waitForSelector('[aria-label="Resize the browser panel"]');
  const dockWidth = () => page.$eval('aside:has(canvas)', (dock) => dock.offsetWidth);
  const before = await dockWidth();
  await edge!.press('ArrowRight');
  // One key press narrows the panel by 32 pixels, for example from 500 to 468.
  await expect.poll(dockWidth).toBe(before - 32);
  await expectAccessible(page);
  await press('Close the live view');
  await page.waitForSelector('canvas', { hidden: true });
});
