/*
 * Works out from database counts how far a workspace has come, and remembers the highest stage in
 * a setting. Each request computes the stage afresh and compares it by rank with the stored one.
 * The setting is written only when the stored stage is lower or not a known one, so reading the
 * stage can also write.
 */
import { eq } from 'drizzle-orm';
import { agents, getSetting, knowledgeDocs, playbooks, upsertSetting } from '#main/db/index.ts';
import { countRows, hasRow } from '#main/lib/index.ts';
import { KNOWLEDGE_FOLDERS } from '#shared/knowledge/index.ts';
import {
  countCompletedRuns,
  HABIT_RUNS,
  hasSchedule,
  isListedIn,
  listOwnConnections,
} from '../workspaceDigest.ts';

const STAGE_KEY = 'workspace_stage';

/**
 * The numbers are ranks and serve only for comparison. The keys are what is stored: after renaming
 * one, its old stored text is no longer recognised and gives way to the computed stage.
 */
const STAGE_INDEX = { activate: 0, adopt: 1, expand: 2, automate: 3, optimize: 4, scale: 5 } as const;

/** How far the owner has taken a workspace. */
export type WorkspaceStage = keyof typeof STAGE_INDEX;

const isStage = (text: string | null): text is WorkspaceStage =>
  text !== null && Object.hasOwn(STAGE_INDEX, text);

const hasGuidelineDoc = (workspaceId: string): boolean =>
  hasRow(
    knowledgeDocs,
    eq(knowledgeDocs.workspaceId, workspaceId),
    eq(knowledgeDocs.folder, KNOWLEDGE_FOLDERS.guidelines),
  );

/**
 * Tests from the top down and the first match wins, so stages can be skipped: a workspace with a
 * schedule but no completed run is already at 'optimize'.
 */
function computeStageFromSignals(workspaceId: string): WorkspaceStage {
  const hasScaled =
    countRows(agents, eq(agents.workspaceId, workspaceId)) >= 2 &&
    countRows(playbooks, ...isListedIn(workspaceId)) >= 3 &&
    hasGuidelineDoc(workspaceId);
  if (hasScaled) return 'scale';
  if (hasSchedule(workspaceId)) return 'optimize';
  const completed = countCompletedRuns(workspaceId);
  // No completed run gives 'activate'; one or more, but fewer than HABIT_RUNS, gives 'adopt'.
  if (completed < HABIT_RUNS) return completed > 0 ? 'adopt' : 'activate';
  return listOwnConnections().filter(({ integrationId }) => integrationId).length >= 2
    ? 'automate'
    : 'expand';
}

/** Stored when it rises. It never falls, whatever is deleted. */
export function getWorkspaceStage(workspaceId: string): WorkspaceStage {
  const computed = computeStageFromSignals(workspaceId);
  const stored = getSetting(workspaceId, STAGE_KEY);
  // With 'automate' (3) stored and 'adopt' (1) computed, 'automate' is returned and nothing is
  // written.
  if (isStage(stored) && STAGE_INDEX[stored] >= STAGE_INDEX[computed]) return stored;
  upsertSetting(workspaceId, STAGE_KEY, computed);
  return computed;
}
