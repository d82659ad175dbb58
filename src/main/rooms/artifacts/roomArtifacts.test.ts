/*
 * Checks how a room's run publishes, revises and lists documents. The first test drives a whole
 * run through queued model replies; the others call the tool directly through `publisher`, or the
 * listing functions on what it saved. All of them work on the test database, so a later step in a
 * test often depends on the revision, draft or timestamp that an earlier one left there.
 */
import { expect, it } from 'vitest';
import type { AgentTask } from '#main/contracts/agents.ts';
import { artifacts, getDb } from '#main/db/index.ts';
import { saveArtifactDraft, updateArtifact } from '#main/documents/index.ts';
import { useTool } from '#main/runtime/runtime.fixture.ts';
import { getEntity } from '#main/tools/index.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { callAsAgent } from '../cards/replies/replyRoom.fixture.ts';
import { addCard } from '../cards/store/cards.fixture.ts';
import { resetProgramRoom } from '../definitions/resetRoom.ts';
import { addRoom } from '../definitions/room.fixture.ts';
import { askRoom, requestReaches, useRoomRuns } from '../requests/roomRuns.fixture.ts';
import { publishRoomArtifactTool } from './publishRoomArtifactTool.ts';
import {
  getRoomArtifactForRun,
  listRoomArtifacts,
  readRoomArtifactForRevision,
  stableArtifactId,
} from './roomArtifacts.ts';

useTestDatabase();
const { models } = useRoomRuns();

const BRIEF = {
  title: 'Lease',
  publicationKey: 'brief',
  body: '# Lease\n\n* The van lease ends on 31 March of next year.',
};

/**
 * Fixes room, run and task first, so that a test passes just the fields that differ from `BRIEF`.
 * The run id doubles as the request id: publishers with different ids act for different requests,
 * and the same id repeats the same work. `task` is spread last and can add run inputs or override
 * the defaults.
 */
const publisher =
  (room: ReturnType<typeof addRoom>, runId: string, task: Partial<AgentTask> = {}) =>
  (input: object) =>
    callAsAgent(
      room,
      publishRoomArtifactTool,
      { ...BRIEF, ...input },
      { roomScope: { ...room, requestId: runId }, runId, ...task },
    );

it("shows a run's document with its request", async () => {
  const room = addRoom();
  useTool(publishRoomArtifactTool);
  // Replies are used in the order they are queued: first the tool call, then the text that ends
  // the run.
  models.reply({ calls: [{ name: 'publish_room_artifact', input: BRIEF }] });
  models.reply('Here it is.');
  const { id, runId, artifact } = await requestReaches(room, askRoom(room, 'Write a brief'));
  expect(artifact).toMatchObject({ id: stableArtifactId(room.roomId, id, 'brief'), title: 'Lease' });
  expect(getRoomArtifactForRun(room.workspaceId, room.programId, runId)).toEqual(artifact);
  // Pins the derivation itself. A change to the joined parts or to the hashing gives another id
  // here, and would stop repeated work from finding its earlier document.
  expect(stableArtifactId('room-1', 'request-1', 'brief')).toBe('f7e36a3d-012d-5fb2-8a61-e568859fd719');
});

it('revises only its own or the targeted document, as it was read, and loses no unsaved text', async () => {
  const room = addRoom();
  const publish = publisher(room, 'first');
  const made = await publish({});
  const artifactId = String(made.artifactId);
  // The same key with the same content gives back the document as it stands; with another body it
  // is refused unless the call names the artifact and the revision it read.
  expect(await publish({})).toEqual({ ...made, created: false });
  const body = `${BRIEF.body}\n\nIt can be renewed.`;
  expect((await publish({ body })).error).toContain('other content');

  const revision = { artifactId, expectedRevision: made.revision, body };
  // Knowing the id is not enough for another run: the artifact must also be the target in its run
  // inputs. Even then it has to belong to the room of the run.
  expect((await publisher(room, 'second')(revision)).error).toContain('Select this artifact');
  const target = { runInputs: { roomArtifactTarget: { id: artifactId } } };
  const elsewhere = publisher(addRoom({ programId: 'bills' }), 'third', target);
  expect((await elsewhere(revision)).error).toBe('Artifact is not available in this room');
  const revised = await publisher(room, 'second', target)(revision);
  // `made.revision` went out of date with the revision just before, so even the run that made the
  // document is turned away.
  expect((await publish({ ...revision, title: 'Late' })).error).toContain('changed since');
  // The revision passed next is current, so the refusal can come from the owner's unsaved draft
  // alone.
  saveArtifactDraft(artifactId, 'What the owner is typing');
  expect((await publish({ artifactId, expectedRevision: revised.revision })).error).toContain(
    'unsaved changes',
  );
  expect(readRoomArtifactForRevision(room.workspaceId, room.programId, artifactId).body).toContain('renewed');
});

it('stays the owner’s when its room starts over, where the same work begins a new one', async () => {
  const room = addRoom();
  const publish = publisher(room, 'daily');
  await publish({});
  resetProgramRoom(room.workspaceId, room.programId);
  // Run and key are the same as before the reset and the body differs. In the old room this would
  // be refused as other content; now a second row appears beside the first.
  const after = await publish({ body: `${BRIEF.body}\n\nIt can be renewed.` });
  expect(after).toMatchObject({ created: true });
  expect(getDb().select().from(artifacts).all()).toHaveLength(2);
});

it('is revised by what get_entity shows of it, also once the owner has given it another name', async () => {
  const room = addRoom();
  const publish = publisher(room, 'first');
  const artifactId = String((await publish({})).artifactId);
  // Puts the rename on a later millisecond than the publication. With equal times the test could
  // not tell whether the rename moves the revision.
  await new Promise((resolve) => setTimeout(resolve, 2));
  updateArtifact({ id: artifactId, name: 'Van lease' });
  const read = await callAsAgent(room, getEntity, { entityType: 'artifact', id: artifactId });
  const body = `${BRIEF.body}\n\nIt can be renewed.`;
  expect(await publish({ artifactId, expectedRevision: read.revision, body })).toMatchObject({ artifactId });
});

it("saves nothing that is faulty, cites another room's card or comes from a background check", async () => {
  const room = addRoom();
  // The card exists in this workspace, but under the program of another room.
  const id = addCard(room.workspaceId, addRoom({ programId: 'bills' }).programId);
  const refused: [object, Partial<AgentTask>, string][] = [
    [{ publicationKey: null }, {}, 'A publication key is required'],
    [{ sources: [{ kind: 'record', id }] }, {}, 'not found'],
    [{}, { roomBackground: true }, 'This background run cannot'],
    [{}, { runInputs: { rfpProposalOpportunityId: 'o' } }, 'rfp-proposal-draft'],
  ];
  for (const [input, task, message] of refused)
    expect((await publisher(room, 'run', task)(input)).error).toContain(message);
  expect(listRoomArtifacts(room).artifacts).toEqual([]);
});

it('pages through documents of the same time without a gap', async () => {
  const room = addRoom();
  // One run and three keys give three documents, because the key is part of the id.
  for (const publicationKey of ['a', 'b', 'c']) await publisher(room, 'run')({ publicationKey });
  // With equal times the id alone decides the order, which is where a cursor made of the time
  // alone would skip or repeat rows.
  getDb().update(artifacts).set({ lastModified: '2026-01-01T00:00:00.000Z' }).run();
  const first = listRoomArtifacts({ ...room, limit: 2 });
  // A limit of 0 is raised to 1, which is just enough for the one document left after the first
  // page of two.
  const second = listRoomArtifacts({ ...room, limit: 0, cursor: first.nextCursor });
  expect([...first.artifacts, ...second.artifacts]).toEqual(listRoomArtifacts(room).artifacts);
  expect(second.nextCursor).toBeNull();
});
