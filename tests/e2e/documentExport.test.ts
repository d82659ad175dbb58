/*
 * Two end-to-end tests drive one running app through its Export menu and read back the files it
 * writes. The save dialog is a callback that takes its answer from the shared `answers` queue and,
 * when the queue is empty, accepts the proposed name in the app's data directory. The second test
 * carries on with the document the first left open and stops the app while an export is under way,
 * so the order of the tests matters.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { createArtifact } from '#main/documents/index.ts';
import { NewArtifactSchema } from '#shared/documents/index.ts';
import { DEFAULT_WORKSPACE_ID as workspaceId } from '#shared/workspace.ts';
import { expectAccessible } from '../support/expectAccessible.ts';
import { openScreen } from '../support/openScreen.ts';
import { testApp, type TestApp } from '../support/testApp.ts';

let app: TestApp;
/** Of the next dialog; it names the file as proposed otherwise. */
let answers: Promise<string | null>[] = [];

beforeAll(async () => {
  // `??` looks at the queued promise, not at its result: a promise that resolves to null still
  // counts as an answer, and null does not turn into the default path.
  app = await testApp({
    signedIn: true,
    desktop: { pickSavePath: async ({ defaultName }) => answers.shift() ?? join(app.dataDir, defaultName) },
  });
});

afterAll(() => app.stop());

const press = (name: string, role = 'button') =>
  app.page.locator(`::-p-aria([name="${name}"][role="${role}"])`).click();
const see = (text: string) => app.page.waitForSelector(`::-p-text(${text})`);

test('the export holds what the owner has just typed, and says what it lacks', async () => {
  const { page } = app;
  const content = 'Sixteen letters\n\n![Front](https://a.invalid/front.png)';
  const { id } = createArtifact(
    NewArtifactSchema.parse({ workspaceId, name: 'Quote', type: 'document', content }),
  );
  await page.setViewport({ width: 900, height: 600 });
  await openScreen(page, `/artifacts/${id}`);
  await page.locator('.bn-editor ::-p-text(Sixteen letters)').click();
  await page.keyboard.press('End');
  await page.keyboard.type(' of brass');
  await see('Not saved');

  await press('Export');
  await see('Print...');
  await expectAccessible(page);
  await press('Markdown (.md)', 'menuitem');
  await see('Exported as Markdown');
  await see('is not stored in the document');
  expect(readFileSync(join(app.dataDir, 'Quote.md'), 'utf8')).toContain('Sixteen letters of brass');

  // Its dialog lies hidden behind the window.
  const lost = Promise.withResolvers<null>();
  // The HTML export takes this pending promise and hangs on it. The queue is then empty, so the
  // PDF export gets the default path and must finish while the first one still waits.
  answers = [lost.promise];
  await press('Export');
  await press('HTML (.html)', 'menuitem');
  await press('Export');
  await press('PDF (.pdf)', 'menuitem');
  await see('Exported as PDF');
  expect(readFileSync(join(app.dataDir, 'Quote.pdf'), 'latin1')).toMatch(/^%PDF/);
  lost.resolve(null);
});

test('a file that was asked for is finished although Tavrin is closed at once', async () => {
  const path = join(app.dataDir, 'Last.pdf');
  answers = [Promise.resolve(path)];
  await press('Close toast');
  await press('Export');
  await press('PDF (.pdf)', 'menuitem');
  // The queue runs empty when the dialog callback is called, which is before the PDF is written,
  // so the stop below falls into the running export.
  await vi.waitUntil(() => answers.length === 0, 30_000);
  await app.tavrin.stop();
  expect(readFileSync(path, 'latin1')).toMatch(/^%PDF/);
});
