import { eq } from 'drizzle-orm';
import { z } from 'zod';
import { rfpCandidates } from '#main/contracts/rfpCandidates.ts';
import { getDb, workflowRuns } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import { isRecord } from '#shared/isRecord.ts';
import type { ToolDefinition } from '../registry/toolDefinition.ts';
import { trimmedText } from '../support/inputText.ts';
import { countSchema, INCOGNITO_ERROR, keyAsText, recordListSchema } from './recordInputs.ts';
import { findSeenKeys, reservedStreamError, upsertSeen } from './seenItems.ts';

const log = createLogger('seen-items');

const keyOf = (item: unknown, keyField: string): string =>
  isRecord(item) && Object.hasOwn(item, keyField) ? keyAsText(item[keyField]) : '';

export const markSeen: ToolDefinition = {
  name: 'mark_seen',
  description: `Mark items as seen in a dedup stream, so that a later filter_unseen skips them.
{stream, key, payload} marks one item; \`items\` with \`keyField\` marks a batch.
A compiled plan has a batch call after its delivery or artifact step, which closes the loop.`,
  inputSchema: {
    type: 'object',
    properties: {
      stream: { type: 'string', description: 'The name of the stream, such as "rfp:federal"' },
      key: { type: 'string', description: 'For one item: its unique key' },
      payload: { type: 'object', description: 'For one item: optional metadata' },
      items: { type: 'array', items: { type: 'object' }, description: 'For a batch: the records to mark' },
      keyField: {
        type: 'string',
        description: 'For a batch: the field of each record that holds its unique key, such as "url"',
      },
    },
    required: ['stream'],
  },
  sideEffects: 'internal_write',
  permissionCategory: 'write_artifacts',
  reliability: 'idempotent_write',
  parallelSafe: true,
  userOnlyInputs: [],
  async execute(input, { workspaceId, task }) {
    const { items, payload } = input;
    const stream = trimmedText(input.stream);
    if (!stream) return { error: 'stream is required' };
    const error = task.incognito ? INCOGNITO_ERROR : reservedStreamError(stream);
    if (error) return { error };

    if (!Array.isArray(items)) {
      const key = keyAsText(input.key);
      if (!key) return { error: 'key is required in scalar mode' };
      const firstSeen = upsertSeen(workspaceId, stream, key, isRecord(payload) ? payload : undefined);
      return { marked: true, firstSeen };
    }
    const keyField = trimmedText(input.keyField);
    if (!keyField)
      return { error: 'batch mode requires keyField (the record field that holds the unique key)' };
    const keyed = items.filter(isRecord).filter((item) => keyOf(item, keyField));
    const fresh = getDb().transaction(() =>
      keyed.filter((item) => upsertSeen(workspaceId, stream, keyOf(item, keyField), item)),
    );
    return { marked: true, batch: true, markedCount: keyed.length, newCount: fresh.length };
  },
};

export const filterUnseen: ToolDefinition = {
  name: 'filter_unseen',
  description:
    'Filter a list down to the items that a stream has not seen before, to skip what earlier runs have already processed. An item without the key field counts as unseen. Marks nothing: that is done by mark_seen or finalize_records.',
  inputSchema: {
    type: 'object',
    properties: {
      stream: { type: 'string', description: 'The stream to check against, such as "rfp:federal"' },
      items: {
        type: 'array',
        items: { type: 'object' },
        description: 'The items to filter: normally the list that the search or fetch step before gave',
      },
      keyField: {
        type: 'string',
        description: 'The field of each item that holds its unique key, such as "noticeId"',
      },
    },
    required: ['stream', 'items', 'keyField'],
  },
  outputSchema: z.object({ unseen: recordListSchema, seenCount: countSchema, totalCount: countSchema }),
  mockResponse: { unseen: [{ noticeId: 'SOL-1', title: 'Sample opportunity' }], seenCount: 2, totalCount: 3 },
  sideEffects: 'internal_read',
  permissionCategory: 'read_artifacts',
  reliability: 'idempotent_read',
  parallelSafe: true,
  preserveFullResult: true,
  userOnlyInputs: [],
  requiredInputSources: { stream: 'static', items: 'upstream', keyField: 'static' },
  async execute(input, { workspaceId, task }) {
    const { items } = input;
    const stream = trimmedText(input.stream);
    const keyField = trimmedText(input.keyField);
    const given = { stream, items: items !== undefined && items !== null, keyField };
    const missing = Object.entries(given).flatMap(([name, value]) => (value ? [] : name));
    if (missing.length > 0)
      return { error: `filter_unseen missing required input(s): ${missing.join(', ')}` };
    if (!Array.isArray(items)) return { error: 'items must be an array' };
    const error = reservedStreamError(stream);
    if (error) return { error };

    // A scan assesses each of its candidates anew, so the stream is not asked.
    const candidates = items.flatMap(
      (item) => rfpCandidates.resolve(task, keyOf(item, keyField), isRecord(item) ? item : {}) ?? [],
    );
    if (candidates.length > 0) {
      const unseen = [...new Map(candidates.map(({ key, fields }) => [key, fields])).values()];
      writeRunMetric(task.runId, unseen.length);
      return { unseen, seenCount: 0, totalCount: items.length };
    }

    // An item without a key passes: a wrong `keyField` must not make all that is new look seen.
    const keys = items.map((item) => keyOf(item, keyField)).filter(Boolean);
    const seen = findSeenKeys(workspaceId, stream, keys);
    const unseen = items.filter((item) => !seen.has(keyOf(item, keyField)));
    writeRunMetric(task.runId, unseen.length);
    return { unseen, seenCount: items.length - unseen.length, totalCount: items.length };
  },
};

/** Tells a schedule whether its run has found anything new. */
function writeRunMetric(runId: string | undefined, delta: number): void {
  if (!runId) return;
  try {
    const isRun = eq(workflowRuns.id, runId);
    const run = getDb().select({ metrics: workflowRuns.runMetrics }).from(workflowRuns).where(isRun).get();
    if (!run) return;
    const runMetrics = { ...run.metrics, unseenCount: (run.metrics?.unseenCount ?? 0) + delta };
    getDb().update(workflowRuns).set({ runMetrics }).where(isRun).run();
  } catch (err) {
    log.warn({ err, runId }, 'The new items of a run could not be counted (non-fatal)');
  }
}
