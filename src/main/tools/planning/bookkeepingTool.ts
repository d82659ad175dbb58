import type { ToolDefinition } from '../registry/toolDefinition.ts';

/** Tools that only say how far the work is: they change nothing, and may be called again. */
export const bookkeepingTool = {
  sideEffects: 'none',
  riskLevel: 'low',
  reliability: 'idempotent_write',
  bookkeeping: true,
} as const satisfies Partial<ToolDefinition>;
