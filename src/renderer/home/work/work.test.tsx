import { useLocation } from 'react-router';
import { expect, it, vi } from 'vitest';
import { DAY, listedCard } from '#renderer/cards/room/listedCard.fixture.ts';
import { accessibilityFindings } from '#renderer/testing/accessibilityFindings.ts';
import { renderInWindow } from '#renderer/testing/renderInWindow.tsx';
import type { ProgramWorkProjection } from '#shared/home/index.ts';
import { ProgramWorkHomeCard } from './ProgramWorkHomeCard.tsx';

const projection: ProgramWorkProjection = {
  workSessionId: 'review',
  programId: 'orders',
  canonicalCardId: 'chairs',
  resultId: 'card',
  kind: 'action',
  status: 'active',
  title: 'Answer Dana',
  summary: 'She asks when the chairs come.',
  sourceLabel: 'Gmail',
  memberCount: 1,
  actionLabel: 'Open the reply',
  href: '/programs/orders?deliverable=chairs',
  revision: 3,
  sourceRank: 0,
  homeScore: 0,
  critical: false,
};

const Address = () => {
  const { pathname, search } = useLocation();
  return <output>{pathname + search}</output>;
};

async function open(more: Partial<ProgramWorkProjection> = {}, display: object = {}) {
  const { screen, main } = await renderInWindow(
    <main>
      <h1>Home</h1>
      <h2>Today</h2>
      <ProgramWorkHomeCard projection={{ ...projection, ...more }} roomCard />
      <Address />
    </main>,
    {
      answers: {
        'settings.getHomeDisplay': () => ({ roomWorkCards: true, simpleCards: false, ...display }),
        // On a slow computer the owner may answer before it is known whether there is a model.
        'settings.getApiKeyStatus': () => new Promise(() => {}),
        'auth.getStatus': () => ({ user: null, methods: {} }),
        'programs.getById': () => ({ id: 'orders', personas: [] }),
        'programs.roomQueueState': () => ({ adopted: false }),
        'programs.roomResults': () => [
          listedCard({ status: 'needs_input', workType: 'decision', missing: [DAY] }),
        ],
        'programs.editRoomRecord': (input) =>
          listedCard({ workType: 'decision', missing: [DAY], ...(input as object) }).record,
        'programs.openWorkDeliverable': () => {
          throw new Error('not counted');
        },
        'home.setCardDismissed': () => ['feed:review:chairs'],
        'home.snoozeCard': () => ({}),
      },
    },
  );
  const inputs = (path: string) => main.calls.flatMap((call) => (call.path === path ? [call.input] : []));
  return { screen, main, inputs };
}

it.each([
  ['a briefing', { kind: 'briefing', memberCount: 3 }, {}, 'Gmail · 3 sources'],
  ['an action without a card', { resultId: null }, {}, 'Gmail · 1 source'],
  ['an action, with work on Home switched off', {}, { roomWorkCards: false }, 'Gmail · 1 source'],
] as const)('%s leads to its room', async (_, more, display, detail) => {
  const { screen, inputs } = await open(more, display);
  await expect.element(screen.getByText(detail, { exact: true })).toBeVisible();
  expect(accessibilityFindings(screen.container)).toEqual([]);
  await screen.getByRole('button', { name: 'Open the reply' }).click();
  await expect.element(screen.getByText(projection.href)).toBeVisible();
  expect(inputs('programs.openWorkDeliverable')).toEqual([
    { workspaceId: 'default', id: 'review', deliverableId: 'chairs', revision: 3, surface: 'home' },
  ]);
});

it('can be removed from Home and brought back', async () => {
  const { screen, inputs } = await open({ kind: 'review', revision: null });
  await screen.getByRole('button', { name: /^Dismiss from Home/ }).click();
  await screen.getByRole('button', { name: 'Undo' }).click();
  const card = { workspaceId: 'default', key: 'feed:review:chairs' };
  await vi.waitFor(() =>
    expect(inputs('home.setCardDismissed')).toEqual([
      { ...card, dismissed: true },
      { ...card, dismissed: false },
    ]),
  );
  expect(inputs('programs.openWorkDeliverable')).toEqual([]);
});

it('a card of the room is answered on Home, and put off until tomorrow', async () => {
  const { screen, main, inputs } = await open();
  await expect.element(screen.getByText('Which day?')).toBeVisible();
  expect(accessibilityFindings(screen.container)).toEqual([]);
  const useAnswers = screen.getByRole('button', { name: 'Use these answers' });
  main.answer('programs.submitRoomRequest', () => Promise.reject(new Error('The disk is full.')));
  await useAnswers.click();
  await expect.element(screen.getByText('The disk is full.')).toBeVisible();
  main.answer('programs.submitRoomRequest', () => ({ request: {} }));
  await useAnswers.click();
  await expect.element(screen.getByText(/Answers sent to the room/)).toBeVisible();
  const [failed, sent] = inputs('programs.submitRoomRequest');
  expect(sent).toEqual(failed);
  expect(sent).toMatchObject({ programId: 'orders', target: { id: 'card' }, cardAnswers: true });

  await screen.getByRole('button', { name: 'More' }).click();
  await expect.element(screen.getByRole('menuitem', { name: 'Open in room' })).toBeVisible();
  await screen.getByRole('menuitem', { name: 'Not now' }).click();
  await expect.element(screen.getByText('Back tomorrow morning')).toBeVisible();
  expect(inputs('home.snoozeCard')).toEqual([
    { workspaceId: 'default', key: 'feed:review:chairs', snoozed: true },
  ]);
});
