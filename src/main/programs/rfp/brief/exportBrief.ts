/*
 * Saves the brief for a scope as an HTML file where the owner chooses. The flag and the number of
 * opportunities are checked before the dialog opens, so a refusal asks nothing and writes nothing.
 * The page is rendered only once a path is chosen.
 */
import { desktop } from '#main/contracts/desktop.ts';
import { writeWhereChosen } from '#main/documents/index.ts';
import { getProgramFlag } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import { buildBriefModel, type BriefScope } from './briefModel.ts';
import { renderRfpBrief } from './renderBrief.ts';

const log = createLogger('rfp-brief');

/** A title may be longer than a file's name can be. */
const MAX_NAME_CHARS = 80;

type BriefExport =
  | { success: true; filePath: string; count: number; scopeLabel: string }
  | { success: false; reason: 'disabled' | 'empty' | 'cancelled' };

export async function exportRfpBrief(workspaceId: string, scope: BriefScope): Promise<BriefExport> {
  if (!getProgramFlag(workspaceId, 'programs.shareableOutput')) return { success: false, reason: 'disabled' };
  const model = buildBriefModel(workspaceId, scope);
  if (!model?.opportunities.length) return { success: false, reason: 'empty' };
  const { scopeLabel, opportunities } = model;
  // "Roads/Bridges: 2025" becomes "RoadsBridges 2025". Trimming after the cut removes a space left
  // at the end, and a label with nothing usable falls back to the fixed name.
  const name =
    scopeLabel
      .replace(/[^\p{L}\d_ -]/gu, '')
      .slice(0, MAX_NAME_CHARS)
      .trim() || 'pipeline-brief';
  const chosen = await desktop.pickSavePath({
    title: 'Save the brief',
    defaultName: `${name}.html`,
    filters: [{ name: 'HTML', extensions: ['html'] }],
  });
  if (!chosen) return { success: false, reason: 'cancelled' };
  const filePath = await writeWhereChosen(chosen, 'html', renderRfpBrief(model));
  // The file is already written here, so a failure to show it is logged and the export still
  // succeeds.
  await desktop
    .showItemInFolder(filePath)
    .catch((err: unknown) => log.warn({ err }, 'The saved brief could not be shown in its folder'));
  return { success: true, filePath, count: opportunities.length, scopeLabel };
}
