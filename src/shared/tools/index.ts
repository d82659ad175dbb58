import { connectionTools } from './connectionTools.ts';
import { dataTools } from './dataTools.ts';
import { documentTools } from './documentTools.ts';
import { plannerTools } from './plannerTools.ts';
import { recordTools } from './recordTools.ts';
import { roomTools } from './roomTools.ts';
import { steeringTools } from './steeringTools.ts';
import type { ToolFacts } from './toolFacts.ts';
import { webTools } from './webTools.ts';
import { workspaceTools } from './workspaceTools.ts';

export { connectionToolWords } from './connectionWords.ts';
export { EVERY_ROOM } from './toolFacts.ts';
export type { Desk, PlanRole, ToolClass, ToolFacts, ToolSetting, ToolWords } from './toolFacts.ts';

/**
 * Every built-in tool. Whatever sorts tools by name is worked out from here with `toolsWhere`; what a tool takes and
 * does stands in the main process, where `defineTool` ties it to its name.
 */
const BUILT_IN_TOOLS = {
  ...steeringTools,
  ...workspaceTools,
  ...documentTools,
  ...webTools,
  ...dataTools,
  ...recordTools,
  ...connectionTools,
  ...roomTools,
  ...plannerTools,
};

export type BuiltInToolName = keyof typeof BUILT_IN_TOOLS;

const facts: ReadonlyMap<string, ToolFacts> = new Map(Object.entries(BUILT_IN_TOOLS));

/** It is undefined for the tools of connections and for custom tools. */
export const toolFacts = (name: string): ToolFacts | undefined => facts.get(name);

/** The names of the built-in tools of which this holds, in the order of the list above. */
export const toolsWhere = (holds: (tool: ToolFacts) => unknown): BuiltInToolName[] =>
  [...facts].filter(([, tool]) => holds(tool)).map(([name]) => name as BuiltInToolName);

/** The tools with which agents ask the owner. */
export const ASKING_TOOLS: ReadonlySet<string> = new Set(toolsWhere(({ asksOwner }) => asksOwner));
