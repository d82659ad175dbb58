/*
 * Gathers what earlier runs taught a workspace and the template closest to an intent into one
 * object, unless a setting turns both off.
 */
import { getSetting } from '#main/db/index.ts';
import { buildHintsSection, countHintLines } from './reliabilityHints.ts';
import { buildTemplateSection, type TemplateSection } from './templateMatch.ts';

export interface PlannerHints extends TemplateSection {
  hintsSection: string;
  hintCount: number;
}

/** What the workspace already knows about plans like the one that the owner asks for. */
export function buildPlannerHints(workspaceId: string, intent: string, topN?: number): PlannerHints {
  // Only the exact text "false" turns the hints off, and then neither section is built.
  if (getSetting(workspaceId, 'planner_hints_enabled') === 'false') {
    return { hintsSection: '', hintCount: 0, templateSection: '', templateId: null, similarityScore: null };
  }
  const hintsSection = buildHintsSection(workspaceId, topN);
  return {
    hintsSection,
    hintCount: countHintLines(hintsSection),
    ...buildTemplateSection(workspaceId, intent),
  };
}
