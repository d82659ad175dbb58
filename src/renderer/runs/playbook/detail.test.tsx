import { Route, Routes } from 'react-router';
import { toast } from 'sonner';
import { afterEach, expect, it } from 'vitest';
import { userEvent } from 'vitest/browser';
import { renderInWindow } from '#renderer/testing/renderInWindow.tsx';
import { PlaybookDetailScreen } from './PlaybookDetailScreen.tsx';

afterEach(() => void toast.dismiss());

const refuse = () => Promise.reject(new Error('The disk is full.'));
const trigger = { type: 'schedule', enabled: true, schedule: '30 14 * * 2', timezone: 'UTC' };

async function open(query: string) {
  const { screen, main } = await renderInWindow(
    <Routes>
      <Route path="/playbooks/:playbookId" element={<PlaybookDetailScreen />} />
    </Routes>,
    {
      address: `/playbooks/p${query}`,
      answers: {
        'playbooks.getById': () => ({ id: 'p', workspaceId: 'w', name: 'Bills', lastModified: '', trigger }),
        'playbooks.validate': () => ({ errors: [], warnings: [] }),
        'playbooks.update': refuse,
        'runs.start': refuse,
      },
    },
  );
  return {
    screen,
    sent: (to: string) => main.calls.filter(({ path }) => path === to).map(({ input }) => input),
    press: (name: string) => screen.getByRole('button', { name }).click(),
  };
}

it('tries once to run a workflow that a link asks to run', async () => {
  const { screen, sent } = await open('?run=true');
  await expect.element(screen.getByText('Failed to start run: The disk is full.')).toBeVisible();
  await screen.getByRole('tab', { name: 'Schedule' }).click();
  expect(sent('playbooks.validate')).toHaveLength(1);
});

it('drops an edited name on Escape, and keeps an edited schedule that could not be saved', async () => {
  const { screen, sent, press } = await open('?tab=schedule');
  await press('Rename');
  await userEvent.keyboard('Oops{Escape}');
  await screen.getByLabelText('Ask me', { exact: false }).click();
  await press('Save schedule');
  await expect.element(screen.getByText('Failed to save: The disk is full.')).toBeVisible();
  expect(sent('playbooks.update')).toEqual([
    { id: 'p', approvalPolicy: 'interactive', outputDestination: { kind: 'none' } },
  ]);
  await press('Discard changes');
  await expect.element(screen.getByRole('button', { name: 'Save schedule' })).toBeDisabled();
});
