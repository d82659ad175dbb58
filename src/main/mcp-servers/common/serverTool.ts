import { z } from 'zod';
import { checkToolArgs } from '#main/runtime/turn/tools/checkToolArgs.ts';
import { toolSchemaOf } from '#main/tools/registry/toolSchemaOf.ts';
import { isRecord } from '#shared/isRecord.ts';

/** One tool of a server. It answers a text, or a record that goes out as JSON. */
export interface ServerTool<Context> {
  name: string;
  description: string;
  inputSchema: Record<string, unknown>;
  isReadOnly: boolean;
  /** Fails before anything is asked when the input does not fit. */
  run(input: unknown, context: Context): Promise<string | object>;
}

export interface ToolDefinition<Context, Input extends z.ZodObject> {
  name: string;
  description: string;
  input: Input;
  isReadOnly: boolean;
  run(input: z.output<Input>, context: Context): Promise<string | object>;
}

export function defineTool<Context, Input extends z.ZodObject>({
  input: schema,
  run,
  ...tool
}: ToolDefinition<Context, Input>): ServerTool<Context> {
  const inputSchema = toolSchemaOf(schema);
  const strict = schema.strict();
  return {
    ...tool,
    inputSchema,
    run(input, context) {
      const parsed = strict.safeParse(input);
      if (parsed.success) return run(parsed.data as z.output<Input>, context);
      // It names what the tool does know.
      const fault = isRecord(input) ? checkToolArgs(inputSchema, input) : undefined;
      throw new TypeError(`Invalid input: ${fault ?? describeIssues(parsed.error)}`);
    },
  };
}

const describeIssues = ({ issues }: z.ZodError): string =>
  issues.map(({ path, message }) => (path.length > 0 ? `${path.join('.')}: ${message}` : message)).join('; ');

// Checks that the schema tells in a word or not at all. Each costs a model that is offered the tool, every time.

export const filledText = z.string().refine((text) => text !== '', 'Must not be empty');

/** The schema says only of which type it is: what is checked is no matter of the caller's. */
export const declaredAs = <Schema extends z.ZodType>(type: string, schema: Schema) =>
  z.unknown().pipe(schema).meta({ type });

export const daySchema = z
  .string()
  .refine((text) => z.iso.date().safeParse(text).success, 'Not a date as YYYY-MM-DD')
  .meta({ format: 'date' });
