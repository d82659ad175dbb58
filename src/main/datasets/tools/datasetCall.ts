import type { z } from 'zod';
import { parseInput, type ToolDefinition } from '#main/tools/index.ts';
import { isRecord } from '#shared/isRecord.ts';
import type { DatasetContext } from '../datasetContext.ts';
import { UnknownColumnError } from '../sql/planQuery.ts';

const COLUMN_HINT = 'Call describe_dataset to refresh column names and retry.';

/** What the tools that only read a dataset have in common. */
export const readingTool = {
  sideEffects: 'internal_read',
  sideEffectClass: 'read',
  reliability: 'idempotent_read',
  permissionCategory: 'read_artifacts',
  parallelSafe: true,
  complianceLevel: 'complete',
  requiredInputSources: { datasetId: 'upstream' },
} satisfies Partial<ToolDefinition>;

/** The `execute` of a dataset tool: every failure becomes a result that the model can answer. */
export function datasetCall<Schema extends z.ZodType>(
  toolName: string,
  schema: Schema,
  work: (input: z.infer<Schema>, context: DatasetContext) => Promise<unknown>,
): ToolDefinition['execute'] {
  return async (input, { workspaceId, task, signal }) => {
    const parsed = parseInput(schema, withoutNulls(input));
    if (parsed.error !== undefined) return { error: `Invalid ${toolName} input: ${parsed.error}` };
    try {
      return await work(parsed.data, { workspaceId, runId: task.runId, sessionId: task.sessionId, signal });
    } catch (error) {
      if (error instanceof UnknownColumnError) {
        return { error: error.message, didYouMean: error.didYouMean, hint: COLUMN_HINT };
      }
      return { error: error instanceof Error ? error.message : String(error) };
    }
  };
}

/** Models write null for what they leave out. In the rows to import it is a value. */
function withoutNulls(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(withoutNulls);
  if (!isRecord(value)) return value;
  const given = Object.entries(value).filter(([, inner]) => inner !== null);
  return Object.fromEntries(given.map(([key, inner]) => [key, key === 'rows' ? inner : withoutNulls(inner)]));
}
