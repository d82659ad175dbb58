import { useState } from 'react';
import { expect, test } from 'vitest';
import { userEvent, type Locator } from 'vitest/browser';
import { renderInWindow } from '#renderer/testing/renderInWindow.tsx';
import { Dialog } from './Dialog.tsx';
import { Menu, MenuItem } from './Menu.tsx';
import { followPageFocus, offerFocus } from './pageFocus.ts';

function Page() {
  const [open, setOpen] = useState(false);
  return (
    <>
      <Menu trigger={<button type="button">More</button>}>
        <MenuItem onSelect={() => setOpen(true)}>Rename</MenuItem>
      </Menu>
      <Dialog open={open} onOpenChange={setOpen} title="Rename">
        <input aria-label="Name" />
      </Dialog>
    </>
  );
}

test('after a dialog that came from a menu the owner is back at the menu', async () => {
  const stop = followPageFocus();
  const { screen } = await renderInWindow(<Page />);
  const more = screen.getByRole('button', { name: 'More' });
  (more.element() as HTMLElement).focus();
  await userEvent.keyboard('{Enter}');
  await expect.element(screen.getByRole('menuitem')).toHaveFocus();
  await userEvent.keyboard('{Enter}');
  await expect.element(screen.getByRole('textbox', { name: 'Name' })).toHaveFocus();
  await userEvent.keyboard('{Escape}');
  await expect.element(more).toHaveFocus();
  stop();
});

test.each<[string, string, (name: Locator, chat: Locator) => Promise<void>]>([
  ['who has pressed an empty field', 'Name', (name) => name.click()],
  ['who is typing', 'Name', (name) => name.fill('Price list')],
  ['who has sent their words with Enter', 'Late', (name) => name.click().then(() => sendWithEnter(name))],
  [
    'who has asked for something else, though the focus stayed in the text',
    'Late',
    (name, chat) => name.fill('Price list').then(() => chat.click()),
  ],
])('what comes late, and an owner %s: the focus is at "%s"', async (_owner, focused, act) => {
  const stop = followPageFocus();
  const { screen } = await renderInWindow(
    <>
      <input aria-label="Name" />
      <button type="button" onMouseDown={(event) => event.preventDefault()}>
        Chat
      </button>
      <input aria-label="Late" />
    </>,
  );
  const field = (label: string) => screen.getByRole('textbox', { name: label });
  await act(field('Name'), screen.getByRole('button', { name: 'Chat' }));
  offerFocus(field('Late').element() as HTMLElement);
  await expect.element(field(focused)).toHaveFocus();
  stop();
});

async function sendWithEnter(field: Locator) {
  await userEvent.keyboard('Hello{Enter}');
  (field.element() as HTMLInputElement).value = '';
}
