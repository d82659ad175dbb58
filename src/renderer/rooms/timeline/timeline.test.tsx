import { expect, it, onTestFinished, vi } from 'vitest';
import { renderInWindow } from '#renderer/testing/renderInWindow.tsx';
import {
  programScheduleLabel,
  type MomentDoor,
  type ProgramKnowledge,
  type RoomMoment,
} from '#shared/rooms/index.ts';
import type { RoomSlots } from '../programViews.ts';
import { RoomContext, type Room } from '../screen/roomContext.ts';
import { MomentRow } from './MomentRow.tsx';
import { ProgramKnowledgeEditor } from './ProgramKnowledgeEditor.tsx';
import { useMomentItems } from './useMomentItems.tsx';

const key = { workspaceId: 'w', programId: 'orders' };
const room = {
  ...key,
  key,
  program: { personas: [], route: '/programs/orders' },
  canUseLLM: true,
} as unknown as Room;

async function showAsk(
  door: Omit<MomentDoor, 'id' | 'label'>,
  answers: Record<string, () => unknown>,
  slots: RoomSlots = {},
) {
  const moment: RoomMoment = {
    id: 'm',
    type: 'setup_ask',
    at: '2026-03-01T08:00:00.000Z',
    persona: 'Penny',
    text: 'May I?',
    payload: {},
    doors: [{ id: 'd', label: 'Yes', ...door }],
  };
  const shown = await renderInWindow(
    <RoomContext value={room}>
      <MomentRow
        moment={moment}
        itemId="moment:m"
        slots={slots}
        session={undefined}
        withReceiptNote={false}
      />
    </RoomContext>,
    { answers },
  );
  return { ...shown, asked: () => shown.main.calls.filter(({ path }) => path in answers) };
}

it.each([
  [{ kind: 'decline_ask', firstUseKey: 'goal' }, { 'programs.markRoomFirstUse': { key: 'goal' } }],
  [{ kind: 'decline_ask' }, { 'home.answerSetupCard': { step: 'digest', outcome: 'skipped' } }],
  [
    { kind: 'decline_web_access', responsibilityId: 'job' },
    { 'programs.answerWorkflowWebAccess': { responsibilityId: 'job', decision: 'decline' } },
  ],
  [
    { kind: 'enable_schedule', packId: 'pack' },
    {
      'solutionPacks.enablePackSchedule': { packId: 'pack' },
      'programs.markRoomFirstUse': { key: 'direvi' },
      'home.answerSetupCard': { outcome: 'answered' },
    },
  ],
] as const)('performs the door %j', async (door, calls) => {
  const { screen, asked } = await showAsk(
    door,
    Object.fromEntries(Object.keys(calls).map((path) => [path, () => null])),
  );
  await screen.getByRole('button', { name: 'Yes' }).click();
  await expect.poll(asked).toMatchObject(Object.entries(calls).map(([path, input]) => ({ path, input })));
});

it('asks once while an answer is under way, and shows its failure in the card', async () => {
  const answer = Promise.withResolvers();
  const { screen, asked } = await showAsk(
    { kind: 'grant_web_access', responsibilityId: 'job' },
    { 'programs.answerWorkflowWebAccess': () => answer.promise },
  );
  await screen.getByRole('button', { name: 'Yes' }).click();
  await screen.getByRole('button', { name: /Giving access…/ }).click({ force: true });
  answer.reject(new Error('That job is gone.'));
  await expect.element(screen.getByRole('article').getByRole('alert')).toHaveTextContent('That job is gone.');
  expect(asked()).toHaveLength(1);
});

it('leaves a door to the program that handles it', async () => {
  const handleDoor = vi.fn(() => true);
  const { screen, asked } = await showAsk(
    { kind: 'skip_setup' },
    { 'programs.skipRoomSetup': () => null },
    { handleDoor },
  );
  await screen.getByRole('button', { name: 'Yes' }).click();
  expect(handleDoor).toHaveBeenCalledOnce();
  expect(asked()).toEqual([]);
});

it('saves a set-up answer with a first run, and says so when that did not start', async () => {
  const { screen, asked } = await showAsk(
    { kind: 'save_setup_input', packId: 'pack', inputName: 'tickers', runLabel: 'Save and run' },
    { 'solutionPacks.saveSetupInput': () => ({ value: 'ACME', runError: 'No key' }) },
  );
  await screen.getByRole('textbox', { name: 'tickers' }).fill('acme');
  await screen.getByRole('button', { name: 'Save and run' }).click();
  await expect.element(screen.getByText("The first run didn't start: No key")).toBeVisible();
  expect(asked()).toMatchObject([{ input: { value: 'acme', runFirst: true } }]);
});

it('keeps the typed summary when the knowledge has changed since the editor opened', async () => {
  const result = { kind: 'record', id: 'card', title: 'Lease', summary: '', content: '' } as const;
  const saved = { summary: 'Ends in March', revision: 3, source: { excerpt: '' } } as ProgramKnowledge;
  const { screen, main } = await renderInWindow(
    <ProgramKnowledgeEditor
      {...key}
      target={{ result, saved }}
      programName="Orders"
      onClose={() => {}}
      onSaved={() => {}}
    />,
    {
      answers: {
        'programs.saveRoomKnowledge': () =>
          Promise.reject(new Error('Knowledge changed. Reopen it before saving.')),
      },
    },
  );
  await screen.getByLabelText('Knowledge summary').fill('Ends in May');
  await screen.getByRole('button', { name: 'Save knowledge' }).click();
  await expect.element(screen.getByText(/Knowledge changed/)).toBeVisible();
  await expect.element(screen.getByLabelText('Knowledge summary')).toHaveValue('Ends in May');
  expect(main.calls.at(-1)?.input).toMatchObject({ expectedRevision: 3, source: { id: 'card' } });
});

it.each([
  ['*/30 * * * *', 'every 30 minutes'],
  ['0 */4 * * *', 'every 4 hours'],
  ['0 8 * * *', 'every day'],
  ['0 9 * * 1-5', 'every weekday'],
  ['0 9 * * 1', 'on its schedule'],
])('words the schedule %s', (schedule, words) => {
  expect(programScheduleLabel(schedule)).toBe(words);
});

it("keeps a run's question below the message that it answers", async () => {
  // Vitest's own clock would go on each time that the test looks.
  const now = vi.spyOn(Date, 'now').mockReturnValue(Date.parse('2026-03-01T08:00:00Z'));
  onTestFinished(() => now.mockRestore());
  const Items = () => useMomentItems().map(({ id, at }) => <p key={id}>{at}</p>);
  const { screen } = await renderInWindow(
    <RoomContext value={{ ...room, flags: {}, view: {} } as unknown as Room}>
      <Items />
    </RoomContext>,
    {
      answers: {
        'home.decisionStack': () => ({
          cards: [{ id: 'c', kind: 'approval', programId: 'orders', ageMs: 60_000 }],
        }),
      },
    },
  );
  // The run began a minute ago, and the message was stored a moment later.
  await expect.element(screen.getByText(/T/)).toHaveTextContent('2026-03-01T07:59:01.000Z');
});
