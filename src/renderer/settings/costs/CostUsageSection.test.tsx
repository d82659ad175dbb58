/*
 * Checks that a failed read of the workflow runs shows its error and not the sentence for an empty
 * table. Then the answer becomes an empty list, and that sentence may appear once Try again has
 * been clicked.
 */
import { expect, it } from 'vitest';
import { renderInWindow } from '#renderer/testing/renderInWindow.tsx';
import { CostUsageSection } from './CostUsageSection.tsx';

it('does not say that nothing was used while that could not be read', async () => {
  const { screen, main } = await renderInWindow(<CostUsageSection />, {
    answers: { 'costs.getByRun': () => Promise.reject(new Error('The disk does not answer.')) },
  });
  await expect.element(screen.getByText('The disk does not answer.')).toBeVisible();
  await expect.element(screen.getByText(/No workflow runs recorded yet/)).not.toBeInTheDocument();
  main.answer('costs.getByRun', () => []);
  await screen.getByRole('button', { name: 'Try again' }).click();
  await expect.element(screen.getByText(/No workflow runs recorded yet/)).toBeVisible();
});
