import { z } from 'zod';
import { upsertRecordFeedItem } from '#main/feed/index.ts';
import { isRecord } from '#shared/isRecord.ts';
import { getPackRecordType, isKnownPackRecordType } from '#shared/packs/index.ts';
import type { ToolDefinition } from '../registry/toolDefinition.ts';
import { trimmedText } from '../support/inputText.ts';

const emitPackRecordOutputSchema = z.object({ id: z.string(), isNew: z.boolean(), recordType: z.string() });

export const emitPackRecord: ToolDefinition = {
  name: 'emit_pack_record',
  description:
    'Keep a record of a solution pack, such as an RFP opportunity, for the user to browse: it becomes a card on Home and stays until it is archived. Call it once for each record. Pass a stable dedupKey, such as a solicitation number, so that the same record updates its card instead of making a second one. For the working buffer of this run use stage_record, not this tool.',
  inputSchema: {
    type: 'object',
    properties: {
      packId: { type: 'string', description: 'The emitting solution pack, such as "federal-rfp"' },
      recordType: { type: 'string', description: 'A registered record type, such as "rfp_opportunity"' },
      title: { type: 'string', description: 'The short title on the card' },
      dedupKey: { type: 'string', description: 'The same for this record in every run' },
      payload: { type: 'object', description: 'The fields of the record: agency, deadline, score and so on' },
    },
    required: ['packId', 'recordType', 'title', 'payload'],
  },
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
  async execute(input, { workspaceId, task }) {
    const { payload } = input;
    const recordType = trimmedText(input.recordType);
    const title = trimmedText(input.title);
    if (!trimmedText(input.packId)) return { error: 'packId is required' };
    if (recordType === 'room_result') return { error: 'Use publish_room_result for validated room results.' };
    if (!recordType) return { error: 'recordType is required' };
    if (!isKnownPackRecordType(recordType)) {
      return { error: `Unknown recordType "${recordType}" — register it in src/shared/pack-records first` };
    }
    // Their payload is the stored state of a review or a question, which a model may not write over.
    if (getPackRecordType(recordType)?.contributingPackIds.length === 0) {
      return { error: `Records of the type "${recordType}" are written by Tavrin itself, not by a pack.` };
    }
    if (!title) return { error: 'title is required' };
    if (!isRecord(payload)) return { error: 'payload must be an object' };

    // A key that is a number must not make a new card in every run.
    const dedupKey =
      typeof input.dedupKey === 'number' ? String(input.dedupKey) : trimmedText(input.dedupKey);
    const runId = task.runId ?? null;
    const card = upsertRecordFeedItem({ workspaceId, recordType, title, dedupKey, payload, runId });
    return card ? { ...card, recordType } : { error: `Unknown recordType "${recordType}"` };
  },
};
