/*
 * Exercises room requests against a test database: accepting them, the scope they grant, replies
 * to a card, the queue, a run's history and the owner's conversation. `provideRooms` wires up the
 * rooms, while the execution engine is replaced by one that merely records run ids in `started`,
 * so no run progresses by itself. Tests submit through `askRoom`, write a run's status and outputs
 * with `setRun` or `answered`, and then look at the effect through the listing, queue, history and
 * conversation functions. `room` and `started` are shared by the helpers and renewed before each
 * test.
 */
import { eq, sql } from 'drizzle-orm';
import { beforeEach, describe, expect, it, onTestFinished } from 'vitest';
import { executionEngine, type ExecutionEngine } from '#main/contracts/engine.ts';
import { provide } from '#main/contracts/service.ts';
import {
  agents,
  chatMessages,
  chatSessions,
  getDb,
  programRoomInstances,
  programRoomRequests,
  programRoomSetups,
  programSourceBindings,
  timestamp,
  workflowRuns,
} from '#main/db/index.ts';
import { deleteRun, readRun } from '#main/engine/index.ts';
import { deleteRuns } from '#main/runtime/index.ts';
import { generateId } from '#shared/ids.ts';
import { ROOM_BACKGROUND_QUIET, type RoomConversationEntry, type RoomResult } from '#shared/rooms/index.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { addCard } from '../cards/store/cards.fixture.ts';
import { changeRoomRecord } from '../cards/store/records.ts';
import { addAgent, addRoom, WORKSPACE } from '../definitions/room.fixture.ts';
import { addAccount } from '../setup/setup.fixture.ts';
import { provideRooms } from '../startRooms.ts';
import { setProgramRoomQueueProcessing } from './caseQueue.ts';
import { listRoomConversation } from './conversation.ts';
import { resolveProgramRoomRequestScope, validateProgramRoomExecutionScope } from './executionScope.ts';
import { validateRoomExecutionSelection } from './executionSelection.ts';
import { getRoomRunSetup } from './firstTask.ts';
import { recoverTerminalRoomFollowups } from './followups.ts';
import { earlierExchanges } from './earlierExchanges.ts';
import { loadProgramRoomHistory, renderRecentRoomConversation } from './history.ts';
import { writeRoomRunInputs } from './requestRows.ts';
import {
  claimRoomExecution,
  continuationShouldYield,
  releaseRoomExecution,
  roomIsAvailable,
  runsHeldByRooms,
} from './roomQueue.ts';
import { askRoom } from './roomRuns.fixture.ts';
import { listProgramRoomRequests, roomBackgroundQuietOutputSql } from './servedRequest.ts';
import type { RoomSubmission } from './submitRequest.ts';

useTestDatabase();

/**
 * Assigned in `beforeEach`, so helpers that read it work inside a test but not in an `it.each`
 * table, which is evaluated while the tests are still being collected.
 */
let room: ReturnType<typeof addRoom>;
let started: string[];

/** The runs are moved by hand here; roomRuns.test.ts has them carried by the engine. */
beforeEach(() => {
  room = addRoom();
  started = [];
  onTestFinished(provideRooms());
  // The cast hides that `startRun` is the one method provided: code that reaches for another
  // engine method in these tests fails with a TypeError.
  onTestFinished(
    provide(executionEngine, { startRun: (runId) => void started.push(runId) } as ExecutionEngine),
  );
});

const background = { revision: 1, allowedTools: [] };
const listed = () => listProgramRoomRequests(WORKSPACE, room.programId);
/**
 * Writes the row directly, past the engine. Nothing that the engine would do on a change of status
 * follows: the claim on a room stays as it was, and a reply that waits on the run is not moved on.
 */
const setRun = ({ runId }: { runId: string }, change: Partial<typeof workflowRuns.$inferInsert>) =>
  void getDb().update(workflowRuns).set(change).where(eq(workflowRuns.id, runId)).run();

/**
 * Leaves a finished exchange behind without claiming the room, so that many can be made in a row
 * as the past of a later request.
 */
function answered(objective: string, reply: string, more?: Partial<RoomSubmission>) {
  const request = askRoom(room, objective, more);
  setRun(request, { status: 'completed', outputs: [reply] });
  return request;
}

describe('a request', () => {
  it.each<Partial<RoomSubmission>>([
    { objective: 'Something else' },
    { modelOverride: 'tavrin-private' },
    { requiredReview: { question: 'Sure?' } },
    { contextRefs: [{ type: 'artifact', id: 'a' }] },
  ])('is stored once however often it is sent, and its id is refused for %j', (change) => {
    const clientRequestId = generateId();
    const { id, runId } = askRoom(room, 'Count', { clientRequestId });
    // The blanks around the objective do not count as different work, so this repeat gets the
    // first request back instead of a refusal.
    expect(askRoom(room, ' Count ', { clientRequestId }).id).toBe(id);
    expect(() => askRoom(room, 'Count', { clientRequestId, ...change })).toThrow(
      'already bound to different room work',
    );
    // Three submissions with one id end in one start: neither the repeat nor the refused variant
    // reaches the engine.
    expect(started).toEqual([runId]);
  });

  it.each<[Partial<RoomSubmission>, string]>([
    [{ agentId: 'stranger' }, 'Choose an active teammate'],
    [{ modelOverride: 'no-such-model' }, 'Choose an available chat model'],
    [{ artifactTarget: { id: generateId(), revision: '1' } }, 'not available in this room'],
    [{ clientRequestId: 'not an id' }, 'Invalid'],
  ])('leaves nothing behind when it is refused for %j', (more, refusal) => {
    // The agent exists in the database, so the first case is refused although its id can be found.
    // The other cases don't depend on it.
    addAgent('stranger');
    expect(() => askRoom(room, 'Count', more)).toThrow(refusal);
    // Not even a run row may remain, or a refused message would leave work behind that no request
    // accounts for.
    expect(getDb().select().from(workflowRuns).all()).toEqual([]);
  });

  it('keeps its run to the runtime and model that it was accepted with', () => {
    const request = askRoom(room, 'Count');
    // Changes the run's own row and leaves the stored request alone; the validation compares the
    // two and throws on the difference.
    setRun(request, { model: 'tavrin-auto' });
    expect(() => validateRoomExecutionSelection(readRun(request.runId)!)).toThrow(
      'does not match its durable request',
    );
    // There is no `where`, so the change hits the room's teammate without naming it. A new request
    // is then refused at submission, before a run could start on that runtime.
    getDb()
      .update(agents)
      .set({ runtimeConfig: { version: 1, backend: 'codex', revision: 1 } })
      .run();
    expect(() => askRoom(room, 'Count')).toThrow('runtime is not yet available');
  });

  it('counts errors as a failure only for work on a card or in the background', () => {
    const target = { kind: 'record', id: addCard(WORKSPACE, room.programId), revision: 1 } as const;
    // The same final status is read in three ways: the plain message counts as completed, while
    // the one aimed at a card and the background one count as failed, in the order in which they
    // were sent.
    for (const more of [{}, { target }, { background }])
      setRun(askRoom(room, 'Go', more), { status: 'completed_with_errors' });
    expect(listed().map(({ state }) => state)).toEqual(['completed', 'failed', 'failed']);
  });

  it('stays when the owner deletes its run from the list, and goes when the run is really deleted', () => {
    const [hidden, gone] = [answered('One', 'a'), answered('Two', 'b')];
    // `deleteRun` hides the run from the owner's list and keeps the request, whereas `deleteRuns`
    // removes the row itself and the request goes with it. Mixing up the two would empty the
    // room's past.
    deleteRun(hidden.runId);
    deleteRuns(eq(workflowRuns.id, gone.runId));
    expect(listed().map(({ id }) => id)).toEqual([hidden.id]);
  });

  it('is the first task once it has prepared something for the owner', () => {
    const kind = 'finite_preparation';
    const hasRun = () => getRoomRunSetup(WORKSPACE, room.programId).hasRun;
    answered('Hello', 'Hello');
    // Has the right kind and completes, but runs in the background. The checks in the loop below
    // would already see true if such work counted as the first task.
    answered('Check', 'Nothing new', { kind, background });
    const first = askRoom(room, 'Chase quotes', { kind });
    // A run that is under way, has failed or has ended with errors does not count, so the owner
    // isn't taken past the first task by a half result.
    for (const status of ['running', 'failed', 'completed_with_errors'] as const) {
      setRun(first, { status });
      expect(hasRun()).toBe(false);
    }
    setRun(first, { status: 'completed' });
    expect(hasRun()).toBe(true);
  });

  it('backs no scope but its own', () => {
    const { runId } = askRoom(room, 'Count');
    const scope = resolveProgramRoomRequestScope(WORKSPACE, runId)!;
    // Returns a function, because `toThrow` has to make the call itself. `change` is spread last
    // and so replaces single fields of a scope that is otherwise valid.
    const validate = (change: object) => () =>
      validateProgramRoomExecutionScope(WORKSPACE, { ...scope, ...change });
    expect(validate({})()).toEqual(scope);
    expect(validate({ roomId: addRoom({ programId: 'bills' }).roomId })).toThrow(
      'not backed by a durable request',
    );
    // Each change leaves the room and the run as they are. The request is therefore found, and the
    // refusal comes from comparing the one altered field with it.
    for (const change of [
      { programId: 'bills' },
      { sessionId: 'x' },
      { requester: { kind: 'local_user', accountId: 'x' } },
    ]) {
      expect(validate(change)).toThrow('does not match durable room authority');
    }
    // The scope stays the same while the stored session moves to another agent. Validation thus
    // reads the session again instead of relying on what held when the scope was resolved.
    getDb().update(chatSessions).set({ agentId: 'other' }).run();
    expect(validate({})).toThrow('session association changed');
  });
});

describe('replies to a card that is being worked on', () => {
  // The first message about the card becomes a request with a run. As long as that run is
  // unfinished, further messages about the same card are attached to it as followups and get no
  // run of their own.
  function workOnCard() {
    const id = addCard(WORKSPACE, room.programId, { sourceRevision: 'mail-1' });
    const reply = (text: string, more?: Partial<RoomSubmission>) =>
      askRoom(room, text, { target: { kind: 'record', id, revision: 1 }, ...more });
    return { id, reply, request: reply('Begin') };
  }

  it('wait once each, ten at most, and not on an interrupted run', () => {
    const { reply, request } = workOnCard();
    const clientRequestId = generateId();
    reply('Again', { clientRequestId });
    expect(reply('Again', { clientRequestId }).followups).toHaveLength(1);
    expect(() => reply('Other', { clientRequestId })).toThrow('bound to a different reply');
    // With 'Again' these make ten pending replies, so the next one is the eleventh and is refused.
    // The repeated 'Again' had not been counted twice.
    for (let more = 0; more < 9; more++) reply('More');
    expect(() => reply('Too many')).toThrow('too many pending replies');
    setRun(request, { status: 'interrupted' });
    expect(() => reply('Hello?')).toThrow('Resume or dismiss it');
  });

  it('bring along the documents that they mention', () => {
    const { reply, request } = workOnCard();
    const prices = { type: 'context_file', id: 'prices' };
    reply('Use the new prices', { contextRefs: [prices] });
    // Mentions the same document a second time; the run's inputs must list it once.
    reply('Are they net?', { contextRefs: [prices] });
    expect(readRun(request.runId)?.inputs.contextRefs).toEqual([prices]);
  });

  // The last column is the state in which the reply is left on the first request. `undefined`
  // means that it is no longer attached there, because it has become a request of its own.
  it.each<[string, Partial<RoomResult>, 'failed' | 'cancelled', string | undefined]>([
    ['was changed', { title: 'New title' }, 'failed', undefined],
    ['has a newer mail', { sourceRevision: 'mail-2' }, 'failed', 'needs_attention'],
    ['was closed', { status: 'completed' }, 'failed', 'needs_attention'],
    ['was stopped', {}, 'cancelled', 'queued'],
  ])('are settled at the next start when the card %s', (_case, change, status, state) => {
    const { id, reply, request } = workOnCard();
    const clientRequestId = generateId();
    reply('Later', { clientRequestId });
    // This raises the card's revision from 1 to 2 even when `change` is empty, as in the last
    // case. That is why the final 'Stale' reply, which still names revision 1, is refused in all
    // four cases.
    changeRoomRecord(WORKSPACE, room.programId, id, 1, (card) => ({ ...card, ...change }));
    setRun(request, { status });
    expect(recoverTerminalRoomFollowups(WORKSPACE)).toBe(state ? 0 : 1);
    expect(listed()[0]?.followups?.[0]?.state).toBe(state);
    // The new request aims at the changed card, revision 2, not at the one the reply was written
    // for. Where the reply stays behind there is no second request, and both sides are undefined.
    expect(listed()[1]?.target?.revision).toBe(state ? undefined : 2);
    // The window's retry finds the request that the reply has become.
    const retry = () => (state ? undefined : reply('Later', { clientRequestId }).id);
    expect(retry()).toBe(listed()[1]?.id);
    expect(() => reply('Stale')).toThrow('This card changed');
  });
});

describe('the queue', () => {
  /** Asked of one run, and of all at once, which must not hold a run that may start. */
  function isFree(runId: string): boolean {
    const isAvailable = roomIsAvailable(runId);
    // The check goes one way on purpose: a background run that waits for other work is not
    // available, and yet `runsHeldByRooms` does not list it, as that query looks at busy rooms and
    // held cases.
    if (isAvailable) expect(runsHeldByRooms(WORKSPACE)).not.toContain(runId);
    return isAvailable;
  }

  it('lets a fresh run in after a waiting one has come back twice', () => {
    const [waiting, fresh] = [askRoom(room, 'Asks a lot'), askRoom(room, 'Fresh')];
    setRun(waiting, { status: 'awaiting_input' });
    // The first claim of a round raises the streak, and the second finds the run holding the room
    // already and leaves it. So the streak is 1 after the first round and 2 after the second,
    // which is the limit at which a continuation yields.
    const yields = [1, 2].map(() => {
      claimRoomExecution(waiting.runId);
      claimRoomExecution(waiting.runId);
      expect(claimRoomExecution(fresh.runId)).toBe(false);
      releaseRoomExecution(waiting.runId);
      return continuationShouldYield(waiting.runId);
    });
    expect(yields).toEqual([false, true]);
    expect(claimRoomExecution(fresh.runId)).toBe(true);
    // Changes nothing, since a release matches on the run that holds the room and that is now the
    // fresh one. A late release must not free a room for somebody else.
    releaseRoomExecution(waiting.runId);
    expect(isFree(waiting.runId)).toBe(false);
  });

  it('holds a background check behind all of the owner’s work, and the owner only behind one that has begun', () => {
    const check = askRoom(addRoom({ programId: 'bills' }), 'Check', { background });
    const own = askRoom(room, 'Count');
    expect([isFree(check.runId), isFree(own.runId)]).toEqual([false, true]);
    // A paused run is neither executing nor queued, so it no longer blocks the background check.
    setRun(own, { status: 'paused' });
    expect(claimRoomExecution(check.runId)).toBe(true);
    // The check's status is still 'queued' here. Its claim on the other room is what holds the
    // owner's run back, which covers the time between the claim and the change of status.
    expect(isFree(own.runId)).toBe(false);

    // An approved expense needs the card's id as well as the role. With both, `roomToHold` answers
    // true before it looks at any room, so the claim below succeeds without writing `activeRunId`.
    setRun(own, { roomItemId: 'card', status: 'queued' });
    writeRoomRunInputs(own.runId, { roomWorkRole: 'expense_commit' });
    expect(isFree(own.runId)).toBe(true);
    expect(claimRoomExecution(own.runId)).toBe(true);
  });

  it('starts a case only with the setup and account that its plan was built for', () => {
    const db = getDb();
    const { programId } = room;
    const stamps = { workspaceId: WORKSPACE, createdAt: timestamp(), updatedAt: timestamp() };
    // Processing can't be turned on until an activated setup and a connected account are there;
    // the two refusals below come in that order.
    const turn = (on: boolean) => setProgramRoomQueueProcessing(WORKSPACE, programId, on);
    expect(() => turn(true)).toThrow('accounting setup');
    db.insert(programRoomSetups)
      .values({ ...stamps, id: 's', status: 'activated', originalIntent: '', activatedProgramId: programId })
      .run();
    expect(() => turn(true)).toThrow('Select a connected QuickBooks account');
    addAccount('books', 'quickbooks', { status: 'connected' });
    db.insert(programSourceBindings)
      .values({
        ...stamps,
        id: 'b',
        programId,
        sourceKey: 'quickbooks',
        integrationId: 'quickbooks',
        connectionId: 'books',
      })
      .run();
    // Records which plan, setup revision and account belong together. The run gets the same plan
    // below, and the binding above names the same account.
    db.update(programRoomInstances)
      .set({ resolverPlaybookId: 'plan', resolverSetupRevision: 1, resolverConnectionId: 'books' })
      .run();
    const { runId } = askRoom(room, 'Case', { extraInputs: { roomWorkRole: 'case' } });
    setRun({ runId }, { playbookId: 'plan' });

    turn(true);
    expect(isFree(runId)).toBe(true);
    expect(turn(false)).toMatchObject({ enabled: false, adopted: true });
    expect(isFree(runId)).toBe(false);
    // The owner's explicit go-ahead lets this one case start while processing is off for the room.
    writeRoomRunInputs(runId, { roomCaseExplicitContinue: true });
    expect(isFree(runId)).toBe(true);
    // An account other than the bound one outweighs the go-ahead: the plan was made for different
    // books, so the case is held again.
    db.update(programRoomInstances).set({ resolverConnectionId: 'former' }).run();
    expect(isFree(runId)).toBe(false);
    expect(runsHeldByRooms(WORKSPACE)).toContain(runId);
  });
});

describe('the history of a run', () => {
  function load({ runId }: { runId: string }) {
    return loadProgramRoomHistory(
      WORKSPACE,
      runId,
      room.roomId,
      resolveProgramRoomRequestScope(WORKSPACE, runId)!,
    );
  }

  it('is bounded, and stays as it was first loaded', () => {
    // Twenty replies of 50,000 characters come to a million, while the whole history has to fit
    // into 25,000.
    for (let turn = 0; turn < 20; turn++) answered(`Question ${turn}`, 'x'.repeat(50_000));
    const last = answered('Last question', 'Last answer');
    // Background work is newer than the last answer but stays out of the history, which therefore
    // ends with 'Last answer'.
    answered('Check', 'Found something', { background });
    const request = askRoom(room, 'Now');
    const history = load(request);
    expect(JSON.stringify(history).length).toBeLessThan(25_000);
    // Shortening must not cut an exchange in half, or the history would open with a reply to an
    // unseen question.
    expect(history[0]?.role).toBe('user');
    expect(history.at(-1)?.content).toBe('Last answer');
    // A second load gives the first one's content, so a resumed run keeps the past it began with.
    // The rendered conversation reads the rows afresh and shows 'Rewritten'.
    setRun(last, { outputs: ['Rewritten'] });
    expect(load(request)).toEqual(history);
    expect(renderRecentRoomConversation(WORKSPACE, room.roomId, 2)).toBe(
      'You: Last question\nPenny: Rewritten\nYou: Now\nPenny: (no reply yet)',
    );
  });

  it('is joined by what the owner comes back to, however long ago it was said', () => {
    // Order 7 gets '$7.50'. The dollar sign matters in the check: '$17.50' contains '7.50' but not
    // '$7.50'.
    for (let n = 1; n <= 40; n++) answered(`Order ${n}: vinyl for customer ${n}`, `Noted: $${n}.50`);
    const briefingOf = (message: string) => {
      // Each briefing submits a real request, so the questions asked earlier in this test are part
      // of the room too, without a reply.
      const { runId } = askRoom(room, message);
      return earlierExchanges(WORKSPACE, runId, resolveProgramRoomRequestScope(WORKSPACE, runId)!) ?? '';
    };
    const found = briefingOf('What was the price for customer 7?');
    expect(found).toContain('$7.50');
    expect(found.match(/The owner:/g)).toHaveLength(1);
    // The first turn that a run sees is not the room's first.
    expect(found).toContain("the owner's first message: Order 1: vinyl for customer 1");
    // None of these singles out an exchange: 99 matches no customer, thanks names nothing, and
    // 'vinyl' occurs in all forty orders.
    for (const other of [
      'What was the price for customer 99?',
      'Thanks!',
      'Which vinyl is the best for windows?',
    ])
      expect(briefingOf(other)).not.toContain('The owner:');

    // Long replies leave room for a few turns only.
    answered("Riley's van gets the green stripe", 'Noted.');
    // Pushes Riley's exchange out of the recent turns although just six came after it, so it has
    // to be found by its words.
    for (let n = 1; n <= 6; n++) answered(`Write page ${n}`, 'x'.repeat(50_000));
    expect(briefingOf("Which stripe does Riley's van get?")).toContain('green stripe');
  });

  it('says on which day the earlier requests were made', () => {
    const { id } = answered('Send the quote', 'Sent');
    // The request is moved to a past day at noon UTC, which is the same calendar day in most time
    // zones. 'Thanks' keeps the present time and so gets no date line.
    getDb()
      .update(programRoomRequests)
      .set({ acceptedAt: '2026-03-02T12:00:00.000Z' })
      .where(eq(programRoomRequests.id, id))
      .run();
    answered('Thanks', 'Gladly');
    expect(load(askRoom(room, 'What did you do last week?')).map(({ content }) => content)).toEqual([
      '(Monday, March 2, 2026.)\nSend the quote',
      'Sent',
      'Thanks',
      'Gladly',
    ]);
  });

  it('loses the work of tools that the room no longer has', () => {
    // Call and result share an id. They must be dropped or kept as a pair, since a result without
    // its call makes no valid exchange for a model.
    const eventLogJson = ['mcp_gone_read', 'search_workspace'].flatMap((tool) => [
      { type: 'tool_call', id: tool, tool, input: {} },
      { type: 'tool_result', id: tool, tool, output: 'seen' },
    ]);
    setRun(answered('Look', 'Done'), { eventLogJson });
    expect(load(askRoom(room, 'Now'))).toMatchObject([
      { content: 'Look' },
      { toolCalls: [{ name: 'search_workspace' }] },
      { toolResults: [{ toolName: 'search_workspace' }] },
      { content: 'Done' },
    ]);
  });
});

describe('the conversation', () => {
  it.each([1, 2, 3, 50])('gives every entry once, in pages of %i', (limit) => {
    // Takes one digit; a minute of 10 or more would give an invalid time.
    const at = (minute: number) => `2031-01-01T00:0${minute}:00.000Z`;
    // The content doubles as the primary key, so no two messages in this test may have the same
    // text.
    const say = (content: string, minute: number, more = {}) =>
      getDb()
        .insert(chatMessages)
        .values({
          id: content,
          sessionId: room.sessionId,
          role: 'assistant',
          content,
          createdAt: at(minute),
          ...more,
        })
        .run();
    const accept = (minute: number, { id }: { id: string }) =>
      getDb()
        .update(programRoomRequests)
        .set({ acceptedAt: at(minute) })
        .where(eq(programRoomRequests.id, id))
        .run();
    say('Old 1', 0);
    say('Old 2', 0);
    // Several entries share a minute from here on, so a cursor made of the time alone would skip
    // or repeat some when a page ends between them.
    accept(1, answered('Opened', 'Welcome', { kind: 'setup', setupEvent: 'open' }));
    accept(2, answered('A', 'a', { displayText: 'Clicked' }));
    // A message with a `roomSource` mirrors a request's answer, which the conversation takes from
    // the request itself. Listing it too would show the answer twice.
    say('Copy of a', 2, { roomSource: { requestId: 'r', runId: 'r', correlationId: 'r' } });
    say('Between', 2);
    accept(3, answered('Check', `Looked.\n${ROOM_BACKGROUND_QUIET}`, { background }));
    accept(3, answered('Check', 'News', { background }));
    accept(3, answered('Scan', 'Scanned', { kind: 'source_review' }));

    const entries: RoomConversationEntry[] = [];
    let cursor: string | null = null;
    do {
      const page = listRoomConversation({ ...room, limit, cursor });
      // Pages come newest first, while the entries within a page run from old to new. Each further
      // page therefore goes in front.
      entries.unshift(...page.entries);
      cursor = page.nextCursor;
    } while (cursor);
    expect(entries.map(({ content }) => content)).toEqual([
      'Old 1',
      'Old 2',
      'Welcome',
      'Clicked',
      'a',
      'Between',
      'News',
      'Scanned',
    ]);
    expect(entries.at(-1)?.kind).toBe('work');
  });

  // Outputs are quiet when they hold no text, or when their last text is the marker on a line of
  // its own. Items without text and trailing line breaks don't count; words on the marker's line
  // or after it do.
  it.each<[unknown, boolean]>([
    [[], true],
    [[{ kind: 'link' }], true],
    [{ items: ['Looked.', ROOM_BACKGROUND_QUIET, {}] }, true],
    [[`${ROOM_BACKGROUND_QUIET}\n`], true],
    [[`One new mail. Else: ${ROOM_BACKGROUND_QUIET}`], false],
    [[ROOM_BACKGROUND_QUIET, 'But this.'], false],
  ])('knows whether the outputs %j are quiet', (outputs, isQuiet) => {
    // The expression is run in SQLite itself, without a table. SQLite has no booleans and answers
    // 1 or 0, hence the `Number` below.
    const row = getDb().get(sql`SELECT ${roomBackgroundQuietOutputSql(JSON.stringify(outputs))} AS quiet`);
    expect(row).toEqual({ quiet: Number(isQuiet) });
  });
});
