import { z } from 'zod';
import { runInSandbox } from '#main/lib/index.ts';
import { isRecord } from '#shared/isRecord.ts';
import type { ToolDefinition } from '../registry/toolDefinition.ts';
import { textList, trimmedText } from '../support/inputText.ts';
import {
  countSchema,
  INCOGNITO_ERROR,
  keyAsText,
  recordListSchema,
  whereProperty,
  withFilter,
} from './recordInputs.ts';
import { DEFAULT_PAGE_ROWS, MAX_PAGE_ROWS, runStaging, type StagedRecord } from './runStaging.ts';

const MAX_FOLD_ROWS = 5000;
const MAX_FOLD_OUTPUT_CHARS = 16_000;

const reading = {
  sideEffects: 'internal_read',
  permissionCategory: 'read_artifacts',
  reliability: 'idempotent_read',
  riskLevel: 'low',
  parallelSafe: true,
  preserveFullResult: true,
} as const satisfies Partial<ToolDefinition>;

const selectProperty = {
  type: 'array',
  items: { type: 'string' },
  description: 'The fields to keep. The identity fields (externalId, id, url, key) always come back.',
};

const numberOrNone = (value: unknown) => (typeof value === 'number' ? value : undefined);

export const stageRecord: ToolDefinition = {
  name: 'stage_record',
  description: `Stage a typed record in a collection of this run. Records are keyed by (collection, key): the same key updates the row.
The fields replace the stored ones unless \`merge\` is true, which adds fields such as a score or notes without listing the rest again.
Read records back with query_records, and mark the chosen subset final with finalize_records.
Not for free-form notes (use note_evidence), nor for learnings that should outlast the session (use save_learning).`,
  inputSchema: {
    type: 'object',
    properties: {
      collection: { type: 'string', description: 'The collection, such as "opportunities" or "candidates"' },
      key: { type: 'string', description: "The record's unique key within the collection" },
      fields: { type: 'object', description: "The record's fields: any keys and values" },
      merge: {
        type: 'boolean',
        description: 'Lay the fields over the stored ones instead of replacing them (default false)',
      },
    },
    required: ['collection', 'key', 'fields'],
  },
  outputSchema: z.object({ id: z.string(), isNew: z.boolean(), collection: z.string() }),
  mockResponse: { id: 'rec_rehearsal_1', isNew: true, collection: 'opportunities' },
  sideEffects: 'internal_write',
  permissionCategory: 'write_artifacts',
  reliability: 'idempotent_write',
  parallelSafe: true,
  complianceLevel: 'complete',
  userOnlyInputs: [],
  requiredInputSources: { collection: 'static', key: 'derived', fields: 'record_map' },
  executionMode: { kind: 'per_item', sourceField: 'results', recordAlias: 'record' },
  recordIdentity: ['url', 'id', 'key', 'link', 'href'],
  async execute(input, { task }) {
    const collection = trimmedText(input.collection);
    const key = keyAsText(input.key).trim();
    if (!collection) return { error: 'collection is required' };
    if (!key) return { error: 'key is required' };
    if (!isRecord(input.fields)) return { error: 'fields must be an object' };
    if (task.incognito) return { error: INCOGNITO_ERROR };
    const staged = runStaging.stageRecord(task, collection, key, input.fields, {
      merge: input.merge === true,
    });
    if (!staged) return { error: 'Could not stage record — no active scope (missing runId/sessionId)' };
    return { ...staged, collection };
  },
};

export const queryRecords: ToolDefinition = {
  name: 'query_records',
  description: `Query the staged records of this run or chat. Returns the rows, each {id, key, fields, status}, with \`total\` (before paging) and \`hasMore\`.
Use \`select\` to keep your context small (externalId, id, url and key always come back) and \`offset\` to page.
Examples of \`where\`: {"verified": true}, {"score": {"gte": 70}}, {"state": {"in": ["CA", "NV"]}}, {"title": {"contains": "paving"}}.
The default limit is ${DEFAULT_PAGE_ROWS}, the maximum ${MAX_PAGE_ROWS}. For more rows than fit in a page, prefer fold_records.`,
  inputSchema: {
    type: 'object',
    properties: {
      collection: { type: 'string', description: 'The collection to read' },
      where: whereProperty,
      select: selectProperty,
      limit: { type: 'number', description: `Rows per page (default ${DEFAULT_PAGE_ROWS})` },
      offset: { type: 'number', description: 'Rows to skip (default 0)' },
      orderBy: { type: 'string', description: 'The field to sort by' },
      orderDir: { type: 'string', enum: ['asc', 'desc'], description: 'Default "asc"' },
    },
    required: ['collection'],
  },
  outputSchema: z.object({
    records: recordListSchema,
    count: countSchema,
    collection: z.string(),
    total: countSchema,
    hasMore: z.boolean(),
  }),
  mockResponse: {
    records: [
      { id: 'mock-1', name: 'Sample 1', status: 'qualified' },
      { id: 'mock-2', name: 'Sample 2', status: 'qualified' },
    ],
    count: 2,
    collection: 'rehearsal',
    total: 2,
    hasMore: false,
  },
  ...reading,
  async execute(input, { task }) {
    const collection = trimmedText(input.collection);
    if (!collection) return { error: 'collection is required' };
    return withFilter(input.where, (where) => {
      const { rows, total, hasMore } = runStaging.queryRecordsPage(task, collection, {
        where,
        select: textList(input.select),
        limit: numberOrNone(input.limit),
        offset: numberOrNone(input.offset),
        orderBy: trimmedText(input.orderBy),
        orderDir: input.orderDir === 'desc' ? 'desc' : 'asc',
      });
      return { records: rows, count: rows.length, collection, total, hasMore };
    });
  },
};

export const foldRecords: ToolDefinition = {
  name: 'fold_records',
  description: `Run a JavaScript snippet over a staged collection without loading it into your context: the rows are bound to \`args.records\`, and only what you return comes back.
Use it to deduplicate, count, group, order or select over more records than you could paste. Pass the collection's name, never the records.
Each row is {id, key, fields, status}, with the data in \`fields\`.
The sandbox is that of run_code: no input or output, no network, no module loading, and the same \`utils\` in scope.
It reads at most ${MAX_FOLD_ROWS} rows, and the return value must serialize under ${MAX_FOLD_OUTPUT_CHARS} characters: return an aggregate or a list of ids, and read specific rows with query_records.`,
  inputSchema: {
    type: 'object',
    properties: {
      collection: { type: 'string', description: 'The collection to fold over' },
      code: {
        type: 'string',
        description: 'A function body. The rows are in `args.records`; it must return its result.',
      },
      where: whereProperty,
      select: selectProperty,
    },
    required: ['collection', 'code'],
  },
  outputSchema: z.object({
    output: z.unknown().optional(),
    recordsRead: countSchema,
    total: countSchema,
    truncatedInput: z.boolean(),
    durationMs: z.number().nonnegative(),
  }),
  mockResponse: { output: { count: 2 }, recordsRead: 2, total: 2, truncatedInput: false, durationMs: 3 },
  ...reading,
  sideEffectClass: 'read',
  complianceLevel: 'complete',
  userOnlyInputs: [],
  requiredInputSources: { collection: 'derived', code: 'derived' },
  async execute(input, { task }) {
    const collection = trimmedText(input.collection);
    const code = trimmedText(input.code);
    if (!collection) return { error: 'collection is required' };
    if (!code) return { error: 'code is required' };
    return withFilter(input.where, (where) => {
      const query = { where, select: textList(input.select), limit: MAX_PAGE_ROWS };
      const records: StagedRecord[] = [];
      for (;;) {
        const page = runStaging.queryRecordsPage(task, collection, { ...query, offset: records.length });
        records.push(...page.rows);
        if (!page.hasMore || records.length >= MAX_FOLD_ROWS) return fold(code, records, page.total);
      }
    });
  },
};

async function fold(code: string, records: StagedRecord[], total: number) {
  const answer = await runInSandbox(code, { records });
  const { durationMs } = answer;
  const counters = { recordsRead: records.length, total, truncatedInput: records.length < total, durationMs };
  if (!answer.ok) return { error: answer.error, ...counters };
  const { length } = JSON.stringify(answer.result ?? null);
  if (length <= MAX_FOLD_OUTPUT_CHARS) return { output: answer.result, ...counters };
  return {
    error: `fold_records returned ${length} chars, over the ${MAX_FOLD_OUTPUT_CHARS} limit. Return an aggregate (count, group totals, a ranked list of ids) rather than the records themselves — the point of folding is that the collection stays in the store. To read specific rows afterwards, call query_records with a \`where\` on the ids you returned.`,
    ...counters,
  };
}

export const listCollections: ToolDefinition = {
  name: 'list_collections',
  description:
    'List the collections of staged records in this run or chat, the latest first: how many records each holds, how many of them are finalized, and the names of their fields. Use it to find what has been gathered before you fetch anything again; read the rows with query_records.',
  inputSchema: { type: 'object', properties: {} },
  outputSchema: z.object({ collections: recordListSchema, evidenceCount: countSchema }),
  ...reading,
  execute: async (_, { task }) => runStaging.getStagedInventory(task),
};
