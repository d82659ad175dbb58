/*
 * Lets an agent put a record of a pack on Home as a card, or update the card that is there. The
 * input is parsed first, with the key turned into text, then the record type is checked in three
 * steps, and only then is the card written. A refusal is returned as an error value instead of
 * being thrown, so that the model can read it and correct its call.
 */
import { z } from 'zod';
import { upsertRecordFeedItem } from '#main/feed/index.ts';
import { getPackRecordType, isKnownPackRecordType } from '#shared/packs/index.ts';
import { keyAsText } from '../records/recordInputs.ts';
import { defineTool } from '../registry/defineTool.ts';
import { anyObject, requiredText } from '../support/parseInput.ts';

/**
 * isNew is false when the key led to a card that was there already.
 */
const emitPackRecordOutputSchema = z.object({ id: z.string(), isNew: z.boolean(), recordType: z.string() });

export const emitPackRecord = defineTool({
  name: 'emit_pack_record',
  description:
    'Show a record of a solution pack, such as a tender, as a card on Home, which stays until the owner archives it. For records that this run still works with use stage_record.',
  input: z.object({
    packId: requiredText.describe('Such as "federal-rfp"'),
    recordType: requiredText.describe('Such as "rfp_opportunity"'),
    title: requiredText,
    // A key that is a number must not make a new card in every run.
    dedupKey: z
      .preprocess(keyAsText, z.string().trim())
      .optional()
      .describe('The same for this record in every run, so that its card is updated'),
    payload: anyObject.describe('Its fields, such as agency and deadline'),
  }),
  sideEffects: 'internal_write',
  permissionCategory: 'write_artifacts',
  reliability: 'idempotent_write',
  parallelSafe: true,
  complianceLevel: 'complete',
  userOnlyInputs: [],
  requiredInputSources: {
    packId: 'static',
    recordType: 'static',
    title: 'derived',
    dedupKey: 'derived',
    payload: 'record_map',
  },
  outputSchema: emitPackRecordOutputSchema,
  mockResponse: { id: 'rec_mock', isNew: true, recordType: 'rfp_opportunity' },
  // The checks stand before the write, so a refused record leaves no card behind.
  run({ recordType, title, dedupKey = '', payload }, { workspaceId, task }) {
    // This type has its own message before the general checks, because the model is to learn which
    // tool to use instead.
    if (recordType === 'room_result') return { error: 'Use publish_room_result for validated room results.' };
    if (!isKnownPackRecordType(recordType)) {
      return { error: `Unknown recordType "${recordType}" — register it in src/shared/pack-records first` };
    }
    // Their payload is the stored state of a review or a question, which a model may not write over.
    if (getPackRecordType(recordType)?.contributingPackIds.length === 0) {
      // The type is known here, but its list of contributing packs is empty.
      return { error: `Records of the type "${recordType}" are written by Tavrin itself, not by a pack.` };
    }
    // A task may have no run; the card then holds null.
    const runId = task.runId ?? null;
    const card = upsertRecordFeedItem({ workspaceId, recordType, title, dedupKey, payload, runId });
    // The card brings id and isNew, and the type completes the output schema. Without a card, the
    // answer is an error as well.
    return card ? { ...card, recordType } : { error: `Unknown recordType "${recordType}"` };
  },
});
