import { service } from './service.ts';

/** How much of a tool's input and output the traces of chats keep. The tool registry knows it. */
export interface ToolTraceLimits {
  getMaxTracePayloadCharsForTool(toolName: string): number;
}

export const toolTraceLimits = service<ToolTraceLimits>('the tool registry');
