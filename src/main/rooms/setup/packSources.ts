import { readInstalledMap, timestamp } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import { getSolutionPack } from '#shared/packs/catalog.ts';
import { programOwnsRfpPipeline } from '#shared/rooms/index.ts';
import { localProgramDefinition } from '../definitions/programs.ts';
import { integrationIdOf, isUsable, listAccounts, probeAccount, SETUP_PROBES } from './accounts.ts';
import { listProgramSourceBindings, upsertProgramSourceBinding } from './sources.ts';

const log = createLogger('room-pack-sources');

/** The services that a ready-made room works through. A room with a source adapter asks for its account itself. */
function packServices(workspaceId: string, programId: string): string[] {
  const program = localProgramDefinition(workspaceId, programId);
  if (!program || program.workContract || programOwnsRfpPipeline(programId)) return [];
  const installed = readInstalledMap(workspaceId);
  return program.contributingPackIds.flatMap((id) =>
    installed[id] ? (getSolutionPack(id)?.recommendedConnections ?? []) : [],
  );
}

/**
 * A room reads only the accounts that are bound to it, and a ready-made one has no setup that would bind any. Where
 * its pack's service has a single account, that is the one; between several the owner chooses.
 */
export async function bindPackSources(workspaceId: string, programId: string): Promise<void> {
  const services = packServices(workspaceId, programId);
  if (services.length === 0) return;
  const accounts = listAccounts().filter(isUsable);
  for (const integrationId of services) {
    const isBound = () =>
      listProgramSourceBindings(workspaceId, programId).some((one) => one.integrationId === integrationId);
    const [account, another] = accounts.filter((one) => integrationIdOf(one) === integrationId);
    if (!account || another) continue;
    try {
      if (isBound()) continue;
      const probe = SETUP_PROBES.get(integrationId);
      const identityLabel = probe && (await probeAccount(account, probe, false));
      // The owner may have chosen meanwhile.
      if (isBound()) continue;
      upsertProgramSourceBinding({
        workspaceId,
        programId,
        integrationId,
        sourceKey: integrationId,
        connectionId: account.id,
        ...(identityLabel && { verifiedAt: timestamp(), config: { identityLabel } }),
      });
    } catch (err) {
      log.info({ err, programId, integrationId }, 'The account of a ready-made room could not be bound');
    }
  }
}
