/*
 * Checks the wizard window in a rendered page: that a wizard which throws can be left or tried
 * again, and that typed text stays with its workspace.
 */
import { expect, test, vi } from 'vitest';
import { useUIStore } from '#renderer/shell/uiStore.ts';
import { renderInWindow } from '#renderer/testing/renderInWindow.tsx';
import { CreationWizard } from './CreationWizard.tsx';
import { WizardWindow } from './WizardWindow.tsx';

test('a wizard that cannot be drawn is tried again, or left', async () => {
  // React reports a caught render error to the console, which would clutter the test output.
  vi.spyOn(console, 'error').mockReturnValue();
  // Kept outside the component, so it throws at every render until the test clears the flag.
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
  // `onClose` is a mock and unmounts nothing, so the failed wizard is still there to be tried
  // again.
  isBroken = false;
  await screen.getByRole('button', { name: 'Try Again' }).click();
  await expect.element(screen.getByText('What is it about?')).toBeVisible();
});

test('what was typed for one workspace waits there, and shows in no other', async () => {
  const switchTo = (activeProjectId: string) => useUIStore.setState({ activeProjectId });
  switchTo('shop');
  const { screen } = await renderInWindow(<CreationWizard folder={null} onClose={() => {}} />);
  const request = screen.getByLabelText('What is it about, and who is it for?');
  await request.fill('Prices for the bakery');
  switchTo('studio');
  await expect.element(request).toHaveValue('');
  switchTo('shop');
  await expect.element(request).toHaveValue('Prices for the bakery');
});
