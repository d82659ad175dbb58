/*
 * Checks how programs, rooms, crews, charters and program modules behave together, against a real
 * test database. The fixture adds rows directly, then the tests call the public functions and look
 * at what these return or leave in the tables. Several tests go through a sequence in which each
 * step builds on the rows of the one before, so their statements cannot be reordered freely.
 */
import { eq } from 'drizzle-orm';
import { expect, it, onTestFinished, vi } from 'vitest';
import { agents, chatSessions, getDb, programRoomBudgets, programs } from '#main/db/index.ts';
import { setProgramFlag } from '#main/lib/index.ts';
import { SOLUTION_PACKS } from '#shared/packs/catalog.ts';
import { crewAgentNamesFor, programWorkContractSchema } from '#shared/rooms/index.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { setAddedCrewAgentIds } from '../workspace/extrasRecord.ts';
import { PROGRAMS } from './builtInPrograms.ts';
import { getProgramCharter, saveProgramCharterAsOwner, setProgramPaused } from './charter.ts';
import { INBOX_WORK_CONTRACT } from './inboxWorkContract.ts';
import { getRoomSession } from './openRoom.ts';
import {
  programModuleTools,
  registerProgramModule,
  startProgramModules,
  type ProgramModule,
} from './programModules.ts';
import { listAllPrograms, localProgramDefinition } from './programs.ts';
import { addAgent, addChat, addProgram, addRoom, WORKSPACE as W } from './room.fixture.ts';
import { listProgramRoomAgentIds, resolveTeamMemberAgentId } from './roomAgents.ts';
import {
  bindProgramRoom,
  programForRoomAgent,
  programForRoomSession,
  resolveProgramRoom,
} from './roomBinding.ts';

// Some tests read whole tables, such as all agents, or update without a condition, so they count
// on finding no rows but their own.
useTestDatabase();

it('has a room for every pack, whose faces name the agents that the packs install', () => {
  for (const pack of SOLUTION_PACKS) {
    const program = PROGRAMS.find(({ contributingPackIds }) => contributingPackIds.includes(pack.id));
    // A pack without a program makes the left side undefined, which fails the match too. The faces
    // may name more agents than the pack has, but not fewer.
    expect(program && crewAgentNamesFor(program)).toEqual(
      expect.arrayContaining(pack.agents.map(({ name }) => name)),
    );
  }
  expect(programWorkContractSchema.parse(INBOX_WORK_CONTRACT)).toEqual(INBOX_WORK_CONTRACT);
});

it('serves a workspace its own programs, and lets its archived row hide a built-in one', () => {
  addProgram('orders');
  addProgram('theirs', {}, 'other');
  addProgram('inbox');
  getDb().update(programs).set({ status: 'archived' }).where(eq(programs.id, 'inbox')).run();
  // The workspace's own programs follow the built-in ones in the list. The slice still fits for
  // the workspace that archived its inbox, so that part of the list does not get shorter.
  const custom = (workspaceId: string) =>
    listAllPrograms(workspaceId)
      .slice(PROGRAMS.length)
      .map(({ id }) => id);
  expect([custom(W), custom('other')]).toEqual([['orders'], ['theirs']]);
  expect([localProgramDefinition(W, 'theirs'), localProgramDefinition(W, 'inbox')]).toEqual([
    undefined,
    undefined,
  ]);
  expect(localProgramDefinition('other', 'inbox')?.roomHandle).toBe('#inbox');

  setProgramFlag('other', 'programs.oneTeammate', false);
  // The flag is switched off for one workspace only. There the RFP program shows its three faces,
  // while the other workspace gets a single one.
  expect(
    [W, 'other'].map((workspaceId) => localProgramDefinition(workspaceId, 'rfp')?.personas.length),
  ).toEqual([1, 3]);
});

it('opens a room once, with a coordinator until the lead is there, whom it keeps under any name', () => {
  const first = getRoomSession(W, 'inbox');
  expect(getRoomSession(W, 'inbox')).toEqual(first);
  expect(getDb().select().from(agents).all()).toMatchObject([
    { id: first.agentId, name: 'Inbox Triage Coordinator' },
  ]);
  expect(programForRoomAgent(W, first.agentId)?.id).toBe('inbox');

  // This is the name that the inbox face lists, so the new agent qualifies as lead. Only the agent
  // changes; room and session stay the same.
  addAgent('wren', { name: 'Inbox Assistant' });
  expect(getRoomSession(W, 'inbox')).toEqual({ ...first, agentId: 'wren' });
  expect(resolveProgramRoom(W, 'inbox')?.session.agentId).toBe('wren');
  // The room has been asked for three times by now, and there is still one budget row.
  expect(getDb().select().from(programRoomBudgets).all()).toMatchObject([{ roomId: first.roomId }]);

  const change = (set: Partial<typeof agents.$inferInsert>) => {
    getDb().update(agents).set(set).where(eq(agents.id, 'wren')).run();
    return getRoomSession(W, 'inbox').agentId;
  };
  // The calls run in order on the same agent. After the new name the room still keeps wren, who no
  // longer matches the face; once wren is inactive, the coordinator takes over again.
  expect([change({ name: 'Wren' }), change({ status: 'inactive' })]).toEqual(['wren', first.agentId]);
});

// Each case changes one property of the chat that the room relies on: its agent, its privacy or
// its workspace.
it.each([{ agentId: 'max' }, { incognito: true }, { workspaceId: 'other' }])(
  'refuses a room whose chat now has %o',
  (drift) => {
    const { programId, sessionId } = addRoom();
    getDb().update(chatSessions).set(drift).run();
    // Opening the room reports the drift instead of repairing it, and binding the same session
    // again is refused as well.
    expect(() => getRoomSession(W, programId)).toThrow('Room session association changed');
    expect(() =>
      bindProgramRoom({
        workspaceId: W,
        programId,
        sessionId,
        executorAgentId: 'max',
        provenance: 'created',
      }),
    ).toThrow('This program already has a different room association');
  },
);

it('adopts an older chat with its agent, unless there are two or another room holds it', () => {
  const taken = addRoom();
  // The title now fits the inbox, but the chat is bound to the orders room, and the binding
  // outweighs the title.
  getDb().update(chatSessions).set({ title: '[Room] #inbox' }).run();
  expect(resolveProgramRoom(W, 'inbox')).toBeUndefined();
  expect(programForRoomSession(W, taken.sessionId)?.id).toBe('orders');

  const older = addChat({ title: '[Room] #inbox', agentId: addAgent('max') });
  // The title is enough to find the program before any binding has been stored; opening the room
  // on the next line takes over the chat and its agent.
  expect(programForRoomSession(W, older)?.id).toBe('inbox');
  expect(getRoomSession(W, 'inbox')).toMatchObject({ sessionId: older, agentId: 'max' });

  // The agent of this chat does not exist, so the room resolves with its session but without an
  // identity.
  const orphan = addChat({ title: '[Room] #rfp', agentId: 'deleted' });
  expect(resolveProgramRoom(W, 'rfp')).toMatchObject({ identity: undefined, session: { id: orphan } });
  // With two candidates there is no telling which chat is the room, so opening it throws. Once one
  // is deleted, the other is adopted even though its agent is missing.
  const second = addChat({ title: '[Room] #rfp' });
  expect(() => getRoomSession(W, 'rfp')).toThrow('Multiple legacy room sessions');
  getDb().delete(chatSessions).where(eq(chatSessions.id, second)).run();
  expect(getRoomSession(W, 'rfp').sessionId).toBe(orphan);
});

it('keeps the executor in the crew when it is switched off, and leaves the seat of anybody else empty', () => {
  const roomTeamAgentIds = { clerk: 'gone', packer: 'max' };
  addAgent('penny', { status: 'inactive' });
  addAgent('gone', { status: 'inactive' });
  addAgent('namesake', { name: 'Gone' });
  for (const id of ['added', 'max']) addAgent(id);
  addRoom({ definition: { roomTeamAgentIds } });
  setAddedCrewAgentIds(W, 'orders', ['gone', 'added', 'max']);
  // The inactive penny stays as executor, while gone drops out although it is both seated and
  // added. Seats come before added agents, and max, who is both, appears once.
  expect(listProgramRoomAgentIds(W, 'orders')).toEqual(['penny', 'max', 'added']);
  const seat = (key: string) =>
    resolveTeamMemberAgentId(
      W,
      { personas: [], roomTeamAgentIds },
      { key, name: 'Gone', kind: 'new', existingAgentId: null },
    );
  // A seat that names an inactive agent resolves to nobody, even with an active agent of the same
  // name around. The name is tried only for a key that has no seat.
  expect([seat('clerk'), seat('unseated')]).toEqual([undefined, 'namesake']);
});

it('changes only the fields of the charter that are given', () => {
  const room = addRoom();
  saveProgramCharterAsOwner({ ...room, goalText: 'Ship on time', guardrailsText: 'No refunds' });
  setProgramPaused(W, 'orders', true);
  // Goal and guardrails are left undefined here, which the update skips. The pause has to survive
  // this save as well.
  saveProgramCharterAsOwner({ ...room, cadence: { expected: 'daily' } });
  const charter = { goalText: 'Ship on time', guardrailsText: 'No refunds', cadence: { expected: 'daily' } };
  expect(getProgramCharter(W, 'orders')).toEqual({ ...charter, pausedAt: expect.any(String) });
  setProgramPaused(W, 'orders', false);
  expect(getProgramCharter(W, 'orders')).toEqual({ ...charter, pausedAt: null });
  // The program is checked before a charter row is ensured, so an unknown id leaves no row behind.
  expect(() => setProgramPaused(W, 'nothing', true)).toThrow('unknown program: nothing');
});

/**
 * Registering returns the function that removes the module again. Handing it to the test's cleanup
 * keeps modules from leaking into later tests.
 */
const useModule = (module: Partial<ProgramModule>) =>
  onTestFinished(registerProgramModule({ tools: [], runCycle: vi.fn(), ...module } as ProgramModule));

it("offers a module's tools only in its own room, while it is active and adds them", () => {
  useModule({
    programId: 'inbox',
    tools: ['lookup', 'idle'],
    isActive: (workspaceId) => workspaceId === W,
    roomContext: () => ({ block: '', addTools: ['lookup', 'foreign'], removeTools: ['review'] }),
  });
  const tools = ['lookup', 'idle', 'foreign', 'review'];
  // A tool is added only if the module owns it and the room context asks for it: idle lacks the
  // second, foreign the first.
  expect(tools.filter(programModuleTools(W, 'inbox').adds)).toEqual(['lookup']);
  // The module's own idle is refused because it was not added, and review because it was removed.
  // The module does not own foreign, so it passes.
  expect(tools.filter(programModuleTools(W, 'inbox').allows)).toEqual(['lookup', 'foreign']);
  for (const elsewhere of [
    programModuleTools('other', 'inbox'),
    programModuleTools(W, 'rfp'),
    programModuleTools(W),
  ]) {
    // In an inactive workspace, another room or no room, the module's own tools stay hidden, and
    // its removal of review has no effect.
    expect(tools.filter(elsewhere.allows)).toEqual(['foreign', 'review']);
  }
});

it('starts every module once, also after one that fails', () => {
  const stop = vi.fn<() => void>();
  const start = vi.fn<ProgramModule['start']>(() => stop);
  useModule({
    programId: 'rfp',
    // Registered ahead of the inbox module, whose start must run in spite of this error.
    start() {
      throw new Error('Broken');
    },
  });
  useModule({ programId: 'inbox', start });
  const stopAll = startProgramModules();
  startProgramModules();
  stopAll();
  // The second start did not start the module again, and stopping called its stop function once.
  expect([start.mock.calls.length, stop.mock.calls.length]).toEqual([1, 1]);
});
