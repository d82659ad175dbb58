/*
 * Checks with a real mouse that a press counts although its button slips away under it, and that
 * dragging off a button still takes the press back.
 */
import { expect, it, onTestFinished, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { pressWhatMoved } from './pressWhatMoved.ts';

it('counts a press whose button moves away meanwhile, and none that is taken back', async () => {
  onTestFinished(pressWhatMoved(document));
  const pressed = vi.fn();
  // Tells where a click arrived: "Beside" when on the row itself, "Row" when it came up from
  // something within.
  const screen = await render(
    // Whatever holds both places is what the browser takes for clicked.
    <div onClick={({ target, currentTarget }) => pressed(target === currentTarget ? 'Beside' : 'Row')}>
      <button
        type="button"
        onPointerDown={({ currentTarget }) => (currentTarget.style.marginTop = '200px')}
        onClick={() => pressed('Confirm')}
      >
        Confirm
      </button>
      <button type="button" onClick={() => pressed('Delete')}>
        Delete
      </button>
      <p>Elsewhere</p>
    </div>,
  );
  await userEvent.click(screen.getByRole('button', { name: 'Confirm' }));
  // The click that is made up for the button reaches it first and then bubbles to the row.
  // "Beside" is missing because the browser's own click was stopped.
  expect(pressed.mock.calls.flat()).toEqual(['Confirm', 'Row']);

  pressed.mockClear();
  await userEvent.dragAndDrop(screen.getByRole('button', { name: 'Delete' }), screen.getByText('Elsewhere'));
  expect(pressed.mock.calls.flat()).not.toContain('Delete');
});
