import { z } from 'zod';

/** One tool of a server. It answers a text, or a record that goes out as JSON. */
export interface ServerTool<Context> {
  name: string;
  description: string;
  inputSchema: z.core.JSONSchema.BaseSchema;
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
  const { $schema: _, ...inputSchema } = z.toJSONSchema(schema, { io: 'input' });
  return {
    ...tool,
    inputSchema,
    run(input, context) {
      const parsed = schema.safeParse(input);
      if (!parsed.success) throw new TypeError(`Invalid input: ${describeIssues(parsed.error)}`);
      return run(parsed.data, context);
    },
  };
}

const describeIssues = ({ issues }: z.ZodError): string =>
  issues.map(({ path, message }) => (path.length > 0 ? `${path.join('.')}: ${message}` : message)).join('; ');
