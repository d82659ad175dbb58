/*
 * Checks which cards the owner gets, in what order and with which actions, by filling a test
 * database and reading the result of `decisionStack`. Two cases go the whole way with prepared
 * model replies: a question appears, a choice answers it, the card goes, and the next model
 * request carries the answer. The others insert runs, tasks, bids or records and compare the
 * cards, except the one for mail senders, which hands plain objects straight to its builder. The
 * surface matters when reading a case: `cards` asks as a room does, while `ids` asks for Home
 * unless told otherwise.
 */
import { beforeEach, expect, it, vi } from 'vitest';
import {
  feedItems,
  getDb,
  rfpOpportunities,
  stagedRecords,
  timestamp,
  todos,
  writeInstalledMap,
} from '#main/db/index.ts';
import { answerRun, askUserTool } from '#main/engine/index.ts';
import { addOpportunity } from '#main/programs/rfp/proposals/proposals.fixture.ts';
import { addChat, addRoom, WORKSPACE } from '#main/rooms/definitions/room.fixture.ts';
import { askRoom, requestReaches, useRoomRuns } from '#main/rooms/requests/roomRuns.fixture.ts';
import { addRun } from '#main/rooms/workspace/activity/activity.fixture.ts';
import { agentRuntime } from '#main/runtime/index.ts';
import { useTool } from '#main/runtime/runtime.fixture.ts';
import { validateDecisionCardActions } from '#shared/feed/index.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { localDate } from '#shared/localDate.ts';
import type { SenderCard, SenderLine } from '#shared/rooms/index.ts';
import { pendingDecisionSnapshot } from '../cards/curator.ts';
import { setHomeCardDismissed } from '../cards/hiddenCards.ts';
import { decisionStack } from './decisionStack.ts';
import { senderHomeDecisionCards } from './senderCards.ts';

useTestDatabase();
const { models } = useRoomRuns();
// The set-up questions of a new workspace.
beforeEach(() => void vi.stubEnv('TAVRIN_FAST_START', '0'));

/**
 * The room surface returns the gates of runs alone: no chats or tasks, and nothing taken out
 * because the owner removed it from Home.
 */
const cards = async () => (await decisionStack(WORKSPACE, { surface: 'program' })).cards;

it('shows the question of a room’s run under its room, and a choice on it lets the run go on', async () => {
  const room = addRoom();
  useTool(askUserTool);
  // Replies are used in order: this one makes the run stop at `ask_user`, and the next is what it
  // says once it has the answer.
  models.reply({
    calls: [{ name: 'ask_user', input: { question: 'Which finish?', options: ['Brass', 'Black'] } }],
  });
  models.reply('Black it is.');
  const request = askRoom(room, 'Quote the sign');
  await requestReaches(room, request, 'needs_input');

  const [card] = await cards();
  expect(card).toMatchObject({
    kind: 'question',
    programId: 'orders',
    title: 'Which finish?',
    teammate: { name: 'Penny' },
  });
  expect(validateDecisionCardActions(card!, () => null)).toEqual([]);
  // Actions follow the order of the options, so index 1 is 'Black'. The check below also narrows
  // the type: with another `via` nothing would be answered, and the card would still be there.
  const { resolves } = card!.actions[1]!;
  if (resolves.via === 'runs.provideInput') answerRun(resolves);
  expect(await cards()).toEqual([]);
  await requestReaches(room, request);
  // Request 0 led to the question, so request 1 must bring the answer back to the model. The
  // pattern accepts whatever quotes and signs stand between the two words.
  expect(JSON.stringify(models.requests[1]?.body)).toMatch(/answer[^a-z]+Black/i);
});

it('lets a chat go on when its question is answered on Home', async () => {
  useTool(askUserTool);
  models.reply({
    calls: [{ name: 'ask_user', input: { question: 'Which finish?', options: ['Brass', 'Black'] } }],
  });
  models.reply('Black it is.');
  const sessionId = addChat();
  await agentRuntime.sendMessage({
    type: 'chat',
    workspaceId: WORKSPACE,
    agentId: '__assistant__',
    sessionId,
    userMessage: 'Quote the sign',
  });
  const stack = async () => (await decisionStack(WORKSPACE)).cards;
  await vi.waitUntil(async () => (await stack()).length > 0, 10_000);

  const resolves = (await stack())[0]!.actions[1]!.resolves;
  if (resolves.via === 'chats.answer')
    agentRuntime.provideInput(resolves.inputId, resolves.answer, resolves.sessionId);
  expect(await stack()).toEqual([]);
  // The second model request follows the answer, so the chat must come to rest before that request
  // is read.
  await vi.waitUntil(() => !agentRuntime.isChatSessionActive(sessionId), 10_000);
  expect(JSON.stringify(models.requests[1]?.body)).toMatch(/answer[^a-z]+Black/i);
});

it('offers to approve a call in one click only where the card shows all of it', async () => {
  const waiting = (id: string, body: string, mode: 'normal' | 'rehearsal' = 'normal', more = {}) =>
    addRun(id, '', body.length / 1000, {
      status: 'awaiting_input',
      mode,
      pendingInput: {
        inputId: id,
        panelType: 'tool_approval',
        props: { toolName: 'post_message', args: { to: 'kemi@example.com', body }, ...more },
      },
    });
  waiting('short', 'Hello\nto: nobody');
  waiting('long', 'x'.repeat(2000));
  waiting('signed out', 'x'.repeat(3000), 'normal', { hinderedBy: 'connection' });
  waiting('trial', 'Hello', 'rehearsal');
  // Four runs wait but three cards come, as the rehearsal gets none. The short call can be
  // approved at once, 2000 characters leave only 'answer', and the missing connection adds 'mend'.
  expect((await cards()).map(({ actions }) => actions.map(({ id }) => id))).toEqual([
    ['approve', 'reject'],
    ['answer'],
    ['answer', 'mend'],
  ]);
  // The message body has a line that looks like another recipient. Only the real one may begin a
  // line of the card with 'to:'.
  expect((await cards())[0]?.what?.split('\n').filter((line) => /^to:/i.test(line))).toEqual([
    'To: kemi@example.com',
  ]);
});

const addTodo = (id: string, more: Partial<typeof todos.$inferInsert> = {}) =>
  getDb()
    .insert(todos)
    .values({ id, title: id, workspaceId: WORKSPACE, createdAt: timestamp(), ...more })
    .run();
const ids = async (options = {}) => (await decisionStack(WORKSPACE, options)).cards.map(({ id }) => id);

it('leaves out what the owner removed from Home alone, and gives a removed bid’s place to the next', async () => {
  // Score and age fall together: the bid with 95 is nine days old, the one with 80 is six. Only
  // three get a card at a time.
  const bids = [95, 90, 85, 80].map((matchScore, place) =>
    addOpportunity({ matchScore, createdAt: timestamp(Date.now() - (9 - place) * 86_400_000) }),
  );
  const cardOf = (bid: string | undefined) => `rfp_bid_decision:${bid}`;
  expect(await ids()).toEqual(bids.slice(0, 3).map(cardOf));
  setHomeCardDismissed(WORKSPACE, `decision:${cardOf(bids[1])}`, true);
  expect(await ids()).toEqual([bids[0], bids[2], bids[3]].map(cardOf));

  addRun('run', '', 0, {
    status: 'awaiting_input',
    pendingInput: { inputId: 'q', panelType: 'ask_user', props: {} },
  });
  setHomeCardDismissed(WORKSPACE, 'decision:question:run:q', true);
  expect(await ids()).toHaveLength(3);
  // The room surface never asks for hidden cards, so the question removed from Home is still
  // there.
  expect(await ids({ surface: 'program' })).toEqual(['question:run:q']);
});

it('tells the ranking of Home’s whole stack, not of the part that shows or of a room’s gates', async () => {
  for (const id of ['a', 'b', 'c']) addTodo(id);
  expect(await ids({ cap: 1 })).toHaveLength(1);
  await decisionStack(WORKSPACE, { surface: 'program' });
  // Candidates are noted before the cut, so a cap of 1 still leaves three here. The room's call in
  // between notes nothing and so cannot replace them.
  expect(pendingDecisionSnapshot(WORKSPACE)?.candidates).toHaveLength(3);
});

it('tells of a deadline that moves again after the owner removed the first change', async () => {
  const payload = { __amendedAt: '2026-05-01T08:00:00Z', __amendmentNote: 'Moved to May' };
  addOpportunity({ stage: 'rejected', payload });
  setHomeCardDismissed(WORKSPACE, `decision:${(await ids())[0]}`, true);
  expect(await ids()).toEqual([]);
  // Only `__amendedAt` changes, by one day, while the note stays. That alone must give a card
  // which the earlier removal does not cover.
  getDb()
    .update(rfpOpportunities)
    .set({ payload: { ...payload, __amendedAt: '2026-05-02T08:00:00Z' } })
    .run();
  expect(await ids()).toHaveLength(1);
});

it('cuts no agent that waits off behind overdue tasks', async () => {
  for (const id of ['a', 'b', 'c']) addTodo(id, { dueDate: '2020-01-01' });
  const pendingInput = { inputId: 'q', panelType: 'ask_user', props: {} };
  addRun('run', '', 0, { status: 'awaiting_input', pendingInput });
  // Four cards compete for two places. `cutTo` takes the run first and then one task, but hands
  // them back in ranked order, so the task still stands before the run.
  expect(await ids({ cap: 2 })).toEqual([expect.stringMatching(/^todo:/), 'question:run:q']);
});

it('puts what is due first, lets a day last until its end, and tells of what is far off in time', async () => {
  // Moves by calendar days in local time, not by steps of 24 hours, so a clock change cannot shift
  // the date.
  const day = (days: number) => localDate(new Date(new Date().setDate(new Date().getDate() + days)));
  addTodo('later', { dueDate: timestamp(Date.now() + 100 * 3_600_000) });
  addTodo('important', { priority: 'high' });
  addTodo('in 8 days', { dueDate: day(8), priority: 'high' });
  addTodo('in 7 days', { dueDate: day(7) });
  addTodo('tomorrow', { dueDate: day(1) });
  addTodo('today', { dueDate: day(0) });
  addTodo('yesterday', { dueDate: day(-1) });
  // The tasks went in out of order, so this order must come from the ranking. Seven tasks give six
  // cards: eight days is too far off even at high priority. 100 hours, which is 4 days and 4
  // hours, reads as 4 days.
  expect((await decisionStack(WORKSPACE)).cards.map(({ title, statusChip }) => [title, statusChip])).toEqual([
    ['yesterday', 'Overdue'],
    ['today', 'Due today'],
    ['tomorrow', 'Due tomorrow'],
    ['important', null],
    ['later', 'Due in 4 days'],
    ['in 7 days', 'Due in 7 days'],
  ]);
});

it('shows of a mail room the senders that need something, in the order of the room', () => {
  const line = (more: Partial<SenderLine>) =>
    ({
      title: 'Order',
      summary: ' ',
      needsYou: false,
      cardId: null,
      stage: { kind: 'none' },
      ...more,
    }) as SenderLine;
  const sender = (senderKey: string, count: number, ...lines: SenderLine[]) =>
    ({ senderKey, name: senderKey, count, summary: null, lastAt: null, lines }) as SenderCard;
  const moves = line({ stage: { kind: 'move_to_work', label: 'Move to Work' } });
  const cards = [
    sender('quiet', 5, line({})),
    sender(
      'ada',
      3,
      line({ needsYou: true }),
      line({ needsYou: true, cardId: 'c&1', summary: 'Two loaves' }),
    ),
    sender('ben', 1, moves),
  ];
  // 'quiet' has five mails but needs nothing, so it gets no card. The ranks end in the place in
  // the room, counted from 0: 1 for 'ada', 2 for 'ben'. A blank summary leaves the bare title, and
  // '&' in a card id must be encoded for the link.
  expect(senderHomeDecisionCards({ cards }, { id: 'mail' })).toMatchObject([
    {
      rank: 3001,
      roomNeedsYou: true,
      meta: '3 emails, 2 waiting on a reply or decision',
      what: 'Order · Order: Two loaves',
      href: '/programs/mail?result=c%261',
    },
    {
      rank: 3502,
      roomNeedsYou: false,
      ageMs: 0,
      href: '/programs/mail?wall=queue',
      subjectKey: 'mail_sender:mail:ben',
    },
  ]);
});

it('finds the newest results that a pack’s runs never filed, however many have filed theirs', async () => {
  const createdEntityIds = {
    agentIds: [],
    playbookIds: ['scout'],
    guidelineIds: [],
    connectionIds: [],
    sourceIds: [],
  };
  writeInstalledMap(WORKSPACE, {
    pack: { packId: 'pack', installedAt: timestamp(), landingPlaybookId: 'scout', createdEntityIds },
  });
  const times = { createdAt: timestamp(), updatedAt: timestamp() };
  for (let run = 0; run < 30; run++) {
    const scopeId = addRun(`run-${run}`, 'scout', run);
    const key = { id: scopeId, keyHash: scopeId, keyOriginal: scopeId, collection: 'finds', fields: {} };
    getDb()
      .insert(stagedRecords)
      .values({ ...key, ...times, workspaceId: WORKSPACE, scopeId, scopeKind: 'run', status: 'finalized' })
      .run();
    // Each run has a finalized record, but only runs 0 to 27 get a feed item as well. Runs 28 and
    // 29 are the two that must come back.
    if (run >= 28) continue;
    const texts = { id: scopeId, itemKey: scopeId, topic: '', headline: '', teaser: '', recordType: 'lead' };
    getDb()
      .insert(feedItems)
      .values({ ...texts, ...times, workspaceId: WORKSPACE, runId: scopeId })
      .run();
  }
  expect((await decisionStack(WORKSPACE)).cards).toMatchObject([
    { title: 'scout found 1 record but filed none', source: { id: 'run-28' } },
    { source: { id: 'run-29' } },
  ]);
});
