/*
 * Previews a plugin, or writes one to a file that the owner picks, for a single item or for a
 * whole workspace. Each path gathers rows, then has them scanned by prepareShare. A preview stops
 * there and hands the findings back as data, while both exports go on through save, which refuses,
 * asks, builds and only then opens the file dialog. Cancelling that dialog is an ordinary result;
 * every other failure is thrown.
 */
import { desktop } from '#main/contracts/desktop.ts';
import { writeWhereChosen } from '#main/documents/index.ts';
import { createLogger } from '#main/log/index.ts';
import { describePackage } from '../describePackage.ts';
import { buildPackage } from '../format/buildPackage.ts';
import { countItems, type PluginMeta } from '../format/items.ts';
import { PLUGIN_FILE_FILTER } from '../format/layout.ts';
import { scanFields, sorted } from '../secrets/scanPackage.ts';
import type { Seed } from './closure.ts';
import { buildEntityPayload, buildWorkspacePayload } from './gatherRows.ts';
import {
  askAboutDoubts,
  entityMeta,
  type PackageDetails,
  packageMeta,
  type PreparedShare,
  prepareShare,
  refuseIfBlocked,
} from './prepareShare.ts';

const log = createLogger('sharing');

/**
 * Does not throw for secrets found: the blocking hits are returned so that they can be shown
 * beside the contents.
 */
export async function previewEntity(seed: Seed, options: { excludeCustomTools?: boolean | undefined }) {
  const { seedName, ...assembled } = await buildEntityPayload(seed, options);
  const { payload, leftOut, blocking } = await prepareShare(assembled);
  return {
    seedName,
    seedType: seed.type,
    description: describePackage(payload, leftOut),
    blocking,
    contents: countItems(payload),
    prerequisites: payload.prerequisites,
  };
}

/**
 * Passes no options on, so custom tools are included in the file.
 */
export async function exportEntity(seed: Seed, details: PackageDetails) {
  const { seedName, ...assembled } = await buildEntityPayload(seed);
  const filePath = await save(await prepareShare(assembled), entityMeta(seed, seedName, details));
  if (filePath === null) return { success: false as const };
  log.info({ filePath, type: seed.type, seedName }, 'Exported entity plugin');
  return { success: true as const, filePath };
}

export async function exportWorkspace(
  workspaceId: string,
  details: PackageDetails & { displayName?: string | undefined },
) {
  const share = await prepareShare(await buildWorkspacePayload(workspaceId));
  // A display name of blanks falls back to the fixed title, and without a default the description
  // may end up empty.
  const meta = packageMeta(details.displayName?.trim() || 'Tavrin Setup', details);
  const filePath = await save(share, meta);
  if (filePath === null) return { success: false as const };
  log.info({ filePath, agents: share.payload.agents.length }, 'Exported plugin package');
  return {
    success: true as const,
    filePath,
    contents: { meta, ...countItems(share.payload) },
    leftOut: share.leftOut,
  };
}

/** The path that the owner chose; null when they cancelled. */
async function save(share: PreparedShare, meta: PluginMeta): Promise<string | null> {
  const { payload } = share;
  // The payload was scanned before the meta existed, so what the owner typed, such as a
  // description, needs a scan of its own.
  const details = sorted(scanFields('Plugin', meta.displayName, meta));
  // Refusal comes before the question, so nobody is asked about doubtful lines in a package that
  // cannot go out anyway.
  refuseIfBlocked([...share.blocking, ...details.blocking]);
  await askAboutDoubts([...share.doubtful, ...details.doubtful]);
  // Built before the dialog opens, so a package that is too large fails before the owner has
  // picked a place for it.
  const bytes = await buildPackage({ ...payload, meta });
  const chosen = await desktop.pickSavePath({
    title: 'Where should the plugin be saved?',
    defaultName: `${meta.name}.plugin`,
    filters: [PLUGIN_FILE_FILTER],
  });
  return chosen === null ? null : writeWhereChosen(chosen, 'plugin', bytes);
}
