/*
 * Runs the room inventory, the purge and the uninstalling of packs against a test database, with
 * fakes provided for the contracts. Before each test the same rows are laid down: a room with its
 * chat, and beside them rows of another chat, program or room that must survive. The fakes write
 * their calls into a shared list, by which the order of a purge is checked.
 */
import { beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import { roomKnowledge, roomRecords, type RoomRecords } from '#main/contracts/roomRemoval.ts';
import { scheduler } from '#main/contracts/scheduler.ts';
import { provide } from '#main/contracts/service.ts';
import {
  chatMessages,
  chatSessions,
  emailChannels,
  feedItems,
  getDb,
  getSetting,
  hooks,
  playbooks,
  programRoomActionGrants,
  upsertSetting,
  workflowRuns,
} from '#main/db/index.ts';
import { claimSourceItem, findClaim } from '#main/email/index.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { inventoryProgramRoom } from './inventoryProgramRoom.ts';
import { purgeProgramRoom } from './purgeProgramRoom.ts';
import { uninstallProgramPacks } from './uninstallProgramPacks.ts';

useTestDatabase();

const now = '2026-01-01T00:00:00.000Z';
/**
 * Columns that many of the inserted rows share; spread first, so that a row can override them.
 */
const row = { workspaceId: 'w', createdAt: now, updatedAt: now, lastModified: now };
/**
 * Of these packs 'late' is never installed, which lets the uninstall test show that it is passed
 * over.
 */
const program = { name: 'Bookkeeping', contributingPackIds: ['late', 'books', 'taxes'] };

/**
 * Decides whether the fake finds a room. Deleting the records turns it off, so a second purge runs
 * without a room row.
 */
let hasRoom: boolean;
const steps: string[] = [];
const rooms: RoomRecords = {
  listProgramIds: () => ['p'],
  getProgramDefinition: (id) => (id === 'p' ? program : undefined),
  roomInstanceRow: () => (hasRoom ? { id: 'room', sessionId: 'talk' } : undefined),
  countRecords: () => ({ requests: 2, responsibilities: 3, savedKnowledge: 4 }),
  resetAtKey: (id) => `reset.${id}`,
  resetProgramRoom: (_workspace, _program, { cancelActive }) => void steps.push(`reset ${cancelActive}`),
  deleteRecords: () => {
    steps.push('records');
    hasRoom = false;
  },
  hydrateStoredPrograms: () => void steps.push('hydrate'),
};

beforeEach(() => {
  hasRoom = true;
  steps.length = 0;
  // Providing gives back a function that runs when the test is over, so that no fake reaches the
  // next test.
  onTestFinished(provide(roomRecords, rooms));
  onTestFinished(provide(roomKnowledge, { countFromProgram: () => 10 }));
  const db = getDb();
  db.insert(chatSessions)
    .values([
      { ...row, id: 'talk' },
      { ...row, id: 'other' },
    ])
    .run();
  db.insert(chatMessages)
    .values({ ...row, id: 'm', sessionId: 'talk', role: 'user' })
    .run();
  // Two playbooks belong to program 'p' and one to 'q'. Later 'packed' is also listed as made by a
  // pack, 'kept' is not.
  db.insert(playbooks)
    .values([
      { ...row, id: 'kept', name: 'K', programId: 'p' },
      { ...row, id: 'packed', name: 'P', programId: 'p' },
      { ...row, id: 'others', name: 'O', programId: 'q' },
    ])
    .run();
  const grant = {
    toolName: 'send',
    sideEffect: 'external_send' as const,
    grantedByKind: 'owner',
    grantedAt: now,
  };
  // One grant for the room under test and one for another room, which has to stay.
  db.insert(programRoomActionGrants)
    .values(['room', 'else'].map((roomId) => ({ ...grant, id: roomId, workspaceId: 'w', roomId })))
    .run();
  upsertSetting('w', 'program.extras.p', '{"wallTabs":[1,2]}');
  upsertSetting('w', 'reset.p', now);
});

it('counts what belongs to a room, and what belongs to its program without one', () => {
  // The run 'bound' is tied by its room and 'named' by its inputs; 'else' belongs to another room
  // and must not count.
  const run = { ...row, agentId: 'a', startTime: now };
  const card = { ...row, topic: 't', headline: 'h', teaser: 't', payload: { programId: 'p' } };
  getDb()
    .insert(workflowRuns)
    .values([
      { ...run, id: 'bound', roomId: 'room', status: 'completed' },
      { ...run, id: 'named', inputs: { roomProgramId: 'p' }, status: 'paused' },
      { ...run, id: 'else', roomId: 'else' },
    ])
    .run();
  // The first card is dismissed and still counts as a result; the third names program 'q' and does
  // not.
  getDb()
    .insert(feedItems)
    .values([
      { ...card, id: '1', itemKey: '1', recordType: 'room_result', state: 'dismissed' },
      { ...card, id: '2', itemKey: '2', recordType: 'program_work_session' },
      { ...card, id: '3', itemKey: '3', recordType: 'room_result', payload: { programId: 'q' } },
    ])
    .run();
  // Two runs belong to the room, but just the paused one can still be cancelled. Knowledge is 10
  // from the knowledge fake plus 4 saved in the records, and the two wall tabs are the entries of
  // the stored array.
  const withRoom = {
    messages: 1,
    results: 1,
    workSessions: 1,
    requests: 2,
    responsibilities: 3,
    runs: 2,
    activeRuns: 1,
    knowledgeItems: 14,
    wallTabs: 2,
  };
  expect(inventoryProgramRoom('w', 'p')).toEqual(withRoom);
  // Without the room its chat and the run 'bound' are no longer found, so messages fall to 0 and
  // runs to 1. The paused run stays, being named by its inputs. The cut-off JSON brings wallTabs
  // to 0 instead of an error.
  hasRoom = false;
  upsertSetting('w', 'program.extras.p', '{"wallTabs":');
  expect(inventoryProgramRoom('w', 'p')).toEqual({ ...withRoom, messages: 0, runs: 1, wallTabs: 0 });
});

const programsOfPlaybooks = () =>
  Object.fromEntries(
    getDb()
      .select()
      .from(playbooks)
      .all()
      .map(({ id, programId }) => [id, programId]),
  );
const chats = () =>
  getDb()
    .select({ id: chatSessions.id })
    .from(chatSessions)
    .all()
    .map(({ id }) => id);

it('takes the room away, its chat and its settings, and leaves the playbooks; twice does no harm', () => {
  const mail = { workspaceId: 'w', account: 'o@example.com', messageId: 'm' };
  // A mail claimed by the program, which the purge has to release along with the channel.
  claimSourceItem({ ...mail, owner: { kind: 'program', programId: 'p' }, origin: 'email_channel' });
  const link = { connectionId: 'gmail', intakeAddress: 'o+r@example.com', approvalCapCents: 0 };
  const channel = { id: 'c', programId: 'p', purpose: 'expense_intake', agentId: 'a', principalId: 'x' };
  getDb()
    .insert(emailChannels)
    .values({ ...row, ...mail, ...link, ...channel })
    .run();
  purgeProgramRoom('w', 'p');
  expect(getDb().select().from(emailChannels).all()).toEqual([]);
  expect(findClaim('w', mail)).toBeUndefined();
  // The reset cancels active work before the records go, and the programs are loaded again at the
  // end.
  expect(steps).toEqual(['reset true', 'records', 'hydrate']);
  expect(programsOfPlaybooks()).toEqual({ kept: null, packed: null, others: 'q' });
  expect(chats()).toEqual(['other']);
  expect(getDb().select({ id: programRoomActionGrants.id }).from(programRoomActionGrants).all()).toEqual([
    { id: 'else' },
  ]);
  expect([getSetting('w', 'program.extras.p'), getSetting('w', 'reset.p')]).toEqual([null, null]);
  // The records fake has switched the room off by now, so this call takes the path without a room
  // row.
  purgeProgramRoom('w', 'p');
  expect(chats()).toEqual(['other']);
});

it('takes nothing away when a part of it fails', () => {
  onTestFinished(
    provide(roomRecords, {
      ...rooms,
      // Fails after the playbooks have been detached within the same transaction.
      deleteRecords: () => {
        throw new Error('The disk is full');
      },
    }),
  );
  expect(() => purgeProgramRoom('w', 'p')).toThrow('The disk is full');
  // The playbook has its program again, so the change made before the error was rolled back.
  expect(programsOfPlaybooks()).toMatchObject({ kept: 'p' });
});

it('uninstalls the packs that are there, once, with the playbooks and schedules that they made', () => {
  const reload = vi.fn<() => void>();
  onTestFinished(provide(scheduler, { reload }));
  const pack = (packId: string, playbookIds: string[]) => ({
    packId,
    installedAt: now,
    landingPlaybookId: null,
    createdEntityIds: { agentIds: [], playbookIds, guidelineIds: [], connectionIds: [], sourceIds: [] },
  });
  // Stored with 'taxes' before 'books', while the answer below follows the order in the program's
  // definition. The pack 'stays' is not the program's.
  upsertSetting(
    'w',
    'installedSolutionPacks',
    JSON.stringify({ taxes: pack('taxes', []), books: pack('books', ['packed']), stays: pack('stays', []) }),
  );
  const hook = { ...row, name: 'H', type: 'schedule' as const };
  // The hook 'elsewhere' names the same playbook from another workspace, so it must outlive the
  // uninstall.
  getDb()
    .insert(hooks)
    .values([
      { ...hook, id: 'goes', playbookId: 'packed' },
      { ...hook, id: 'stays', playbookId: 'kept' },
      { ...hook, id: 'elsewhere', workspaceId: 'v', playbookId: 'packed' },
    ])
    .run();

  // The fake defines no program 'q', so this throws before anything is removed or reloaded.
  expect(() => uninstallProgramPacks('w', 'q')).toThrow('not a registry program: q');
  expect(uninstallProgramPacks('w', 'p')).toEqual({ uninstalledPackIds: ['books', 'taxes'] });
  expect(Object.keys(programsOfPlaybooks())).toEqual(['kept', 'others']);
  expect(
    getDb()
      .select()
      .from(hooks)
      .all()
      .map(({ id }) => id),
  ).toEqual(['stays', 'elsewhere']);
  expect(Object.keys(JSON.parse(getSetting('w', 'installedSolutionPacks') ?? ''))).toEqual(['stays']);
  expect(reload).toHaveBeenCalledOnce();
  // Both packs have left the installed map, so a second call finds none of the program's packs and
  // is refused.
  expect(() => uninstallProgramPacks('w', 'p')).toThrow('Bookkeeping is not installed');
});
