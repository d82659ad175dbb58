/*
 * Tests the viewers in a real browser, from the cleaning of a Word file's markup to the copies
 * made of imported files. Where a viewer calls the API, the test gives the answers itself and then
 * reads the recorded calls. Those calls follow a click or a promise with some delay, so they are
 * polled for unless something visible has already proved them.
 */
import { useState } from 'react';
import { expect, test } from 'vitest';
import { page } from 'vitest/browser';
import { renderInWindow } from '#renderer/testing/renderInWindow.tsx';
import { readSlideContent } from '#shared/slides/index.ts';
import type { ArtifactRow } from '../session/useArtifactSession.ts';
import { FileViewer } from './FileViewer.tsx';
import { HtmlViewer } from './HtmlViewer.tsx';
import { renderDocx, sanitizeRenderedDocx } from './renderDocx.ts';
import { XlsxViewer } from './XlsxViewer.tsx';

test('nothing of a Word file can act, and only its safe links lead anywhere', () => {
  const container = document.createElement('div');
  // The first link hides its scheme behind a space and a real tab, and the second would lead
  // within the app: both lose their address. The link within the page stays as it is, and the web
  // link gets a new window.
  container.innerHTML = `<p onclick="x()"><a href=" java\tscript:x()">1</a><a href="/settings">2</a><a href="#top">3</a><a href="https://example.com">4</a></p><form></form><iframe></iframe><object></object>`;
  sanitizeRenderedDocx(container);
  expect(container.innerHTML).toBe(
    '<p><a>1</a><a>2</a><a href="#top">3</a><a href="https://example.com" target="_blank" rel="noopener noreferrer">4</a></p>',
  );
});

test('a damaged Word file says what to do, not what a library says', async () => {
  // A hundred zero bytes are no archive, so the library's own error is replaced by the fixed
  // message.
  await expect(renderDocx(new ArrayBuffer(100))).rejects.toThrow(/^This file is damaged, .+ new copy\.$/);
});

test('a page that is registered after its viewer has closed is released at once', async () => {
  // Held open by hand, so that the viewer can be closed while its registration is still under way.
  const answer = Promise.withResolvers<object>();
  function Closable() {
    const [isOpen, setIsOpen] = useState(true);
    return (
      isOpen && (
        <>
          <button type="button" onClick={() => setIsOpen(false)}>
            Close
          </button>
          <HtmlViewer html="<p>Hi" />
        </>
      )
    );
  }
  const { main } = await renderInWindow(<Closable />, {
    answers: { 'previews.register': () => answer.promise, 'previews.release': () => ({ ok: true }) },
  });
  // Must come before the answer: the viewer's cleanup then waits for a token that does not exist
  // yet.
  await page.getByRole('button', { name: 'Close' }).click();
  answer.resolve({ token: 'late', url: 'about:blank' });
  // The release has to carry the token from the late answer, and it has to be the last call made.
  await expect
    .poll(() => main.calls.at(-1))
    .toMatchObject({ path: 'previews.release', input: { token: 'late' } });
});

test('a workbook shows the chosen sheet, and none that is empty', async () => {
  // "Blank" has a heading but no rows. The quotes in the last line keep the comma of "Rent, May"
  // within one cell.
  await renderInWindow(
    <XlsxViewer content={'## Sales\nItem\nLamp\n## Blank\n\n## Costs\nItem,Sum\n"Rent, May",900'} />,
  );
  await page.getByRole('button', { name: 'Costs' }).click();
  // The row is numbered 1 because the heads are not counted.
  await expect.element(page.getByRole('row', { name: '1 Rent, May 900' })).toBeVisible();
  expect(page.getByRole('button', { name: 'Blank' }).query()).toBeNull();
});

test('a PowerPoint file shows its slides, which are edited in a copy', async () => {
  // FileViewer shows a pptx file as a deck only if its content begins with a brace, so real
  // presentation JSON is made here.
  const content = JSON.stringify(readSlideContent('# Shop signs').presentation);
  const file = {
    id: 'deck',
    workspaceId: 'default',
    name: 'Pitch',
    filePath: '/pitch.pptx',
    fileFormat: 'pptx',
  };
  const { main } = await renderInWindow(<FileViewer artifact={{ ...file, content } as ArtifactRow} />, {
    answers: { 'artifacts.duplicate': () => ({ id: 'copy', leftOut: [] }) },
  });
  await expect.element(page.getByText('Shop signs').first()).toBeVisible();
  await page.getByRole('button', { name: 'Edit a copy' }).click();
  // The call is looked up by its path, as other calls may come before or after it.
  await expect
    .poll(() => main.calls.find(({ path }) => path === 'artifacts.duplicate')?.input)
    .toEqual({ id: 'deck', nameSuffix: ' (copy)' });
});

test('a workbook that is kept as a file is edited in a copy, which says what it lacks', async () => {
  const file = {
    id: 'costs',
    name: 'Costs',
    filePath: '/costs.xlsx',
    fileFormat: 'xlsx',
    content: '## Costs\nItem',
  };
  // The two names in leftOut are joined by Intl.ListFormat to "charts and pictures"; an empty
  // list, as in the test above, gives an empty string and no warning.
  const { main } = await renderInWindow(<FileViewer artifact={file as ArtifactRow} />, {
    answers: { 'artifacts.duplicate': () => ({ id: 'copy', leftOut: ['charts', 'pictures'] }) },
  });
  await page.getByRole('button', { name: 'Edit a copy' }).click();
  // Once the warning is visible the call has been made, so the next line can read it without
  // polling.
  await expect.element(page.getByText("The copy lacks the file's charts and pictures.")).toBeVisible();
  expect(main.calls.find(({ path }) => path === 'artifacts.duplicate')?.input).toMatchObject({ id: 'costs' });
});
