import { setImmediate as nextTurn } from 'node:timers/promises';
import { ensureBuiltinConnections, findBuiltinConnection, mcpBridge } from '#main/connections/index.ts';
import { getDb, isDbAvailable, readInstalledMap, timestamp, writeInstalledMap } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import { ensureSeedCompiled } from '#main/plans/index.ts';
import { getPlaybook } from '#main/runtime/index.ts';
import { getSolutionPack } from '#shared/packs/catalog.ts';
import type { SolutionPack } from '#shared/packs/solutionPack.ts';
import type { InstalledSolutionPack } from '#shared/schemas/installedSolutionPacks.ts';
import {
  ensurePackAgents,
  ensurePackGuidelines,
  ensurePackPlaybooks,
  ensurePackSkills,
  ensurePlaybookSources,
  playbookIdsOf,
  scopePackGuidelinesToAgents,
} from './packRows.ts';
import { installedRecord, requirePack } from './packs.ts';
import { missingKeyOf } from './readiness.ts';
import { recompilePackPlansIfStale, reconcilePackGuidelineActivation } from './reconcilePacks.ts';
import {
  migrateSupersededSources,
  refreshSeededPlaybooks,
  refreshSupersededPlaybookInstructions,
  renameSupersededAgents,
} from './upgradePack.ts';

const log = createLogger('solution-packs');

const CONNECTION_WAIT_MS = 20_000;

export interface PackInstallResult {
  landingPlaybookId: string | null;
  alreadyInstalled: boolean;
  /** The first key that the owner still has to add, as the pack's readiness names it. */
  missingCredential: string | null;
}

/** Installs a pack, or upgrades it in place: all of it or nothing. Its connections and plans follow in the background. */
export function installSolutionPack(
  packId: string,
  workspaceId: string,
  { skipBundle = false }: { skipBundle?: boolean | undefined } = {},
): PackInstallResult {
  const pack = requirePack(packId);
  const before = installedRecord(workspaceId, packId);
  const record = getDb().transaction(() => {
    // A workspace made since the start has not had these, and the next start would take today's rows for old ones.
    reconcilePackGuidelineActivation(workspaceId);
    recompilePackPlansIfStale(workspaceId);
    const written = writeRows(pack, workspaceId, before);
    writeInstalledMap(workspaceId, { ...readInstalledMap(workspaceId), [packId]: written });
    return written;
  });
  compileSeeds(pack, workspaceId, record.createdEntityIds.playbookIds).catch((err: unknown) =>
    log.warn({ err, packId }, 'The plans of a pack are left to its first run'),
  );
  if (!skipBundle) installBundleCompanions(pack, workspaceId);
  return {
    landingPlaybookId: record.landingPlaybookId,
    alreadyInstalled: before !== undefined,
    missingCredential: missingKeyOf(packId, workspaceId) ?? null,
  };
}

function writeRows(
  pack: SolutionPack,
  workspaceId: string,
  before?: InstalledSolutionPack,
): InstalledSolutionPack {
  const own = (kind: keyof InstalledSolutionPack['createdEntityIds'], added: string[] = []) => [
    ...(before?.createdEntityIds[kind] ?? []),
    ...added,
  ];
  renameSupersededAgents(pack, workspaceId, own('agentIds'));
  const agentIds = own('agentIds', ensurePackAgents(pack, workspaceId));
  const playbookIds = own(
    'playbookIds',
    ensurePackPlaybooks(pack, workspaceId, agentIds, own('playbookIds')),
  );
  const guidelineIds = own('guidelineIds', ensurePackGuidelines(pack, workspaceId));
  const sourceIds = own('sourceIds', ensurePlaybookSources(pack, workspaceId, playbookIds));
  migrateSupersededSources(pack, workspaceId, playbookIds);
  refreshSupersededPlaybookInstructions(pack, workspaceId, playbookIds);
  refreshSeededPlaybooks(pack, workspaceId, playbookIds);
  scopePackGuidelinesToAgents(pack, workspaceId);
  ensurePackSkills(pack, workspaceId);
  // Last, since it starts programs.
  const connectionIds = own(
    'connectionIds',
    ensureBuiltinConnections(workspaceId, pack.recommendedConnections),
  );
  const landing = pack.playbooks.findLast(({ isLanding }) => isLanding);
  return {
    packId: pack.id,
    installedAt: before?.installedAt ?? timestamp(),
    landingPlaybookId: (landing && playbookIdsOf(pack, workspaceId, playbookIds).get(landing.name)) ?? null,
    createdEntityIds: { agentIds, playbookIds, guidelineIds, connectionIds, sourceIds },
  };
}

/** Resolves when none of the pack's connections is on its way up any more, or that has taken too long. */
export async function waitForPackConnections(pack: SolutionPack, workspaceId: string): Promise<void> {
  const ids = pack.recommendedConnections.flatMap((id) => findBuiltinConnection(workspaceId, id)?.id ?? []);
  await mcpBridge.waitForConnections(ids, CONNECTION_WAIT_MS);
}

/** One a turn, so that the window stays alive. What does not compile now is tried again when it runs. */
async function compileSeeds(
  pack: SolutionPack,
  workspaceId: string,
  playbookIds: readonly string[],
): Promise<void> {
  await waitForPackConnections(pack, workspaceId);
  for (const id of playbookIds) {
    await nextTurn();
    const playbook = isDbAvailable() && getPlaybook(id);
    if (playbook) ensureSeedCompiled(playbook, workspaceId);
  }
}

function installBundleCompanions(pack: SolutionPack, workspaceId: string): void {
  for (const companionId of pack.bundleWith ?? []) {
    if (!getSolutionPack(companionId) || installedRecord(workspaceId, companionId)) continue;
    try {
      installSolutionPack(companionId, workspaceId);
    } catch (err) {
      log.warn(
        { err, packId: pack.id, companionId },
        'bundled companion pack failed to install; the requested pack itself still succeeded',
      );
    }
  }
}
