import { timestamp } from '../timestamp.ts';
import { getSetting, upsertSetting } from './workspaceSettings.ts';
import { createLogger } from '#main/log/index.ts';
import { isRecord } from '#shared/isRecord.ts';
import {
  InstalledSolutionPackSchema,
  InstalledSolutionPacksMapSchema,
  type InstalledSolutionPacksMap,
} from '#shared/schemas/installedSolutionPacks.ts';

const log = createLogger('solution-packs');

export const INSTALLED_PACKS_KEY = 'installedSolutionPacks';

/** The solution packs of a workspace, without those whose entry cannot be read. */
export function readInstalledMap(workspaceId: string): InstalledSolutionPacksMap {
  const { readable, isWhole } = parseStored(getSetting(workspaceId, INSTALLED_PACKS_KEY));
  if (isWhole) return readable;
  const packIds = Object.keys(readable);
  if (packIds.length > 0) log.warn({ workspaceId, packIds }, 'Only some installed packs could be read');
  else log.warn({ workspaceId }, 'installedSolutionPacks row was unparseable; treating as empty');
  return readable;
}

/** What could not be read of the stored map is kept under a key of its own: nothing else says what a pack made. */
export function writeInstalledMap(workspaceId: string, installed: InstalledSolutionPacksMap): void {
  const stored = getSetting(workspaceId, INSTALLED_PACKS_KEY);
  if (stored && !parseStored(stored).isWhole) {
    upsertSetting(workspaceId, `${INSTALLED_PACKS_KEY}.damaged.${timestamp()}`, stored);
  }
  upsertSetting(workspaceId, INSTALLED_PACKS_KEY, JSON.stringify(installed));
}

function parseStored(stored: string | null): { readable: InstalledSolutionPacksMap; isWhole: boolean } {
  let value: unknown;
  try {
    value = JSON.parse(stored || '{}');
  } catch {
    return { readable: {}, isWhole: false };
  }
  const whole = InstalledSolutionPacksMapSchema.safeParse(value);
  if (whole.success) return { readable: whole.data, isWhole: true };
  const entries = Object.entries(isRecord(value) ? value : {}).flatMap(([packId, entry]) => {
    const { data } = InstalledSolutionPackSchema.safeParse(entry);
    return data ? [[packId, data] as const] : [];
  });
  return { readable: Object.fromEntries(entries), isWhole: false };
}

/** The id of the pack that a playbook belongs to; null for one of the owner's own. */
export function installedPackForPlaybook(workspaceId: string, playbookId: string | null): string | null {
  if (!playbookId) return null;
  const found = Object.entries(readInstalledMap(workspaceId)).find(
    ([, { landingPlaybookId, createdEntityIds }]) =>
      landingPlaybookId === playbookId || createdEntityIds.playbookIds.includes(playbookId),
  );
  return found?.[0] ?? null;
}
