import { expect, it, vi } from 'vitest';
import { accessibilityFindings } from '#renderer/testing/accessibilityFindings.ts';
import { renderInWindow } from '#renderer/testing/renderInWindow.tsx';
import { CalendarGlance } from './CalendarGlance.tsx';
import { TodosGlance } from './TodosGlance.tsx';

it('closes a to-do once, and Undo gives it back as it was', async () => {
  const todo = {
    id: 't',
    title: 'Renew the insurance',
    status: 'in_progress',
    priority: 'high',
    dueDate: '2020-01-01',
    createdAt: '2020-01-01T00:00:00Z',
  };
  let finish = () => {};
  const { screen, main } = await renderInWindow(<TodosGlance />, {
    answers: {
      'todos.list': () => [todo],
      'todos.update': () => new Promise<void>((resolve) => (finish = resolve)),
    },
  });
  const updates = () => main.calls.flatMap(({ path, input }) => (path === 'todos.update' ? [input] : []));
  await screen.getByRole('button', { name: /To-dos.*1 overdue/ }).click();
  expect(accessibilityFindings(document.body)).toEqual([]);
  const done = screen.getByRole('button', { name: 'Mark "Renew the insurance" done' });
  await done.dblClick();
  await expect.element(done).toHaveAttribute('aria-busy', 'true');
  expect(updates()).toEqual([{ id: 't', status: 'done' }]);
  finish();
  await screen.getByRole('button', { name: 'Undo' }).click();
  await vi.waitFor(() => expect(updates()[1]).toEqual({ id: 't', status: 'in_progress' }));
});

const entry = (id: string, name: string) => ({ id, name, description: '', hasEmbeddedOAuth: true });

it('connects a calendar with the connection that an earlier try has left', async () => {
  const left = {
    id: 'left',
    name: 'Google Workspace',
    status: 'needs_reauth',
    config: { transport: 'builtin', integrationId: 'google-workspace' },
    revoked: 0,
  };
  const listed = Promise.withResolvers();
  let finish = () => {};
  const { screen, main } = await renderInWindow(<CalendarGlance />, {
    answers: {
      'home.todayAgenda': () => ({ connected: false, accountLabel: null, today: [], tomorrow: [] }),
      'connections.catalog': () => [
        entry('google-workspace', 'Google Workspace'),
        entry('microsoft-365', 'Microsoft 365'),
      ],
      'connections.list': () => listed.promise,
      'connections.startEmbeddedOAuth': () => new Promise<void>((resolve) => (finish = resolve)),
    },
  });
  const asked = (path: string) => main.calls.filter((call) => call.path === path);
  await screen.getByRole('button', { name: 'Calendar' }).click();
  await screen.getByRole('button', { name: 'Connect Google Calendar' }).click();
  await expect.element(screen.getByRole('button', { name: 'Connecting…' })).toBeVisible();
  listed.resolve([left]);
  await expect.element(screen.getByRole('button', { name: 'Connect Microsoft 365' })).toBeDisabled();
  const agendas = asked('home.todayAgenda').length;
  await vi.waitFor(() =>
    expect(asked('connections.startEmbeddedOAuth').map(({ input }) => input)).toEqual([{ id: 'left' }]),
  );
  finish();
  await expect.element(screen.getByText('Google Calendar connected')).toBeVisible();
  await vi.waitFor(() => expect(asked('home.todayAgenda').length).toBeGreaterThan(agendas));
  expect(asked('connections.create')).toEqual([]);
});

it('says whose appointments are missing, and never that the day is free', async () => {
  const agenda = {
    connected: true,
    accountLabel: null,
    missing: ['Google Workspace'],
    today: [],
    tomorrow: [],
  };
  const { screen } = await renderInWindow(<CalendarGlance />, {
    answers: { 'home.todayAgenda': () => agenda },
  });
  await screen.getByRole('button', { name: 'Calendar Incomplete' }).click();
  await expect.element(screen.getByRole('note')).toMatchTextContent('Google Workspace can’t be read now');
  expect(screen.getByText('No appointments today.').query()).toBeNull();
});
