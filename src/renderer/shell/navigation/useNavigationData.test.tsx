import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { api } from '#renderer/shell/procedures/index.ts';
import { renderInWindow } from '#renderer/testing/renderInWindow.tsx';
import { useNavigationData } from './useNavigationData.ts';

function Rail() {
  const { waitingCount } = useNavigationData();
  const answer = api.programs.acceptSetupSettingsCard.useMutation();
  return (
    <button onClick={() => answer.mutate({ workspaceId: 'default', programId: 'p', itemId: 'i' })}>
      {waitingCount} waiting
    </button>
  );
}

// The next regular count does not come.
beforeEach(() => vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] }));
afterEach(() => vi.useRealTimers());

test('the flag on Home goes as soon as the owner has answered elsewhere', async () => {
  let waiting = 1;
  const { screen } = await renderInWindow(<Rail />, {
    answers: {
      'projects.list': () => [{ id: 'default', name: 'Signs' }],
      'home.waitingCount': () => waiting,
      'programs.acceptSetupSettingsCard': () => void (waiting = 0),
    },
  });
  await screen.getByRole('button', { name: '1 waiting' }).click();
  await expect.element(screen.getByRole('button', { name: '0 waiting' })).toBeVisible();
});
