import { expect, test, vi } from 'vitest';
import { renderInWindow } from '#renderer/testing/renderInWindow.tsx';
import { WizardWindow } from './WizardWindow.tsx';

test('a wizard that cannot be drawn is tried again, or left', async () => {
  vi.spyOn(console, 'error').mockReturnValue();
  let isBroken = true;
  const Wizard = () => {
    if (isBroken) throw new Error('No such step');
    return 'What is it about?';
  };
  const onClose = vi.fn<() => void>();
  const { screen } = await renderInWindow(
    <WizardWindow title="Draft with AI" tag="[DocumentWizard]" onClose={onClose}>
      <Wizard />
    </WizardWindow>,
  );
  await expect.element(screen.getByText('No such step')).toBeVisible();
  await screen.getByRole('button', { name: 'Close' }).click();
  expect(onClose).toHaveBeenCalledOnce();
  isBroken = false;
  await screen.getByRole('button', { name: 'Try Again' }).click();
  await expect.element(screen.getByText('What is it about?')).toBeVisible();
});
