import { expect, it, vi } from 'vitest';
import { answerRun, askUserTool } from '#main/engine/index.ts';
import { addRoom, WORKSPACE } from '#main/rooms/definitions/room.fixture.ts';
import { askRoom, requestReaches, useRoomRuns } from '#main/rooms/requests/roomRuns.fixture.ts';
import { addRun } from '#main/rooms/workspace/activity/activity.fixture.ts';
import { useTool } from '#main/runtime/runtime.fixture.ts';
import { validateDecisionCardActions } from '#shared/feed/index.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { decisionStack } from './decisionStack.ts';

useTestDatabase();
const { models } = useRoomRuns();
vi.setConfig({ testTimeout: 30_000 });

const cards = () => decisionStack(WORKSPACE, 50, 'program').cards;

it('shows the question of a room’s run under its room, and a choice on it lets the run go on', async () => {
  const room = addRoom();
  useTool(askUserTool);
  models.reply({
    calls: [{ name: 'ask_user', input: { question: 'Which finish?', options: ['Brass', 'Black'] } }],
  });
  models.reply('Black it is.');
  const request = askRoom(room, 'Quote the sign');
  await requestReaches(room, request, 'needs_input');

  const [card] = cards();
  expect(card).toMatchObject({
    kind: 'question',
    programId: 'orders',
    title: 'Which finish?',
    teammate: { name: 'Penny' },
  });
  expect(validateDecisionCardActions(card!, () => null)).toEqual([]);
  const { resolves } = card!.actions[1]!;
  if (resolves.via === 'runs.provideInput') answerRun(resolves);
  expect(cards()).toEqual([]);
  await requestReaches(room, request);
  expect(JSON.stringify(models.requests[1]?.body)).toMatch(/answer[^a-z]+Black/i);
});

it('offers to approve a call in one click only where the card shows all of it', () => {
  const waiting = (id: string, body: string, mode: 'normal' | 'rehearsal' = 'normal') =>
    addRun(id, '', body.length / 1000, {
      status: 'awaiting_input',
      mode,
      pendingInput: {
        inputId: id,
        panelType: 'tool_approval',
        props: { toolName: 'post_message', args: { to: 'kemi@example.com', body } },
      },
    });
  waiting('short', 'Hello\nto: nobody');
  waiting('long', 'x'.repeat(2000));
  waiting('trial', 'Hello', 'rehearsal');
  expect(cards().map(({ actions }) => actions.map(({ id }) => id))).toEqual([
    ['approve', 'reject'],
    ['answer'],
  ]);
  expect(
    cards()[0]
      ?.what?.split('\n')
      .filter((line) => line.startsWith('to:')),
  ).toEqual(['to: "kemi@example.com"']);
});
