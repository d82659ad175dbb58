import { z } from 'zod';
import { RFP_COLLECTION, rfpCandidates } from '#main/contracts/rfpCandidates.ts';
import { getDb } from '#main/db/index.ts';
import { isRecord } from '#shared/isRecord.ts';
import { isConfirmedPastDeadline } from '#shared/packs/index.ts';
import { opportunityKey, rfpRecordToStagedFields } from '#shared/rfp/index.ts';
import { resolveScope } from '../evidence/resolveScope.ts';
import type { ToolDefinition } from '../registry/toolDefinition.ts';
import { trimmedText } from '../support/inputText.ts';
import { describeEmptyDigest, renderOpportunitiesDigest } from './opportunitiesDigest.ts';
import { countSchema, INCOGNITO_ERROR } from './recordInputs.ts';
import { runStaging } from './runStaging.ts';

const DEFAULT_COLLECTION = RFP_COLLECTION;

const collectionProperty = {
  type: 'string',
  description: `The staged collection (default "${DEFAULT_COLLECTION}")`,
};

export const stageOpportunities: ToolDefinition = {
  name: 'stage_opportunities',
  description: `Stage the opportunities that a search returned, all in one call. Pass its items unchanged: they are mapped onto the canonical opportunity fields in code, and those whose response deadline has passed are dropped.
Afterwards add your own judgment (score, rationale) to each with stage_record, using its returned key and merge: true.`,
  inputSchema: {
    type: 'object',
    properties: {
      items: { type: 'array', items: { type: 'object' }, description: 'The items as the search gave them' },
      collection: collectionProperty,
    },
    required: ['items'],
  },
  outputSchema: z.object({
    collection: z.string(),
    staged: countSchema,
    skipped: countSchema,
    skippedPastDeadline: countSchema.optional(),
    keys: z.array(z.string()),
  }),
  mockResponse: { collection: DEFAULT_COLLECTION, staged: 1, skipped: 0, keys: ['SOL-1'] },
  sideEffects: 'internal_write',
  sideEffectClass: 'write',
  permissionCategory: 'write_artifacts',
  reliability: 'idempotent_write',
  parallelSafe: true,
  complianceLevel: 'complete',
  userOnlyInputs: [],
  requiredInputSources: { items: 'upstream' },
  async execute({ items, ...input }, { task }) {
    if (!Array.isArray(items)) return { error: 'items must be an array' };
    if (task.incognito) return { error: INCOGNITO_ERROR };
    const collection = trimmedText(input.collection) || DEFAULT_COLLECTION;
    const keys = (collection === RFP_COLLECTION ? items : []).flatMap((item) => {
      const fields = isRecord(item) ? item : {};
      const key = trimmedText(fields.canonicalKey) || trimmedText(fields.externalId);
      return rfpCandidates.resolve(task, key, fields)?.key ?? [];
    });
    // The store fills in what the scan knows of its candidates.
    for (const key of keys) runStaging.stageRecord(task, collection, key, { canonicalKey: key });
    if (keys.length > 0) return { collection, staged: keys.length, skipped: 0, keys };

    const now = Date.now();
    const named = items.flatMap((item) => rfpRecordToStagedFields(item) ?? []);
    const open = named.filter(({ responseDeadline }) => !isConfirmedPastDeadline(responseDeadline, now));
    const isStaged = getDb().transaction(() =>
      open.every((fields) => runStaging.stageRecord(task, collection, opportunityKey(fields), fields)),
    );
    if (!isStaged) return { error: 'Could not stage — no active scope (missing runId/sessionId)' };
    return {
      collection,
      staged: open.length,
      skipped: items.length - named.length,
      ...(open.length < named.length && { skippedPastDeadline: named.length - open.length }),
      keys: open.map(opportunityKey),
    };
  },
};

const renderDigestOutputSchema = z.object({
  content: z.string(),
  count: countSchema,
  staged: countSchema,
  finalized: countSchema,
  pastDeadlineDropped: countSchema,
});

const SAMPLE = {
  score: 82,
  title: 'Sample opportunity',
  url: 'https://example.com/opportunity',
  naics: '334290',
  rationale: 'Strong fit',
};

export const renderDigest: ToolDefinition = {
  name: 'render_opportunities_digest',
  description: `Build the digest table in code from the finalized records, sorted by score, so that it can never diverge from the published cards.
It reads each record's staged fields, including the one-sentence \`rationale\` staged during scoring.
Returns \`content\`, a full Markdown document. Pass it to the output tool as a document artifact verbatim; never rebuild it by hand.`,
  inputSchema: {
    type: 'object',
    properties: {
      collection: collectionProperty,
      title: {
        type: 'string',
        description: 'The heading, such as a dated title (default "Opportunity Digest")',
      },
      rationaleField: {
        type: 'string',
        description: 'The field that says why a record fits (default "rationale")',
      },
    },
  },
  outputSchema: renderDigestOutputSchema,
  mockResponse: {
    content: renderOpportunitiesDigest([{ fields: SAMPLE }]),
    count: 1,
    staged: 1,
    finalized: 1,
    pastDeadlineDropped: 0,
  },
  sideEffects: 'internal_read',
  sideEffectClass: 'read',
  permissionCategory: 'read_artifacts',
  reliability: 'idempotent_read',
  parallelSafe: true,
  // The agent hands the document on, so it must see all of it.
  preserveFullResult: true,
  complianceLevel: 'complete',
  userOnlyInputs: [],
  async execute(input, { task }) {
    const collection = trimmedText(input.collection) || DEFAULT_COLLECTION;
    const scope = resolveScope(task);
    const now = Date.now();
    const finalized = scope ? runStaging.listFinalized(scope.scopeId, collection) : [];
    const open = finalized.filter(({ fields }) => !isConfirmedPastDeadline(fields.responseDeadline, now));
    const counts = {
      staged: runStaging.queryRecordsPage(task, collection, { limit: 1 }).total,
      finalized: finalized.length,
      pastDeadlineDropped: finalized.length - open.length,
    };
    const content = renderOpportunitiesDigest(open, {
      title: trimmedText(input.title),
      rationaleField: trimmedText(input.rationaleField),
      now,
      emptyReason: describeEmptyDigest({ collection, ...counts }),
    });
    return { content, count: open.length, ...counts };
  },
};
