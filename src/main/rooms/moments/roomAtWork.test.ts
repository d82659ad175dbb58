/*
 * Tests the moments of a room from end to end: which cards and setup questions are composed, and
 * when a model may reword them. Each test builds its room through fixtures, changes one condition
 * at a time and reads the moments again, so the steps within a test depend on their order.
 * Composing is synchronous and asks no model, while readRoomMoments also runs the voicing. Model
 * answers are queued before the read that uses them, and the recorded requests show how many calls
 * were really made.
 */
import { expect, it, onTestFinished, vi } from 'vitest';
import { storeNamedCredential } from '#main/connections/vault/namedCredentials.ts';
import { getDb, llmUsage } from '#main/db/index.ts';
import { markRunPrivate } from '#main/models/index.ts';
import {
  findPackScheduledPlaybook,
  installSolutionPack,
  saveSetupInput,
  setPackSchedule,
} from '#main/packs/index.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { addRoom, WORKSPACE as workspaceId } from '../definitions/room.fixture.ts';
import { addInbox, useBackgroundChecks } from '../jobs/background/checks.fixture.ts';
import { configureRoomBackground } from '../jobs/background/configure.ts';
import { addRun, addWorkflow } from '../workspace/activity/activity.fixture.ts';
import { composeRoomMoments, readRoomMoments } from './composeRoomMoments.ts';
import { MAX_CALLS_PER_INVOCATION, voicePassesTruthBudget } from './roomVoice.ts';
import { dismissRoomBackgroundCard } from './statusMoments.ts';
import { setProgramPaused } from '../definitions/charter.ts';
import { markRoomFirstUse } from '../setup/firstUse.ts';

useTestDatabase();
const { models } = useBackgroundChecks();

it('pins the card of stopped checks, and hides it for that stop alone', async () => {
  const { programId } = await addInbox();
  const cards = () => composeRoomMoments(workspaceId, programId).filter(({ payload }) => payload.background);
  const turn = (...states: boolean[]) =>
    states.forEach((enabled) => configureRoomBackground({ workspaceId, programId, enabled }));
  turn(true);
  expect(cards()).toEqual([]);
  turn(false);
  const [card] = cards();
  expect(card?.doors.map(({ label }) => label)).toEqual(['Turn on checks', 'Not now']);
  // Lets the clock move on, so that the equality below shows that the card keeps its time and does
  // not take that of the reading.
  await new Promise((resolve) => setTimeout(resolve, 5));
  expect(cards()).toEqual([card]);
  dismissRoomBackgroundCard(workspaceId, programId, card!.doors[1]!.stopKey!);
  expect(cards()).toEqual([]);
  // Turning the checks on and off again makes a new stop with another key, so the earlier
  // dismissal no longer covers it.
  turn(true, false);
  expect(cards()).toHaveLength(1);
});

it('asks for a ready-made room’s answer, then for its key, and after its first run for its schedule', async () => {
  const { programId } = addRoom({ programId: 'stock-watch' });
  const packId = 'stock-watch';
  installSolutionPack(packId, workspaceId);
  // Only setup questions carry a step, so the other moments of the room stay out of these counts.
  const asks = () => composeRoomMoments(workspaceId, programId).filter(({ payload }) => payload.step);
  const [door] = asks()[0]!.doors;
  expect(door).toMatchObject({ kind: 'save_setup_input', packId });
  await saveSetupInput({ workspaceId, packId, inputName: door!.inputName!, value: 'ACME' });
  expect(asks()).toMatchObject([{ text: expect.stringContaining('I need your Finnhub API key') }]);
  storeNamedCredential(workspaceId, 'mcp:tavrin-finance-apis:finance.api', 'apiKey', 'finnhub-key');
  expect(asks()).toEqual([]);
  // The schedule question needs a pack whose scheduled playbook is turned off, and a completed
  // run. The first is set here, the second below.
  setPackSchedule(workspaceId, packId, false);
  const { playbookId } = findPackScheduledPlaybook(workspaceId, packId)!;
  addRun('first', playbookId, 0);
  expect(asks()).toMatchObject([
    { type: 'direvi_ask', doors: [{ kind: 'enable_schedule', packId }, { firstUseKey: 'direvi' }] },
  ]);
  // Something else starts it already.
  addRun('by itself', playbookId, 60, { triggerKind: 'schedule' });
  // The newest completed run decides. This one was started by a schedule, so the question goes
  // although the earlier run still qualifies.
  expect(asks()).toEqual([]);
  addRun('second', playbookId, 120);
  expect(asks()).toHaveLength(1);
  // The runs stay as they were, so it is the mark alone that silences the question.
  markRoomFirstUse(workspaceId, programId, 'direvi');
  expect(asks()).toEqual([]);
});

it('voices each moment once, newest first and within the cap, and keeps the template for an invented number', async () => {
  // On a busy machine a good answer may take longer than the room waits for one.
  const patience = vi.spyOn(AbortSignal, 'timeout').mockReturnValue(new AbortController().signal);
  // Without this the spy would outlive the test, and the test of a slow voicing would wait on a
  // signal that does not abort.
  onTestFinished(() => patience.mockRestore());
  const { programId } = addRoom();
  addWorkflow('sweep', programId);
  for (const start of [0, 10, 20]) addRun(`run-${start}`, 'sweep', start);
  const read = async () =>
    (await readRoomMoments(workspaceId, programId)).moments.map(({ voicedText }) => voicedText);

  // A paused room may not spend. The loop ends before it claims a moment, so all three are still
  // open to voicing afterwards.
  setProgramPaused(workspaceId, programId, true);
  await read();
  expect(models.requests).toEqual([]);
  setProgramPaused(workspaceId, programId, false);
  // The first answer goes to the newest run, the second to the one before it. The 4 of the second
  // is in no fact, so that moment keeps its template.
  models.reply('All quiet.');
  models.reply('I found 4.');
  expect(await read()).toEqual([undefined, undefined, 'All quiet.']);
  expect(models.requests).toHaveLength(MAX_CALLS_PER_INVOCATION);
  models.reply('Nothing new.');
  // The first read claims the oldest moment before it waits for the model, so the second finds
  // nothing left to voice. The rejected moment counts as handled and is not tried again, which
  // makes three requests in all.
  await Promise.all([read(), read()]);
  expect(await read()).toEqual(['Nothing new.', undefined, 'All quiet.']);
  expect(models.requests).toHaveLength(3);
});

it('tells of a room with a private run no other model than that of the private route', async () => {
  const { programId } = addRoom();
  addRun('run', addWorkflow('sweep', programId), 0);
  markRunPrivate('run');
  // Here that route cannot be reached.
  const { moments } = await readRoomMoments(workspaceId, programId);
  // The private route yields no model here, so no request goes out, not even to the model that
  // would voice an ordinary room.
  expect([models.requests, moments.map(({ voicedText }) => voicedText)]).toEqual([[], [undefined]]);
});

it('gives up a voicing that takes too long, and still meters it', async () => {
  const { programId } = addRoom();
  addRun('run', addWorkflow('sweep', programId), 0);
  // The pause is far beyond the limit of 4000 ms, so the call is aborted after its first words,
  // and those are not shown.
  models.reply('All ', { pause: 120_000 }, 'quiet.');
  const { moments } = await readRoomMoments(workspaceId, programId);
  expect(moments.map(({ voicedText }) => voicedText)).toEqual([undefined]);
  expect(getDb().select().from(llmUsage).all()).toMatchObject([{ usageType: 'room_voice' }]);
});

// The date in the payload gives 2026, 3 and 5, and the template gives 2.5. So "2.50" passes as the
// same value while 6 does not. The others fail as a refusal, as one character over the limit of
// 600, and as blank.
it.each([
  ['Due on 5 March 2026, fit 2.50.', true],
  ['Due on 6 March.', false],
  ["I'm sorry, I can't rewrite that.", false],
  ['x'.repeat(601), false],
  ['  ', false],
])('judges the rewording %#', (voiced, passes) => {
  expect(voicePassesTruthBudget(voiced, { error: '2026-03-05' }, 'Fit 2.5')).toBe(passes);
});
