/*
 * Checks the marking of texts on its own, then together with a page that React keeps changing, and
 * last through the find bar. The first two call the highlighting functions directly and look at
 * the DOM before, during and after. The last drives the bar by keyboard over a page with plain and
 * editable text, so it also covers the order of matches, the wrapping round and the repeated
 * search.
 */
import { useState } from 'react';
import { afterEach, expect, onTestFinished, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { renderInWindow } from '#renderer/testing/renderInWindow.tsx';
import { FindBar } from './FindBar.tsx';
import { clearHighlights, highlightMatches } from './highlightMatches.ts';

// Marks are recorded at module level, so they would outlive the test that made them.
afterEach(clearHighlights);

const page = (html: string) => {
  const element = document.createElement('div');
  element.innerHTML = html;
  document.body.append(element);
  // Registered as the page is made, so the element goes even when an expectation fails.
  onTestFinished(() => element.remove());
  return element;
};
const texts = (marks: Element[]) => marks.map((mark) => mark.textContent);

// In 'ooo' the search for 'oo' goes on after the first hit, at index 2, and finds no second. 'İ'
// becomes two characters in lower case, so 'iz' does not occur in 'İzmir'. With two of them in
// front, 'and' is found at 5 in the lowered text and has to be traced back to 3 in the original.
test.each([
  ['<p>A <b>cat</b> and a Cat</p>', 'cat', ['cat', 'Cat']],
  ['<p>ooo</p>', 'oo', ['oo']],
  ['<p>İstanbul, İzmir</p>', 'iz', []],
  ['<p>İİ and an end</p>', 'AND', ['and']],
  ['<p style="display: none">cat</p><script>cat</script><style>cat{}</style>', 'cat', ['cat']],
  ['<p>cat</p>', '', []],
])('in %o %o is marked as it stands', (html, query, expected) => {
  const element = page(html);
  const before = element.innerHTML;
  const marks = highlightMatches(query);
  expect(texts(marks)).toEqual(expected);
  expect(marks).toEqual([...element.querySelectorAll('mark.find-highlight')]);
  clearHighlights();
  expect(element.innerHTML).toBe(before);
  // Equal HTML would not reveal a text left in several neighbouring nodes, so the nodes are
  // counted too. The first row has three by itself: text, bold element, text.
  expect(element.querySelector('p')?.childNodes.length).toBeLessThanOrEqual(3);
});

function Changing() {
  const [count, setCount] = useState(1);
  return (
    <>
      <p>
        {count} cats
        {count < 3 && ' and a cat'}
      </p>
      <button type="button" onClick={() => setCount(count + 1)}>
        More
      </button>
    </>
  );
}

// React keeps its own reference to each text node. At a count of 3 it removes ' and a cat' while a
// mark stands in it, which works only if that node is still where React put it.
test('a page goes on changing while its texts are marked', async () => {
  const { screen } = await renderInWindow(<Changing />);
  const paragraph = screen.container.querySelector('p');
  for (const expected of ['2 cats and a cat', '3 cats', '4 cats']) {
    highlightMatches('cat');
    await screen.getByRole('button', { name: 'More' }).click();
    clearHighlights();
    await vi.waitFor(() => expect(paragraph?.textContent).toBe(expected));
  }
});

test('the find bar counts, goes round, follows the page and leaves nothing behind', async () => {
  const close = vi.fn<() => void>();
  const { screen } = await renderInWindow(
    <>
      <p>A cat</p>
      <div contentEditable suppressContentEditableWarning>
        My cat
      </div>
      <p id="last">No cat</p>
      <FindBar onClose={close} />
    </>,
  );
  const place = screen.getByRole('status');
  // A match in editable text is highlighted without an element, so no mark has the current class
  // and the fallback is returned.
  const current = () => document.querySelector('mark.find-current')?.parentElement?.textContent ?? 'edited';
  await screen.getByRole('textbox', { name: 'Find in page' }).fill('cat');
  await expect.element(place).toHaveTextContent('1 of 3');
  expect(current()).toBe('A cat');
  await userEvent.keyboard('{Enter}');
  expect(current()).toBe('edited');
  expect(screen.container.querySelector('[contenteditable] mark')).toBeNull();
  await userEvent.keyboard('{Enter}');
  expect(current()).toBe('No cat');
  // From the last match, (2 + 1 + 3) % 3 is 0, the first. One back from there, (0 - 1 + 3) % 3 is
  // 2, the third again.
  await userEvent.keyboard('{Enter}');
  await expect.element(place).toHaveTextContent('1 of 3');
  await userEvent.keyboard('{Shift>}{Enter}{/Shift}');
  await expect.element(place).toHaveTextContent('3 of 3');

  // The new match comes last, so the third stays current and only the count grows, once the page
  // has settled and been searched again.
  screen.container.querySelector('#last')?.append(' but a catfish');
  await expect.element(place).toHaveTextContent('3 of 4');
  screen.container.querySelector('#last')?.lastChild?.remove();
  await userEvent.keyboard('{Escape}');
  expect(close).toHaveBeenCalledOnce();
  // `close` is a mock and leaves the bar mounted, so emptying the query is what removes the marks
  // here.
  await screen.getByRole('textbox', { name: 'Find in page' }).fill('');
  await vi.waitFor(() => expect(screen.container.querySelector('mark')).toBeNull());
  expect(screen.container.querySelector('#last')?.textContent).toContain('No cat');
});
