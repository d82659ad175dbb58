/*
 * Plays one card through two rounds of the owner's answers, with real rooms and a real engine but
 * scripted model replies. A received mail first leads to a card with an open question. The helper
 * then types answers into the card and asks the room to go on, once with a reply that raises a
 * further question and once with one that completes the draft. The order matters: each scripted
 * reply must be queued before the answer that uses it.
 */
import { afterEach, beforeEach, expect, it } from 'vitest';
import { startRealEngine } from '#main/engine/realEngine.fixture.ts';
import { editRoomRecord } from '#main/rooms/cards/index.ts';
import { askRoom, requestReaches } from '#main/rooms/requests/roomRuns.fixture.ts';
import { provideRooms } from '#main/rooms/startRooms.ts';
import { INBOX_PROGRAM_ID } from '#shared/rooms/index.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { cardOf, check, onCard, useInbox } from '../jobs/inbox.fixture.ts';
import { WORKSPACE } from '../ledger/ledger.fixture.ts';

useTestDatabase();
const { models, receive } = useInbox();
let stops: (() => unknown)[];
// Each start leaves a way to stop it; they are kept in starting order.
beforeEach(() => void (stops = [provideRooms(), startRealEngine().stop]));
afterEach(async () => {
  // Stops in reverse, so the engine ends before the rooms that it was started after.
  for (const stop of stops.toReversed()) await stop();
});

it('writes the reply from what the owner has answered, with one small question to a model', async () => {
  const room = { workspaceId: WORKSPACE, programId: INBOX_PROGRAM_ID };
  const mail = receive({ text: 'What is your price for two signs?' });
  await check();
  const [question] = cardOf(mail).missing;
  expect(question).toMatchObject({ open: true });

  const before = models.requests.length;
  // The values are the whole set so far, which is why the second round repeats q1.
  async function answer(values: Record<string, string>) {
    editRoomRecord(...onCard(mail), { draft: '', values, reviewed: false });
    // Read after the edit, so that the request names the revision that the edit left.
    const { id, revision } = cardOf(mail);
    const request = askRoom(room, 'Answers', { target: { kind: 'record', id, revision }, cardAnswers: true });
    return requestReaches(room, request);
  }
  // An empty reply with a question means that the model cannot write yet.
  models.reply(
    JSON.stringify({
      reply: '',
      missing: [
        { label: 'By when?', options: ['Friday', 'Monday'].map((value) => ({ value, label: value })) },
      ],
    }),
  );
  expect((await answer({ q1: '340 for both' })).output).toContain('One more thing is open');
  // The answered q1 stays beside the new question, which takes the next free key, q2.
  expect(cardOf(mail)).toMatchObject({
    status: 'needs_input',
    missing: [{ key: 'q1' }, { key: 'q2', label: 'By when?' }],
  });

  models.reply(JSON.stringify({ reply: 'Both cost $340, and I will bring them by Friday.' }));
  expect((await answer({ q1: '340 for both', q2: 'Friday' })).output).toContain('Read it on the card');
  // With nothing left to ask, the answered questions go as well and the card waits for review.
  expect(cardOf(mail)).toMatchObject({
    status: 'needs_review',
    draft: 'Both cost $340, and I will bring them by Friday.',
    missing: [],
  });
  // One model call for each round of answers.
  expect(models.requests.length - before).toBe(2);
  const { tools, prompt } = models.requests.at(-1)!;
  expect(tools).toEqual([]);
  // The second prompt carries both answers, with q1's from the round before.
  expect(prompt).toContain('"answer":"340 for both"},{"question":"By when?","answer":"Friday"}');
});
