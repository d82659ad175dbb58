/*
 * Renders the launchpad in a test window with canned answers from the main process and presses its
 * buttons as an owner would. The first test follows each kind of press to its callback, while the
 * click counter fails throughout. The second walks through two tips and checks what was recorded.
 * Both start from `open`, which takes the queue of advice and returns the screen, the spies and a
 * view of the recorded calls.
 */
import { expect, it, vi } from 'vitest';
import { accessibilityFindings } from '#renderer/testing/accessibilityFindings.ts';
import { renderInWindow } from '#renderer/testing/renderInWindow.tsx';
import { ChatLaunchpad } from './ChatLaunchpad.tsx';
import type { QuickActionBehavior } from '#shared/homepage.ts';

/**
 * The title doubles as the id, and the icon key has no entry, so the tiles draw the fallback icon.
 * `badge` is left out altogether when it is not given.
 */
const action = (title: string, behavior: QuickActionBehavior, badge?: number) => ({
  id: title,
  icon: 'unknown',
  title,
  subtitle: '',
  behavior,
  ...(badge !== undefined && { badge }),
});

const tip = (id: string) => ({ id, headline: `Tip ${id}`, body: 'b', actionLabel: 'Open', href: '/x' });

/**
 * `advice` works as a queue: listing answers with its head and dismissing removes that head, so
 * the refetch after a dismissal finds the next tip.
 */
async function open(advice: unknown[]) {
  const onPromptClick = vi.fn();
  const onNavigate = vi.fn();
  const { screen, main } = await renderInWindow(
    <main>
      <ChatLaunchpad {...{ onPromptClick, onNavigate }} />
    </main>,
    {
      answers: {
        'suggestions.getHomepage': () => ({
          attention: [{ id: 'a', icon: 'Clock', label: 'Waiting', count: 2, href: '/waiting' }],
          actions: [
            action('Find', { kind: 'open_command_palette' }, 0),
            action('Ask', { kind: 'prefill_chat', text: 'What is late?' }, 3),
            action('Run', { kind: 'playbook_picker' }),
            action('Go', { kind: 'navigate', path: '/x?new=true' }),
          ],
        }),
        'suggestions.trackClick': () => {
          // Fails on purpose, to show that an action goes on when its press cannot be counted.
          throw new Error('not counted');
        },
        'playbooks.list': () =>
          [3, undefined, 7, 0, 7].map((usageCount, index) => ({
            id: `p${index}`,
            name: `Used ${usageCount} (${index})`,
            usageCount,
          })),
        'advice.list': () => advice[0],
        'advice.dismiss': () => void advice.shift(),
        'advice.recordImpression': () => ({}),
      },
    },
  );
  const inputs = (path: string) => main.calls.filter((call) => call.path === path).map(({ input }) => input);
  return { screen, inputs, onPromptClick, onNavigate };
}

it('carries out what is pressed, whether the press is counted or not', async () => {
  const { screen, inputs, onPromptClick, onNavigate } = await open([tip('all-set')]);
  await screen.getByRole('button', { name: /^Waiting/ }).click();
  await screen.getByRole('button', { name: /^Find/ }).click();
  // The badge stands before the title in the button, so the accessible name begins with 3. Find
  // has a badge of 0, which is not drawn, and its name begins with the title.
  await screen.getByRole('button', { name: /^3 ?Ask/ }).click();
  expect(onPromptClick.mock.calls).toEqual([['Search my workspace for '], ['What is late?']]);
  // Find and Ask were counted; Waiting is an attention item and is not.
  expect(inputs('suggestions.trackClick')).toHaveLength(2);
  expect(accessibilityFindings(screen.container)).toEqual([]);

  await screen.getByRole('button', { name: 'Run' }).click();
  const rows = screen.getByRole('dialog', { name: 'Run a workflow' }).getByRole('button');
  await expect.element(rows.first()).toMatchTextContent(/Used 7/);
  // Of the five playbooks, p2 and p4 tie at 7 and keep their order, p0 follows with 3, and the
  // ones with 0 or no count fall outside the three shown.
  expect(rows.elements().map(({ textContent }) => textContent)).toEqual([
    'Used 7 (2)',
    'Used 7 (4)',
    'Used 3 (0)',
    'See all workflows',
  ]);
  await rows.first().click();
  expect(onNavigate.mock.calls).toEqual([['/waiting'], ['/playbooks/p2?run=true']]);
  // The `all-set` answer stands for having no tip, so there is no showing to record.
  expect(inputs('advice.recordImpression')).toEqual([]);
});

it('gives one tip after the other, and counts each once', async () => {
  const { screen, inputs } = await open([tip('a'), tip('b')]);
  await screen.getByRole('button', { name: 'Dismiss advice' }).click();
  await expect.element(screen.getByRole('heading', { name: 'Tip b' })).toBeVisible();
  // Impressions are sent from an effect, so the second may arrive after its heading is visible.
  // The exact list also proves that neither tip was counted twice.
  await vi.waitFor(() =>
    expect(inputs('advice.recordImpression')).toEqual([
      { workspaceId: 'default', id: 'a' },
      { workspaceId: 'default', id: 'b' },
    ]),
  );
});
