/*
 * Tests the playbooks list and the schedule dialog in a browser, with canned answers in place of
 * the main process. The tests click and type as a user would, then check what is on screen, what
 * was stored and which calls went out with which input.
 */
import { expect, it, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { renderInWindow } from '#renderer/testing/renderInWindow.tsx';
import { COL_WIDTHS_KEY, readStoredColWidths } from './list/columnWidths.ts';
import { PlaybooksView } from './list/PlaybooksView.tsx';
import { ScheduleModal } from './schedule/ScheduleModal.tsx';

const issue = (message: string) => ({ severity: 'warning', message });

/**
 * The report overrides the empty errors and warnings, so each test names only the issues it needs.
 */
async function list(report: object = {}) {
  const drawn = await renderInWindow(<PlaybooksView />, {
    answers: {
      'playbooks.list': () => [{ id: 'p', name: 'Bills', description: '' }],
      'playbooks.validate': () => ({ errors: [], warnings: [], ...report }),
      'runs.start': () => ({ runId: 'r' }),
    },
  });
  return {
    ...drawn,
    press: (name: string) => drawn.screen.getByRole('button', { name, exact: true }).click(),
    // The inputs of the start calls so far; an empty array means that nothing was started.
    starts: () => drawn.main.calls.filter(({ path }) => path === 'runs.start').map(({ input }) => input),
  };
}

it('starts nothing that its check blocks', async () => {
  const { screen, press, starts } = await list({ errors: [issue('No agent.'), issue('No key.')] });
  await press('Run Bills');
  await expect.element(screen.getByText('2 issues block this run: No agent.')).toBeVisible();
  expect(starts()).toEqual([]);
});

it('forces a start only after the warnings were confirmed', async () => {
  const { press, starts } = await list({ warnings: [issue('Slack is not connected.')] });
  await press('Run Bills');
  await press('Run anyway');
  await expect.poll(starts).toMatchObject([{ playbookId: 'p', force: true }]);
});

it('keeps the width of a dragged column, within its limits', async () => {
  const { screen, press } = await list();
  await press('List');
  // Taken before the drag, so the checks below don't repeat the default widths.
  const before = readStoredColWidths();
  await userEvent.dragAndDrop(
    screen.getByRole('button', { name: /Resize the column Agent/ }),
    screen.getByRole('link', { name: 'Bills' }),
  );
  // The drag ends over the first column, far enough left to push the agent column to its minimum
  // of 96.
  expect(readStoredColWidths()).toEqual({ ...before, agent: 96 });
  expect(document.body.style.userSelect).toBe('');
  // 9999 is cut to the name column's maximum of 640, while '200' is a string and leaves the agent
  // at its default.
  localStorage.setItem(COL_WIDTHS_KEY, JSON.stringify({ name: 9999, agent: '200' }));
  expect(readStoredColWidths()).toEqual({ ...before, name: 640 });
  // Broken JSON yields the defaults instead of an error.
  localStorage.setItem(COL_WIDTHS_KEY, '{');
  expect(readStoredColWidths()).toEqual(before);
});

it('keeps the choices of a first schedule until they are saved', async () => {
  const onDone = vi.fn<() => void>();
  const { screen, main } = await renderInWindow(
    <ScheduleModal
      open
      onOpenChange={() => {}}
      playbookId="p"
      initialCadence={{ kind: 'daily' }}
      onDone={onDone}
    />,
    { answers: { 'playbooks.update': () => Promise.reject(new Error('The disk is full.')) } },
  );
  await screen.getByLabelText('Time').fill('07:30');
  await screen.getByRole('button', { name: 'Save' }).click();
  await expect.element(screen.getByText('Failed to save: The disk is full.')).toBeVisible();
  // A failed save must not report completion, or the dialog's owner would drop the choices.
  expect(onDone).not.toHaveBeenCalled();
  // The second save succeeds without filling in the time again, which proves that 07:30 outlived
  // the failure. In cron order, minute before hour, it becomes "30 7".
  main.answer('playbooks.update', () => ({}));
  await screen.getByRole('button', { name: 'Save' }).click();
  await expect.poll(() => onDone).toHaveBeenCalledOnce();
  expect(main.calls.at(-1)?.input).toMatchObject({
    id: 'p',
    trigger: { enabled: true, schedule: '30 7 * * *' },
  });
});
