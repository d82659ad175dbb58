import type { ToolDefinition } from '#main/tools/index.ts';
import { bookReceiptsTool } from './actions/bookReceiptsTool.ts';
import { inboxLookupTool } from './views/lookupTool.ts';

/** The tools of this area. A new one is a line here. */
export const inboxTools: readonly ToolDefinition[] = [inboxLookupTool, bookReceiptsTool];
