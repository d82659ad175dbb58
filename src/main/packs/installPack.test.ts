/*
 * Runs the life of a solution pack against a test database: installing it, answering its setup
 * questions, switching its schedule, and upgrading it when the catalog changes. Each test ships
 * its own pack by adding it to the shared catalog, which is cut back afterwards. Changing that
 * pack between two installs stands for a new release, and snapshots of the tables show what an
 * install or upgrade has touched.
 */
import { eq, like } from 'drizzle-orm';
import { afterEach, beforeAll, beforeEach, describe, expect, it } from 'vitest';
import { playbookTriggers } from '#main/contracts/playbookTriggers.ts';
import { provide } from '#main/contracts/service.ts';
import {
  agents,
  getDb,
  getSetting,
  hooks,
  INSTALLED_PACKS_KEY,
  knowledgeDocs,
  playbooks,
  playbookSources,
  projects,
  readInstalledMap,
  skills,
  timestamp,
  upsertSetting,
  workspaceSettings,
} from '#main/db/index.ts';
import { addAgent, connect } from '#main/engine/preparation/preparation.fixture.ts';
import { syncPlaybookTrigger } from '#main/engine/triggers/syncPlaybookTrigger.ts';
import { addKnowledgeDoc } from '#main/knowledge/index.ts';
import { ensureRfpProposalPlaybook, ensureSeedCompiled } from '#main/plans/index.ts';
import { getPlaybook } from '#main/runtime/index.ts';
import { builtInTools, toolRegistry } from '#main/tools/index.ts';
import { SOLUTION_PACKS } from '#shared/packs/catalog.ts';
import { INBOX_PACK } from '#shared/packs/definitions/inboxPack.ts';
import { STOCK_PACK } from '#shared/packs/definitions/stockPack.ts';
import type { SolutionPack } from '#shared/packs/solutionPack.ts';
import { RFP_APIS_MCP_ID } from '#shared/rfpSources.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { installSolutionPack } from './installPack.ts';
import { listPacks } from './listPacks.ts';
import { findPackScheduledPlaybook, setPackSchedule } from './packRuns.ts';
import { writePlaybook, type PlaybookRow } from './packs.ts';
import { reconcileInstalledPacks } from './reconcilePacks.ts';
import { readPackSetupInputs, savePackSetupInput } from './setupInputs.ts';
import {
  migrateSupersededSources,
  SUPERSEDED_AGENT_NAMES,
  SUPERSEDED_INSTRUCTION_TOKENS,
} from './upgradePack.ts';

useTestDatabase();

const W = 'default';
/**
 * The very array that the installer reads, made writable, so whatever a test adds is on offer at
 * once.
 */
const catalog = SOLUTION_PACKS as SolutionPack[];
/**
 * Taken before any test adds a pack. It serves to cut the catalog back and to skip the real packs
 * in a listing.
 */
const shipped = catalog.length;
let withdraw: () => void;

beforeAll(() => {
  for (const tool of builtInTools({})) toolRegistry.register(tool);
});
beforeEach(() => {
  // `provide` hands back the function that withdraws the service again, and `afterEach` calls it
  // so that no registration outlives its test.
  withdraw = provide(playbookTriggers, { syncPlaybookTrigger });
  const now = timestamp();
  getDb().insert(projects).values({ id: W, name: 'Mine', createdAt: now, updatedAt: now }).run();
});
afterEach(() => {
  catalog.length = shipped;
  withdraw();
});

/** A pack like the stock watch that starts no program. A test changes it to ship a new release. */
function ship(id = 'watch', fields: Partial<SolutionPack> = {}): SolutionPack {
  // The clone keeps a test's edits out of the real stock pack, whose nested objects would
  // otherwise be shared.
  const base = { ...STOCK_PACK, skills: INBOX_PACK.skills, recommendedConnections: [] };
  const pack = structuredClone({ ...base, id, ...fields });
  // The catalog holds the same object that is returned, so a later change to it is seen by the
  // next install.
  catalog.push(pack);
  return pack;
}

const install = (id = 'watch', skipBundle = false) => installSolutionPack(id, W, { skipBundle });
/**
 * Read afresh at each call, since an upgrade may add ids. It throws when the pack has no record.
 */
const created = (id = 'watch') => readInstalledMap(W)[id]!.createdEntityIds;
/**
 * Leaves out settings and hooks, so a test that cares about the install record has to compare that
 * separately.
 */
const rows = () =>
  [agents, playbooks, playbookSources, knowledgeDocs, skills].map((table) =>
    getDb().select().from(table).all(),
  );
const agentOf = (id?: string) => getDb().select().from(agents).where(eq(agents.id, id!)).get();

/** The playbook as its next run gets it. */
function atNextRun(id: string): PlaybookRow {
  // The object returned is the one handed to the compiler, so it shows the plan as that call
  // leaves it.
  const playbook = getPlaybook(id)!;
  ensureSeedCompiled(playbook, W);
  return playbook;
}

function installCompiled(): { pack: SolutionPack; id: string } {
  const pack = ship();
  // The finance tools are connected before the plan is compiled for the first time.
  connect('finance', ['get_stock_quote', 'get_analyst_ratings', 'get_company_news']);
  const id = install().landingPlaybookId!;
  expect(atNextRun(id).planData).toMatchObject({ outdated: false });
  return { pack, id };
}

/**
 * The added sentence ends up in the instructions of the compiled step, where a test can tell the
 * new plan from the old.
 */
function changeSeed(pack: SolutionPack): void {
  for (const template of pack.playbooks) {
    const plan = structuredClone(template.semanticPlan!);
    plan.operations[0]!.goal += ' Round to cents.';
    template.semanticPlan = plan;
  }
}

describe('installing', () => {
  it('makes each row once, linked to the agent, and a second time changes nothing', () => {
    ship();
    // A missing key is reported but does not stop the installation.
    expect(install()).toMatchObject({ alreadyInstalled: false, missingCredential: 'Finnhub API key' });
    const { agentIds, playbookIds, guidelineIds, sourceIds } = created();
    const skill = getDb().select().from(skills).get();
    expect(agentOf(agentIds[0])).toMatchObject({
      tools: [],
      linkedGuidelines: guidelineIds,
      linkedSkills: [skill?.id],
    });
    expect(playbookIds.map((id) => getPlaybook(id)?.defaultAgentId)).toEqual([agentIds[0], agentIds[0]]);
    expect(sourceIds).toHaveLength(2);
    // The install record is compared along with the rows, because a second install could leave the
    // tables alone and still rewrite the record.
    const before = [rows(), readInstalledMap(W)];
    expect(install()).toMatchObject({ alreadyInstalled: true, landingPlaybookId: playbookIds[0] });
    expect([rows(), readInstalledMap(W)]).toEqual(before);
  });

  it('knows the workflows that the owner has renamed, and keeps their answers', () => {
    ship();
    const { landingPlaybookId } = install();
    savePackSetupInput(W, 'watch', 'tickers', 'AAPL');
    // No name matches a template any more, so the second install has to recognize the workflows by
    // something else or it would create them again.
    for (const id of created().playbookIds) writePlaybook(id, { name: `Mine ${id}` });
    const before = rows();
    expect(install()).toMatchObject({ landingPlaybookId });
    expect(rows()).toEqual(before);
    expect(readPackSetupInputs(W, 'watch')).toMatchObject([{ value: 'AAPL' }]);
  });

  it("leaves the owner's playbook of the same name as it is, and never takes an answer that it cannot keep", () => {
    const pack = ship();
    // With a single template left, the owner's playbook of that name takes the place of the only
    // workflow the pack has.
    pack.playbooks.length = 1;
    const now = timestamp();
    const fields = {
      id: 'own',
      workspaceId: W,
      name: pack.playbooks[0]!.name,
      createdAt: now,
      lastModified: now,
    };
    // The row is read back with the defaults the database filled in, so that the later comparison
    // covers every column.
    const own = getDb()
      .insert(playbooks)
      .values({ ...fields, successCriteria: ['Short'] })
      .returning()
      .get();
    expect(install().landingPlaybookId).toBe('own');
    install();
    expect(getPlaybook('own')).toEqual(own);
    // A playbook that was already there is not recorded as created. The pack therefore has no
    // workflow of its own to hold an answer, and saving one is refused.
    expect(created().playbookIds).toEqual([]);
    expect(() => savePackSetupInput(W, 'watch', 'tickers', 'AAPL')).toThrow('No workflow of this program');
  });

  // The first failure comes from the installer's own check, the second from the database when it
  // refuses the empty label.
  it.each<[Partial<SolutionPack>, string]>([
    [{ agents: [] }, 'Pack watch playbook "Morning Stock Brief" has no resolvable agent'],
    [{ playbookSources: [{ ...STOCK_PACK.playbookSources[0]!, label: null as never }] }, 'NOT NULL'],
  ])('leaves nothing behind when it fails: %#', (fields, message) => {
    ship('watch', fields);
    const before = rows();
    expect(install).toThrow(message);
    // Whatever was written before the failure must be gone as well, and the record must not list
    // the pack.
    expect([rows(), readInstalledMap(W)]).toEqual([before, {}]);
  });

  it('keeps the other packs and a copy when an entry of the record is damaged', () => {
    ship('first');
    ship();
    install('first');
    const { first } = readInstalledMap(W);
    // The broken entry lacks its created ids. It is dropped from the record, while the sound one
    // next to it survives and the whole old text is kept under another key.
    const damaged = JSON.stringify({ first, broken: { packId: 'broken' } });
    upsertSetting(W, INSTALLED_PACKS_KEY, damaged);
    install();
    expect(JSON.parse(getSetting(W, INSTALLED_PACKS_KEY)!)).toEqual({ first, watch: expect.anything() });
    const copies = getDb().select().from(workspaceSettings).where(like(workspaceSettings.key, '%.damaged.%'));
    expect(copies.all()).toMatchObject([{ value: damaged }]);
  });

  it('brings the packs of a bundle, whose schedules follow as far as they have their answers', () => {
    const sibling = (id: string, fields: Partial<SolutionPack> = {}) => {
      const pack = ship(id, { bundleWith: ['watch'], listedWith: 'watch', hidden: true, ...fields });
      // The packs are clones with equal playbook names. Without the suffix a sibling would find
      // its names taken and would record no workflow of its own.
      for (const playbook of pack.playbooks) playbook.name += id;
    };
    // "gone" is not in the catalog and "broken" cannot be installed, yet neither may keep the
    // others from arriving.
    ship('watch', { bundleWith: ['gone', 'broken', 'unanswered', 'plain'] });
    sibling('broken', { agents: [] });
    sibling('unanswered');
    sibling('plain', { setupInputs: [] });
    const listed = () => listPacks(W).slice(shipped);
    install('watch', true);
    // The counts cover the whole bundle before it is installed: one agent each from three packs
    // and none from "broken" make 3, and two playbooks from each of four packs make 8.
    expect(listed()).toMatchObject([{ id: 'watch', installed: true, counts: { agents: 3, playbooks: 8 } }]);
    // The pack itself is already there, but installing it again still brings the siblings that
    // were skipped before.
    install();
    const ids = listed().map(({ id }) => id);
    expect(ids).toEqual(['watch', 'unanswered', 'plain']);

    const enabled = () => ids.map((id) => findPackScheduledPlaybook(W, id)?.enabled);
    // The refusal comes before anything is switched, so the sibling that needs no answer stays off
    // too.
    expect(() => setPackSchedule(W, 'watch', true)).toThrow('Add your tickers first.');
    expect(enabled()).toEqual([false, false, false]);
    savePackSetupInput(W, 'watch', 'tickers', 'VOO');
    setPackSchedule(W, 'watch', true);
    // "plain" asks for nothing and follows the main pack, while "unanswered" still lacks its
    // tickers.
    expect(enabled()).toEqual([true, false, true]);
    setPackSchedule(W, 'unanswered', false);
    expect(getDb().select().from(hooks).all()).toMatchObject([{ active: false }, { active: true }]);
    expect(() => setPackSchedule(W, 'broken', true)).toThrow('This pack has no scheduled workflow.');
  });
});

describe('a new release', () => {
  // Both ways of upgrading have to meet the same expectations, so each row only says how the
  // upgrade is started.
  it.each([
    ['at the start', reconcileInstalledPacks],
    ['by installing again', () => void install()],
  ])("replaces a seed's plan %s, but not the owner's answers, choices or steps", (_, upgrade) => {
    const { pack, id } = installCompiled();
    savePackSetupInput(W, 'watch', 'tickers', 'AAPL');
    const { playbookIds, guidelineIds } = created();
    // The second playbook must be compiled first, since until then it has no steps that the owner
    // could edit.
    const edited = atNextRun(playbookIds[1]!);
    writePlaybook(edited.id, { steps: edited.steps!.map((step) => ({ ...step, instructions: 'My way.' })) });
    const ownSteps = getPlaybook(edited.id);
    const guideline = eq(knowledgeDocs.id, guidelineIds[0]!);
    getDb().update(knowledgeDocs).set({ activationMode: 'always' }).where(guideline).run();
    const before = rows();
    // The pack has not changed yet, so this upgrade must leave every row as it is. Any difference
    // found later is then due to the new seed.
    upgrade();
    expect(rows()).toEqual(before);

    changeSeed(pack);
    upgrade();
    // The upgrade only marks the plan as outdated, and the next run compiles it. The mark has to
    // be checked before `atNextRun`, which replaces the plan.
    expect(getPlaybook(id)?.planData).toMatchObject({ outdated: true });
    expect(atNextRun(id).steps?.[0]?.instructions).toContain('Round to cents.');
    // The seed of this playbook has changed as well, but steps that the owner has edited win over
    // it.
    expect(atNextRun(edited.id)).toEqual(ownSteps);
    expect(readPackSetupInputs(W, 'watch')).toMatchObject([{ value: 'AAPL' }]);
  });

  it('renames, rewrites and adds what the pack has changed', () => {
    const source = { mcpId: RFP_APIS_MCP_ID, sourceTypeId: 'sam.gov', label: 'SAM', playbookIndices: [0] };
    const pack = ship();
    // The first install knows only one playbook. The other is put back later and counts as new in
    // the release.
    const daily = pack.playbooks.pop()!;
    const { landingPlaybookId } = install();
    const now = timestamp();
    const old = { id: 'old', playbookId: landingPlaybookId!, workspaceId: W, createdAt: now, updatedAt: now };
    getDb()
      .insert(playbookSources)
      .values({ ...source, ...old })
      .run();
    savePackSetupInput(W, 'watch', 'tickers', 'AAPL');
    // Bears a former name of the pack's agent without belonging to the pack, so a renaming that
    // went by name alone would catch it.
    addAgent('stranger', { workspaceId: W, name: 'Scout' });

    pack.playbooks.push(daily);
    pack.playbooks[0]!.instructions = 'Be brief.';
    // These tables are shared by the whole module, which is why both entries are deleted after the
    // install.
    SUPERSEDED_INSTRUCTION_TOKENS.watch = ['render_stock_brief'];
    SUPERSEDED_AGENT_NAMES.watch = { Analyst: ['Scout', pack.agents[0]!.name] };
    pack.agents[0]!.name = 'Analyst';
    // The new source type exists only in this copy of the pack. The result lists the ids of the
    // rows that were moved to it.
    expect(
      migrateSupersededSources({ ...pack, playbookSources: [{ ...source, sourceTypeId: 'govcon.api' }] }, W, [
        landingPlaybookId!,
      ]),
    ).toEqual(['old']);
    install();
    delete SUPERSEDED_INSTRUCTION_TOKENS.watch;
    delete SUPERSEDED_AGENT_NAMES.watch;

    expect([...created().agentIds, 'stranger'].map((id) => agentOf(id)?.name)).toEqual(['Analyst', 'Scout']);
    // The instructions are rewritten, but the answer stored as the default of the first input
    // stays.
    expect(getPlaybook(landingPlaybookId!)).toMatchObject({
      instructions: 'Be brief.',
      inputs: [{ defaultValue: 'AAPL' }, { defaultValue: 24 }],
    });
    expect(findPackScheduledPlaybook(W, 'watch')?.name).toBe(daily.name);
    // The first workflow still holds AAPL, but the added one has no answer yet, so the pack as a
    // whole reports none.
    expect(readPackSetupInputs(W, 'watch')).toMatchObject([{ value: null }]);
  });

  it('repairs what older installations left, once', () => {
    const { pack, id } = installCompiled();
    const proposalId = ensureRfpProposalPlaybook(W, '__assistant__');
    const title = pack.guidelines[0]!.name;
    // Has the same title and folder as the pack's guideline, so only its id tells the two apart.
    // The update below goes by title and changes both.
    const own = addKnowledgeDoc({ workspaceId: W, title, folder: 'Guidelines' });
    getDb()
      .update(knowledgeDocs)
      .set({ activationMode: 'always' })
      .where(eq(knowledgeDocs.title, title))
      .run();
    // The first list is emptied by the repair. The second also names "output" and is kept whole,
    // "quickbooks" included.
    const lists = [
      ['google-workspace', 'quickbooks'],
      ['quickbooks', 'output'],
    ];
    const agentIds = ['a', 'b'];
    agentIds.forEach((agentId, index) => addAgent(agentId, { workspaceId: W, tools: lists[index] }));
    upsertSetting(W, 'packGuidelinesScoped', '');
    // With these two settings overwritten, the next reconcile repairs the data again.
    upsertSetting(W, 'planCompilerVersion', 'unknown');

    reconcileInstalledPacks();
    const modeOf = (docId?: string) =>
      getDb().select().from(knowledgeDocs).where(eq(knowledgeDocs.id, docId!)).get()?.activationMode;
    expect([created().guidelineIds[0], own.id].map(modeOf)).toEqual(['when_relevant', 'always']);
    expect(agentIds.map((agentId) => agentOf(agentId)?.tools)).toEqual([[], lists[1]]);
    // The repair throws the compiled plans away, and each is built anew when its playbook is next
    // prepared.
    expect([id, proposalId].map((each) => getPlaybook(each)?.planData)).toEqual([null, null]);
    expect(atNextRun(id).planData).toMatchObject({ outdated: false });
    expect(ensureRfpProposalPlaybook(W, '__assistant__')).toBe(proposalId);
    // Taken after the plans have been rebuilt, so the second reconcile is measured against a
    // settled state and must find nothing to do.
    const before = rows();
    reconcileInstalledPacks();
    expect(rows()).toEqual(before);
  });
});

// The dollar sign, the final dot, the word "and" and the repeated aapl all go, but the dot inside
// BRK.B stays. One wrong word refuses the whole list, and at most three are named, so the 3 after
// "Microsoft. 1 2" is left out. A to U are 21 letters, one above the limit.
it.each([
  ['$aapl. and brk.b, VOO;aapl 7203.t', 'AAPL, BRK.B, VOO, 7203.T'],
  [' ,; ', 'Add at least one ticker, like AAPL or VOO.'],
  [
    'Microsoft. 1 2 3',
    'None of those look like stock symbols: Microsoft, 1, 2. Try symbols like AAPL or VOO.',
  ],
  ['AAPL Nvidia', "These don't look like stock symbols: Nvidia. Remove them or use the symbol, like AAPL."],
  [
    'A B C D E F G H I J K L M N O P Q R S T U',
    "That's more than 20. Pick the 20 you most want in the brief.",
  ],
])('the tickers "%s" give: %s', async (raw, outcome) => {
  ship();
  install();
  // `Promise.try` turns a thrown error into a rejection, so the saved text and the error message
  // can be compared in the same way.
  const saved = Promise.try(savePackSetupInput, W, 'watch', 'tickers', raw);
  expect(await saved.catch(({ message }: Error) => message)).toBe(outcome);
});
