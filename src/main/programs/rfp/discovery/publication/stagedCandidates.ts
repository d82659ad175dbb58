/** A staged record is a view of its candidate: no agent can change its facts, or score what code assesses. */
import type { RfpCandidates } from '#main/contracts/rfpCandidates.ts';
import { hasReducer } from '../../scans/scanRows.ts';
import { assessManagedRfpCandidates } from '../assessment/assessPages.ts';
import { latestRfpAssessment, rfpAssessmentContext } from '../assessment/assessmentRows.ts';
import { candidateView, resolveRfpCandidate } from '../identity/candidates.ts';
import { rfpIdentityContext, type CandidateRow } from '../identity/identityContext.ts';

type Fields = Record<string, unknown>;
type Run = Parameters<RfpCandidates['resolve']>[0];

/**
 * The only names that are taken from an agent's patch. Any other field in it is dropped, and the
 * facts come from the candidate.
 */
const JUDGMENT_FIELDS = new Set(
  `score rationale reason requirements verified verificationLevel verificationEvidenceIds verificationReason
  verifiedAt linkStatus dueDateStatus titleMatch relevanceJudgment fit summaryNotes`.split(/\s+/),
);

const judgmentIn = (fields: Fields = {}): Fields =>
  Object.fromEntries(Object.entries(fields).filter(([name]) => JUDGMENT_FIELDS.has(name)));

/**
 * Both parts must match: a judgment made on older content, or for another profile, no longer
 * holds.
 */
const isOfVersion = (fields: Fields | undefined, { revision, profileHash }: CandidateRow) =>
  fields?.sourceRevision === revision && fields.profileHash === profileHash;

/**
 * With no assessment yet the result is empty, which projectRfpStage marks as 'auto'.
 */
function assessedFields(candidate: CandidateRow): Fields {
  const row = latestRfpAssessment(candidate);
  if (!row) return {};
  const { score, rationale, status } = row.result;
  const verified = status === 'qualified';
  const verificationLevel = verified ? 'confirmed' : 'unconfirmed';
  return { score, rationale, verified, verificationLevel, assessmentId: row.id, assessmentStatus: status };
}

/**
 * Combines the candidate's facts with a judgment, which comes from the stored assessment where
 * code assesses and from the agent elsewhere.
 */
function projectRfpStage(
  candidate: CandidateRow,
  patch: Fields,
  previous: Fields | undefined,
  isAssessed: boolean,
) {
  // A patch that names no revision passes, since the candidate's own is assumed. One that names an
  // older revision was based on facts that have since changed, and is refused.
  if ((patch.sourceRevision ?? candidate.revision) !== candidate.revision)
    throw new Error('RFP source revision changed; read the candidate again before assessment');
  if ((patch.profileHash ?? candidate.profileHash) !== candidate.profileHash)
    throw new Error('RFP profile changed; read the candidate again before assessment');
  const isCurrent = isOfVersion(previous, candidate);
  // Earlier judgments are kept only while they are of the current version, and the patch overrides
  // them name by name. In an assessed run neither is used.
  const judged = isAssessed
    ? assessedFields(candidate)
    : { ...(isCurrent && judgmentIn(previous)), ...judgmentIn(patch) };
  const stagedBy = Object.keys(judged).length > 0 ? 'assessment' : 'auto';
  // The candidate's view is spread after the judgment, so it wins on any shared name. If the
  // previous stage was made at revision 3 and the candidate is at 4, isStale is true; with no
  // previous stage it is false.
  return {
    key: candidate.canonicalKey,
    fields: { ...judged, ...candidateView(candidate), stagedBy },
    isStale: previous !== undefined && !isCurrent,
  };
}

/**
 * Undefined tells the caller that this run's stages are not bound to candidates. An unknown or
 * ambiguous key throws in resolveRfpCandidate instead.
 */
function candidateOf({ workspaceId, runId }: Run, key: string, fields?: Fields): CandidateRow | undefined {
  const context = rfpIdentityContext(workspaceId, runId);
  // Where a reducer follows, it makes the candidates: a collector has none yet.
  if (!context || (context.kind === 'worker' && hasReducer(context.scan))) return undefined;
  return resolveRfpCandidate(workspaceId, runId, key, fields);
}

const isAssessed = ({ workspaceId, runId }: Run) => rfpAssessmentContext(workspaceId, runId) !== undefined;

export const stagedCandidates: RfpCandidates = {
  resolve(run, key, fields) {
    const candidate = candidateOf(run, key, fields);
    return candidate && { key: candidate.canonicalKey, fields: candidateView(candidate) };
  },
  // The earlier stage is looked up under the canonical key, because the run may have used another
  // name for the record.
  project(run, key, patch, storedUnder) {
    const candidate = candidateOf(run, key, patch);
    return (
      candidate && projectRfpStage(candidate, patch, storedUnder(candidate.canonicalKey), isAssessed(run))
    );
  },
  isAssessed,
  assessPage: assessManagedRfpCandidates,
};
