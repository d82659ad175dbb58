import { and, eq, inArray, isNotNull } from 'drizzle-orm';
import { isIntegrationCatalogId } from '#main/connections/index.ts';
import {
  agents,
  getDb,
  getSetting,
  knowledgeDocs,
  playbooks,
  projects,
  readInstalledMap,
  upsertSetting,
} from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import { followsItsSeed, PLAN_COMPILER_VERSION } from '#main/plans/index.ts';
import { SOLUTION_PACKS } from '#shared/packs/catalog.ts';
import { writePlaybook } from './packs.ts';
import { hasShippedSeed, seedColumns, takesSeed, withTemplates } from './upgradePack.ts';

const log = createLogger('solution-packs');

const GUIDELINES_SCOPED_KEY = 'packGuidelinesScoped';
const COMPILER_VERSION_KEY = 'planCompilerVersion';

/** A repair applies to the whole workspace or not at all, and never fails. It answers how many rows it changed. */
const repair = (warning: string, work: (workspaceId: string) => number) => (workspaceId: string) => {
  try {
    return getDb().transaction(() => work(workspaceId));
  } catch (err) {
    log.warn({ err, workspaceId }, warning);
    return 0;
  }
};

/** Packs once installed their guidelines for every agent. Done once: after that, "always" is the owner's choice. */
export const reconcilePackGuidelineActivation = repair(
  '[db] reconcilePackGuidelineActivation failed (non-fatal):',
  (workspaceId) => {
    if (getSetting(workspaceId, GUIDELINES_SCOPED_KEY)) return 0;
    upsertSetting(workspaceId, GUIDELINES_SCOPED_KEY, 'true');
    const records = Object.values(readInstalledMap(workspaceId));
    const ids = records.flatMap(({ createdEntityIds }) => createdEntityIds.guidelineIds);
    const isOfPack = and(eq(knowledgeDocs.workspaceId, workspaceId), inArray(knowledgeDocs.id, ids));
    return getDb()
      .update(knowledgeDocs)
      .set({ activationMode: 'when_relevant' })
      .where(and(isOfPack, eq(knowledgeDocs.activationMode, 'always')))
      .run().changes;
  },
);

/** A pack may name an integration that this release's catalog lacks. */
const isIntegration = (id: string): boolean =>
  isIntegrationCatalogId(id) || SOLUTION_PACKS.some((pack) => pack.recommendedConnections.includes(id));

/** Ids of integrations, read as the names of an agent's only tools, leave it none. */
export const reconcilePackAgentTools = repair(
  '[db] reconcilePackAgentTools failed (non-fatal):',
  (workspaceId) => {
    const ids = getDb()
      .select({ id: agents.id, tools: agents.tools })
      .from(agents)
      .where(eq(agents.workspaceId, workspaceId))
      .all()
      .filter(({ tools }) => tools.length > 0 && tools.every(isIntegration))
      .map(({ id }) => id);
    getDb().update(agents).set({ tools: [] }).where(inArray(agents.id, ids)).run();
    return ids.length;
  },
);

/** Gives the packs' playbooks the seeds of this release, which their next run compiles. */
export const reconcilePackPlanSnapshots = repair(
  '[db] reconcilePackPlanSnapshots failed (non-fatal):',
  (workspaceId) => {
    const installed = readInstalledMap(workspaceId);
    const behind = SOLUTION_PACKS.flatMap((pack) => {
      const ids = installed[pack.id]?.createdEntityIds.playbookIds;
      return ids ? withTemplates(pack, workspaceId, ids) : [];
    }).filter(
      ({ playbook, template }) => !hasShippedSeed(playbook, template) && takesSeed(playbook, template),
    );
    for (const { playbook, template } of behind) writePlaybook(playbook.id, seedColumns(playbook, template));
    return behind.length;
  },
);

/** Drops what an older compiler made of seeds. The steps go too: without a plan they would count as the owner's. */
export const recompilePackPlansIfStale = repair('[db] recompilePackPlansIfStale skipped:', (workspaceId) => {
  const version = Number(getSetting(workspaceId, COMPILER_VERSION_KEY));
  if (Number.isFinite(version) && version >= PLAN_COMPILER_VERSION) return 0;
  const { id, planData, steps, semanticPlanSnapshotJson, requirementsSnapshotJson } = playbooks;
  const isCompiledSeed = [planData, semanticPlanSnapshotJson, requirementsSnapshotJson].map(isNotNull);
  const ids = getDb()
    .select({ id, planData, steps })
    .from(playbooks)
    .where(and(eq(playbooks.workspaceId, workspaceId), ...isCompiledSeed))
    .all()
    .filter(followsItsSeed)
    .map((playbook) => playbook.id);
  getDb().update(playbooks).set({ planData: null, steps: null }).where(inArray(id, ids)).run();
  upsertSetting(workspaceId, COMPILER_VERSION_KEY, String(PLAN_COMPILER_VERSION));
  return ids.length;
});

/** Brings what packs have installed in line with this release. For the start, before any run is taken up. */
export function reconcileInstalledPacks(): void {
  for (const { id } of getDb().select({ id: projects.id }).from(projects).all()) {
    reconcilePackGuidelineActivation(id);
    reconcilePackAgentTools(id);
    reconcilePackPlanSnapshots(id);
    recompilePackPlansIfStale(id);
  }
}
