import type { ToolDefinition } from '../registry/toolDefinition.ts';
import { emitPackRecord } from './emitPackRecord.ts';
import { renderStockBriefTool } from './renderStockBriefTool.ts';

/** The tools that leave cards on Home. */
export const cardTools: readonly ToolDefinition[] = [emitPackRecord, renderStockBriefTool];
