import { mcpBridge } from '#main/connections/index.ts';
import { customToolRegistry, type ToolDefinition } from '#main/tools/index.ts';
import { isRecord } from '#shared/isRecord.ts';
import type { ToolArgCoercion } from '#shared/schemas/agentEvent.ts';
import { checkToolArgs, type JsonSchema } from './checkToolArgs.ts';
import { coerceToolArgs } from './coerceToolArgs.ts';

export interface ReadToolArgs {
  args: Record<string, unknown>;
  coercions: ToolArgCoercion[];
  /** For the model. */
  fault: string | undefined;
}

/** The arguments of a call as its tool takes them. What the tool does not know is refused, never dropped. */
export function readToolArgs(
  workspaceId: string,
  name: string,
  definition: ToolDefinition,
  input: Record<string, unknown>,
): ReadToolArgs {
  const outside =
    mcpBridge.findMcpToolEntry(name)?.inputSchema ?? customToolRegistry.inputSchemaOf(workspaceId, name);
  const schema = outside ?? definition.inputSchema;
  // Tools may write into their arguments; the conversation must keep what the model said.
  const { value, coercions } = coerceToolArgs(structuredClone(input), schema);
  const args = isRecord(value) ? value : {};
  // A built-in tool reads more forms than its schema tells, so of that only the names count.
  const fault = outside
    ? checkToolArgs(outside, args)
    : (checkToolArgs(namesOnly(schema), args) ?? definition.faultOf?.(args));
  return { args, coercions, fault };
}

const namesOnly = ({ properties, additionalProperties }: JsonSchema): JsonSchema => ({
  ...(isRecord(properties) && {
    properties: Object.fromEntries(Object.keys(properties).map((property) => [property, {}])),
  }),
  ...(additionalProperties !== undefined && { additionalProperties }),
});
