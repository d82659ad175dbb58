/*
 * Puts together the built-in tools of a turn. The registry chooses by mode, switched-off names and
 * authoring mode, and the planner's exposure step then has the last word on the list.
 */
import { planAuthoring } from '#main/contracts/planAuthoring.ts';
import type { LLMTool } from '#main/models/index.ts';
import { toolRegistry, type ToolOfferOptions } from '#main/tools/index.ts';
import { getAuthoringMode } from './authoringMode.ts';
import { disabledBuiltInTools } from './disabledBuiltInTools.ts';

/**
 * Both omitted options are read afresh on each call, so a caller cannot set them.
 */
export interface GetToolsOptions extends Omit<ToolOfferOptions, 'disabledTools' | 'authoringMode'> {
  authoringSessionId?: string | undefined;
}

/** The built-in tools that a turn is offered. */
export function getTools(mode: string, options: GetToolsOptions = {}): LLMTool[] {
  const { authoringSessionId, ...rest } = options;
  const tools = toolRegistry.getToolsForMode(mode, {
    ...rest,
    disabledTools: disabledBuiltInTools(),
    authoringMode: authoringSessionId ? getAuthoringMode(authoringSessionId) : undefined,
  });
  return planAuthoring.applyAuthoringPlannerToolExposure(tools, { agentId: options.agentId });
}
