/*
 * Four agent tools give a run or chat a working store of records: one writes a record under a
 * collection and key, one reads a page, one runs code over many rows in a sandbox, and one lists
 * the collections. All reach the store through runStaging and hand it the task, which settles the
 * scope. The two that query pass their `where` through withFilter first. Folding gathers page
 * after page and sends back only what the code returns, so a large collection can be summed up
 * without its rows entering the answer.
 */
import { z } from 'zod';
import { runInSandbox } from '#main/lib/index.ts';
import { defineTool } from '../registry/defineTool.ts';
import type { ToolDefinition } from '../registry/toolDefinition.ts';
import {
  anyObject,
  number,
  oneOfOrNone,
  requiredText,
  textOrEmpty,
  textsOrOne,
} from '../support/parseInput.ts';
import { REHEARSES_ITSELF } from '../support/rehearsesItself.ts';
import {
  countSchema,
  INCOGNITO_ERROR,
  keyText,
  recordListSchema,
  whereSchema,
  withFilter,
} from './recordInputs.ts';
import { DEFAULT_PAGE_ROWS, MAX_PAGE_ROWS, runStaging, type StagedRecord } from './runStaging.ts';

/**
 * Paging for a fold stops once this many rows are gathered, which bounds what is held in memory
 * and handed to the sandbox.
 */
const MAX_FOLD_ROWS = 5000;
/**
 * Measured on the JSON text of the result, so quotes, brackets and escapes count too.
 */
const MAX_FOLD_OUTPUT_CHARS = 16_000;

/**
 * Shared by the three reading tools. `satisfies` checks the entries against ToolDefinition, while
 * `as const` keeps their literal types, which a plain annotation would widen.
 */
const reading = {
  sideEffects: 'internal_read',
  permissionCategory: 'read_artifacts',
  reliability: 'idempotent_read',
  riskLevel: 'low',
  parallelSafe: true,
  preserveFullResult: true,
} as const satisfies Partial<ToolDefinition>;

const select = textsOrOne.optional().describe('Only these fields, and those that name the record');

export const stageRecord = defineTool({
  name: 'stage_record',
  description:
    'Collect a record in a collection of this run or chat; the same key updates it. Read the records with query_records, and mark those that you choose with finalize_records. For a free note use note_evidence, for what should outlast this work save_learning.',
  input: z.object({
    collection: requiredText.describe('Such as "candidates"'),
    key: keyText.describe('Unique in the collection'),
    fields: anyObject,
    merge: z.boolean().optional().describe('Add the fields to the stored ones instead of replacing these'),
  }),
  outputSchema: z.object({ id: z.string(), isNew: z.boolean(), collection: z.string() }),
  mockResponse: REHEARSES_ITSELF,
  sideEffects: 'internal_write',
  permissionCategory: 'write_artifacts',
  reliability: 'idempotent_write',
  parallelSafe: true,
  complianceLevel: 'complete',
  userOnlyInputs: [],
  requiredInputSources: { collection: 'static', key: 'derived', fields: 'record_map' },
  executionMode: { kind: 'per_item', sourceField: 'results', recordAlias: 'record' },
  recordIdentity: ['url', 'id', 'key', 'link', 'href'],
  run({ collection, key, fields, merge }, { task }) {
    if (task.incognito) return { error: INCOGNITO_ERROR };
    // Without `merge` the given fields replace the stored ones: {a: 1} followed by {b: 2} leaves
    // only b, while with `merge` both remain.
    const staged = runStaging.stageRecord(task, collection, key, fields, { merge });
    // A store that has no scope to write to answers with nothing. That becomes an `error` value
    // instead of a throw, so the agent can read it as a result.
    if (!staged) return { error: 'Could not stage record — no active scope (missing runId/sessionId)' };
    return { ...staged, collection };
  },
});

export const queryRecords = defineTool({
  name: 'query_records',
  description:
    'Read the records that were staged in this run or chat, each as {id, key, fields, status}, with `total` and `hasMore`. To count or group them, or to go through more than a page, use fold_records.',
  input: z.object({
    collection: requiredText,
    where: whereSchema.optional(),
    select,
    limit: number.optional().describe(`Default ${DEFAULT_PAGE_ROWS}, at most ${MAX_PAGE_ROWS}`),
    offset: number.optional(),
    orderBy: textOrEmpty,
    orderDir: oneOfOrNone(['asc', 'desc']),
  }),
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
  run: ({ collection, ...query }, { task }) =>
    withFilter(query.where, (where) => {
      // `query` still holds the `where` as it was given, so the one from withFilter has to come
      // after the spread to win.
      const { rows, total, hasMore } = runStaging.queryRecordsPage(task, collection, { ...query, where });
      // `count` is the size of this page and `total` comes from the store: with five records and a
      // limit of 2, the first page has count 2, total 5 and hasMore true.
      return { records: rows, count: rows.length, collection, total, hasMore };
    }),
});

export const foldRecords = defineTool({
  name: 'fold_records',
  description: `Count, group, deduplicate or rank staged records with JavaScript, without reading them yourself. As in run_code, the code is a function body with \`utils\` in scope; \`args.records\` holds the rows {id, key, fields, status}, at most ${MAX_FOLD_ROWS}. Return an aggregate or a list of ids, under ${MAX_FOLD_OUTPUT_CHARS} characters.`,
  input: z.object({
    collection: requiredText,
    code: requiredText.describe('Must return its result'),
    where: whereSchema.optional(),
    select,
  }),
  outputSchema: z.object({
    output: z.unknown().optional(),
    recordsRead: countSchema,
    total: countSchema,
    truncatedInput: z.boolean(),
    durationMs: z.number().nonnegative(),
  }),
  mockResponse: { output: { count: 2 }, recordsRead: 2, total: 2, truncatedInput: false, durationMs: 3 },
  ...reading,
  complianceLevel: 'complete',
  userOnlyInputs: [],
  requiredInputSources: { collection: 'derived', code: 'derived' },
  run: ({ collection, code, ...given }, { task }) =>
    withFilter(given.where, (where) => {
      const query = { where, select: given.select, limit: MAX_PAGE_ROWS };
      const records: StagedRecord[] = [];
      // The offset is the number of rows gathered so far, so pages join without gap or overlap
      // whatever their size. The return is the only way out of the loop, which therefore depends
      // on `hasMore` turning false when the rows run out.
      for (;;) {
        const page = runStaging.queryRecordsPage(task, collection, { ...query, offset: records.length });
        records.push(...page.rows);
        if (!page.hasMore || records.length >= MAX_FOLD_ROWS) return fold(code, records, page.total);
      }
    }),
});

/**
 * Runs the code over the gathered rows, then measures what it returned. The counters accompany
 * errors as well, so the agent can tell how much input a failed attempt had.
 */
async function fold(code: string, records: StagedRecord[], total: number) {
  const answer = await runInSandbox(code, { records });
  const { durationMs } = answer;
  // 5000 rows read against a total of 7000 gives truncatedInput true: the aggregate then covers
  // only the part that was read.
  const counters = { recordsRead: records.length, total, truncatedInput: records.length < total, durationMs };
  if (!answer.ok) return { error: answer.error, ...counters };
  // JSON.stringify gives undefined for undefined, and taking `length` from that would throw. Code
  // that returns nothing is therefore measured as null, which is 4 characters.
  const { length } = JSON.stringify(answer.result ?? null);
  // A result of exactly the limit passes. A longer one is refused whole, not cut, so that no
  // partial aggregate is taken for a full one.
  if (length <= MAX_FOLD_OUTPUT_CHARS) return { output: answer.result, ...counters };
  return {
    error: `fold_records returned ${length} chars, over the ${MAX_FOLD_OUTPUT_CHARS} limit. Return an aggregate (count, group totals, a ranked list of ids) rather than the records themselves — the point of folding is that the collection stays in the store. To read specific rows afterwards, call query_records with a \`where\` on the ids you returned.`,
    ...counters,
  };
}

export const listCollections = defineTool({
  name: 'list_collections',
  description:
    'List the collections of records staged in this run or chat, the latest first, with their size and fields. Look here before you fetch anything again.',
  input: z.object({}),
  outputSchema: z.object({ collections: recordListSchema, evidenceCount: countSchema }),
  ...reading,
  // The inventory is returned as the store gives it, so it must already have the shape of the
  // output schema, with `collections` and `evidenceCount`.
  run: (_, { task }) => runStaging.getStagedInventory(task),
});
