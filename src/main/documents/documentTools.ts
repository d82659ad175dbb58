import type { ToolDefinition } from '#main/tools/index.ts';
import { authoringTools } from './authoring/authoringTools.ts';
import { editTool } from './editing/editTool.ts';

export const documentTools: readonly ToolDefinition[] = [...authoringTools, editTool];
