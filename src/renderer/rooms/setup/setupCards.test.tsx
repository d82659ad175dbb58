import { expect, it, vi } from 'vitest';
import { renderInWindow } from '#renderer/testing/renderInWindow.tsx';
import type { RoomSetupItem } from '#shared/rooms/index.ts';
import { RoomSetupCards } from './RoomSetupCards.tsx';

const room = { workspaceId: 'default', programId: 'orders' };
/**
 * `as const` keeps state as the literal 'open', which the union of item types needs.
 */
const open = { id: 'card', runId: 'run', state: 'open' } as const;

async function draw(
  item: RoomSetupItem,
  answers: NonNullable<Parameters<typeof renderInWindow>[1]>['answers'] = {},
) {
  const onAnswer = vi.fn<(text: string) => void>();
  const cards = (
    <RoomSetupCards
      {...room}
      items={[item]}
      onAnswer={onAnswer}
      answerDisabled={false}
      onChangeSomething={() => {}}
    />
  );
  const { screen } = await renderInWindow(cards, { answers });
  return {
    screen,
    onAnswer,
    // The exact match keeps a name from also finding a button whose longer label contains it.
    press: (name: string) => screen.getByRole('button', { name, exact: true }).click(),
  };
}

it('sends several answers together, in the order of the options', async () => {
  const payload = {
    question: 'Which do you hold?',
    options: ['8(a)', 'WOSB', 'None of these'],
    multiple: true,
  };
  const { press, onAnswer } = await draw({ ...open, kind: 'question', payload });
  // "None of these" is pressed first and must be gone from the answer once another option is
  // picked; WOSB is pressed before 8(a) but is sent after it.
  for (const name of ['None of these', 'WOSB', '8(a)', 'Send']) await press(name);
  expect(onAnswer.mock.calls).toEqual([['8(a), WOSB']]);
});

it("accepts settings with the owner's switches, and shows a refusal on the card", async () => {
  const accept = vi.fn<(input: unknown) => never>(() => {
    throw new Error('Checks need Gmail connected first.');
  });
  const { screen, press } = await draw(
    { ...open, kind: 'settings', payload: { purpose: 'initial', goal: 'Answer.', firstPass: true } },
    { 'programs.acceptSetupSettingsCard': accept },
  );
  // Turns the switch from true to false, so the firstPass: false expected below can only come from
  // the owner's click and not from the payload.
  await screen.getByText('Start right away').click();
  await press('Looks good');
  await expect.element(screen.getByRole('alert')).toHaveTextContent('Checks need Gmail connected first.');
  expect(accept.mock.calls[0]?.[0]).toMatchObject({ ...room, itemId: 'card', firstPass: false });
});

it('completes a connection card once the chosen mailbox has passed its check', async () => {
  const complete = vi.fn<(input: unknown) => object>(() => ({ continued: 'next' }));
  // Only the first call throws; later calls return an empty object, so the same button fails once
  // and then passes.
  const verify = vi
    .fn<(input: unknown) => object>(() => ({}))
    .mockImplementationOnce(() => {
      throw new Error('Gmail access could not be verified.');
    });
  const { screen, press } = await draw(
    {
      ...open,
      kind: 'connection',
      payload: { integrationId: 'google-workspace', label: 'Gmail', mode: 'email', reason: '' },
    },
    {
      'connections.catalog': () => [],
      'connections.list': () => [
        { id: 'mail', name: 'Shop mail', status: 'connected', config: { integrationId: 'google-workspace' } },
      ],
      'programs.verifyEmailSource': verify,
      'programs.completeRoomSetupConnection': complete,
    },
  );
  await press('Use Shop mail');
  // Waiting for the alert proves that the failed check has come back, which gives the next line's
  // "not called" its meaning.
  await expect.element(screen.getByRole('alert')).toHaveTextContent('Gmail access could not be verified.');
  expect(complete).not.toHaveBeenCalled();
  await press('Use Shop mail');
  // Polls because the completion follows the check asynchronously, after the press has already
  // resolved.
  await expect.poll(() => complete.mock.calls[0]?.[0]).toEqual({ ...room, itemId: 'card' });
});
