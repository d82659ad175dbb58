/** A candidate is a record as one scan knows it. Whatever a run calls it is resolved to exactly one. */
import { and, eq, inArray, notInArray } from 'drizzle-orm';
import {
  getDb,
  rfpScanCandidates as candidates,
  rfpScanObservations as observations,
  rfpScanSelectionItems as items,
  timestamp,
} from '#main/db/index.ts';
import { hashJson } from '#main/lib/index.ts';
import { generateId } from '#shared/ids.ts';
import { isRecord, textOf } from '#shared/isRecord.ts';
import { rfpRecordToStagedFields, type RfpDisposition } from '#shared/rfp/index.ts';
import type { ScanRow } from '../../scans/scanRows.ts';
import { recordSighting } from './aliases.ts';
import {
  candidatesOf,
  isSelectedBy,
  requireActive,
  rfpIdentityContext,
  seenByTask,
  type CandidateRow,
} from './identityContext.ts';

type Fields = Record<string, unknown>;
type Registered = Pick<CandidateRow, 'id' | 'canonicalKey'>;

/**
 * setDisposition leaves a row with one of these alone, and publishRfpCandidate does not write
 * again for it. Registration is not bound by the list: changed content or a changed profile puts
 * such a candidate back to 'unprocessed'.
 */
export const PUBLISHED_DISPOSITIONS: RfpDisposition[] = ['published_new', 'published_updated', 'existing'];

/**
 * Anything but a record with an array of references yields an empty list, and entries for which
 * textOf gives nothing drop out, so callers can spread the result unchecked.
 */
export const evidenceRefsOf = (fields: unknown): string[] =>
  isRecord(fields) && Array.isArray(fields.evidenceRefs)
    ? fields.evidenceRefs.flatMap((id) => textOf(id) ?? [])
    : [];

/** Its fields, and the version of them that a reader has in hand. */
export const candidateView = ({ fieldsJson, canonicalKey, revision, profileHash }: CandidateRow): Fields => ({
  ...fieldsJson,
  canonicalKey,
  sourceRevision: revision,
  profileHash,
});

/** What has been published stays so. */
export function setDisposition(candidateId: string, disposition: RfpDisposition): void {
  // The guard sits in the WHERE clause, so check and write are one statement. For a row already
  // published the update matches nothing and raises no error.
  getDb()
    .update(candidates)
    .set({ disposition, updatedAt: timestamp() })
    .where(and(eq(candidates.id, candidateId), notInArray(candidates.disposition, PUBLISHED_DISPOSITIONS)))
    .run();
}

/**
 * Inserts or updates the one row that this scan holds for the record's canonical key. Repeated
 * sightings of one notice therefore end in the same candidate.
 */
export function registerCandidateInScan(workspaceId: string, scan: ScanRow, raw: unknown): Registered {
  const seen = rfpRecordToStagedFields(raw);
  if (!seen || seen.sourceId === 'unknown') throw new Error('RFP discovery requires source identity');
  return getDb().transaction((tx) => {
    // The canonical key is split off because it finds the row. The rest of the sighting is spread
    // into the row's content below.
    const { canonicalKey, ...alias } = recordSighting(workspaceId, seen);
    const isIt = and(eq(candidates.scanId, scan.id), eq(candidates.canonicalKey, canonicalKey));
    const known = tx.select().from(candidates).where(isIt).get();
    const profileHash = hashJson(scan.profile);
    // An update replaces fieldsJson whole, so references added by attachEvidence would be lost
    // unless merged here. Stored [e1, e2] and incoming [e2, e3] give [e1, e2, e3].
    const evidenceRefs = [...new Set([known?.fieldsJson, raw].flatMap(evidenceRefsOf))];
    // A disposition was reached for one content under one profile, so it survives only when both
    // hashes still match. A candidate seen for the first time has no row to match and starts as
    // 'unprocessed'.
    const isUnchanged = known?.contentHash === alias.contentHash && known.profileHash === profileHash;
    const standing = isUnchanged ? known.disposition : 'unprocessed';
    const content = {
      ...alias,
      fieldsJson: { ...alias.fieldsJson, ...(evidenceRefs.length > 0 && { evidenceRefs }) },
      profileHash,
      disposition: alias.fieldsJson.identityReviewReason ? 'needs_review' : standing,
    } as const;
    // A known candidate keeps its id, since selection items and observations refer to it by
    // candidateId.
    const id = known?.id ?? generateId();
    if (known) tx.update(candidates).set(content).where(isIt).run();
    else {
      const identity = { id, workspaceId, scanId: scan.id, canonicalKey, createdAt: alias.updatedAt };
      tx.insert(candidates)
        .values({ ...identity, ...content })
        .run();
    }
    return { id, canonicalKey };
  });
}

/**
 * Turns a selected observation into a candidate and links it back to its item and sightings. Only
 * a running reducer may do so, and only for observations of its own scan and selection.
 */
export function registerRfpCandidateFromObservation(
  workspaceId: string,
  runId: string,
  observationId: string,
): Registered {
  const context = rfpIdentityContext(workspaceId, runId);
  if (context?.kind !== 'reducer') throw new Error('RFP candidate promotion requires a reducer run');
  requireActive(context);
  // Used for the read and for the write below, so an id from another scan is neither found nor
  // changed.
  const inScan = (ids: string[]) =>
    and(inArray(observations.id, ids), eq(observations.scanId, context.scan.id));
  return getDb().transaction((tx) => {
    const observation = tx
      .select()
      .from(observations)
      .where(inScan([observationId]))
      .get();
    if (!observation) throw new Error('RFP observation is outside the reducer scan');
    // An item keeps its observation ids as a list, so the selected items of this reduction are
    // loaded and searched in memory.
    const selected = tx.select().from(items).where(isSelectedBy(context.reduction)).all();
    const item = selected.find(({ observationIds }) => observationIds.includes(observationId));
    if (!item) throw new Error('RFP observation is not part of the frozen selected manifest');
    // The observation's own columns are spread after fieldsJson and win over fields of the same
    // name there.
    const { fieldsJson, sourceId, externalId } = observation;
    const candidate = registerCandidateInScan(workspaceId, context.scan, {
      ...fieldsJson,
      sourceId,
      externalId,
    });
    // candidatesOf finds a reducer's candidates through this link, so resolveRfpCandidate cannot
    // find the new one before it is set.
    tx.update(items).set({ candidateId: candidate.id }).where(eq(items.id, item.id)).run();
    // The item may group several sightings, and each one in this scan gets the candidate, not just
    // the one passed in.
    tx.update(observations).set({ candidateId: candidate.id }).where(inScan(item.observationIds)).run();
    return candidate;
  });
}

/** Nothing for a run without an identity context, whose caller keeps its own key. */
export function resolveRfpCandidate(
  workspaceId: string,
  runId: string | null | undefined,
  key: string,
  fields: Fields = {},
): CandidateRow | undefined {
  const context = rfpIdentityContext(workspaceId, runId);
  if (!context) return undefined;
  requireActive(context);
  // 'unknown' counts as no source at all, so it does not narrow the search.
  const sourceId = fields.sourceId === 'unknown' ? undefined : textOf(fields.sourceId);
  const exact = () => candidatesOf(context, eq(candidates.canonicalKey, textOf(fields.canonicalKey) ?? key));
  const bySource = () => {
    // A reducer's key is compared with canonical keys only, never with external ids. A named
    // source then narrows the match.
    if (context.kind === 'reducer')
      return exact().filter(({ fieldsJson }) => !sourceId || fieldsJson.sourceId === sourceId);
    const sighting = and(
      eq(observations.externalId, textOf(fields.externalId) ?? key),
      sourceId ? eq(observations.sourceId, sourceId) : undefined,
    );
    // For a collector the key is first taken as an external id among its own task's sightings. If
    // a source was named, an empty result is final; otherwise the key is tried once more as a
    // canonical key.
    const found = candidatesOf(context, seenByTask(context.worker, sighting));
    return found.length > 0 || sourceId ? found : exact();
  };
  // The mere presence of canonicalKey decides, whatever its value; where textOf gives nothing for
  // it, the key itself is compared.
  const [candidate, another] = 'canonicalKey' in fields || key.startsWith('rfp:') ? exact() : bySource();
  // Two sources can use the same external id, so a second match is an error rather than a choice
  // of the first.
  if (another) throw new Error('Ambiguous RFP identity; use the canonicalKey from query_records');
  if (!candidate) throw new Error('RFP identity has no source discovery in this run');
  return candidate;
}

/** Evidence is no part of a candidate's content, so its revision stays. */
export function attachEvidence(candidateId: string, evidenceId: string): void {
  const isIt = eq(candidates.id, candidateId);
  const fields = getDb().select().from(candidates).where(isIt).get()?.fieldsJson;
  // The set makes attaching the same evidence twice harmless.
  const evidenceRefs = [...new Set([...evidenceRefsOf(fields), evidenceId])];
  getDb()
    .update(candidates)
    .set({ fieldsJson: { ...fields, evidenceRefs } })
    .where(isIt)
    .run();
}
