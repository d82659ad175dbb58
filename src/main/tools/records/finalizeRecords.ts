import { z } from 'zod';
import { RFP_COLLECTION, rfpCandidates } from '#main/contracts/rfpCandidates.ts';
import { getDb } from '#main/db/index.ts';
import { upsertRecordFeedItem } from '#main/feed/index.ts';
import { isKnownPackRecordType, validatePackRecordPayload } from '#shared/packs/index.ts';
import type { ToolDefinition, ToolExecutionContext, ToolInput } from '../registry/toolDefinition.ts';
import { optionalText, parseInput, requiredText } from '../support/parseInput.ts';
import { countSchema, whereProperty, withFilter } from './recordInputs.ts';
import { runStaging, type FinalizedRecord } from './runStaging.ts';
import { reservedStreamError } from './seenItems.ts';

type Task = ToolExecutionContext['task'];

interface ManagedPass {
  signal?: AbortSignal | undefined;
  /** Publishes what has been assessed, and assesses nothing. */
  managedRfpPublicationOnly?: boolean;
}

const EmitAsSchema = z.object({ packId: requiredText, recordType: requiredText, titleField: optionalText });

const InputSchema = z.object({
  collection: requiredText,
  ids: z.array(z.string()).nullish(),
  after: optionalText,
  minScore: z
    .union([z.number(), requiredText.pipe(z.coerce.number<string>())], { error: 'must be a number' })
    .nullish(),
  scoreField: optionalText,
  promoteToSeenStream: optionalText,
  emitAs: EmitAsSchema.nullish(),
});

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

export const finalizeRecords: ToolDefinition = {
  name: 'finalize_records',
  description: `Mark staged records as finalized.
Select the rows either by explicit \`ids\` or by a predicate (\`where\` filters and/or \`minScore\`), so that code, not you, selects every passing row. Example: {minScore: 70, where: {verified: true}}.
With \`promoteToSeenStream\`, each finalized key is marked in that seen-items stream, so that later runs skip it.
Pass \`emitAs\` {packId, recordType} to also publish each finalized record as a durable, browsable pack card whose payload is its staged fields.
Idempotent: finalizing and emitting again changes nothing.`,
  inputSchema: {
    type: 'object',
    properties: {
      collection: { type: 'string', description: 'The staged collection' },
      ids: {
        type: 'array',
        items: { type: 'string' },
        description: 'The ids or keys of the records to finalize. Leave it out when you use a predicate.',
      },
      minScore: { type: 'number', description: 'Select every record whose score is at least this' },
      scoreField: { type: 'string', description: 'The field that holds the score (default "score")' },
      where: whereProperty,
      after: {
        type: 'string',
        description: 'In an RFP scan: the `nextCursor` of the call before, until it is null',
      },
      promoteToSeenStream: { type: 'string', description: 'The seen stream, such as "rfp:federal"' },
      emitAs: {
        type: 'object',
        description: 'Publish each finalized record as a pack card',
        properties: {
          packId: { type: 'string', description: 'The solution pack, such as "federal-rfp"' },
          recordType: { type: 'string', description: 'A registered record type, such as "rfp_opportunity"' },
          titleField: { type: 'string', description: 'The field that titles the card (default "title")' },
        },
        required: ['packId', 'recordType'],
      },
    },
    required: ['collection'],
  },
  outputSchema: ResultSchema,
  mockResponse: { finalized: 3, promoted: 3, emitted: 3, skipped: 0, collection: 'opportunities' },
  sideEffects: 'internal_write',
  permissionCategory: 'write_artifacts',
  reliability: 'idempotent_write',
  parallelSafe: false,
  userOnlyInputs: [],
  execute: (input, { task, signal }) => finalizeSelection(input, task, { signal }),
};

export async function finalizeSelection(
  input: ToolInput,
  task: Task,
  pass: ManagedPass = {},
): Promise<FinalizeResult | { error: string }> {
  const { data, error } = parseInput(InputSchema, input);
  if (!data) return { error };
  const { collection, ids, emitAs } = data;
  const minScore = data.minScore ?? undefined;
  const stream = data.promoteToSeenStream ?? undefined;
  const refusal = (stream && reservedStreamError(stream)) || (emitAs && recordTypeError(emitAs.recordType));
  if (refusal) return { error: refusal };
  if (collection === RFP_COLLECTION && rfpCandidates.isAssessed(task))
    return finalizeCandidates(data, task, pass);

  return withFilter(input.where, (where) => {
    const hasPredicate = where !== undefined || minScore !== undefined;
    if (!ids && !hasPredicate) return { error: NO_SELECTION };
    const predicate = { where, minScore, scoreField: data.scoreField ?? undefined };
    // Beside a predicate, an empty list is a model's way to leave the ids out.
    const selected = hasPredicate
      ? runStaging.selectRecordIds(task, collection, { ...predicate, among: ids?.length ? ids : undefined })
      : (ids ?? []);
    const { rows, ...counts } = runStaging.finalizeRecords(
      task,
      collection,
      selected,
      emitAs ? undefined : stream,
    );
    return { ...counts, ...(emitAs && publish(rows, emitAs, stream, task)), collection };
  });
}

/** One page of a scan's candidates. Their assessment selects them, whatever ids or predicate were given. */
async function finalizeCandidates(
  { collection, after, emitAs, promoteToSeenStream }: z.infer<typeof InputSchema>,
  task: Task,
  { signal, managedRfpPublicationOnly: publicationOnly }: ManagedPass,
): Promise<FinalizeResult> {
  const context = { workspaceId: task.workspaceId, task, signal };
  const page = await rfpCandidates.assessPage(context, { after: after ?? undefined, publicationOnly });
  const keys = page.records.filter(({ status }) => status === 'qualified').map(({ key }) => key);
  for (const key of keys) runStaging.stageRecord(task, collection, key, { canonicalKey: key });
  const stream = promoteToSeenStream ?? undefined;
  const { rows, ...counts } = runStaging.finalizeRecords(task, collection, keys, emitAs ? undefined : stream);
  // The card carries the confirmed deadline, which may be later than the listed one.
  const confirmed = rows.map((row) => ({ ...row, fields: { ...row.fields, responseDeadline: null } }));
  return {
    ...counts,
    ...(emitAs && publish(confirmed, emitAs, stream, task)),
    collection,
    nextCursor: page.nextCursor,
    pageIncomplete: page.incomplete,
    incomplete: page.incomplete || page.nextCursor !== null,
  };
}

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
  const { workspaceId, runId = null, playbookId } = task;
  let promoted = 0;
  let emitted = 0;
  for (const { keyOriginal: dedupKey, fields: payload } of rows) {
    const title = payload[titleField ?? 'title'];
    if (typeof title !== 'string' || !validatePackRecordPayload(recordType, title, payload).ok) continue;
    promoted += getDb().transaction(() => {
      upsertRecordFeedItem({ workspaceId, recordType, title, dedupKey, payload, runId, playbookId });
      return runStaging.promoteSeenKeys(task, stream, [dedupKey]);
    });
    emitted++;
  }
  return { promoted, emitted, skipped: rows.length - emitted };
}
