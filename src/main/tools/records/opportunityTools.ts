/*
 * Brings found opportunities into staging and later renders the finalized ones. Items that match
 * known candidates are staged by key alone; failing that, the items' own fields are converted,
 * filtered by deadline and written together. Scoring and finalizing happen in between, through
 * other tools. Rendering reads the finalized records of the current scope, applies the deadline
 * check again and passes its counts on, so that an empty digest can give its reason.
 */
import { z } from 'zod';
import { RFP_COLLECTION, rfpCandidates } from '#main/contracts/rfpCandidates.ts';
import { getDb } from '#main/db/index.ts';
import { isRecord } from '#shared/isRecord.ts';
import { isConfirmedPastDeadline } from '#shared/packs/index.ts';
import { opportunityKey, rfpRecordToStagedFields } from '#shared/rfp/index.ts';
import { resolveScope } from '../evidence/resolveScope.ts';
import { defineTool } from '../registry/defineTool.ts';
import { trimmedText } from '../support/inputText.ts';
import { textOrEmpty } from '../support/parseInput.ts';
import { REHEARSES_ITSELF } from '../support/rehearsesItself.ts';
import { describeEmptyDigest, renderOpportunitiesDigest } from './opportunitiesDigest.ts';
import { countSchema, INCOGNITO_ERROR, itemList } from './recordInputs.ts';
import { runStaging } from './runStaging.ts';

const DEFAULT_COLLECTION = RFP_COLLECTION;

/**
 * A blank or omitted name becomes the default, so staging and rendering meet in the same
 * collection when the agent names none.
 */
const collectionName = textOrEmpty
  .transform((name) => name || DEFAULT_COLLECTION)
  .describe(`Default "${DEFAULT_COLLECTION}"`);

export const stageOpportunities = defineTool({
  name: 'stage_opportunities',
  description:
    'Stage all opportunities that a search returned. Pass its items unchanged; those past their deadline are dropped. Then add your score and a one-sentence rationale to each with stage_record, by its returned key and with merge: true.',
  input: z.object({
    items: itemList,
    collection: collectionName,
  }),
  outputSchema: z.object({
    collection: z.string(),
    staged: countSchema,
    skipped: countSchema,
    skippedPastDeadline: countSchema.optional(),
    keys: z.array(z.string()),
  }),
  mockResponse: REHEARSES_ITSELF,
  sideEffects: 'internal_write',
  permissionCategory: 'write_artifacts',
  reliability: 'idempotent_write',
  parallelSafe: true,
  complianceLevel: 'complete',
  userOnlyInputs: [],
  requiredInputSources: { items: 'upstream' },
  run({ items, collection }, { task }) {
    if (task.incognito) return { error: INCOGNITO_ERROR };
    // Candidates are looked up for the RFP collection alone. For another name the list is empty
    // and the items' own fields are used further down.
    const keys = (collection === RFP_COLLECTION ? items : []).flatMap((item) => {
      const fields = isRecord(item) ? item : {};
      // The canonical key is preferred; `externalId` stands in when it is missing or blank.
      const key = trimmedText(fields.canonicalKey) || trimmedText(fields.externalId);
      return rfpCandidates.resolve(task, key, fields)?.key ?? [];
    });
    // The store fills in what the scan knows of its candidates.
    for (const key of keys) runStaging.stageRecord(task, collection, key, { canonicalKey: key });
    if (keys.length > 0) return { collection, staged: keys.length, skipped: 0, keys };

    // Reached only when no item resolved to a candidate. One `now` serves the whole batch, so its
    // items are judged by the same moment.
    const now = Date.now();
    // An item that cannot be converted vanishes here and is counted as skipped, apart from those
    // past their deadline.
    const named = items.flatMap((item) => rfpRecordToStagedFields(item) ?? []);
    const open = named.filter(({ responseDeadline }) => !isConfirmedPastDeadline(responseDeadline, now));
    // A throw rolls back the whole batch. A false result ends `every` at that record and becomes
    // the error below; an empty list passes, so a batch of nothing but late items answers with 0
    // staged.
    const isStaged = getDb().transaction(() =>
      open.every((fields) => runStaging.stageRecord(task, collection, opportunityKey(fields), fields)),
    );
    if (!isStaged) return { error: 'Could not stage — no active scope (missing runId/sessionId)' };
    // Of five items, one unusable and one late, four are named and three open: staged 3, skipped
    // 1, skippedPastDeadline 1. The keys keep the order of the open items, and the agent needs
    // them to add its scores.
    return {
      collection,
      staged: open.length,
      skipped: items.length - named.length,
      ...(open.length < named.length && { skippedPastDeadline: named.length - open.length }),
      keys: open.map(opportunityKey),
    };
  },
});

const renderDigestOutputSchema = z.object({
  content: z.string(),
  count: countSchema,
  staged: countSchema,
  finalized: countSchema,
  pastDeadlineDropped: countSchema,
});

/**
 * The mock answer is made by the real renderer, so its layout follows any change there. Without a
 * deadline in the sample, its text does not depend on the clock.
 */
const SAMPLE = {
  score: 82,
  title: 'Sample opportunity',
  url: 'https://example.com/opportunity',
  naics: '334290',
  rationale: 'Strong fit',
};

export const renderDigest = defineTool({
  name: 'render_opportunities_digest',
  description:
    'Write the digest of the finalized opportunities, the best score first. Hand its `content` to output as a document, word for word.',
  input: z.object({
    collection: collectionName,
    title: textOrEmpty.describe('Default "Opportunity Digest"'),
    rationaleField: textOrEmpty.describe('The field that says why a record fits (default "rationale")'),
  }),
  outputSchema: renderDigestOutputSchema,
  mockResponse: {
    content: renderOpportunitiesDigest([{ fields: SAMPLE }]),
    count: 1,
    staged: 1,
    finalized: 1,
    pastDeadlineDropped: 0,
  },
  sideEffects: 'internal_read',
  permissionCategory: 'read_artifacts',
  reliability: 'idempotent_read',
  parallelSafe: true,
  // The agent hands the document on, so it must see all of it.
  preserveFullResult: true,
  complianceLevel: 'complete',
  userOnlyInputs: [],
  run({ collection, title, rationaleField }, { task }) {
    const scope = resolveScope(task);
    const now = Date.now();
    // Without a scope the list is empty, and the tool still answers with a document that gives a
    // reason.
    const finalized = scope ? runStaging.listFinalized(scope.scopeId, collection) : [];
    // A deadline can pass between staging and rendering, and records may be staged by other tools,
    // so the check is made again here.
    const open = finalized.filter(({ fields }) => !isConfirmedPastDeadline(fields.responseDeadline, now));
    // Only `total` is wanted from the query, so the page is held to one record.
    const counts = {
      staged: runStaging.queryRecordsPage(task, collection, { limit: 1 }).total,
      finalized: finalized.length,
      pastDeadlineDropped: finalized.length - open.length,
    };
    // The reason is worked out on each call but shown only when no open record is left.
    const content = renderOpportunitiesDigest(open, {
      title,
      rationaleField,
      now,
      emptyReason: describeEmptyDigest({ collection, ...counts }),
    });
    return { content, count: open.length, ...counts };
  },
});
