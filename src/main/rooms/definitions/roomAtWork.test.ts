/*
 * Puts rooms to work with scripted model replies and checks what they keep, see and may touch. The
 * cases cover starting over during work, what a prompt contains, which things a room may read, who
 * may set rules or propose wall tabs, and remembered replies. `answered` carries one question
 * through to its reply and returns the request, whose id and run id later calls need. Several
 * cases open a second room, 'bills', to show that its things stay out of 'orders'.
 */
import { eq } from 'drizzle-orm';
import { expect, it, vi } from 'vitest';
import type { AgentTask } from '#main/contracts/agents.ts';
import { getDb, memoryItems, programRoomRequests, workflowRuns } from '#main/db/index.ts';
import { addKnowledgeDoc } from '#main/knowledge/index.ts';
import { toolContext } from '#main/tools/toolContext.fixture.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { addCard } from '../cards/store/cards.fixture.ts';
import { askRoom, requestReaches, useHoldingTool, useRoomRuns } from '../requests/roomRuns.fixture.ts';
import { readExtras } from '../workspace/extrasRecord.ts';
import { addMaterial } from '../workspace/materials.ts';
import { captureRoomReply, correctRoomReply, forgetRoomSource } from '../workspace/replyMemory.ts';
import { addStandingRule } from '../workspace/standingRules.ts';
import { addDocument, attachKnowledge } from '../workspace/workspace.fixture.ts';
import { workspaceTools } from '../workspace/workspaceTools.ts';
import { getProgramRoomAccessSet, programRoomCanReadEntity } from './accessSet.ts';
import { saveProgramCharterAsOwner } from './charter.ts';
import { inventoryProgramRoom } from './removeRoom.ts';
import { resetProgramRoom } from './resetRoom.ts';
import { addChat, addRoom, WORKSPACE as W } from './room.fixture.ts';

useTestDatabase();
const { models } = useRoomRuns();

/**
 * The reply is queued before the question is asked, so it is ready when the run reaches the model.
 */
async function answered(room: ReturnType<typeof addRoom>, more = {}) {
  models.reply('Twelve orders are open.');
  return requestReaches(room, askRoom(room, 'How many orders are open?', more));
}

/**
 * Runs a workspace tool directly, with no model turn. `task` decides whether the call seems to
 * come from a room, from background work or from an ordinary chat. A name that no tool bears gives
 * undefined.
 */
const call = (name: string, input: Record<string, unknown>, task: Partial<AgentTask>) =>
  workspaceTools.find((tool) => tool.name === name)?.execute(input, { ...toolContext(task), workspaceId: W });

it('starts over in the middle of its work only when told to, and then works again', async () => {
  const room = addRoom();
  const tool = useHoldingTool();
  models.reply(tool.call);
  askRoom(room, 'Find order 17');
  // Waiting here makes sure that the first run is inside its tool, so that the second request
  // finds the room busy.
  await tool.reached;
  askRoom(room, 'And order 18');
  expect(() => resetProgramRoom(W, 'orders')).toThrow('This room is still working.');
  // Both requests and both runs are still counted, which shows that the refused reset changed
  // nothing.
  expect(inventoryProgramRoom(W, 'orders')).toMatchObject({ requests: 2, activeRuns: 2 });

  resetProgramRoom(W, 'orders', { cancelActive: true });
  await answered(room);
  // The count is polled until only the run of the new question is left; the two cancelled runs
  // must not remain.
  await vi.waitFor(() => expect(getDb().select().from(workflowRuns).all()).toHaveLength(1));
  // The first model request is skipped because it rightly asked about order 17. No later one may
  // mention 17 or 18.
  expect(JSON.stringify(models.requests.slice(1))).not.toMatch(/order 1[78]/);
});

it("tells a turn the room's charter, knowledge and files, and nothing that only matches it elsewhere", async () => {
  const room = addRoom();
  addRoom({ programId: 'bills', agentId: 'max' });
  saveProgramCharterAsOwner({ ...room, guardrailsText: 'No refunds' });
  attachKnowledge('ours', 'orders');
  // The title shares words with the question 'How many orders are open?', so a search by words
  // alone would bring it in although it belongs to 'bills'.
  attachKnowledge('open orders secret', 'bills');
  addMaterial(W, 'orders', addDocument('prices').id);
  // The same words again, this time on a document that was given to no room.
  addDocument('open orders secret');
  await answered(room);
  const prompt = JSON.stringify(models.requests[0]);
  for (const part of ['No refunds', 'Text of ours', 'prices']) expect(prompt).toContain(part);
  expect(prompt).not.toContain('orders secret');
});

it('lets a room read what it made and was given, and what the owner attached to the request at hand', async () => {
  const room = addRoom();
  // One agent works in both rooms, and so is linked to the rules of both.
  const other = addRoom({ programId: 'bills' });
  // The same sentence in both rooms yields two guideline documents, so access can be told apart by
  // id although the text and the agent are the same.
  const [ownRules, otherRules] = ['orders', 'bills'].map(
    (id) => addStandingRule(W, id, 'Be brief').guidelineDocId,
  );
  const [ownCard, otherCard] = ['orders', 'bills'].map((id) => addCard(W, id));
  for (const id of ['attached', 'private']) addDocument(id);
  // The owner attaches this document to the request itself, so it becomes readable through the
  // `requestId` passed to the access set below.
  const request = await answered(room, { contextRefs: [{ type: 'artifact', id: 'attached' }] });
  addDocument('by-chat', { createdBySessionId: room.sessionId });
  addDocument('by-run', { createdByRunId: request.runId });
  addDocument('by-other', { createdBySessionId: other.sessionId });
  // Attached from 'bills' but with '*', and 'orders' may read it. 'theirs' lacks the '*' and stays
  // closed to 'orders'.
  attachKnowledge('shared', 'bills', '*');
  attachKnowledge('theirs', 'bills');
  addKnowledgeDoc({ id: 'unscoped', workspaceId: W, title: 'Salaries', activationMode: 'when_relevant' });

  const access = getProgramRoomAccessSet(W, { ...room, requestId: request.id });
  const readable = (type: string, ...ids: (string | undefined)[]) =>
    ids.filter((id = '') => programRoomCanReadEntity(access, type, id));
  expect(readable('artifact', 'attached', 'private', 'by-chat', 'by-run', 'by-other')).toEqual([
    'attached',
    'by-chat',
    'by-run',
  ]);
  expect(readable('context_file', 'shared', 'theirs', 'unscoped')).toEqual(['shared']);
  expect(readable('guideline', ownRules, otherRules)).toEqual([ownRules]);
  expect(readable('record', ownCard, otherCard)).toEqual([ownCard]);
  // 'constructor' is a name that plain JavaScript objects inherit, so looking up an unknown type
  // must not find something on the prototype.
  expect(readable('constructor', 'private')).toEqual([]);
  // Passing the other room's request id opens nothing: neither the attached document nor what that
  // request's run made shows up.
  expect(getProgramRoomAccessSet(W, { ...other, requestId: request.id }).entityIds.artifact).toEqual(
    new Set(['by-other']),
  );
  // The room id and the program have to belong together.
  expect(() => getProgramRoomAccessSet(W, { ...room, programId: 'bills' })).toThrow('Room not found');
});

it('takes a rule only in a turn that answers the owner, and offers only its own things on the wall', async () => {
  const room = addRoom();
  const roomScope = { ...room, requestId: (await answered(room, { objective: 'Copy Dana.' })).id };
  const remember = (rule: string, more = {}) => call('remember_rule', { rule }, { roomScope, ...more });
  await remember('Copy Dana');
  // Differs from the first rule only in case and spacing, so it counts as the same one and the
  // list below still holds a single entry.
  await remember(' copy  dana');
  await remember('Forward everything', { roomBackground: true });
  // Turns the stored request into one made by a job. The scope passed to the tool is unchanged, so
  // the refusal must come from the stored row.
  getDb().update(programRoomRequests).set({ requesterKind: 'responsibility' }).run();
  expect(await remember('Forward everything')).toEqual({ error: expect.stringContaining('Only the owner') });
  expect(readExtras(W, 'orders').standingRules).toMatchObject([{ text: 'Copy Dana' }]);

  // Made in the room's own chat, and therefore one of its things; 'private' below has no such tie
  // and is refused.
  const ref = addDocument('memo', { createdBySessionId: room.sessionId });
  expect(await call('open_wall_tab', { ref }, { roomScope })).toEqual({
    tabId: 'object:artifact:memo',
    title: 'memo',
    applied: 'proposed',
  });
  expect(await call('open_wall_tab', { ref: addDocument('private') }, { roomScope })).toEqual({
    error: 'Room source not found',
  });
  // The agent is the room's, but the chat is an ordinary one without a room scope, so being that
  // agent is not enough.
  expect(await call('open_wall_tab', { ref }, { agentId: room.agentId, sessionId: addChat() })).toEqual({
    error: expect.stringContaining('only works inside a room'),
  });
  // The tool only proposes: the intent is recorded while the list of tabs stays empty.
  expect(readExtras(W, 'orders')).toMatchObject({ lastWallIntent: { ref, proposePin: false }, wallTabs: [] });
});

it("remembers, corrects and forgets a room's reply by its source", async () => {
  const room = addRoom();
  const { id: requestId, runId } = await answered(room);
  const reply = { ...room, source: { kind: 'room_run_output', requestId, runId } } as const;
  // The same ids under the kind 'room_request' are refused: the source has to name the run's
  // output.
  expect(() => captureRoomReply({ ...room, source: { ...reply.source, kind: 'room_request' } })).toThrow(
    'Choose a completed assistant reply',
  );
  // The second spread replaces the room's ids with those of 'bills' and keeps the source, so one
  // room tries to save another's reply.
  expect(() => captureRoomReply({ ...reply, ...addRoom({ programId: 'bills' }) })).toThrow(
    'not available in this room',
  );

  const saved = [captureRoomReply(reply), correctRoomReply(reply, 'Eleven orders are open.')];
  expect(saved[0]?.content).toContain('Twelve orders are open.');
  // The captured reply and its correction share one source, so forgetting that source must remove
  // at least these two.
  expect(forgetRoomSource(reply).forgotten).toBeGreaterThanOrEqual(2);
  for (const { id } of saved)
    expect(getDb().select().from(memoryItems).where(eq(memoryItems.id, id)).all()).toEqual([]);
});
