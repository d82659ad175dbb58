import { useLocation } from 'react-router';
import { expect, test, vi } from 'vitest';
import { accessibilityFindings } from '#renderer/testing/accessibilityFindings.ts';
import { renderInWindow } from '#renderer/testing/renderInWindow.tsx';
import { Menu } from '#renderer/ui/Menu.tsx';
import { useUIStore } from '../uiStore.ts';
import { DirectRowMenu } from './DirectRowMenu.tsx';
import { ProgramMenuItems } from './ProgramMenuItems.tsx';

const Address = () => {
  const { pathname, search } = useLocation();
  return <p>Now at {pathname + search}</p>;
};

const renderMenu = (items: React.ReactNode, options: Parameters<typeof renderInWindow>[1]) =>
  renderInWindow(
    <>
      <Menu trigger={<button type="button">Options</button>}>{items}</Menu>
      <Address />
    </>,
    options,
  );

test('a room is paused, and resumed when the menu opens again', async () => {
  const change = Promise.withResolvers<unknown>();
  const room = { programId: 'ops', workspaceId: 'default' };
  useUIStore.setState({ activeProjectId: room.workspaceId });
  let pausedAt: string | null = null;
  const { screen, main } = await renderMenu(<ProgramMenuItems programId="ops" route="/programs/ops" />, {
    answers: {
      'programs.getCharter': () => ({ pausedAt }),
      'programs.setProgramPaused': () => change.promise,
    },
  });
  const open = () => screen.getByRole('button', { name: 'Options' }).click();
  const item = (name: string) => screen.getByRole('menuitem', { name });
  await open();
  await expect.element(item('Pause room')).toBeVisible();
  expect(accessibilityFindings(screen.getByRole('menu').element())).toEqual([]);
  await item('Pause room').click();
  await open();
  await expect.element(item('Pause room')).toHaveAttribute('aria-disabled', 'true');
  pausedAt = '2026-01-05T09:00:00.000Z';
  change.resolve({ paused: true });
  await expect.element(item('Resume room')).not.toHaveAttribute('aria-disabled');
  await expect.element(screen.getByText('Room paused. Schedules hold until you resume.')).toBeInTheDocument();
  expect(main.calls.find(({ path }) => path === 'programs.setProgramPaused')?.input).toEqual({
    ...room,
    paused: true,
  });
  await item('Crew').click();
  await expect.element(screen.getByText('Now at /programs/ops?panel=crew')).toBeVisible();
});

test('a room opens its own panels', async () => {
  const onOpenPanel = vi.fn<(panel: string) => void>();
  const { screen } = await renderMenu(
    <ProgramMenuItems programId="ops" route="/programs/ops" onOpenPanel={onOpenPanel} />,
    {},
  );
  for (const name of ['Settings', 'Schedule', 'Archive or remove…']) {
    await screen.getByRole('button', { name: 'Options' }).click();
    await screen.getByRole('menuitem', { name }).click();
  }
  expect(onOpenPanel.mock.calls.flat()).toEqual(['about', 'direvi', 'advanced']);
});

test.each([
  ['/programs/direct/a1', '/programs'],
  ['/agents', '/agents'],
])('closing a conversation from %s leads to %s', async (address, next) => {
  const { screen } = await renderMenu(<DirectRowMenu agentId="a1" unread={false} />, {
    address,
    answers: { 'programs.closeDirectThread': () => ({ success: true }) },
  });
  await screen.getByRole('button', { name: 'Options' }).click();
  await expect.element(screen.getByRole('menuitem', { name: 'Mark as read' })).not.toBeInTheDocument();
  await screen.getByRole('menuitem', { name: 'Close conversation' }).click();
  await expect.element(screen.getByText(`Now at ${next}`, { exact: true })).toBeVisible();
});

test('a conversation that cannot be closed says why', async () => {
  const { screen } = await renderMenu(<DirectRowMenu agentId="a1" unread />, {
    answers: {
      'programs.closeDirectThread': () => {
        throw new Error('Odile is still at work here.');
      },
    },
  });
  await screen.getByRole('button', { name: 'Options' }).click();
  await expect.element(screen.getByRole('menuitem', { name: 'Mark as read' })).toBeVisible();
  await screen.getByRole('menuitem', { name: 'Close conversation' }).click();
  await expect.element(screen.getByText('Odile is still at work here.')).toBeVisible();
});
