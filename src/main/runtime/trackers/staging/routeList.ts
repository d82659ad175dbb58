/*
 * Turns a fetched answer into stored records and a short handle that tells the model how to read
 * them. `routeList` finds the list, settles a key for each record, joins what the answer says of
 * it elsewhere and stages it all in one transaction. Undefined means that nothing was kept, and
 * the caller then leaves the answer alone.
 */
import type { AgentTask } from '#main/contracts/agents.ts';
import { getDb } from '#main/db/index.ts';
import { runStaging, type ToolDefinition } from '#main/tools/index.ts';
import { isRecord } from '#shared/isRecord.ts';
import { deriveQueryClass } from '../repeats/deriveQueryClass.ts';
import { keyText, recordKey, recordKeyField, stagedCollectionName } from './recordKeys.ts';
import { NOT_FOUND_HINT, type StageOutcome } from './stageOutcome.ts';

type Item = Record<string, unknown>;

export const MAX_STAGE_PER_CALL = 500;
const PREVIEW_ROWS = 5;
const PREVIEW_SNIPPET_CHARS = 160;

const RECORD_LIST_FIELDS = [
  'records',
  'results',
  'hits',
  'items',
  'opportunities',
  'messages',
  'events',
  'files',
  'entries',
  'rows',
  'data',
];
const PREVIEW_FIELDS = ['title', 'name', 'url', 'link', 'id', 'noticeId'];
const MAX_PREVIEW_FIELDS = 3;

const isScalar = (value: unknown): boolean => ['string', 'number', 'boolean'].includes(typeof value);

function findRecordList(
  result: unknown,
  { executionMode }: Pick<ToolDefinition, 'executionMode'>,
  declaredCollection?: string,
): { field: string; records: Item[] } | undefined {
  if (!isRecord(result)) return undefined;
  const sourceField = executionMode?.kind === 'per_item' ? executionMode.sourceField : undefined;
  // The order decides when several lists are present: the tool's own field, then the step's
  // collection, then the common names, so `results` wins over `data`. The set drops a name that
  // comes twice.
  for (const field of new Set([sourceField, declaredCollection, ...RECORD_LIST_FIELDS])) {
    const value = field === undefined ? undefined : result[field];
    // An empty array passes too, which lets `routeList` tell "nothing found" from "no list".
    if (field !== undefined && Array.isArray(value) && value.every(isRecord))
      return { field, records: value };
  }
  return undefined;
}

export const extractRecordList = (
  result: unknown,
  definition: Pick<ToolDefinition, 'executionMode'>,
  declaredCollection?: string,
): Item[] | undefined => findRecordList(result, definition, declaredCollection)?.records;

/** Enough of a record to recognise it. */
export function compactRow(item: Item): Item {
  // With title, url, id and noticeId present, the first three are shown. Other scalar fields step
  // in only if none of these is there.
  const named = PREVIEW_FIELDS.filter((field) => isScalar(item[field]));
  const all = Object.keys(item).filter((field) => isScalar(item[field]));
  const fields = (named.length > 0 ? named : all).slice(0, MAX_PREVIEW_FIELDS);
  const text = item.snippet ?? item.description ?? item.summary;
  return {
    ...Object.fromEntries(fields.map((field) => [field, item[field]])),
    ...(typeof text === 'string' && { snippet: text.slice(0, PREVIEW_SNIPPET_CHARS) }),
  };
}

/** What is told of each record apart from the list, by its key: the whole text of a notice, for example. */
const findByKey = (result: Item, keys: ReadonlySet<string>): [field: string, byKey: Item][] =>
  Object.entries(result).flatMap(([field, value]): [string, Item][] => {
    const named = isRecord(value) ? Object.keys(value) : [];
    // Every key has to belong to a record: for records n1 and n2, an object keyed n1 and n2
    // counts, but one stray key rules it out. Empty objects are excluded because `every` would
    // accept them.
    return isRecord(value) && named.length > 0 && named.every((key) => keys.has(key)) ? [[field, value]] : [];
  });

/** Saves the records of a result in the run's workbench. */
export function routeList(
  task: AgentTask,
  toolName: string,
  definition: ToolDefinition,
  input: unknown,
  result: unknown,
): StageOutcome | undefined {
  const target = task.stagingTarget;
  const list = findRecordList(result, definition, target?.collection);
  const [first] = list?.records ?? [];
  if (!list) return undefined;
  // This comes before the incognito check because an empty result writes nothing.
  if (!first) {
    const handle = { staged: { count: 0 }, hint: NOT_FOUND_HINT };
    return { route: 'empty', count: 0, handle, storedFields: [] };
  }
  // Staged records are written to disk, where nothing of an incognito chat may go.
  if (task.incognito) return undefined;

  const identityField = typeof target?.identityField === 'string' ? target.identityField : undefined;
  const collection = target?.collection ?? stagedCollectionName(toolName, deriveQueryClass(toolName, input));
  // Taken from the first record only and told to the model; the actual keys are worked out record
  // by record in `keyOf`.
  const keyField = identityField ?? recordKeyField(first, definition);
  // Of 620 records 500 are staged, and `truncated` then makes `withHandle` keep the hint.
  const kept = list.records.slice(0, MAX_STAGE_PER_CALL);
  const keyOf = (item: Item) =>
    (identityField === undefined ? undefined : keyText(item[identityField])) ?? recordKey(item, definition);
  // The keys of all records are used, not just of those kept; otherwise the texts of a list longer
  // than the limit would fail to match.
  const beside = findByKey(result as Item, new Set(list.records.map(keyOf)));
  // The filter does the writing, and its length counts the records that were accepted. One
  // transaction keeps a failure halfway from leaving part of the list.
  const count = getDb().transaction(
    () =>
      kept.filter((item) => {
        const key = keyOf(item);
        const more = beside.map(([field, byKey]) => [field, byKey[key]]);
        // Later entries win: a joined text replaces a field of the same name in the record, and
        // `stagedBy` replaces both.
        const fields = { ...item, ...Object.fromEntries(more), stagedBy: 'auto' };
        return runStaging.stageRecord(task, collection, key, fields) !== null;
      }).length,
  );
  if (count === 0) return undefined;
  // `storedFields` has the joined texts before the list because `withHandle` drops fields in this
  // order until the answer fits, so the records themselves go last.
  return {
    route: 'staged_records',
    collection,
    count,
    storedFields: [...beside.map(([field]) => field), list.field],
    handle: {
      staged: { collection, count, keyField },
      preview: kept.slice(0, PREVIEW_ROWS).map(compactRow),
      truncated: list.records.length > kept.length,
      hint:
        `${count} record(s) saved to collection "${collection}". Call query_records({ collection: "${collection}" }) ` +
        'to read them — URLs/IDs live in record.<field>, so re-read them rather than recalling from memory. ' +
        '"Not found" is a valid answer; never fabricate a value to fill a cell.',
    },
  };
}
