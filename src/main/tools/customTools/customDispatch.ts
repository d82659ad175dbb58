import type { ToolDefinition } from '../registry/toolDefinition.ts';
import { customToolRegistry } from './CustomToolRegistry.ts';

/** Stands for every `custom_<id>`. What these do is unknown, so nothing is declared about it. */
export const customDispatch: ToolDefinition = {
  name: '__custom_dispatch',
  description: 'Runs a custom tool of the workspace',
  inputSchema: { type: 'object' },
  execute: (input, { workspaceId, toolCallName }) =>
    customToolRegistry.execute(workspaceId, toolCallName.replace(/^custom_/, ''), input),
};
