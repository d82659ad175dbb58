/*
 * Edits a slide deck with real keys and mouse moves, then imports an HTML and a Word file,
 * comparing the page with what is stored. Documents are created directly in the main process and
 * opened by id. In the deck test `save` is the hinge: it waits for the page to report a change,
 * saves, and returns the stored slides for the checks. The steps build on one another, as later
 * ones count on the slide, selection and clipboard left by those before.
 */
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { KeyInput } from 'puppeteer-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { getDb } from '#main/db/index.ts';
import {
  confirmDocxUpload,
  createArtifact,
  requireArtifact,
  uploadFiles,
  writeArtifactContent,
} from '#main/documents/index.ts';
import { exportMarkdownToDocx } from '#main/files/index.ts';
import { WIDE_PNG } from '#main/files/office/office.fixture.ts';
import { eventBus } from '#main/lib/index.ts';
import { NewArtifactSchema } from '#shared/documents/index.ts';
import { readSlideContent, setTextPlaintext } from '#shared/slides/index.ts';
import { DEFAULT_WORKSPACE_ID as workspaceId } from '#shared/workspace.ts';
import { expectAccessible } from '../support/expectAccessible.ts';
import { openScreen } from '../support/openScreen.ts';
import { testApp, type TestApp } from '../support/testApp.ts';

let app: TestApp;

beforeAll(async () => {
  // Takes the place of the save dialog and puts exports in the data directory. `app` is read only
  // when an export asks for a path, by which time it has been assigned.
  app = await testApp({
    signedIn: true,
    desktop: { pickSavePath: async ({ defaultName }) => join(app.dataDir, defaultName) },
  });
  await app.page.setViewport({ width: 1280, height: 800 });
});

afterAll(() => app.stop());

const press = (name: string, role = 'button') =>
  app.page.locator(`::-p-aria([name="${name}"][role="${role}"])`).click();
const see = (text: string) => app.page.waitForSelector(`::-p-text(${text})`);
const open = (id: string) => openScreen(app.page, `/artifacts/${id}`);
/**
 * Limited to the canvas, because a slide's text can also appear in the list of slides.
 */
const onSlide = (text: string) => `[data-canvas] [data-element] ::-p-text(${text})`;

async function chord(key: KeyInput, held: KeyInput = 'Control') {
  await app.page.keyboard.down(held);
  await app.page.keyboard.press(key);
  await app.page.keyboard.up(held);
}

/**
 * Starts from a point where the element can be clicked and moves in four steps, so the page sees a
 * drag under way and not a single jump.
 */
async function drag(selector: string, dx: number, dy: number) {
  const { mouse } = app.page;
  const { x, y } = await (await app.page.waitForSelector(selector))!.clickablePoint();
  await mouse.move(x, y);
  await mouse.down();
  await mouse.move(x + dx, y + dy, { steps: 4 });
  await mouse.up();
}

test('a deck is typed in, rearranged and exported, and no key is lost on the way', async () => {
  const { page } = app;
  const { keyboard } = page;
  // The `---` lines part this into three slides: Signs, Prices and Thanks.
  const content = '# Signs\n## For the bakery\n\n---\n# Prices\n- Brass letters\n- Lamps\n\n---\n# Thanks';
  const { id } = createArtifact(
    NewArtifactSchema.parse({ workspaceId, name: 'Pitch', type: 'slides', content }),
  );
  const stored = () => readSlideContent(requireArtifact(id).content!).presentation;
  // Waiting for the notice to appear first matters: without it, its absence could be taken for a
  // finished save before the edit had registered. Calling this with nothing changed fails on that
  // first wait.
  const save = async () => {
    await see('Not saved');
    await chord('s');
    await page.waitForSelector('::-p-text(Not saved)', { hidden: true });
    return stored().slides;
  };
  await open(id);

  // A key on a selected box begins the typing, and a save takes what is still being typed.
  await page.locator(onSlide('Signs')).click();
  await keyboard.type(' in ');
  // Italic is switched on between the two pieces of typing, so the title ends up as two runs and
  // only the second is italic.
  await chord('i');
  await keyboard.type('brass');
  let slides = await save();
  expect(slides[0]!.elements[0]!.content).toMatchObject({
    paragraphs: [
      {
        runs: [
          { text: 'Signs in ', bold: true },
          { text: 'brass', bold: true, italic: true },
        ],
      },
    ],
  });

  // Another box on the slide is rewritten in the store while the title is still being typed in.
  // The event makes the page take over the new text, and the next key must still land in the
  // title.
  const rewritten = setTextPlaintext(stored(), slides[0]!.id, slides[0]!.elements[1]!.id, 'By the agent');
  writeArtifactContent(getDb(), id, { content: JSON.stringify(rewritten) });
  eventBus.emit({ type: 'artifact.updated', artifactId: id });
  await page.waitForSelector(onSlide('By the agent'));
  await keyboard.type('!');
  await see('Not saved');
  // Undoing the `!` brings the deck back to its saved state, so the notice goes without a save.
  // The redo brings the change back, and it must survive a reload that follows at once.
  await chord('z');
  await page.waitForSelector('::-p-text(Not saved)', { hidden: true });
  await chord('y');
  await page.reload();
  await page.waitForSelector(onSlide('brass!'));

  await press('Slide 2 Prices', 'option');
  // The double click opens the text for typing, and the line break after Lamps starts a third
  // bullet.
  await page.locator(onSlide('Lamps')).click({ count: 2 });
  await keyboard.press('End');
  await keyboard.type('\nFitting');
  await expectAccessible(page);
  await keyboard.press('Escape');
  await press('Add shape');
  await press('Ellipse', 'menuitem');
  await drag('[data-element]:last-child', 4, 70);
  // This handle changes the width alone: the pointer also moves 30 down, yet the height is still
  // 160 below.
  await drag('[data-handle="1 0"]', 60, 30);
  await chord('c');
  await chord('v');
  await chord('ArrowRight', 'Shift');
  await page.locator('::-p-aria(Speaker notes)').fill('Name the guarantee');
  slides = await save();
  const [, body, shape, copy] = slides[1]!.elements;
  expect(body!.content).toMatchObject({
    paragraphs: ['Brass letters', 'Lamps', 'Fitting'].map((text) => ({
      bullet: 'disc',
      runs: [{ text, fontSize: 28 }],
    })),
  });
  // Four pixels off the middle, it has snapped back to it.
  expect(shape!.rect).toMatchObject({ x: 360, h: 160 });
  expect(shape!.rect.y).toBeGreaterThan(230);
  expect(shape!.rect.w).toBeGreaterThan(280);
  // The copy lies 16 lower and 26 further right, which fits a paste offset of 16 each way and 10
  // more for the arrow key with Shift.
  expect(copy!.rect).toEqual({ ...shape!.rect, x: 386, y: shape!.rect.y + 16 });
  expect(slides[1]!.notes).toBe('Name the guarantee');

  await press('Slide 2 Prices', 'option');
  // The key moves the second slide down, giving 0, 2, 1. Dragging the first one to the end then
  // gives 2, 1, 0.
  await chord('ArrowDown');
  await drag('[role=option]', 0, 400);
  expect((await save()).map((slide) => slide.id)).toEqual([2, 1, 0].map((at) => slides[at]!.id));

  writeFileSync(join(app.dataDir, 'front.png'), WIDE_PNG, 'base64');
  // The wait for the file chooser is set up before the click, as the chooser's opening would
  // otherwise be missed.
  const [picker] = await Promise.all([page.waitForFileChooser(), press('Add picture')]);
  await picker.accept([join(app.dataDir, 'front.png')]);
  // The width is 0 until the picture has loaded, so this waits for the image itself and not just
  // its element.
  await page.waitForFunction(
    () => document.querySelector<HTMLImageElement>('[data-canvas] img')?.naturalWidth,
  );

  await press('Export');
  await press('PDF (.pdf)', 'menuitem');
  await see('Exported as');
  // Latin-1 turns each byte into one character, so the binary file can be searched as text. One
  // page box is expected per slide.
  const pdf = readFileSync(join(app.dataDir, 'Pitch.pdf'), 'latin1');
  expect(pdf.match(/MediaBox \[.*?\]/g)).toEqual(slides.map(() => 'MediaBox [0 0 960 540]'));
  expect(pdf).toContain('/Subtype /Image');

  // In another deck the picture is that deck's own, and outlasts the first.
  await page.locator('[data-canvas] img').click();
  await chord('c');
  await save();
  const other = createArtifact(
    NewArtifactSchema.parse({ workspaceId, name: 'Other', type: 'slides', content }),
  );
  await open(other.id);
  await page.locator(onSlide('Signs')).click();
  await chord('v');
  // The address carries the second deck's id, which shows that the pasted picture no longer
  // belongs to the first.
  await page.waitForSelector(`[data-canvas] img[src^="tavrin-attachment://${other.id}/"]`);
  await save();
});

test('imported files are shown as they are, and a Word file becomes editable', async () => {
  const { page } = app;
  const upload = (name: string, bytes: string | Uint8Array) => {
    writeFileSync(join(app.dataDir, name), bytes);
    return uploadFiles(workspaceId, [{ name, sourcePath: join(app.dataDir, name) }]);
  };
  // The space and `#` in the name test its handling in addresses, where a bare `#` would start a
  // fragment. The script writes its origin, and `null` shows that it ran cut off from the app's
  // own origin.
  const web = await upload('menu #2.html', '<p>Open <script>document.write("in " + origin)</script>');
  await open(web.files[0]!.id);
  const frame = await (await page.waitForSelector('iframe[title="HTML Document"]'))!.contentFrame();
  await frame.waitForSelector('::-p-text(Open in null)');

  // A Word file is not imported at once: the upload leaves it pending under a temporary path, and
  // the confirmation turns it into a document.
  const { buffer } = await exportMarkdownToDocx('Net thirty days\n\n- Brass\n- Lamps', 'Terms');
  const word = await upload('Terms.docx', buffer);
  const { id } = await confirmDocxUpload(word.pendingDocx[0]!.tempPath, 'file');
  await open(id);

  await page.waitForSelector('[aria-label="Word document"] ::-p-text(Net thirty days)');
  await expectAccessible(page);
  await press('Convert to AI-editable');
  await page.waitForSelector('.bn-editor ::-p-text(Net thirty days)');
});
