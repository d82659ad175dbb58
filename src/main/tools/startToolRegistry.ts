import { toolTraceLimits } from '#main/contracts/models.ts';
import { provide } from '#main/contracts/service.ts';
import type { ToolDefinition } from './registry/toolDefinition.ts';
import { toolRegistry } from './registry/ToolRegistry.ts';
import { getMaxTracePayloadCharsForTool } from './registry/toolRules.ts';

/** Registers the tools of all areas. Call it once, before the first turn. */
export function startToolRegistry(definitions: readonly ToolDefinition[]): void {
  for (const definition of definitions) toolRegistry.register(definition);
  provide(toolTraceLimits, { getMaxTracePayloadCharsForTool });
}
