/*
 * Renders the line that reports on a save and the row that frames a control in a browser, and
 * checks what the owner reads and which element has the focus.
 */
import { expect, it } from 'vitest';
import { userEvent } from 'vitest/browser';
import { accessibilityFindings } from '#renderer/testing/accessibilityFindings.ts';
import { renderInWindow } from '#renderer/testing/renderInWindow.tsx';
import { Input } from './Input.tsx';
import { SettingFeedback } from './SettingFeedback.tsx';
import { SettingRow } from './SettingRow.tsx';

const idle = { error: null, isPending: false, isSuccess: false };
const failed = (message: string) => ({ ...idle, error: { message } });

// Pending and failed states win over unsaved changes, and those win over an earlier success. An
// error that is a JSON list gives each different message once; with no message in it, the raw text
// is shown.
it.each([
  ['', idle, false],
  ['Unsaved changes', { ...idle, isSuccess: true }, true],
  ['Saving…', { ...idle, isPending: true }, true],
  ['Saved', { ...idle, isSuccess: true }, false],
  ['No disk', failed('No disk'), true],
  [
    'Too long Too old',
    failed('[{"message":"Too long"},{"message":"Too old"},{"message":"Too long"}]'),
    false,
  ],
  ['[{"code":1}]', failed('[{"code":1}]'), false],
  ['[]', failed('[]'), false],
])('says %j', async (text, mutation, dirty) => {
  const { screen } = await renderInWindow(<SettingFeedback mutation={mutation} dirty={dirty} />);
  // The status line is in the document even when it has nothing to say, as the first row expects.
  const line = screen.getByRole(mutation.error ? 'alert' : 'status').element();
  expect(line.textContent.trim()).toBe(text);
});

it('names its control, can be led to, and explains on request', async () => {
  const { screen } = await renderInWindow(
    <SettingRow
      id="budget"
      label="Budget"
      description="For each month"
      scope="For this workspace"
      help="In dollars"
    >
      <Input id="budget" />
    </SettingRow>,
  );
  await userEvent.click(screen.getByText('Budget'));
  await expect.element(screen.getByRole('textbox', { name: 'Budget' })).toHaveFocus();
  const row = document.querySelector<HTMLElement>('[data-setting=budget]');
  // A missing row would leave the focus in the textbox, and the next check would fail on null.
  row?.focus();
  expect(document.activeElement).toBe(row);
  await expect.element(screen.getByText('In dollars')).not.toBeInTheDocument();
  await userEvent.click(screen.getByRole('button', { name: 'Learn more' }));
  await expect.element(screen.getByText('In dollars')).toBeVisible();
  expect(accessibilityFindings(screen.container)).toEqual([]);
});
