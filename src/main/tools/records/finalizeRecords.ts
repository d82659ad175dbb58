/*
 * Marks staged records as final and, on request, promotes their keys to a seen stream and
 * publishes them as cards. The tool and finalizeSelection both lead to finalize, which refuses bad
 * targets first and then takes one of two ways: a selection by ids or predicate, or one page of
 * assessed RFP candidates. Both ways end in runStaging.finalizeRecords, whose rows go on to
 * publish if cards are wanted.
 */
import { z } from 'zod';
import { RFP_COLLECTION, rfpCandidates } from '#main/contracts/rfpCandidates.ts';
import { getDb } from '#main/db/index.ts';
import { upsertRecordFeedItem } from '#main/feed/index.ts';
import { isKnownPackRecordType, validatePackRecordPayload } from '#shared/packs/index.ts';
import { defineTool } from '../registry/defineTool.ts';
import type { ToolExecutionContext, ToolInput } from '../registry/toolDefinition.ts';
import { number, optionalText, orNull, parseInput, requiredText, textsOrOne } from '../support/parseInput.ts';
import { REHEARSES_ITSELF } from '../support/rehearsesItself.ts';
import { countSchema, whereSchema, withFilter } from './recordInputs.ts';
import { runStaging, type FinalizedRecord } from './runStaging.ts';
import { reservedStreamError } from './seenItems.ts';

type Task = ToolExecutionContext['task'];

/**
 * Kept apart from the selection because these are set by the calling code; the model cannot pass
 * them.
 */
interface ManagedPass {
  signal?: AbortSignal | undefined;
  /** Publishes what has been assessed, and assesses nothing. */
  managedRfpPublicationOnly?: boolean;
}

const EmitAsSchema = z.object({
  packId: requiredText.describe('Such as "federal-rfp"'),
  recordType: requiredText.describe('Such as "rfp_opportunity"'),
  titleField: optionalText.describe('The field that titles the card (default "title")'),
});

const SelectionSchema = z.object({
  collection: requiredText,
  ids: orNull(textsOrOne).describe('Ids or keys'),
  minScore: orNull(number),
  scoreField: optionalText.describe('Default "score"'),
  where: orNull(whereSchema),
  after: optionalText.describe('In an RFP scan: the `nextCursor` of the call before, until it is null'),
  promoteToSeenStream: optionalText.describe('Such as "rfp:federal"'),
  emitAs: orNull(EmitAsSchema),
});
type Selection = z.infer<typeof SelectionSchema>;

const ResultSchema = z.object({
  finalized: countSchema,
  promoted: countSchema,
  // Only with `emitAs`: a run's check reads from their presence that cards were meant to be published.
  emitted: countSchema.optional(),
  skipped: countSchema.optional(),
  collection: z.string(),
  // Only for the candidates of a scan.
  nextCursor: z.string().nullish(),
  pageIncomplete: z.boolean().optional(),
  incomplete: z.boolean().optional(),
});

export type FinalizeResult = z.infer<typeof ResultSchema>;

const NO_SELECTION =
  'Say which records to finalize: pass ids, or a predicate (where and/or minScore). An empty where, {}, selects the whole collection.';

export const finalizeRecords = defineTool({
  name: 'finalize_records',
  description:
    'Mark staged records as final: those in `ids`, or every one that passes `minScore` and `where`, such as {"verified": true}. With `promoteToSeenStream` later runs skip them; with `emitAs` each becomes a card on Home, its staged fields being the payload. Doing it again changes nothing.',
  input: SelectionSchema,
  outputSchema: ResultSchema,
  mockResponse: REHEARSES_ITSELF,
  sideEffects: 'internal_write',
  permissionCategory: 'write_artifacts',
  reliability: 'idempotent_write',
  parallelSafe: false,
  userOnlyInputs: [],
  // The publication-only switch is not set here, so a model's call may have candidates assessed.
  run: (selection, { task, signal }) => finalize(selection, task, { signal }),
});

/** For a selection that a plan or a pack has written down. */
export async function finalizeSelection(
  input: ToolInput,
  task: Task,
  pass: ManagedPass,
): Promise<FinalizeResult | { error: string }> {
  // Written inputs have not been through the tool's own check, so the same schema reads them here.
  // A mismatch is returned as an error.
  const { data, error } = parseInput(SelectionSchema, input);
  return data ? finalize(data, task, pass) : { error };
}

async function finalize(
  data: Selection,
  task: Task,
  pass: ManagedPass,
): Promise<FinalizeResult | { error: string }> {
  const { collection, ids, minScore, emitAs } = data;
  const stream = data.promoteToSeenStream ?? undefined;
  // Both targets are checked before a record is touched, so a refused call leaves nothing half
  // done.
  const refusal = (stream && reservedStreamError(stream)) || (emitAs && recordTypeError(emitAs.recordType));
  if (refusal) return { error: refusal };
  // From here on `after` has no effect: only the candidates of a scan are paged.
  if (collection === RFP_COLLECTION && rfpCandidates.isAssessed(task))
    return finalizeCandidates(data, task, pass);

  return withFilter(data.where, (where) => {
    // An empty `where` is a predicate too and selects the whole collection. A lone empty `ids` is
    // no predicate, but it is a selection, of nothing.
    const hasPredicate = where !== undefined || minScore !== undefined;
    if (!ids && !hasPredicate) return { error: NO_SELECTION };
    const predicate = { where, minScore, scoreField: data.scoreField ?? undefined };
    // Beside a predicate, an empty list is a model's way to leave the ids out.
    const selected = hasPredicate
      ? runStaging.selectRecordIds(task, collection, { ...predicate, among: ids?.length ? ids : undefined })
      : (ids ?? []);
    // With `emitAs` the stream is held back, because publish promotes each key together with its
    // card. Passed here, it would also mark records whose card is then refused.
    const { rows, ...counts } = runStaging.finalizeRecords(
      task,
      collection,
      selected,
      emitAs ? undefined : stream,
    );
    // The spread of publish comes after the counts, so its `promoted` replaces the one from
    // finalizing.
    return { ...counts, ...(emitAs && publish(rows, emitAs, stream, task)), collection };
  });
}

/** One page of a scan's candidates. Their assessment selects them, whatever ids or predicate were given. */
async function finalizeCandidates(
  { collection, after, emitAs, promoteToSeenStream }: Selection,
  task: Task,
  { signal, managedRfpPublicationOnly: publicationOnly }: ManagedPass,
): Promise<FinalizeResult> {
  const context = { workspaceId: task.workspaceId, task, signal };
  const page = await rfpCandidates.assessPage(context, { after: after ?? undefined, publicationOnly });
  // A page may hold no qualified candidate; its cursor is still returned, so that the caller can
  // go on.
  const keys = page.records.filter(({ status }) => status === 'qualified').map(({ key }) => key);
  // Candidates come from the assessment, so they are staged first: finalizing works on staged
  // records.
  for (const key of keys) runStaging.stageRecord(task, collection, key, { canonicalKey: key });
  const stream = promoteToSeenStream ?? undefined;
  const { rows, ...counts } = runStaging.finalizeRecords(task, collection, keys, emitAs ? undefined : stream);
  // The card carries the confirmed deadline, which may be later than the listed one.
  const confirmed = rows.map((row) => ({ ...row, fields: { ...row.fields, responseDeadline: null } }));
  // `pageIncomplete` speaks of this page, `incomplete` of the whole scan. A finished page with a
  // cursor to the next gives false and true.
  return {
    ...counts,
    ...(emitAs && publish(confirmed, emitAs, stream, task)),
    collection,
    nextCursor: page.nextCursor,
    pageIncomplete: page.incomplete,
    incomplete: page.incomplete || page.nextCursor !== null,
  };
}

/**
 * `room_result` is turned away before the lookup, so it is refused even if the packs know it.
 */
function recordTypeError(recordType: string): string | undefined {
  if (recordType === 'room_result') return 'Use publish_room_result for validated room results.';
  return isKnownPackRecordType(recordType) ? undefined : `Unknown recordType "${recordType}"`;
}

/** A key counts as seen only together with its card: what the owner was never shown must be offered again. */
function publish(
  rows: readonly FinalizedRecord[],
  { recordType, titleField }: z.infer<typeof EmitAsSchema>,
  stream: string | undefined,
  task: Task,
): Required<Pick<FinalizeResult, 'promoted' | 'emitted' | 'skipped'>> {
  const { workspaceId, runId = null, playbookId, runMode } = task;
  let promoted = 0;
  let emitted = 0;
  for (const { keyOriginal: dedupKey, fields: payload } of rows) {
    const title = payload[titleField ?? 'title'];
    // Such a row gets no card and its key is not promoted, though it has already been marked
    // final. Of 5 rows with one lacking a title, 4 are emitted and 1 is skipped.
    if (typeof title !== 'string' || !validatePackRecordPayload(recordType, title, payload).ok) continue;
    // In one transaction, a failure of either write undoes both, so no key is seen without its
    // card.
    promoted += getDb().transaction(() => {
      // A rehearsal writes no card, but the row still counts as emitted, so its result has the
      // same form as that of a real run.
      if (runMode !== 'rehearsal')
        upsertRecordFeedItem({ workspaceId, recordType, title, dedupKey, payload, runId, playbookId });
      return runStaging.promoteSeenKeys(task, stream, [{ keyOriginal: dedupKey, fields: payload }]);
    });
    // Reached only after the transaction went through; an error in it leaves the loop, and rows
    // before this one stay published.
    emitted++;
  }
  return { promoted, emitted, skipped: rows.length - emitted };
}
