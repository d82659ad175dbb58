/*
 * Drives the menu with real clicks and keys in a browser, because what it offers depends on the
 * selection and the focus. One test covers plain text, the other a password field.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { renderInWindow } from '#renderer/testing/renderInWindow.tsx';
import { TextMenu } from './TextMenu.tsx';

afterEach(() => vi.restoreAllMocks());

/**
 * The first child of an item is its label; the shortcut beside it stays out of the comparison.
 */
const offered = () =>
  [...document.querySelectorAll('[role=menuitem]')].map((item) => item.firstChild?.textContent);

test('text has a menu only while it is selected, which copies it', async () => {
  const { screen } = await renderInWindow(
    <>
      <span>Invoice</span>
      <TextMenu />
    </>,
  );
  const text = screen.getByText('Invoice');
  await text.click({ button: 'right' });
  expect(offered()).toEqual([]);
  await text.dblClick();
  await text.click({ button: 'right' });
  expect(offered()).toEqual(['Copy']);
  let copied: string | undefined;
  // The listener reads the selection while the copy happens, which shows that clicking the menu
  // did not clear it.
  document.addEventListener('copy', () => (copied = getSelection()?.toString()), { once: true });
  await screen.getByRole('menuitem').click();
  expect([copied, offered()]).toEqual(['Invoice', []]);
});

test('a secret can be pasted, by keyboard too, but not copied; its field keeps the focus', async () => {
  const item = new ClipboardItem({ 'text/plain': 'sk-new' });
  vi.spyOn(navigator.clipboard, 'read').mockResolvedValue([item]);
  const onBlur = vi.fn<() => void>();
  const { screen } = await renderInWindow(
    <>
      <input
        aria-label="Key"
        type="password"
        defaultValue="sk-old-and-long-enough-to-fill-it"
        onBlur={onBlur}
      />
      <TextMenu />
    </>,
  );
  const field = screen.getByLabelText('Key');
  await field.click({ button: 'right' });
  await screen.getByRole('menuitem', { name: 'Select all' }).click();
  await field.click({ button: 'right' });
  expect(offered()).toEqual(['Paste', 'Select all']);
  // Nothing is active at first, so one step down lands on Paste. The old key is still selected and
  // is therefore replaced, not added to.
  await userEvent.keyboard('{ArrowDown}{Enter}');
  await expect.element(field).toHaveValue('sk-new');
  expect(onBlur).not.toHaveBeenCalled();
});
