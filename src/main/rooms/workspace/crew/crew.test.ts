/*
 * Checks crews, workflow listings, direct chats and room files against real rows in a test
 * database. Each test builds a room with `addRoom`, whose program is `orders` and whose lead is
 * `penny`, then adds the agents, runs or messages it needs. Changes go through the public
 * functions, and the results are read back through the directory, machinery and thread listings.
 * Within a test the order of steps matters, because later expectations rest on the rows that
 * earlier steps left behind.
 */
import { eq } from 'drizzle-orm';
import { expect, it } from 'vitest';
import {
  agents,
  artifacts,
  chatInputGates,
  chatMessages,
  emailChannels,
  getDb,
  playbooks,
  programs,
  workflowRuns,
} from '#main/db/index.ts';
import { setProgramFlag } from '#main/lib/index.ts';
import { getAgent } from '#main/runtime/index.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { addAgent, addProgram, addRoom, WORKSPACE } from '../../definitions/room.fixture.ts';
import { addMaterial } from '../materials.ts';
import {
  addAgentToProgramCrew,
  deleteAgentUnlessRoomsNeedIt,
  removeAgentFromProgramCrew,
} from './crewChanges.ts';
import {
  directAgentMembership,
  listCrewDirectory,
  listDirectAgentsOutsidePrograms,
} from './crewDirectory.ts';
import {
  closeDirectThread,
  directSessionHomeTitles,
  directSessionMaterialRefs,
  getOrCreateDirectAgentSession,
  listDirectThreads,
  markDirectThreadViewed,
} from './directThreads.ts';
import { getProgramMachinery } from './machinery.ts';
import { getArchivedProgramIdForPlaybook } from './playbookPrograms.ts';

// Tests reuse ids such as `sam` and expect exact crews, so they depend on not seeing the rows of
// the test before.
useTestDatabase();

/**
 * Minutes counted from the epoch, so `at(1)` is 1970-01-01T00:01:00.000Z and a larger number is
 * always a later time.
 */
const at = (minute: number) => new Date(minute * 60_000).toISOString();
const times = { createdAt: at(0), updatedAt: at(0) };
const crewIds = () => listCrewDirectory(WORKSPACE).flatMap(({ crew }) => crew.map(({ agentId }) => agentId));
const archiveAll = () => getDb().update(programs).set({ status: 'archived' }).run();

it('keeps a crew apart from namesakes, system agents and other workspaces', () => {
  addRoom();
  addProgram('theirs', {}, 'other');
  // Two agents share a name on purpose: everything below must tell them apart by id.
  const [first, second] = [addAgent('sam-1', { name: 'Sam' }), addAgent('sam-2', { name: 'Sam' })];
  // A system agent and an agent of another workspace get the same refusal, as neither is among the
  // colleagues one can add.
  for (const id of [addAgent('room-coordinator-x'), addAgent('stranger', { workspaceId: 'other' })]) {
    expect(() => addAgentToProgramCrew(WORKSPACE, 'orders', id)).toThrow('not available to add');
  }
  expect(() => addAgentToProgramCrew(WORKSPACE, 'theirs', first)).toThrow('This program is not available.');

  // Adding the same agent twice is harmless: the second call changes nothing and says so.
  expect([first, first].map((id) => addAgentToProgramCrew(WORKSPACE, 'orders', id).added)).toEqual([
    true,
    false,
  ]);
  expect(crewIds()).toEqual(['penny', first]);
  // The namesake is still outside, although an agent of the same name has joined.
  expect(listDirectAgentsOutsidePrograms(WORKSPACE).agents).toMatchObject([{ agentId: second }]);
  expect(directAgentMembership(WORKSPACE, 'penny').leads?.route).toBe('/programs/orders');
  expect(directAgentMembership(WORKSPACE, first)).toMatchObject({
    programs: [{ programId: 'orders' }],
    leads: null,
  });

  // The second Sam joins before the first one leaves, so the removal has a namesake that it could
  // wrongly take along.
  addAgentToProgramCrew(WORKSPACE, 'orders', second);
  // Penny came with the room and is not on the list of added agents, which is what removal goes
  // by.
  expect(() => removeAgentFromProgramCrew(WORKSPACE, 'orders', 'penny')).toThrow('Only an agent you added');
  removeAgentFromProgramCrew(WORKSPACE, 'orders', first);
  expect(getProgramMachinery(WORKSPACE, 'orders')).toMatchObject({
    personas: [{ agentIds: ['penny'] }, { name: 'Sam', agentIds: [second] }],
    crew: [{ removable: false }, { agentId: second, iconKey: 'users', removable: true }],
  });

  // Archiving comes last because it blocks every further change to the crew.
  archiveAll();
  expect(() => addAgentToProgramCrew(WORKSPACE, 'orders', first)).toThrow('Restore this program');
});

it('deletes an agent only when no room depends on it, and then takes it off the crews', () => {
  addRoom();
  addAgentToProgramCrew(WORKSPACE, 'orders', addAgent('sam'));
  const channel = {
    purpose: 'expenses',
    principalId: 'p',
    connectionId: 'c',
    account: 'a',
    intakeAddress: 'i',
  };
  // The channel is enabled, and only then does taking in mail hold the agent back.
  getDb()
    .insert(emailChannels)
    .values({
      id: 'e',
      workspaceId: WORKSPACE,
      programId: 'orders',
      agentId: 'sam',
      approvalCapCents: 0,
      enabled: true,
      ...channel,
      ...times,
    })
    .run();
  expect(() => deleteAgentUnlessRoomsNeedIt('sam')).toThrow('takes in the mail of the room "Orders"');
  // With the channel gone, the next refusal can come only from the run.
  getDb().delete(emailChannels).run();

  // A refusal of the deletion itself must not cost the agent its place.
  getDb()
    .insert(workflowRuns)
    .values({ id: 'r', workspaceId: WORKSPACE, agentId: 'sam', startTime: at(1), status: 'running' })
    .run();
  // By now the agent has already been taken off the crew inside the transaction. The refusal has
  // to undo that, which the crew list on the next line confirms.
  expect(() => deleteAgentUnlessRoomsNeedIt('sam')).toThrow('a run in progress');
  expect(crewIds()).toEqual(['penny', 'sam']);
  getDb().delete(workflowRuns).run();
  deleteAgentUnlessRoomsNeedIt('sam');
  expect([getAgent('sam'), getProgramMachinery(WORKSPACE, 'orders')?.personas.length]).toEqual([null, 1]);

  // An archived room still protects its lead, since it may be restored.
  archiveAll();
  expect(() => deleteAgentUnlessRoomsNeedIt('penny')).toThrow('Penny leads the room "Orders"');
});

it('shows each workflow with the face whose agent runs it, and its last real runs', () => {
  addRoom();
  const playbook = { workspaceId: WORKSPACE, programId: 'orders', createdAt: at(0), lastModified: at(0) };
  const trigger = (schedule: string) => ({
    type: 'schedule' as const,
    enabled: true,
    schedule,
    timezone: 'Asia/Tokyo',
  });
  // Three cases: `daily` runs under Penny and belongs to her face, `odd` has no agent and a
  // schedule that cannot be read, and `job` has a category that keeps it out of both lists.
  getDb()
    .insert(playbooks)
    .values([
      { ...playbook, id: 'daily', name: 'Daily', defaultAgentId: 'penny', trigger: trigger('0 9 * * *') },
      { ...playbook, id: 'odd', name: 'Odd', trigger: trigger('never') },
      { ...playbook, id: 'job', name: 'Job', category: 'program-room-responsibility' },
    ])
    .run();
  const run = { workspaceId: WORKSPACE, agentId: 'penny', playbookId: 'daily' };
  // The rehearsal is the newest run but must not count. That leaves the failed run as the last
  // attempt, and the end of `done`, at minute 2, as the last completion.
  getDb()
    .insert(workflowRuns)
    .values([
      { ...run, id: 'done', status: 'completed', startTime: at(1), endTime: at(2) },
      { ...run, id: 'failed', status: 'failed', startTime: at(3) },
      { ...run, id: 'rehearsed', status: 'completed', startTime: at(4), mode: 'rehearsal' },
    ])
    .run();
  // Nine in the morning in Tokyo is midnight UTC, hence the expected T00:00:00.
  expect(getProgramMachinery(WORKSPACE, 'orders')).toMatchObject({
    personas: [
      {
        workflows: [
          { nextRunEstimate: expect.stringContaining('T00:00:00'), lastAttempt: { runId: 'failed' } },
        ],
      },
    ],
    specialists: [{ playbookId: 'odd', nextRunEstimate: null }],
    crew: [{ workflowIds: ['daily'], lastCompletedAt: at(2) }],
  });
  // The lookup answers only for an archived program, so the same playbook gives null before
  // archiving and `orders` after it.
  expect(getArchivedProgramIdForPlaybook(WORKSPACE, 'daily')).toBeNull();
  archiveAll();
  expect(getArchivedProgramIdForPlaybook(WORKSPACE, 'daily')).toBe('orders');
});

it('keeps one direct thread for an agent, which can be closed and opened again', () => {
  addRoom();
  const { sessionId } = getOrCreateDirectAgentSession(WORKSPACE, addAgent('sam'));
  expect(() => getOrCreateDirectAgentSession('other', 'sam')).toThrow('not available for direct chat');
  getDb()
    .insert(chatMessages)
    .values({ id: 'm', sessionId, role: 'user', createdAt: at(1) })
    .run();
  // An open gate is what `needsInput` counts below.
  getDb()
    .insert(chatInputGates)
    .values({ inputId: 'g', sessionId, panelType: 'x', props: {}, ...times })
    .run();
  expect(listDirectThreads(WORKSPACE)).toMatchObject([{ agentId: 'sam' }]);
  // Switching the flag off brings Penny into the list too, though she has no thread yet: her last
  // time is empty and nothing is unread.
  setProgramFlag(WORKSPACE, 'programs.oneTeammate', false);
  expect(listDirectThreads(WORKSPACE)).toMatchObject([
    { agentId: 'sam', lastAt: at(1), unread: true, needsInput: 1, programs: [], iconKey: null },
    { agentId: 'penny', lastAt: '', unread: false, programs: [{ roomHandle: '#orders' }] },
  ]);

  markDirectThreadViewed('sam');
  // Penny's entry can be closed as well, although no session was ever opened for her.
  for (const id of ['sam', 'penny']) closeDirectThread(id);
  expect(listDirectThreads(WORKSPACE)).toEqual([]);
  // Reopening finds the old session again, so the conversation goes on, and what was viewed stays
  // viewed.
  expect(getOrCreateDirectAgentSession(WORKSPACE, 'sam').sessionId).toBe(sessionId);
  expect(listDirectThreads(WORKSPACE)).toMatchObject([{ agentId: 'sam', unread: false }]);

  // Turning inactive hides the thread, and the new name lets the title check tell the agent's
  // current name from the stored title.
  getDb().update(agents).set({ name: 'Samira', status: 'inactive' }).where(eq(agents.id, 'sam')).run();
  expect(listDirectThreads(WORKSPACE)).toEqual([]);
  const titleOf = directSessionHomeTitles(WORKSPACE);
  // A known agent gives its current name. For an unknown one the stored title is used, without its
  // prefix.
  expect(['sam', 'gone'].map((agentId) => titleOf({ title: '[Direct] Sam', agentId }))).toEqual([
    'Samira',
    'Sam',
  ]);
});

it('brings a room’s files to the direct chats of its crew alone', () => {
  const room = addRoom();
  getDb()
    .insert(artifacts)
    .values({
      id: 'prices',
      workspaceId: WORKSPACE,
      name: 'Prices',
      type: 'document',
      createdAt: at(0),
      lastModified: at(0),
    })
    .run();
  addMaterial(WORKSPACE, 'orders', 'prices');
  const inDirectChat = (agentId: string) =>
    directSessionMaterialRefs(
      WORKSPACE,
      getOrCreateDirectAgentSession(WORKSPACE, agentId).sessionId,
      agentId,
    );
  // Three cases: a crew member's direct chat gets the file, an outsider's does not, and the room's
  // own session gets none even for Penny, as it is not a direct chat.
  expect([
    inDirectChat('penny'),
    inDirectChat(addAgent('sam')),
    directSessionMaterialRefs(WORKSPACE, room.sessionId, 'penny'),
  ]).toMatchObject([[{ id: 'prices' }], [], []]);
});
