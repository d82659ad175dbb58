/*
 * Lets the agent place an order with a sign-in saved beforehand, while the owner approves single
 * steps. Each approval first checks that the shop has received nothing, so the order can only
 * follow from the last click. At the end the page and the recorded model requests are searched for
 * the password.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { storeApiKey } from '#main/models/index.ts';
import { appRouter } from '#main/router/index.ts';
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

const shown = () => app.page.$eval('body', ({ textContent }) => textContent);

async function approve(title: string, button: string): Promise<void> {
  // Waiting for the title matters because two of the approvals have a button of the same name.
  await expect.poll(shown).toContain(title);
  expect(shop.orders).toEqual([]);
  await app.page.locator(`::-p-aria([name="${button}"][role="button"])`).click();
}

test('an agent orders in the shop with a saved password, and the owner approves the last button', async () => {
  const { connections } = appRouter.createCaller({});
  await connections.installFromCatalog({
    integrationId: 'browser',
    credentials: { ALLOWED_HOSTS: shop.host },
  });
  // Saved before the task begins, so the test goes through without the owner typing the password.
  await connections.saveBrowserSignIn({ site: shop.host, ...SHOP_ACCOUNT });

  await app.page.locator('textarea[aria-label="What should get done?"]').fill('browser order');
  await app.page.keyboard.press('Enter');
  await approve('Type into "Email"', 'Type');
  await approve('Type into "Quantity"', 'Type');
  await approve('Click "Place order"', 'Click');
  await expect.poll(shown).toContain('I ordered two toners and downloaded the receipt.');

  expect(shop.orders).toHaveLength(1);
  // The pattern leaves 1 to 24 characters open in the middle, so the password is also found where
  // JSON has escaped some of them.
  expect((await shown()) + JSON.stringify(models.requests)).not.toMatch(/t0p.{1,24}secret/);
});
