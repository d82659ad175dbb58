/*
 * Runs the whole detail screen in a browser, behind a route and with made-up answers to its calls.
 * Each test opens an address through open, acts as a user would, and then checks both the screen
 * and the inputs that were sent. Updating and starting are refused unless a test supplies its own
 * answer.
 */
import { Route, Routes } from 'react-router';
import { toast } from 'sonner';
import { afterEach, expect, it } from 'vitest';
import { userEvent } from 'vitest/browser';
import { renderInWindow } from '#renderer/testing/renderInWindow.tsx';
import { PlaybookDetailScreen } from './PlaybookDetailScreen.tsx';

// Sonner keeps toasts outside the rendered screen, so one left over could be found by the next
// test.
afterEach(() => void toast.dismiss());

const refuse = () => Promise.reject(new Error('The disk is full.'));
/**
 * Half past two in the afternoon on Tuesdays, in UTC.
 */
const trigger = { type: 'schedule', enabled: true, schedule: '30 14 * * 2', timezone: 'UTC' };

/**
 * What a test passes is spread last and so wins over the defaults: stored over the fields of the
 * workflow, answers over the calls.
 */
async function open(query: string, stored = {}, answers = {}) {
  const { screen, main } = await renderInWindow(
    <Routes>
      <Route path="/playbooks/:playbookId" element={<PlaybookDetailScreen />} />
    </Routes>,
    {
      address: `/playbooks/p${query}`,
      answers: {
        'playbooks.getById': () => ({
          id: 'p',
          workspaceId: 'w',
          name: 'Bills',
          lastModified: '',
          trigger,
          ...stored,
        }),
        'playbooks.validate': () => ({ errors: [], warnings: [] }),
        'playbooks.update': refuse,
        'runs.start': refuse,
        ...answers,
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
  // Changing the tab renders the screen again and runs its effect again. A single validation shows
  // that neither this nor the refused start led to another try.
  expect(sent('playbooks.validate')).toHaveLength(1);
});

it('drops an edited name on Escape, and keeps an edited schedule that could not be saved', async () => {
  const { screen, sent, press } = await open('?tab=schedule');
  await press('Rename');
  await userEvent.keyboard('Oops{Escape}');
  await screen.getByLabelText('Ask me', { exact: false }).click();
  await press('Save schedule');
  await expect.element(screen.getByText('Failed to save: The disk is full.')).toBeVisible();
  // Only the approval was edited, so no trigger goes along. The destination is the "none" that the
  // form starts from when nothing is stored.
  expect(sent('playbooks.update')).toEqual([
    { id: 'p', approvalPolicy: 'interactive', outputDestination: { kind: 'none' } },
  ]);
  await press('Discard changes');
  // A disabled button means that no edits are left. It was still enabled after the refused save,
  // as the edit had been kept.
  await expect.element(screen.getByRole('button', { name: 'Save schedule' })).toBeDisabled();
});

// The second case keeps enabled true in its trigger, so there the screen itself must turn it to
// false.
it.each([
  ['by the owner', { trigger: { ...trigger, enabled: false } }],
  ['after failed runs', { recurrencePausedAt: '2026-01-05T09:00:00.000Z' }],
])('a schedule that was paused %s stays paused when another time is saved', async (_by, stored) => {
  const { screen, sent, press } = await open('?tab=schedule', stored);
  await screen.getByRole('combobox', { name: 'How often' }).click();
  await screen.getByRole('option', { name: 'Daily' }).click();
  await press('Save schedule');
  await expect.poll(() => sent('playbooks.update')).toMatchObject([{ trigger: { enabled: false } }]);
  // Two numbers and three stars fit any daily time, but not the stored Tuesday schedule, so the
  // new time must have been sent.
  expect(JSON.stringify(sent('playbooks.update'))).toMatch(/"schedule":"\d+ \d+ \* \* \*"/);
});

it('tells of a schedule that was switched off for want of something, and turns it on again', async () => {
  const hook = { source: 'playbook_trigger', playbookId: 'p', active: false };
  const { screen, sent, press } = await open(
    '?tab=schedule',
    {},
    {
      'hooks.list': () => [{ ...hook }],
      'playbooks.update': () => {
        // The list answers with a fresh copy of this object, so the fetch after the update reports
        // an active hook, and the pill can change.
        hook.active = true;
        return { id: 'p' };
      },
    },
  );
  await expect.element(screen.getByText(/something that it needs is missing/)).toBeVisible();
  await press('Turn on');
  await expect.element(screen.getByText('Active', { exact: true })).toBeVisible();
  // The stored trigger was enabled all along; turning it on sends it again unchanged.
  expect(sent('playbooks.update')).toEqual([{ id: 'p', trigger }]);
});
