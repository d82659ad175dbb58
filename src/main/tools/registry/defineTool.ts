import { z } from 'zod';
import type { BuiltInToolName } from '#shared/tools/index.ts';
import { parseInput } from '../support/parseInput.ts';
import type { ToolDefinition, ToolExecutionContext } from './toolDefinition.ts';
import { toolSchemaOf } from './toolSchemaOf.ts';

interface Declared<Input extends z.ZodObject> extends Omit<
  ToolDefinition,
  'name' | 'inputSchema' | 'execute' | 'sideEffectClass'
> {
  /** What else is known of the tool stands under this name in `shared/tools`. */
  name: BuiltInToolName;
  /** The arguments. What the model sends is checked against it before `run` sees it. */
  input: Input;
  /** An object with an `error` text is a failure that the model can answer; throwing fails the call. */
  run(input: z.output<Input>, context: ToolExecutionContext): unknown;
}

/** One built-in tool: its schema, from which the type of its arguments comes, and what it does. */
export function defineTool<Input extends z.ZodObject>({
  input: schema,
  run,
  ...definition
}: Declared<Input>): ToolDefinition {
  let inputSchema: Record<string, unknown> | undefined;
  return {
    ...definition,
    // Most tools are never offered between two starts.
    get inputSchema() {
      return (inputSchema ??= toolSchemaOf(schema));
    },
    async execute(input, context) {
      const { data, error } = parseInput(schema, withoutNulls(input));
      return error === undefined ? run(data, context) : { error };
    },
  };
}

/** Models write null for what they leave out. */
const withoutNulls = (input: Record<string, unknown>): Record<string, unknown> =>
  Object.fromEntries(Object.entries(input).filter(([, value]) => value !== null));
