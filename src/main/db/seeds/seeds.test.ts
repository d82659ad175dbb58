/*
 * Runs the seeds against a test database and checks both what they add and what they leave alone.
 * Most cases seed, change something as an owner would, and seed again. `changes` shows whether the
 * second run wrote anything, which comparing the rows alone could miss.
 */
import { eq } from 'drizzle-orm';
import { expect, it, onTestFinished, vi } from 'vitest';
import { parseDocumentJson } from '#shared/documents/index.ts';
import { PAGE_TOUR_IDS, pageTourSettingKey } from '#shared/pageTours.ts';
import { PRODUCT_MAP_DOC_ID } from '#shared/seededDocuments.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { getDb, getSqlite } from '../connection/current.ts';
import { ensureDefaultWorkspace } from '../opening/ensureDefaultWorkspace.ts';
import { getAppSetting, setAppSetting } from '../settings/appSettings.ts';
import { getSetting, upsertSetting } from '../settings/workspaceSettings.ts';
import { agents, knowledgeDocs, projects, rfpOpportunities, todos } from '../tables/index.ts';
import { timestamp } from '../timestamp.ts';
import { ensurePlannerAgent } from './agents.ts';
import { hashProductMapContent, seedProductMap } from './productMap.ts';
import { PRODUCT_MAP_CONTENT } from './productMapContent.ts';
import { runSeeds } from './runSeeds.ts';

useTestDatabase();

const seed = () => runSeeds({ db: getDb(), sqlite: getSqlite() });
/**
 * SQLite counts the rows inserted, updated or deleted since the connection was opened. An update
 * that stores the same value counts too, while an insert skipped on a conflict does not.
 */
const changes = () => getSqlite().prepare('SELECT total_changes()').pluck().get();
const agentIds = () =>
  getDb()
    .select()
    .from(agents)
    .all()
    .map(({ id }) => id);

it('gives a new workspace its agents and documents, and an old one nothing', () => {
  seed();
  expect(getDb().select().from(agents).all()).toMatchObject([
    { id: 'playbook-planner-default', name: 'Playbook Planner', riskTolerance: 'low' },
    { id: 'agent-builder-default', name: 'Agent Builder' },
    { id: 'starter-analyst-default', name: 'Analyst' },
    { id: 'starter-researcher-default' },
    { id: 'starter-writer-default', riskTolerance: 'medium', status: 'active', enabledSkills: null },
  ]);
  const [map, charter, ...others] = getDb().select().from(knowledgeDocs).all();
  expect(map).toMatchObject({
    id: PRODUCT_MAP_DOC_ID,
    content: PRODUCT_MAP_CONTENT,
    activationMode: 'always',
  });
  expect(parseDocumentJson(charter!.content).blocks[0]).toMatchObject({ type: 'heading' });
  expect(others).toEqual([]);

  // Renamed before the count is taken, so the comparison covers the second seeding alone.
  getDb().update(agents).set({ name: 'Ada' }).where(eq(agents.id, 'playbook-planner-default')).run();
  const before = changes();
  seed();
  expect(changes()).toBe(before);
});

it('adds no starters beside an agent of the owner', () => {
  const own = { id: 'own', workspaceId: 'default', name: 'Ada', createdAt: timestamp() };
  getDb().insert(agents).values(own).run();
  seed();
  // The owner's agent makes the count of own agents 1, which keeps the starters out. The planner
  // and the agent builder are added without regard to it.
  expect(agentIds()).toEqual(['own', 'playbook-planner-default', 'agent-builder-default']);
});

it('makes the planner of a workspace when it is first asked for', () => {
  // The second call meets the row of the first and still answers with its id.
  expect([ensurePlannerAgent('w'), ensurePlannerAgent('w')]).toEqual(Array(2).fill('playbook-planner-w'));
  expect(agentIds()).toEqual(['playbook-planner-w']);
});

// The first text is recognised by its hash, the second by a marker phrase although its hash is
// unknown, and the third by neither.
it.each([
  ['an earlier text', 'Shipped before', true],
  ['an outdated text that the owner has changed', 'Mine: Vuzud → Briefs', true],
  ["the owner's own text", 'Mine', false],
])('renews %s of the product map: %s', (_case, content, isRenewed) => {
  seed();
  const isMap = eq(knowledgeDocs.id, PRODUCT_MAP_DOC_ID);
  // `active` is false in both outcomes, since a renewal must not switch on a map that the owner
  // has switched off. The odd `updatedAt` shows that a text left alone is not written at all.
  const old = { content, contentFormat: 'blocknote', active: false, updatedAt: 'then' };
  getDb().update(knowledgeDocs).set(old).where(isMap).run();
  seedProductMap(getDb(), 'default', [hashProductMapContent('Shipped before')]);
  const renewed = { content: PRODUCT_MAP_CONTENT, contentFormat: 'markdown', active: false };
  const stored = getDb().select().from(knowledgeDocs).where(isMap).get();
  expect(stored).toMatchObject(isRenewed ? renewed : old);
});

// In the second case the first launch is noted only after the first seeding. That seeding has
// already stored the marker, so the next one returns early and the tours stay unseen.
it.each([true, false])('spares owners from before the tours the tours: %s', (isOlder) => {
  if (isOlder) setAppSetting('hasSeenFirstLaunch', 'true');
  seed();
  setAppSetting('hasSeenFirstLaunch', 'true');
  seed();
  const seen = PAGE_TOUR_IDS.map((id) => getAppSetting(pageTourSettingKey(id)));
  // The set shrinks to one entry only if all tours have the same value.
  expect(new Set(seen)).toEqual(new Set([isOlder ? 'true' : null]));
});

it('fills Home for a demonstration, and only then', () => {
  vi.stubEnv('TAVRIN_HOME_DEMO', '1');
  onTestFinished(() => void vi.unstubAllEnvs());
  // The demonstration renames the default project, so there has to be one.
  ensureDefaultWorkspace({ db: getDb() });
  upsertSetting('default', 'installedSolutionPacks', '{"other":{"packId":"other"}}');
  seed();
  expect(getDb().select().from(projects).get()?.name).not.toBe('Default Project');
  expect(getDb().select().from(rfpOpportunities).all()).toHaveLength(3);
  expect(getDb().select().from(todos).all()).toHaveLength(2);
  expect(JSON.parse(getSetting('default', 'installedSolutionPacks') ?? '')).toMatchObject({
    other: { packId: 'other' },
    'federal-rfp': { packId: 'federal-rfp', landingPlaybookId: null },
  });

  // With this name the rename no longer matches, and the pack is already recorded, so the second
  // run has nothing to write.
  getDb().update(projects).set({ name: 'Mine' }).run();
  const before = changes();
  seed();
  expect(changes()).toBe(before);
});
