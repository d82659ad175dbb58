/*
 * Drives the slide editor in a real browser with clicks and keys, and checks the deck text it
 * hands back. A small page component holds the text the way the application does and returns every
 * change to the editor as its new content. Tests read the slides by parsing that text, and can
 * also write to it from outside while the editor is open. The last table checks the resizing
 * geometry alone, without a browser page.
 */
import { useState } from 'react';
import { expect, test } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { marpToPresentation, readSlideContent, type SlideParagraph } from '#shared/slides/index.ts';
import { renderInWindow } from '#renderer/testing/renderInWindow.tsx';
import type { EditorProps } from '../page/editors.ts';
import { paragraphsOf, textOf } from './commands.ts';
import { resize } from './geometry.ts';
import { SlideEditor } from './SlideEditor.tsx';

async function open(first: string, answers = {}) {
  // A fixed window size keeps the scale of the slide, and so the click positions, the same from
  // run to run.
  await page.viewport(1200, 700);
  // `text` is what was written last, by the editor or by a test. `write` is replaced once the page
  // is rendered; calling it changes the content as another writer would.
  const held = { text: first, write: (_text: string) => {} };
  function Page() {
    const [content, setContent] = useState(first);
    const onChange = (text: string) => setContent((held.text = text));
    const props = { artifact: { id: 'deck' }, content, isEditable: true, onChange } as EditorProps;
    return (
      <div className="flex h-160 flex-col" ref={() => void (held.write = onChange)}>
        <SlideEditor {...props} />
      </div>
    );
  }
  await renderInWindow(<Page />, { answers });
  return { held, slides: () => readSlideContent(held.text).presentation.slides };
}

/**
 * Looks inside the canvas only, because the slide list may show the same words.
 */
const onSlide = (text: string) => page.getByRole('application').getByText(text, { exact: true });
const ctrl = (keys: string) => userEvent.keyboard(`{Control>}${keys}{/Control}`);

function deckWith(paragraphs: SlideParagraph[]) {
  const deck = marpToPresentation('# Title\n\n---\n# Second');
  deck.slides[0]!.elements[0]!.content = { kind: 'text', paragraphs };
  // The indented form differs from what the editor itself writes, so a test can tell the given
  // text from a respelled one.
  return JSON.stringify(deck, null, 1);
}

test('typing leaves every other format alone, and undoing gives back the very text', async () => {
  const link = { text: 'our\nsite', link: 'https://example.com', fontFamily: 'Georgia', fontSize: 12 };
  const paragraphs: SlideParagraph[] = [
    { runs: [{ text: 'See ', color: '#112233', fontSize: 12 }, link], align: 'right' },
    { runs: [{ text: '', fontSize: 9 }] },
    { runs: [{ text: 'Last', bold: true }], bullet: 'number', level: 1 },
  ];
  const first = deckWith(paragraphs);
  const { held, slides } = await open(first);
  // A point in the margin outside the slide: the canvas gets the focus and no element is hit.
  await page.getByRole('application').click({ position: { x: 3, y: 3 } });
  // Tab selects the first element and Enter opens its text. The second Enter starts a new
  // paragraph, which takes over the bold and the numbering, and the second Tab moves it from level
  // 1 to level 2.
  await userEvent.keyboard('{Tab}{Enter}{Enter}{Tab}New');
  await page.getByRole('button', { name: /^Text size/ }).click();
  await page.getByRole('menuitemradio', { name: '28' }).click();
  // The size was chosen with nothing selected, so it must apply to what is typed next and leave
  // "New" as it was. This also needs the focus to be back in the text after the menu closes.
  await userEvent.keyboard('er');
  const added = {
    runs: [
      { text: 'New', bold: true },
      { text: 'er', bold: true, fontSize: 28 },
    ],
    bullet: 'number',
    level: 2,
  };
  expect(paragraphsOf(slides()[0]!.elements[0])).toEqual([...paragraphs, added]);
  expect(slides()[0]!.elements[0]!.rect.h).toBeGreaterThan(80);
  await ctrl('zzzzzzzz');
  expect(held.text).toBe(first);

  await ctrl('a');
  await userEvent.keyboard('{Backspace}Fresh');
  // Replacing everything keeps the size of the first run, 12.
  expect(paragraphsOf(slides()[0]!.elements[0])).toMatchObject([{ runs: [{ text: 'Fresh', fontSize: 12 }] }]);
});

test('somebody else writes: a caret stays, a damaged text is ignored, and undo does not take their work back', async () => {
  const { held, slides } = await open(deckWith([{ runs: [{ text: 'Brass' }] }]));
  await onSlide('Brass').click();
  await userEvent.keyboard('y');
  // Written while the caret is in the box. The later "!" lands at the end only if the box stayed
  // open and the caret kept its place after the "y".
  held.write(held.text.replace('Brassy', 'Very Brassy'));
  await expect.element(onSlide('Very Brassy')).toBeVisible();
  await ctrl('z');
  // This text cannot be read as a deck, so the editor keeps its own, and the next key writes that
  // whole deck over the damaged one.
  held.write('{"schemaVersion":7}');
  await userEvent.keyboard('!');
  expect(textOf(slides()[0]!.elements[0])).toBe('Very Brassy!');
});

test('the keys still arrive when what had the focus is deleted', async () => {
  const { slides } = await open(deckWith([]));
  await page.getByRole('option').first().click();
  // Cuts the first slide and pastes it behind the other, so its empty text comes second.
  await ctrl('xv');
  expect(slides().map(({ elements }) => textOf(elements[0]))).toEqual(['Second', '']);
  // The second Delete arrives only if the focus survived the removal of the first slide.
  await userEvent.keyboard('{Delete}{Delete}');
  await expect.element(page.getByText('No slides yet')).toBeVisible();
  // No slide is left to hold the focus, yet the keys must still reach the editor and bring
  // "Second" back.
  await ctrl('z');
  await page.getByRole('button', { name: 'Add text' }).click();
  await userEvent.keyboard('Note{Escape}');
  await ctrl('d');
  expect(slides()[0]!.elements.map(textOf)).toEqual(['Second', 'Note', 'Note']);
  await ctrl('a');
  await userEvent.keyboard('{Delete}');
  expect(slides()[0]!.elements).toEqual([]);
});

test('slide markdown is converted before it is edited', async () => {
  const content = JSON.stringify(marpToPresentation('# Old'));
  // The thumbnail request fails on purpose: a missing picture must not stand in the way of
  // converting.
  await open('# Old', {
    'artifacts.migrateSlideArtifact': () => ({ content }),
    'artifacts.getSlideThumbnail': () => Promise.reject(new Error('No picture')),
  });
  await page.getByRole('button', { name: 'Migrate deck' }).click();
  await expect.element(onSlide('Old')).toBeVisible();
});

// The box spans 100 to 300 across and 100 to 200 down. The right edge goes to 397 and snaps to
// 400. The left edge stops 8 short of the right one, at 292. With the ratio kept, 100 more in
// width brings 50 more in height. Turned by 90 degrees, 40 downwards lengthens the box to 240; its
// upper end stays at 50, so the centre moves from 150 to 170 and y becomes 120.
test.each([
  ['snaps its edge', 0, { x: 1, y: 0 }, { x: 97, y: 9 }, false, { x: 100, y: 100, w: 300, h: 100 }],
  ['never turns inside out', 0, { x: -1, y: 0 }, { x: 900, y: 0 }, false, { x: 292, y: 100, w: 8, h: 100 }],
  ['keeps proportions', 0, { x: -1, y: -1 }, { x: -100, y: 0 }, true, { x: 0, y: 50, w: 300, h: 150 }],
  [
    'holds the far side of a turned box',
    90,
    { x: 1, y: 0 },
    { x: 0, y: 40 },
    false,
    { x: 80, y: 120, w: 240, h: 100 },
  ],
])('resizing %s', (_name, rotation, handle, delta, keepsRatio, rect) => {
  const snapping = { targets: [{ x: 400, y: 0, w: 50, h: 50 }], reach: 6 };
  const element = { rect: { x: 100, y: 100, w: 200, h: 100 }, rotation };
  expect(resize(element, handle, delta, snapping, keepsRatio).rect).toEqual(rect);
});
