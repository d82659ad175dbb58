/*
 * Joins the planner's tools into the one list that is registered at the start and searched by
 * name. Names must differ, since a search by name stops at the first match.
 */
import type { ToolDefinition } from '#main/tools/index.ts';
import { reviewPlanTool } from '../review/reviewPlanTool.ts';
import { compileTools } from './compileTools.ts';
import { getAuthoringState } from './getAuthoringState.ts';
import { operationTools } from './operationTools.ts';
import { playbookTools } from './playbookTools.ts';
import { proposeOutputPreview } from './proposeOutputPreview.ts';
import { proposeSemanticPlanTool } from './proposeSemanticPlan.ts';

export const plannerTools: readonly ToolDefinition[] = [
  getAuthoringState,
  proposeOutputPreview,
  proposeSemanticPlanTool,
  ...operationTools,
  ...compileTools,
  reviewPlanTool,
  ...playbookTools,
];
