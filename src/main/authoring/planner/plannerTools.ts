import type { ToolDefinition } from '#main/tools/index.ts';
import { reviewPlanTool } from '../review/reviewPlanTool.ts';
import { compileTools } from './compileTools.ts';
import { operationTools } from './operationTools.ts';
import { playbookTools } from './playbookTools.ts';
import { proposeSemanticPlanTool } from './proposeSemanticPlan.ts';

export const plannerTools: readonly ToolDefinition[] = [
  proposeSemanticPlanTool,
  ...operationTools,
  ...compileTools,
  reviewPlanTool,
  ...playbookTools,
];
