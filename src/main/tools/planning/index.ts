import type { ToolDefinition } from '../registry/toolDefinition.ts';
import { citeSources } from './citeSources.ts';
import { completeStep } from './completeStep.ts';
import { createPlan } from './createPlan.ts';
import { revisitStep } from './revisitStep.ts';
import { spawnSubAgent } from './spawnSubAgent.ts';
import { updatePlan } from './updatePlan.ts';

/** With these an agent organises its own work. */
export const planningTools: readonly ToolDefinition[] = [
  citeSources,
  completeStep,
  createPlan,
  revisitStep,
  spawnSubAgent,
  updatePlan,
];
