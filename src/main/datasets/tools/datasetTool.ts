/*
 * Gives the dataset tools one shared shape. A tool brings its own run, and the wrapper cuts the
 * turn down to the workspace, run, session and signal that dataset code works with. Whatever run
 * throws comes back as an object with `error`, and refused input takes the same form.
 */
import type { z } from 'zod';
import {
  defineTool,
  type DeclaredTool,
  type ToolDefinition,
  type ToolExecutionContext,
} from '#main/tools/index.ts';
import type { DatasetContext } from '../datasetContext.ts';
import { UnknownColumnError } from '../sql/planQuery.ts';

const COLUMN_HINT = 'Call describe_dataset to refresh column names and retry.';

/** What the tools that only read a dataset have in common. */
export const readingTool = {
  sideEffects: 'internal_read',
  reliability: 'idempotent_read',
  permissionCategory: 'read_artifacts',
  parallelSafe: true,
  complianceLevel: 'complete',
  requiredInputSources: { datasetId: 'upstream' },
} satisfies Partial<ToolDefinition>;

interface DatasetTool<Input extends z.ZodObject> extends Omit<DeclaredTool<Input>, 'run' | 'refuse'> {
  run(input: z.output<Input>, context: DatasetContext, turn: ToolExecutionContext): unknown;
}

/** A tool whose every failure becomes a result that the model can answer. */
export const datasetTool = <Input extends z.ZodObject>({
  run,
  ...tool
}: DatasetTool<Input>): ToolDefinition =>
  defineTool({
    ...tool,
    async run(input, turn) {
      const { workspaceId, task, signal } = turn;
      const { runId, sessionId } = task;
      try {
        // The await keeps a rejected promise inside the try; returned bare, it would pass the
        // catch by and reach the caller as an exception.
        return await run(input, { workspaceId, runId, sessionId, signal }, turn);
      } catch (error) {
        // This case goes first because an unknown column can be mended by the model: it also gets
        // the suggestions and the hint.
        if (error instanceof UnknownColumnError) {
          return { error: error.message, didYouMean: error.didYouMean, hint: COLUMN_HINT };
        }
        return { error: error instanceof Error ? error.message : String(error) };
      }
    },
    refuse: (fault) => ({ error: `Invalid ${tool.name} input: ${fault}` }),
  });
