/*
 * Two agent tools keep a memory of item keys, one per named stream: marking records keys as met,
 * and filtering returns the items whose keys are not recorded. Marking goes through meetKey;
 * filtering asks findSeen or, when fields are watched for change, findNewOrChanged. Both turn down
 * a stream name that reservedStreamError objects to before they look at any item. Because
 * filtering records no key, an item keeps coming back until something marks it. What filtering
 * does write is the number of items it let through, added to the metrics of the run.
 */
import { eq } from 'drizzle-orm';
import { z } from 'zod';
import type { AgentTask } from '#main/contracts/agents.ts';
import { rfpCandidates } from '#main/contracts/rfpCandidates.ts';
import { getDb, workflowRuns } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import { isRecord } from '#shared/isRecord.ts';
import { defineTool } from '../registry/defineTool.ts';
import { anyObject, requiredText, textOrEmpty } from '../support/parseInput.ts';
import { REHEARSES_ITSELF } from '../support/rehearsesItself.ts';
import { countSchema, INCOGNITO_ERROR, itemList, keyAsText, recordListSchema } from './recordInputs.ts';
import { findSeen, meetKey, reservedStreamError } from './seenItems.ts';
import { findNewOrChanged, plannedChangesIn } from './watchedItems.ts';

const log = createLogger('seen-items');

/**
 * Object.hasOwn keeps inherited names out, so a keyField of "constructor" finds nothing on a plain
 * item. An empty string means "no key", and the filters below rely on its being falsy.
 */
const keyOf = (item: unknown, keyField: string): string =>
  isRecord(item) && Object.hasOwn(item, keyField) ? keyAsText(item[keyField]) : '';

/** Answers how many have a key, and how many of those are new in the stream. */
export function markItemsSeen(
  task: Pick<AgentTask, 'workspaceId' | 'runMode'>,
  { stream, keyField, items }: { stream: string; keyField: string; items: readonly unknown[] },
): { markedCount: number; newCount: number } {
  // Items that are not records or have no key are left out of both counts. Of three items, one
  // without a key and one met before, markedCount is 2 and newCount is 1.
  const keyed = items.filter(isRecord).filter((item) => keyOf(item, keyField));
  // The filter runs for its effect as well as its answer: meetKey is called for every keyed item
  // in list order, and a truthy answer counts the item as new. The callback must stay synchronous,
  // since its array is used right away.
  const fresh = getDb().transaction(() =>
    keyed.filter((item) => meetKey(task, stream, keyOf(item, keyField), item)),
  );
  return { markedCount: keyed.length, newCount: fresh.length };
}

export const markSeen = defineTool({
  name: 'mark_seen',
  description:
    'Mark items as seen, so that filter_unseen leaves them out in later runs: one by its `key`, or many by `items` and `keyField`.',
  input: z.object({
    stream: requiredText.describe('Such as "rfp:federal"'),
    key: z.preprocess(keyAsText, z.string()).optional(),
    payload: anyObject.optional(),
    items: itemList.optional(),
    keyField: textOrEmpty.describe('The field with the key of each item, such as "url"'),
  }),
  mockResponse: REHEARSES_ITSELF,
  sideEffects: 'internal_write',
  permissionCategory: 'write_artifacts',
  reliability: 'idempotent_write',
  parallelSafe: true,
  userOnlyInputs: [],
  run({ stream, key, payload, items: given, keyField }, { task }) {
    // An incognito task is refused whatever its stream, so neither mode writes anything for it.
    const error = task.incognito ? INCOGNITO_ERROR : reservedStreamError(stream);
    if (error) return { error };

    // `items` decides the mode, and `key` is ignored beside it. An empty array is truthy and so
    // takes the batch path, where it answers with two zero counts.
    if (!given) {
      if (!key) return { error: 'key is required in scalar mode' };
      const firstSeen = meetKey(task, stream, key, payload);
      return { marked: true, firstSeen };
    }
    // Without the field name no key would be found, and the call would report success with nothing
    // marked.
    if (!keyField)
      return { error: 'batch mode requires keyField (the record field that holds the unique key)' };
    return { marked: true, batch: true, ...markItemsSeen(task, { stream, keyField, items: given }) };
  },
});

export const filterUnseen = defineTool({
  name: 'filter_unseen',
  description:
    'Filter a list down to the items that earlier runs have not marked as seen. It marks nothing itself: mark_seen and finalize_records do.',
  input: z.object({
    stream: requiredText.describe('Such as "rfp:federal"'),
    items: itemList,
    keyField: requiredText.describe(
      'The field with the key of each item, such as "noticeId"; not what may change, such as a price',
    ),
    changesIn: z
      .array(z.string())
      .optional()
      .describe(
        'Fields whose changed value lets a seen item through again, with the earlier one in `before`, such as ["price"]. It must have been marked by `items`',
      ),
  }),
  outputSchema: z.object({ unseen: recordListSchema, seenCount: countSchema, totalCount: countSchema }),
  mockResponse: { unseen: [{ noticeId: 'SOL-1', title: 'Sample opportunity' }], seenCount: 2, totalCount: 3 },
  sideEffects: 'internal_read',
  permissionCategory: 'read_artifacts',
  reliability: 'idempotent_read',
  parallelSafe: true,
  preserveFullResult: true,
  userOnlyInputs: [],
  requiredInputSources: { stream: 'static', items: 'upstream', keyField: 'static' },
  run({ stream, items: given, keyField, changesIn }, { workspaceId, task, isStepTest }) {
    const error = reservedStreamError(stream);
    if (error) return { error };
    // The list from a matching step of the plan takes precedence over the argument. An empty list
    // selects the plain lookup below.
    const watched = plannedChangesIn(task, stream) ?? changesIn ?? [];

    // A scan assesses each of its candidates anew, so the stream is not asked.
    const candidates = given.flatMap(
      (item) => rfpCandidates.resolve(task, keyOf(item, keyField), isRecord(item) ? item : {}) ?? [],
    );
    if (candidates.length > 0) {
      // One record is kept for each key. For the keys a, b, a the Map holds two entries: a stays
      // in first place but has the fields of the third candidate.
      const unseen = [...new Map(candidates.map(({ key, fields }) => [key, fields])).values()];
      writeRunMetric(task.runId, unseen.length);
      return { unseen, seenCount: 0, totalCount: given.length };
    }

    // An item without a key passes: a wrong `keyField` must not make all that is new look seen.
    const keys = given.map((item) => keyOf(item, keyField)).filter(Boolean);
    // When changes are watched and not one key is found, the call fails with the names of the
    // expected fields. A single keyed item is enough to go on, and an empty list or a step test is
    // let through.
    if (watched.length > 0 && given.length > 0 && keys.length === 0 && !isStepTest) {
      const fields = [keyField, ...watched].join(', ');
      return {
        error: `No item has a "${keyField}". Give one item for each record, with these fields: ${fields}`,
      };
    }
    const nameOf = (item: unknown) => keyOf(item, keyField);
    // Undefined is the switch to findNewOrChanged, which needs the stored fields and calls
    // findSeen itself.
    const seen = watched.length > 0 ? undefined : findSeen(workspaceId, stream, keys);
    // Two new items with the same key both pass the plain lookup. The watched path instead drops
    // an exact repeat and numbers a differing namesake, as in "k (2)".
    const unseen = seen
      ? given.filter((item) => !seen.has(nameOf(item)))
      : findNewOrChanged(given.filter(isRecord), { workspaceId, stream, keyField, nameOf, watched });
    writeRunMetric(task.runId, unseen.length);
    return { unseen, seenCount: given.length - unseen.length, totalCount: given.length };
  },
});

/** Tells a schedule whether its run has found anything new. */
function writeRunMetric(runId: string | undefined, delta: number): void {
  if (!runId) return;
  // Counting must not cost the caller its result, so an error here is logged and the filter still
  // answers.
  try {
    const isRun = eq(workflowRuns.id, runId);
    const run = getDb().select({ metrics: workflowRuns.runMetrics }).from(workflowRuns).where(isRun).get();
    if (!run) return;
    // The spread keeps the other metrics, and the count is added to, not set: two calls that pass
    // 3 and 2 items leave 5. There is no await between read and write, so no other call in this
    // process can come between them.
    const runMetrics = { ...run.metrics, unseenCount: (run.metrics?.unseenCount ?? 0) + delta };
    getDb().update(workflowRuns).set({ runMetrics }).where(isRun).run();
  } catch (err) {
    log.warn({ err, runId }, 'The new items of a run could not be counted (non-fatal)');
  }
}
