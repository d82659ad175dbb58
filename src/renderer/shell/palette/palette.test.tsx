/*
 * Runs the palette in a browser as the owner would use it: opened by its keys, typed into, and
 * left by Enter or a click. The window is rendered with made-up answers for the search procedure,
 * whose calls are recorded. Where a choice leads is read from the page itself, because the test
 * component prints the current address.
 */
import { House } from 'lucide-react';
import { useState } from 'react';
import { useLocation } from 'react-router';
import { expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { accessibilityFindings } from '#renderer/testing/accessibilityFindings.ts';
import { renderInWindow } from '#renderer/testing/renderInWindow.tsx';
import { useUIStore } from '../uiStore.ts';
import { WindowTools } from '../WindowTools.tsx';

const places = [{ heading: '', items: [{ id: 'home', label: 'Home', icon: House, path: '/' }] }];

/**
 * Holds the open state that `WindowTools` expects from its parent, and shows path and query as
 * text, so that a test can wait for an address as for any other element.
 */
function Tools() {
  const [open, setOpen] = useState(false);
  const { pathname, search } = useLocation();
  return (
    <>
      <WindowTools places={places} paletteOpen={open} onPaletteOpenChange={setOpen} />
      <p>{pathname + search}</p>
    </>
  );
}

/**
 * The room result names no program, so it leads nowhere and has to be left out. That is why the
 * tests below can ask for the one and only option.
 */
const answers = {
  'search.globalSearch': () => [
    { entityType: 'chat', id: 'talk', name: 'About herons' },
    { entityType: 'room_result', id: 'r', name: 'Homeless heron' },
  ],
};

test('the palette opens by keys, searches the workspace and opens what is chosen', async () => {
  const { screen, main } = await renderInWindow(<Tools />, { answers });
  await userEvent.keyboard('{Control>}k{/Control}');
  const input = screen.getByRole('combobox', { name: 'Search' });
  await expect.element(screen.getByRole('option', { name: 'Home' })).toHaveAttribute('aria-selected', 'true');
  expect(accessibilityFindings(document.body)).toEqual([]);
  await input.fill('heron');
  await expect.element(screen.getByRole('option')).toHaveTextContent('About herons');
  const searches = main.calls.filter(({ path }) => path === 'search.globalSearch');
  // The array has to match in length as well: opening the palette with nothing typed must not
  // search, and the filled text must be asked for once.
  expect(searches).toMatchObject([{ input: { query: 'heron', limitPerType: 5 } }]);
  await userEvent.keyboard('{Enter}');
  await expect.element(screen.getByText('/?view=chat')).toBeVisible();
  // The address is the same for every chat, so only the store can show that the right one was
  // opened.
  expect(useUIStore.getState().activeChatSessionId).toBe('talk');
  await expect.element(screen.getByRole('dialog')).not.toBeInTheDocument();
});

test('Enter opens what was typed, though the list still answers to its beginning', async () => {
  // The promise runs its function at once, so `answer` already resolves `late` when the test comes
  // to call it.
  let answer = () => {};
  const late = new Promise<void>((resolve) => (answer = resolve));
  const found = async (input: unknown) => {
    const { query } = input as { query: string };
    // Only the first text is answered right away. Longer ones wait for `answer()`, which keeps the
    // results for "heron" on the screen while "heron 77" is being searched for.
    if (query !== 'heron') await late;
    return [{ entityType: 'artifact', id: query.replace(' ', '-'), name: `About ${query}` }];
  };
  const { screen } = await renderInWindow(<Tools />, { answers: { 'search.globalSearch': found } });
  await userEvent.keyboard('{Control>}k{/Control}');
  await screen.getByRole('combobox').fill('heron');
  await expect.element(screen.getByRole('option', { name: 'About heron' })).toBeVisible();
  // Enter comes before the new answer does. Taking the option that is shown would lead to
  // `/artifacts/heron`; the palette has to wait for the one that belongs to the whole text.
  await userEvent.keyboard(' 77{Enter}');
  answer();
  await expect.element(screen.getByText('/artifacts/heron-77')).toBeVisible();
});

test('begins with what was used last, but never with the page that is open', async () => {
  const heron = { entityType: 'artifact', id: 'h', name: 'About herons' };
  const { screen } = await renderInWindow(<Tools />, { answers: { 'search.globalSearch': () => [heron] } });
  await userEvent.keyboard('{Control>}k{/Control}');
  await screen.getByRole('combobox').fill('heron');
  await screen.getByRole('option', { name: 'About herons' }).click();
  await expect.element(screen.getByText('/artifacts/h')).toBeVisible();
  await userEvent.keyboard('{Control>}k{/Control}');
  // Counted from 0, so this is the second option: the document that was just opened stands before
  // it.
  await expect.element(screen.getByRole('option').nth(1)).toHaveTextContent('Home');
  // Nothing is typed and no arrow is pressed, so Enter takes the first option. That is the
  // document; "Home" would have led to `/`.
  await userEvent.keyboard('{Enter}');
  await expect.element(screen.getByText('/artifacts/h')).toBeVisible();
});

test('finds the place of a long text that was pasted', async () => {
  const { screen, main } = await renderInWindow(<Tools />, { answers });
  await userEvent.keyboard('{Control>}k{/Control}');
  // These are 1200 characters, or 1199 once the last space is trimmed, of which the search may
  // send the first 500.
  await screen.getByRole('combobox').fill('heron '.repeat(200));
  await expect.element(screen.getByRole('option')).toHaveTextContent('About herons');
  // The main process refuses more.
  expect(main.calls.find(({ path }) => path === 'search.globalSearch')).toMatchObject({
    input: { query: expect.toSatisfy((query: string) => query.length === 500) },
  });
});

test('a command keeps the focus that it takes', async () => {
  const { screen } = await renderInWindow(<Tools />, { answers });
  await userEvent.keyboard('{Control>}k{/Control}');
  await screen.getByRole('combobox').fill('find');
  await userEvent.keyboard('{Enter}');
  const bar = screen.getByRole('textbox', { name: 'Find in page' });
  await expect.element(bar).toHaveFocus();
  // Leaves the closing palette time to give the focus back to where it was before. If it did, the
  // letters typed next would miss the find bar.
  await new Promise((resolve) => setTimeout(resolve, 50));
  await userEvent.keyboard('view');
  await expect.element(bar).toHaveValue('view');
  await userEvent.keyboard('{Escape}');
  // The marks in the page may go a moment after the key is pressed, so this tries again until none
  // is left.
  await vi.waitFor(() => expect(document.querySelector('mark')).toBeNull());
});
