/** What an assessment is made from, and its rows, which are only ever added. */
import { createHash } from 'node:crypto';
import { and, desc, eq, inArray, isNull, max, sql } from 'drizzle-orm';
import {
  getDb,
  perConnection,
  rfpScanAssessments as assessments,
  rfpScanObservations as observations,
  runWorkbenchEvidence as filed,
  timestamp,
} from '#main/db/index.ts';
import { hashJson } from '#main/lib/index.ts';
import { generateId } from '#shared/ids.ts';
import { textOf } from '#shared/isRecord.ts';
import {
  RFP_ASSESSMENT_POLICY,
  RFP_VERIFICATION_MS,
  type RfpAssessmentResult,
  type RfpEvidence,
  type RfpScanProfile,
} from '#shared/rfp/index.ts';
import { scanProfile } from '../../scans/scanRows.ts';
import { evidenceRefsOf, resolveRfpCandidate, setDisposition } from '../identity/candidates.ts';
import { rfpIdentityContext, type CandidateRow } from '../identity/identityContext.ts';
import { sourceRecordText } from './evidenceSpans.ts';
import type { RfpJudgment } from './judgment.ts';

/**
 * Tool name given to the evidence that evidenceOf makes from the candidate's own fields. It is
 * part of that evidence's id, so a new name here changes the ids, the span ids cut from them and
 * the manifest hash.
 */
export const LISTING_TOOL = 'source_observation';
export const LISTED_NOTICE_TOOL = 'source_notice_text';

type Row = typeof assessments.$inferSelect;
/**
 * The two JSON columns under typed names. The raw columns stay on the row as well.
 */
export type AssessmentRow = Row & { result: RfpAssessmentResult; judgment: RfpJudgment | null };

/**
 * Tells whether an assessment was made from the same inputs. A null format also means that
 * checkCitations looks citations up by their quoted words and not by span id.
 */
interface Manifest {
  assessmentFormatVersion: string | null;
  inputManifestHash: string;
}

export interface AssessmentInputs {
  runId: string;
  candidate: CandidateRow;
  profile: RfpScanProfile;
  /**
   * Milliseconds, read once when the inputs are gathered.
   */
  now: number;
  evidence: RfpEvidence[];
  manifest: Manifest;
}

/**
 * Undefined both when there is no identity context and when the scan's profile carries another
 * policy version.
 */
export function rfpAssessmentContext(workspaceId: string, runId?: string | null) {
  const context = rfpIdentityContext(workspaceId, runId);
  return context?.scan.profile.policyVersion === RFP_ASSESSMENT_POLICY ? context : undefined;
}

/**
 * The throwing form, for callers that cannot go on without a run. A missing or empty runId throws
 * even when the context itself is found, and the returned runId is then known to be a string.
 */
export function requireAssessmentContext(workspaceId: string, runId?: string) {
  const context = rfpAssessmentContext(workspaceId, runId);
  if (!context || !runId) throw new Error('Shared RFP assessment policy is not active');
  return { context, runId };
}

/**
 * The order by rowid matters: evidenceOf takes the notice texts in this order, and the manifest
 * hash depends on the order of the evidence. In a changing order, the same evidence could hash
 * differently and an assessment made from it would not be found again.
 */
export const sightingsOf = ({ id }: CandidateRow) =>
  getDb()
    .select({ fields: observations.fieldsJson })
    .from(observations)
    .where(eq(observations.candidateId, id))
    .orderBy(sql`rowid`)
    .all()
    .map(({ fields }) => fields);

/**
 * The listing's facts must come first. withoutRepetitions keeps the document at place 0 whatever
 * it repeats, and selectEvidenceSpans ranks the first span above all others.
 */
function evidenceOf(candidate: CandidateRow): RfpEvidence[] {
  const { fieldsJson: fields, workspaceId, createdAt: fetchedAt } = candidate;
  const sightings = sightingsOf(candidate);
  const listed = (sourceTool: string, content: string): RfpEvidence => {
    const contentHash = createHash('sha256').update(content).digest('hex');
    // Derived from the content, so an unchanged text has the same id on each call, and the span
    // ids that a stored judgment cites still resolve.
    const id = `${sourceTool}:${contentHash.slice(0, 16)}`;
    return { id, content, contentHash, sourceTool, url: textOf(fields.url) ?? null, title: null, fetchedAt };
  };
  // A notice text that several sightings repeat becomes one document.
  const noticeTexts = new Set(sightings.flatMap(({ noticeText }) => textOf(noticeText) ?? []));
  const { id, content, contentHash, sourceTool, url, title } = filed;
  // Pages are found by the refs of the candidate's fields and of its sightings together. The unary
  // plus keeps SQLite from using an index on the workspace column, so the ids drive the search and
  // the workspace only filters: a ref to another workspace's page yields nothing.
  const pages = getDb()
    .select({ id, content, contentHash, sourceTool, url, title, fetchedAt: filed.fetchedAt })
    .from(filed)
    .where(
      and(
        inArray(id, [fields, ...sightings].flatMap(evidenceRefsOf)),
        sql`+${filed.workspaceId} = ${workspaceId}`,
      ),
    )
    .orderBy(sql`rowid`)
    .all();
  return [
    listed(LISTING_TOOL, sourceRecordText(fields)),
    ...[...noticeTexts].map((text) => listed(LISTED_NOTICE_TOOL, text)),
    ...pages,
  ];
}

/** Fails once the run may no longer work on its scan. */
export function rfpAssessmentInputs(
  workspaceId: string,
  run: string | undefined,
  key: string,
): AssessmentInputs {
  const { context, runId } = requireAssessmentContext(workspaceId, run);
  const candidate = resolveRfpCandidate(workspaceId, runId, key, { canonicalKey: key }) as CandidateRow;
  const profile = scanProfile(context.scan);
  const evidence = evidenceOf(candidate);
  const texts = evidence.map(({ id, contentHash }) => [id, contentHash]);
  // The hash covers the candidate's revision, its profile hash and each document's id and content
  // hash, in order. One more page or one changed text gives another hash, while fetchedAt has no
  // part in it.
  const manifest = {
    assessmentFormatVersion: profile.assessmentFormatVersion ?? null,
    inputManifestHash: hashJson([candidate.revision, candidate.profileHash, texts]),
  };
  return { runId, candidate, profile, now: Date.now(), evidence, manifest };
}

/**
 * Only casts: the stored JSON is not validated here.
 */
const read = (row: Row): AssessmentRow => ({
  ...row,
  result: row.resultJson as RfpAssessmentResult,
  judgment: row.judgmentJson as RfpJudgment | null,
});

/**
 * An age of exactly RFP_VERIFICATION_MS is not yet expired.
 */
export const isExpired = ({ createdAt }: Row): boolean =>
  Date.now() - Date.parse(createdAt) > RFP_VERIFICATION_MS;

/** Of the candidate as it is now, and with a manifest, made from just those inputs. */
export function latestRfpAssessment(candidate: CandidateRow, manifest?: Manifest): AssessmentRow | undefined {
  // Without a manifest its two conditions are undefined, which the and() drops, so an assessment
  // from any inputs matches. A null format needs isNull, since in SQL nothing equals NULL.
  const format = manifest?.assessmentFormatVersion;
  const row = getDb()
    .select()
    .from(assessments)
    .where(
      and(
        eq(assessments.candidateId, candidate.id),
        eq(assessments.sourceRevision, candidate.revision),
        eq(assessments.profileHash, candidate.profileHash),
        eq(assessments.policyVersion, RFP_ASSESSMENT_POLICY),
        manifest && eq(assessments.inputManifestHash, manifest.inputManifestHash),
        manifest &&
          (format
            ? eq(assessments.assessmentFormatVersion, format)
            : isNull(assessments.assessmentFormatVersion)),
      ),
    )
    .orderBy(desc(assessments.ordinal))
    .limit(1)
    .get();
  return row && read(row);
}

/**
 * Rows without a judgment are passed over, so a later attempt that brought none does not hide an
 * earlier judgment. The CASE tests the JSON first, because extracting from malformed JSON would
 * fail the whole query.
 */
const isNewestOf = () => [
  eq(assessments.workspaceId, sql.placeholder('workspaceId')),
  sql`CASE WHEN json_valid(result_json) THEN result_json ->> '$.publicationKey' END = ${sql.placeholder('publicationKey')}`,
  sql`judgment_json IS NOT NULL`,
];
/**
 * The rowid settles ties between rows of the same createdAt.
 */
const newestFirst = () => [desc(assessments.createdAt), desc(sql`rowid`)];

const newestByKey = perConnection((db) =>
  db
    .select({
      judgment: assessments.judgmentJson,
      result: assessments.resultJson,
      scanId: assessments.scanId,
    })
    .from(assessments)
    .where(and(...isNewestOf()))
    .orderBy(...newestFirst())
    .prepare(),
);

const newestJudgmentByKey = perConnection((db) =>
  db
    .select({ id: assessments.id, judgment: assessments.judgmentJson })
    .from(assessments)
    .where(and(...isNewestOf()))
    .orderBy(...newestFirst())
    .prepare(),
);

/** The newest judgment of an opportunity, from whichever scan. */
export const newestAssessmentOf = (workspaceId: string, publicationKey: string) =>
  newestByKey().get({ workspaceId, publicationKey }) as
    | Pick<AssessmentRow, 'judgment' | 'result' | 'scanId'>
    | undefined;

/** Without the result, whose evidence holds whole pages. */
export const newestJudgmentOf = (workspaceId: string, publicationKey: string) =>
  newestJudgmentByKey().get({ workspaceId, publicationKey }) as
    | { id: string; judgment: RfpJudgment }
    | undefined;

/**
 * Adds a row and sets the candidate's disposition; earlier assessments stay untouched. The row
 * takes its revision and profile hash from the inputs, so once the candidate moves on,
 * latestRfpAssessment no longer returns it.
 */
export function appendAssessment(
  { runId, candidate, manifest }: AssessmentInputs,
  judgment: RfpJudgment | null,
  result: RfpAssessmentResult,
): AssessmentRow {
  const { id: candidateId, workspaceId, scanId, revision: sourceRevision, profileHash } = candidate;
  return getDb().transaction((tx) => {
    const ofCandidate = eq(assessments.candidateId, candidateId);
    // max() over no rows is null, so a first assessment gets ordinal 1, and after ordinal 3 comes
    // 4. latestRfpAssessment sorts by this number, which is why it is read in the same transaction
    // as the insert.
    const last = tx
      .select({ ordinal: max(assessments.ordinal) })
      .from(assessments)
      .where(ofCandidate)
      .get();
    // What qualifies is not done with until it is published.
    setDisposition(candidateId, result.status === 'qualified' ? 'unprocessed' : result.status);
    const row = tx
      .insert(assessments)
      .values({
        id: generateId(),
        ordinal: (last?.ordinal ?? 0) + 1,
        workspaceId,
        scanId,
        candidateId,
        runId,
        sourceRevision,
        profileHash,
        policyVersion: RFP_ASSESSMENT_POLICY,
        ...manifest,
        judgmentJson: judgment,
        resultJson: result,
        createdAt: timestamp(),
      })
      .returning()
      .get();
    return read(row);
  });
}
