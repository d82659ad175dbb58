/*
 * Builds the plain objects that a picker and a pack's own page show, from the catalog, the
 * installed record and the readiness. Both exported functions go through one builder for the
 * shared fields; the detailed one then adds what needs the full lists. A pack's card also speaks
 * for the packs listed with it, so counts, keywords and prerequisites are sums over that group,
 * while readiness and connections are those of the pack alone.
 */
import { findBuiltinConnection } from '#main/connections/index.ts';
import { getProgramFlag } from '#main/lib/index.ts';
import { packCard, SOLUTION_PACKS } from '#shared/packs/catalog.ts';
import type { SolutionPack } from '#shared/packs/solutionPack.ts';
import { installedRecord, requirePack } from './packs.ts';
import { computePackReadiness, integrationName } from './readiness.ts';

/** The packs as a picker shows them. */
export function listPacks(workspaceId: string) {
  // The flag shows every hidden pack. Without it, a hidden pack still appears once it is
  // installed, so that its owner can reach it.
  const showsHidden = getProgramFlag(workspaceId, 'programs.hiddenPacks');
  return SOLUTION_PACKS.filter(
    ({ id, hidden }) => showsHidden || !hidden || installedRecord(workspaceId, id),
  ).map((pack) => entryOf(pack, workspaceId));
}

/** One pack, with what it needs and what it brings. */
export function describePack(packId: string, workspaceId: string) {
  const pack = requirePack(packId);
  const shown = onCardOf(pack);
  // The length test on `keysAreOptional` matters because `every` is true for an empty list: a card
  // without any keys would otherwise claim optional ones. `isConnected` relies on that same rule,
  // so a card with no keys and no recommended connections counts as connected.
  const keys = shown
    .flatMap(({ playbookSources }) => playbookSources)
    .filter(({ missingCredentialField }) => missingCredentialField);
  const entry = entryOf(pack, workspaceId);
  return {
    ...entry,
    landingPlaybookId: installedRecord(workspaceId, packId)?.landingPlaybookId ?? null,
    prerequisites: shown.flatMap(({ prerequisites }) => prerequisites),
    keysAreOptional: keys.length > 0 && keys.every(({ isOptional }) => isOptional),
    /** Where it takes an account and no key, that account is there already. */
    isConnected: keys.length === 0 && entry.recommendedConnections.every(({ connected }) => connected),
    agents: shown.flatMap(({ agents }) => agents).map(({ name, role }) => ({ name, role })),
    playbooks: shown
      .flatMap(({ playbooks }) => playbooks)
      .map(({ name, description }) => ({ name, description })),
    guidelines: shown.flatMap(({ guidelines }) => guidelines).map(({ name }) => ({ name })),
  };
}

/**
 * The pack comes first, then those that name it in `listedWith`. This goes one level deep: what is
 * listed with a listed pack is not followed.
 */
const onCardOf = (pack: SolutionPack): SolutionPack[] => [
  pack,
  ...SOLUTION_PACKS.filter(({ listedWith }) => listedWith === pack.id),
];

function entryOf(pack: SolutionPack, workspaceId: string) {
  const { id, icon, category, listedWith = null } = pack;
  const installed = installedRecord(workspaceId, id) !== undefined;
  // Null tells a pack that is not installed from one that is installed and lacks something.
  const readiness = installed ? computePackReadiness(id, workspaceId) : null;
  // A pack with 2 agents and one listed pack with 3 give 5.
  const count = (kind: 'agents' | 'playbooks' | 'guidelines') =>
    onCardOf(pack).reduce((sum, shown) => sum + shown[kind].length, 0);
  return {
    id,
    ...packCard(pack),
    listedWith,
    icon,
    category,
    missionKeywords: onCardOf(pack).flatMap(({ missionKeywords = [] }) => missionKeywords),
    installed,
    readiness: readiness && { status: readiness.status, blockingUnsatisfied: readiness.blockingUnsatisfied },
    recommendedConnections: pack.recommendedConnections.map((integrationId) => ({
      integrationId,
      name: integrationName(integrationId),
      connected: findBuiltinConnection(workspaceId, integrationId)?.status === 'connected',
    })),
    counts: { agents: count('agents'), playbooks: count('playbooks'), guidelines: count('guidelines') },
  };
}
