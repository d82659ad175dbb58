/*
 * Signs a new owner in through the screens, checking accessibility on the way, and expects to land
 * on Home with a prompt to add a model key.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { expectAccessible } from '#tests/support/expectAccessible.ts';
import { testApp, type TestApp } from '#tests/support/testApp.ts';

let app: TestApp;
beforeAll(async () => {
  app = await testApp();
});
afterAll(() => app.stop());

test('a new owner signs in on this computer and is in Tavrin', async () => {
  await app.signIn({ name: 'Ada Lindqvist', email: 'ada@signworks.example' }, expectAccessible);
  const home = await app.page.waitForSelector('nav [aria-current="page"]');
  expect(await home?.evaluate((entry) => entry.textContent)).toContain('Home');
  await app.page.locator('::-p-text(Add a key for an AI model)').wait();
  await expectAccessible(app.page);

  // The navigation must return after a reload, so the sign-in outlasts the page.
  await app.page.reload();
  await app.page.locator('nav').wait();
});
