import { toolTraceLimits } from '#main/contracts/models.ts';
import { provide, ServiceMissingError } from '#main/contracts/service.ts';
import type { ToolDefinition } from './registry/toolDefinition.ts';
import { toolRegistry } from './registry/ToolRegistry.ts';
import { getMaxTracePayloadCharsForTool } from './registry/toolRules.ts';

/** Registers the tools of all areas. Call it once, before the first turn. */
export function startToolRegistry(definitions: readonly ToolDefinition[]): void {
  for (const definition of definitions) toolRegistry.register(answeringWhatIsMissing(definition));
  provide(toolTraceLimits, { getMaxTracePayloadCharsForTool });
}

/** The model can go another way when it hears that this version lacks what the tool needs. */
function answeringWhatIsMissing(definition: ToolDefinition): ToolDefinition {
  return {
    ...definition,
    async execute(input, context) {
      try {
        return await definition.execute(input, context);
      } catch (error) {
        if (error instanceof ServiceMissingError) return { error: error.message };
        throw error;
      }
    },
  };
}
