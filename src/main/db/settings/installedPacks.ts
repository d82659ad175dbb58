import { getSetting } from './workspaceSettings.ts';
import { createLogger } from '#main/log/index.ts';
import {
  InstalledSolutionPacksMapSchema,
  type InstalledSolutionPacksMap,
} from '#shared/schemas/installedSolutionPacks.ts';

const log = createLogger('solution-packs');

export const INSTALLED_PACKS_KEY = 'installedSolutionPacks';

/** The solution packs of a workspace; none when what is stored cannot be read. */
export function readInstalledMap(workspaceId: string): InstalledSolutionPacksMap {
  const stored = getSetting(workspaceId, INSTALLED_PACKS_KEY);
  if (!stored) return {};
  try {
    return InstalledSolutionPacksMapSchema.parse(JSON.parse(stored));
  } catch (err) {
    log.warn({ err, workspaceId }, 'installedSolutionPacks row was unparseable; treating as empty');
    return {};
  }
}
