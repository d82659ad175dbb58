/*
 * Checks resetting, purging and uninstalling of rooms against a real test database. Rooms are
 * filled through the same functions the program uses, then one is cleared and the remaining rows
 * are compared with what should stay. One case fills every declared table instead, so that a table
 * the purge forgets shows up by itself. The others cover a failing module, repeated removal and
 * the line between a pack's playbooks and the owner's.
 */
import { beforeEach, expect, it, onTestFinished } from 'vitest';
import {
  artifacts,
  getDb,
  getSqlite,
  hooks,
  knowledgeDocs,
  playbooks,
  readInstalledMap,
  upsertSetting,
  writeInstalledMap,
} from '#main/db/index.ts';
import { fillEveryTable } from '#main/services/projects/deletion/everyTable.fixture.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { addCard } from '../cards/store/cards.fixture.ts';
import { readExtras, setAddedCrewAgentIds } from '../workspace/extrasRecord.ts';
import { addMaterial } from '../workspace/materials.ts';
import { saveProgramKnowledge } from '../workspace/savedKnowledge.ts';
import { addStandingRule } from '../workspace/standingRules.ts';
import { pinWallTab } from '../workspace/wallTabs.ts';
import { addAnswer, addDocument, attachKnowledge } from '../workspace/workspace.fixture.ts';
import { getProgramCharter, saveProgramCharterAsOwner } from './charter.ts';
import { registerProgramModule, type ProgramModule } from './programModules.ts';
import { providePrograms } from '../directory/directory.ts';
import {
  inventoryProgramRoom,
  purgeProgramRoom,
  removeProgramRoom,
  uninstallProgramPacks,
} from './removeRoom.ts';
import { resetProgramRoom } from './resetRoom.ts';
import { addRoom, WORKSPACE as W } from './room.fixture.ts';

useTestDatabase();
// The function that withdraws the registrations runs when the test ends, so each test starts with
// its own.
beforeEach(() => onTestFinished(providePrograms()));

/**
 * Puts something of each kind into a room. Ids are built from the program id, so two busy rooms
 * can stand side by side without clashing.
 */
function busyRoom(programId: string) {
  const room = addRoom({ programId });
  // This one answer is also the source of the saved knowledge and of the pinned tab below.
  const answer = addAnswer(`${programId}-answer`, room.sessionId, 'Twelve');
  addCard(W, programId);
  addMaterial(W, programId, addDocument(`${programId}-kept`).id);
  // Made by the room's own session, unlike the document above, which is added as a material. Both
  // must outlive the room.
  addDocument(`${programId}-made`, { createdBySessionId: room.sessionId });
  attachKnowledge(`${programId}-attached`, programId);
  addStandingRule(W, programId, 'Be brief');
  saveProgramKnowledge(W, programId, answer, 'Saved');
  pinWallTab(W, programId, answer, 'Pinned');
  setAddedCrewAgentIds(W, programId, ['max']);
  saveProgramCharterAsOwner({ ...room, goalText: 'Ship' });
  return room;
}

/**
 * Sorted, so that expectations don't depend on the order in which rows come back.
 */
const ids = (table: typeof artifacts | typeof knowledgeDocs | typeof playbooks | typeof hooks) =>
  getDb()
    .select({ id: table.id })
    .from(table)
    .all()
    .map(({ id }) => id)
    .toSorted();

it('starts one room over, and keeps what the owner set up', () => {
  // The second room is the control: its counts are taken before the reset and must be equal
  // afterwards.
  for (const programId of ['orders', 'bills']) busyRoom(programId);
  const full = inventoryProgramRoom(W, 'bills');
  expect(full).toMatchObject({ messages: 1, results: 1, knowledgeItems: 3, wallTabs: 1 });
  resetProgramRoom(W, 'orders');
  // Dropping the zeros and expecting an empty list covers each count, including one added to the
  // inventory later.
  expect(Object.values(inventoryProgramRoom(W, 'orders')).filter(Boolean)).toEqual([]);
  expect(readExtras(W, 'orders')).toMatchObject({
    materials: [{}],
    crewAgentIds: ['max'],
    standingRules: [],
  });
  expect(getProgramCharter(W, 'orders').goalText).toBe('Ship');
  expect(inventoryProgramRoom(W, 'bills')).toEqual(full);
});

it("removes an archived room whose chat has drifted, and leaves the owner's documents; twice does no harm", () => {
  busyRoom('orders');
  // Neither an active status nor the chat's agent can be used to find the room after this.
  getSqlite().exec(`UPDATE programs SET status = 'archived'; UPDATE chat_sessions SET agent_id = NULL`);
  removeProgramRoom(W, 'orders');
  // The second call finds neither program row nor room, so the steps that need the room are
  // skipped and the deletes match nothing.
  removeProgramRoom(W, 'orders');
  // The attached knowledge document stays, while the row that tied it to the room is gone, as the
  // loop below checks.
  expect([ids(artifacts), ids(knowledgeDocs)]).toEqual([['orders-kept', 'orders-made'], ['orders-attached']]);
  for (const table of ['programs', 'chat_sessions', 'feed_items', 'knowledge_applicability']) {
    expect(getSqlite().prepare(`SELECT * FROM ${table}`).all()).toEqual([]);
  }
});

it('leaves no row that names the room or its program, in any table that is declared', () => {
  const sqlite = getSqlite();
  fillEveryTable([W]);
  // Tables and columns are read from the schema itself, so a new table is covered without a change
  // here.
  const columns = sqlite
    .prepare<[], { table: string; column: string }>(
      `SELECT t.name AS "table", c.name AS "column" FROM sqlite_master t, pragma_table_info(t.name) c WHERE t.type = 'table'`,
    )
    .all();
  // Every column of these names gets the same id, so that the filled rows all hang on one program,
  // room, setup, job and playbook.
  const values = {
    program_id: 'P',
    activated_program_id: 'P',
    room_id: 'R',
    setup_id: 'S',
    responsibility_id: 'J',
    playbook_id: 'hidden',
  };
  // Parents and children are renamed in separate statements, which would break the references in
  // between. Nothing here turns the checks on again, so the purge has to delete the rows itself
  // and cannot lean on cascades.
  sqlite.pragma('foreign_keys = OFF');
  for (const { table, column } of columns) {
    if (column in values)
      sqlite.prepare(`UPDATE ${table} SET ${column} = ?`).run(values[column as keyof typeof values]);
  }
  // Gives the parent rows the ids used above. The settings are emptied so that the last
  // expectation sees only the keys added next.
  sqlite.exec(`
    UPDATE programs SET id = 'P'; UPDATE program_room_instances SET id = 'R'; UPDATE program_room_setups SET id = 'S';
    UPDATE program_room_responsibilities SET id = 'J'; UPDATE playbooks SET id = 'hidden';
    UPDATE workflow_runs SET status = 'completed'; UPDATE program_source_claims SET owner_kind = 'program';
    UPDATE program_room_consultations SET parent_run_id = (SELECT id FROM workflow_runs);
    DELETE FROM workspace_settings`);
  // The first two keys belong to `P`, one of them with a further part behind the id. `P2` merely
  // begins with the same letter and must survive.
  for (const key of ['program.extras.P', 'program.voice.P.2', 'program.extras.P2'])
    upsertSetting(W, key, '{}');

  purgeProgramRoom(W, 'P');
  // A table counts as a room's by its name or by having a `program_id` or `room_id` column.
  const ofRooms = columns.filter(
    ({ table, column }) => /^(program_|room_)/.test(table) || /^(program|room)_id$/.test(column),
  );
  // A table appears once for each matching column, hence the set. `get` gives undefined for an
  // empty table, which drops it from the list.
  const left = [...new Set(ofRooms.map(({ table }) => table))].filter((table) =>
    sqlite.prepare(`SELECT 1 FROM ${table}`).get(),
  );
  // What was spent stays in the books; mailboxes are the matter of their program's module.
  expect(left.filter((table) => !table.startsWith('inbox_'))).toEqual(['llm_usage']);
  // The job's playbook goes with the job, and the hooks go because they name that playbook.
  expect([ids(playbooks), ids(hooks)]).toEqual([[], []]);
  expect(sqlite.prepare('SELECT key FROM workspace_settings').pluck().all()).toEqual(['program.extras.P2']);
});

it('keeps the room when a part of its removal fails', () => {
  busyRoom('orders');
  // Throws only when the configuration is to go too, which is how the purge calls it from inside
  // its transaction.
  const forgetRoom: ProgramModule['forgetRoom'] = (_db, { keepConfiguration }) => {
    if (!keepConfiguration) throw new Error('The disk is full');
  };
  onTestFinished(registerProgramModule({ programId: 'orders', forgetRoom } as ProgramModule));
  getDb()
    .insert(playbooks)
    .values({ id: 'own', workspaceId: W, name: 'Own', programId: 'orders', createdAt: '', lastModified: '' })
    .run();
  expect(() => purgeProgramRoom(W, 'orders')).toThrow('The disk is full');
  // The playbook had already been unbound when the module threw, so finding `orders` here proves
  // the rollback.
  expect(getDb().select().from(playbooks).all()).toMatchObject([{ programId: 'orders' }]);
});

it("uninstalls the packs that are there, once, with their playbooks and schedules but not the owner's", () => {
  const row = { workspaceId: W, name: 'N', createdAt: '', updatedAt: '', lastModified: '' };
  const pack = (packId: string, playbookIds: string[]) => ({
    packId,
    installedAt: '2026-01-01T00:00:00.000Z',
    landingPlaybookId: null,
    createdEntityIds: { agentIds: [], playbookIds, guidelineIds: [], connectionIds: [], sourceIds: [] },
  });
  // Only `sled-rfp` contributes to the program being removed; `stock-watch` must stay installed.
  writeInstalledMap(W, { 'sled-rfp': pack('sled-rfp', ['packed']), 'stock-watch': pack('stock-watch', []) });
  // Both playbooks are bound to `rfp`, but only `packed` is in the pack's list of what it created.
  // That list decides which one is deleted.
  for (const id of ['packed', 'own']) {
    getDb()
      .insert(playbooks)
      .values({ ...row, id, programId: 'rfp' })
      .run();
    getDb()
      .insert(hooks)
      .values({ ...row, id, type: 'schedule', playbookId: id })
      .run();
  }
  expect(() => uninstallProgramPacks(W, 'nothing')).toThrow('not a registry program: nothing');
  expect(uninstallProgramPacks(W, 'rfp')).toEqual({ uninstalledPackIds: ['sled-rfp'] });
  // The owner's playbook loses its program but is kept, and its schedule with it.
  expect(getDb().select().from(playbooks).all()).toMatchObject([{ id: 'own', programId: null }]);
  expect([ids(hooks), Object.keys(readInstalledMap(W))]).toEqual([['own'], ['stock-watch']]);
  // With the pack gone and no row of its own, the program still takes the uninstall path, which
  // refuses.
  expect(() => removeProgramRoom(W, 'rfp')).toThrow('Government RFP Scout is not installed');
});
