/*
 * Joins the stored extras of a room with what is derived from its guideline, its program
 * definition and its sources. The call is more than a read: listing the wall tabs stores a shorter
 * list when a tab's source is gone.
 */
import { crewAgentNamesFor } from '#shared/rooms/index.ts';
import { localProgramDefinition } from '../definitions/programs.ts';
import { readExtras } from './extrasRecord.ts';
import { listMaterials } from './materials.ts';
import { countGuidelineRules, resolveRuleDoc } from './standingRules.ts';
import { listWallTabs } from './wallTabs.ts';

/** A room's kept files, rules and pinned tabs, as its screen shows them. */
export function readRoomExtras(workspaceId: string, programId: string) {
  const { standingRules, lastWallIntent = null } = readExtras(workspaceId, programId);
  // Null when no rule document resolves, and the count below is then 0.
  const guidelineDocId = resolveRuleDoc(workspaceId, programId)?.id ?? null;
  return {
    materials: listMaterials(workspaceId, programId),
    standingRules,
    guidelineDocId,
    ruleCount: countGuidelineRules(workspaceId, guidelineDocId),
    crewAgentNames: crewAgentNamesFor(localProgramDefinition(workspaceId, programId) ?? { personas: [] }),
    wallTabs: listWallTabs(workspaceId, programId),
    lastWallIntent,
  };
}
