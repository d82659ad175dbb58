/*
 * Removes a room through `removeProgramRoom` and then looks at what the database still holds. In
 * the first case the room has one run held inside a tool and another request behind it, while a
 * second room with the same agent stays; each table is searched for the removed room's words and
 * ids. The second case removes a paused room that has a scheduled workflow, and checks that the
 * schedule stays off.
 */
import { beforeEach, expect, it } from 'vitest';
import { agents, artifacts, getDb, getSqlite, hooks, knowledgeDocs, playbooks } from '#main/db/index.ts';
import { startHooks } from '#main/engine/index.ts';
import { useTool } from '#main/runtime/runtime.fixture.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { call } from '../jobs/background/checks.fixture.ts';
import { HOURLY } from '../jobs/jobs.fixture.ts';
import { askRoom, requestReaches, useHoldingTool, useRoomRuns } from '../requests/roomRuns.fixture.ts';
import { roomTools } from '../roomTools.ts';
import { createCustomProgram } from '../setup/creation/createCustomProgram.ts';
import { addSetup, planOf, PROPOSAL } from '../setup/setup.fixture.ts';
import { addMaterial } from '../workspace/materials.ts';
import { addStandingRule } from '../workspace/standingRules.ts';
import { addDocument, attachKnowledge } from '../workspace/workspace.fixture.ts';
import { setProgramPaused } from './charter.ts';
import { removeProgramRoom } from './removeRoom.ts';
import { addRoom, WORKSPACE as W } from './room.fixture.ts';
import { roomRow } from './roomBinding.ts';

useTestDatabase();
const { models } = useRoomRuns({ answer: () => ['The saffron is late.'] });
// Vitest waits for what a `beforeEach` returns, and calls a returned function after the test, so
// the result of `startHooks` has to be handed back.
beforeEach(() => {
  for (const tool of roomTools) useTool(tool);
  return startHooks();
});

/** The tables in which any of these texts stands, in whichever column. */
function tablesNaming(...texts: string[]): string[] {
  // The table names come from SQLite itself, so a table added to the schema later is searched too.
  const sqlite = getSqlite();
  const tables = sqlite
    .prepare<[], string>(`SELECT name FROM pragma_table_list WHERE type = 'table' AND schema = 'main'`)
    .pluck()
    .all();
  return tables
    .filter((table) => {
      // One JSON string per table finds a text inside JSON columns and longer sentences as well.
      // The match is case-sensitive.
      const rows = JSON.stringify(sqlite.prepare(`SELECT * FROM "${table}"`).all());
      return texts.some((text) => rows.includes(text));
    })
    .toSorted();
}

it('removes a room in the middle of its work, and leaves only the owner’s things and the books', async () => {
  // This room comes first because it creates the agent `penny`, whom the custom program then seats
  // as an existing one. Sharing her shows that removal leaves her to the other room.
  const staying = addRoom({ programId: 'bills' });
  const plan = planOf({ cadence: HOURLY });
  const operationalPlan = {
    ...plan,
    team: [{ ...plan.team[0]!, kind: 'existing' as const, existingAgentId: 'penny' }],
  };
  const { programId } = await createCustomProgram({
    ...PROPOSAL,
    criteriaGuideline: 'Cardamom goes first.',
    existingAgentIds: ['penny'],
    setupId: addSetup(operationalPlan).setupId,
    setupRevision: 1,
    operationalPlan,
  });
  const room = { workspaceId: W, programId };
  // The ids are read now, since the row that holds them goes with the room and they are searched
  // for afterwards.
  const { id: roomId, sessionId } = roomRow(W, programId)!;
  addMaterial(W, programId, addDocument('kept').id);
  attachKnowledge('attached', programId);
  addStandingRule(W, programId, 'Never sell saffron.');
  await requestReaches(room, askRoom(room, 'Where is the saffron?'));
  const source = { kind: 'provided', reference: 'order-7', label: 'Order 7', excerpt: 'saffron' };
  const holding = useHoldingTool();
  // Scripted replies are used in order: the run first publishes a card about saffron, then calls
  // the tool that holds it.
  models.reply(
    call('publish_room_result', { source, workType: 'action', title: 'saffron', finding: 'Late.' }),
  );
  models.reply(holding.call);
  askRoom(room, 'Chase the saffron');
  await holding.reached;
  askRoom(room, 'More saffron');

  removeProgramRoom(W, programId);
  // Released only after the removal, so the held tool call comes back to a room that is gone.
  holding.release();
  // Emptied so that the check on prompts below covers only what the model is asked after the
  // removal.
  models.requests.length = 0;
  models.reply('No bill is due.');
  await requestReaches(staying, askRoom(staying, 'Which bills are due?'));

  expect(tablesNaming('saffron')).toEqual([]);
  expect(tablesNaming(programId, roomId, sessionId)).toEqual(['llm_usage']);
  expect(JSON.stringify(models.requests)).not.toMatch(/saffron|Cardamom/);
  const db = getDb();
  expect(db.select().from(agents).all()).toMatchObject([{ id: 'penny', linkedGuidelines: [] }]);
  expect(db.select().from(artifacts).all()).toMatchObject([{ id: 'kept' }]);
  // Capitals sort before small letters, which puts 'Orders' ahead of 'attached'.
  expect(
    db
      .select()
      .from(knowledgeDocs)
      .all()
      .map(({ title }) => title)
      .toSorted(),
  ).toEqual(['Orders — what matters', 'attached']);
});

it('does not wake the workflows that a paused room was holding', () => {
  const { programId, agentId } = addRoom();
  const trigger = { type: 'schedule', enabled: true, schedule: '0 9 * * *' } as const;
  const row = { id: 'learned', workspaceId: W, name: 'Digest', createdAt: '', lastModified: '' };
  getDb()
    .insert(playbooks)
    .values({ ...row, programId, defaultAgentId: agentId, trigger, steps: [] })
    .run();
  getDb()
    .insert(hooks)
    .values({ ...row, type: 'schedule', playbookId: row.id, active: true })
    .run();
  // Pausing has to come before removal: the workflow starts out enabled with an active hook, and
  // both must end up switched off, with their rows still there.
  setProgramPaused(W, programId, true);
  removeProgramRoom(W, programId);
  expect(getDb().select().from(playbooks).all()).toMatchObject([{ trigger: { enabled: false } }]);
  expect(getDb().select().from(hooks).all()).toMatchObject([{ active: false }]);
});
