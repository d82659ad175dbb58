import type { ToolDefinition } from '#main/tools/index.ts';
import { answerJobTool } from './answers/answerJobTool.ts';
import { askUserTool } from './gates/askUserTool.ts';
import { mcpDispatchTool } from './outward/mcpDispatchTool.ts';
import { listResourcesTool, readResourceTool } from './outward/resourceTools.ts';

/** The tools of this area. A new one is a line here. */
export const engineTools: readonly ToolDefinition[] = [
  answerJobTool,
  askUserTool,
  mcpDispatchTool,
  listResourcesTool,
  readResourceTool,
];
