import { evidenceTools } from '../evidence/evidenceTools.ts';
import type { ToolDefinition } from '../registry/toolDefinition.ts';
import { fetchWeb } from './fetchWeb.ts';
import { webSearch } from './webSearch.ts';

/** Searching and reading the web, and going back to what was read. */
export const webTools: readonly ToolDefinition[] = [webSearch, fetchWeb, ...evidenceTools];
