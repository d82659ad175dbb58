import { z } from 'zod';
import type { BuiltInToolName } from '#shared/tools/index.ts';
import { parseInput } from '../support/parseInput.ts';
import type { RehearsedAnswer, ToolDefinition, ToolExecutionContext, ToolInput } from './toolDefinition.ts';
import { toolSchemaOf } from './toolSchemaOf.ts';

export interface DeclaredTool<Input extends z.ZodObject> extends Omit<
  ToolDefinition,
  'name' | 'inputSchema' | 'execute' | 'rehearse' | 'refusalOf' | 'sideEffectClass'
> {
  /** What else is known of the tool stands under this name in `shared/tools`. */
  name: BuiltInToolName;
  /** The arguments. What the model sends is checked against it before `run` sees it. */
  input: Input;
  /** An object with an `error` text is a failure that the model can answer; throwing fails the call. */
  run(input: z.output<Input>, context: ToolExecutionContext): unknown;
  rehearse?(input: z.output<Input>, context: ToolExecutionContext): RehearsedAnswer;
  refusalOf?(input: z.output<Input>, context: ToolExecutionContext): unknown;
  /** Answers arguments that do not fit, where the fault alone does not help. */
  refuse?(fault: string, input: ToolInput): { error: string; message?: string };
}

/** One built-in tool: its schema, from which the type of its arguments comes, and what it does. */
export function defineTool<Input extends z.ZodObject>({
  input: schema,
  run,
  rehearse,
  refusalOf,
  refuse = (error) => ({ error }),
  ...definition
}: DeclaredTool<Input>): ToolDefinition {
  let inputSchema: Record<string, unknown> | undefined;
  const read = (input: ToolInput) => {
    const { data, error } = parseInput(schema, withoutNulls(schema, input));
    return error === undefined ? { data } : { refusal: refuse(error, input) };
  };
  return {
    ...definition,
    // Most tools are never offered between two starts.
    get inputSchema() {
      return (inputSchema ??= toolSchemaOf(schema));
    },
    faultOf(input) {
      const { refusal } = read(input);
      return refusal?.message ?? refusal?.error;
    },
    async execute(input, context) {
      const { data, refusal } = read(input);
      return data ? run(data, context) : refusal;
    },
    ...(rehearse && {
      rehearse(input: ToolInput, context: ToolExecutionContext) {
        const { data, refusal } = read(input);
        return data ? rehearse(data, context) : { output: refusal, acts: false };
      },
    }),
    ...(refusalOf && {
      refusalOf(input: ToolInput, context: ToolExecutionContext) {
        const { data, refusal } = read(input);
        return data ? refusalOf(data, context) : refusal;
      },
    }),
  };
}

/** Models write null for what they leave out. It stays where the schema gives it a meaning. */
const withoutNulls = ({ shape }: z.ZodObject, input: ToolInput): ToolInput =>
  Object.fromEntries(
    Object.entries(input).filter(([name, value]) => value !== null || isNullable(shape[name])),
  );

const isNullable = (field: unknown): boolean =>
  field instanceof z.ZodNullable || (field instanceof z.ZodOptional && isNullable(field.unwrap()));
