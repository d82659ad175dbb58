/*
 * Reads a workspace's map of installed packs and turns it into scouts with their playbooks. The
 * other two functions both start from that list: one goes from a playbook back to its pack, the
 * other keeps the scouts that have a landing playbook.
 */
import { readInstalledMap } from '#main/db/index.ts';

export const RFP_SCOUT_PACKS = [
  { packId: 'federal-rfp', label: 'federal' },
  { packId: 'sled-rfp', label: 'state and local' },
] as const;

export interface InstalledScout {
  packId: (typeof RFP_SCOUT_PACKS)[number]['packId'];
  label: string;
  landingPlaybookId: string | null;
  /** Its landing playbook, and all that its installation made. */
  playbookIds: string[];
}

export function installedScouts(workspaceId: string): InstalledScout[] {
  const installed = readInstalledMap(workspaceId);
  return RFP_SCOUT_PACKS.flatMap((pack) => {
    const record = installed[pack.packId];
    if (!record) return [];
    const landingPlaybookId = record.landingPlaybookId ?? null;
    // A null landing id becomes an empty array, which `flat` removes, and the set drops the
    // landing id when the installation lists it too: 'a' with ['a', 'b'] gives ['a', 'b'].
    const ids = new Set([landingPlaybookId ?? [], record.createdEntityIds.playbookIds].flat());
    return { ...pack, landingPlaybookId, playbookIds: [...ids] };
  });
}

export const rfpScoutPackForPlaybook = (workspaceId: string, playbookId: string | null) =>
  installedScouts(workspaceId).find(({ playbookIds }) => playbookIds.some((id) => id === playbookId))
    ?.packId ?? null;

/** The scouts that can start a search. */
export const landingPlaybooks = (workspaceId: string) =>
  installedScouts(workspaceId).flatMap(({ packId, label, landingPlaybookId: playbookId }) =>
    playbookId ? { packId, label, playbookId } : [],
  );
