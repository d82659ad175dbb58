/*
 * Lets the model load data as a dataset and keep one for good. An import is refused in an
 * incognito chat before the service is called, and otherwise answers with a chosen part of what
 * the service returns. A promotion resolves the id in the workspace and then passes it on. Both
 * tools share their risk and permission settings, and leave thrown errors to the datasetTool
 * wrapper.
 */
import { z } from 'zod';
import { orNull, requiredText, type ToolDefinition } from '#main/tools/index.ts';
import {
  ColumnDefSchema,
  DatasetRowSchema,
  ImportModeSchema,
  ImportSourceSchema,
} from '#shared/schemas/dataset.ts';
import { datasetService, requireInWorkspace } from '../datasetService.ts';
import { datasetTool } from './datasetTool.ts';

/**
 * Goes to the model as a result, so it also names what can be done instead.
 */
const INCOGNITO_ERROR =
  'Nothing of an incognito chat is saved, so it can load no table. Ask tables of connected folders with query_dataset, and calculate with others in run_code.';

/**
 * Reliability is missing here because the tools differ in it: a repeated import is not idempotent,
 * a repeated promotion is.
 */
const writingTool = {
  sideEffects: 'internal_write',
  permissionCategory: 'write_artifacts',
  riskLevel: 'low',
} satisfies Partial<ToolDefinition>;

/** One flat form for all kinds. What each needs is checked after it. */
const SourceSchema = z
  .object({
    kind: z.enum(['csv', 'json', 'xlsx', 'inline']),
    path: orNull(z.string()).describe('A file name, or the id of a document'),
    rows: orNull(z.array(DatasetRowSchema)).describe('inline: from column name to value'),
    sheetName: orNull(z.string()),
    sheetIndex: orNull(z.int()),
    delimiter: orNull(z.string()),
    header: orNull(z.boolean()),
    autoDetect: orNull(z.boolean()),
    format: orNull(z.string()),
  })
  .pipe(ImportSourceSchema);

/**
 * A column is nullable unless the model says false. The ?? replaces only null and undefined, so
 * false survives, where || would turn it into true.
 */
const ColumnSchema = ColumnDefSchema.pick({ name: true, duckType: true }).extend({
  nullable: orNull(z.boolean()).transform((nullable) => nullable ?? true),
});

/**
 * The source is parsed by the flat form and then by ImportSourceSchema, so run receives what the
 * second one returns. When that refuses the source, the import does not start.
 */
export const importDataset = datasetTool({
  name: 'import_dataset',
  description:
    "Load a CSV, JSON or Excel file, or rows that you write, as a dataset for query_dataset. Use it for a table that is too long to read, or that needs exact counts and sums. It reads the owner's files in this project and what this run has downloaded. A dataset expires after some weeks unless you keep it with promote_dataset.",
  input: z.object({
    name: requiredText,
    description: z.string().optional(),
    source: SourceSchema,
    mode: ImportModeSchema.optional().describe('The others change the dataset of that name'),
    schema: z.array(ColumnSchema).optional().describe('Only these columns, cast to these types'),
  }),
  outputSchema: z.object({
    datasetId: z.string(),
    rowCount: z.int().nonnegative(),
    schema: z.array(ColumnDefSchema),
    warnings: z.array(z.string()),
    sample: z.array(DatasetRowSchema),
  }),
  ...writingTool,
  reliability: 'non_idempotent',
  mockResponse: { datasetId: 'mock-dataset-id', rowCount: 12_000, schema: [], warnings: [], sample: [] },
  async run(input, context, { task }) {
    // Must stay ahead of the import, since the chat's promise is that nothing of it is saved.
    if (task.incognito) return { error: INCOGNITO_ERROR };
    const imported = await datasetService.importDataset(context, input);
    // Picks the fields of outputSchema by name, so anything else in the service's result stays out
    // of the answer.
    const { datasetId, rowCount, schema, warnings, sample } = imported;
    return { datasetId, rowCount, schema, warnings, sample };
  },
});

export const promoteDataset = datasetTool({
  name: 'promote_dataset',
  description:
    'Keep a dataset that the owner will need again: it no longer expires, and later runs and chats can replace it or append to it by its name.',
  input: z.object({ datasetId: requiredText }),
  outputSchema: z.object({
    datasetId: z.string(),
    name: z.string(),
    scopeKind: z.string(),
    status: z.string(),
  }),
  ...writingTool,
  reliability: 'idempotent_write',
  requiredInputSources: { datasetId: 'upstream' },
  mockResponse: {
    datasetId: 'mock-dataset-id',
    name: 'Mock Dataset',
    scopeKind: 'workspace',
    status: 'promoted',
  },
  async run(input, context) {
    // promote takes nothing but an id, so this is the place where the workspace is checked.
    const { id } = requireInWorkspace(context.workspaceId, input.datasetId);
    const { name, scopeKind, status } = await datasetService.promote(id);
    return { datasetId: id, name, scopeKind, status };
  },
});
