/** In a scan, a card carries what its candidate's assessment says, whatever its writer offers. */
import { and, eq, inArray, or, sql } from 'drizzle-orm';
import type { RfpRecords, RfpReductionLease } from '#main/contracts/feed.ts';
import { getDb, rfpOpportunities as opportunities } from '#main/db/index.ts';
import { upsertRecordFeedItem } from '#main/feed/index.ts';
import { textOf } from '#shared/isRecord.ts';
import { isConfirmedPastDeadline } from '#shared/packs/index.ts';
import { provisionalRfpMatch, publicRfpLink, type RfpDisposition } from '#shared/rfp/index.ts';
import { opportunityByKey } from '../../opportunities/opportunityRows.ts';
import {
  isExpired,
  latestRfpAssessment,
  LISTED_NOTICE_TOOL,
  LISTING_TOOL,
  rfpAssessmentContext,
  rfpAssessmentInputs,
  type AssessmentInputs,
  type AssessmentRow,
} from '../assessment/assessmentRows.ts';
import { isPresent } from '../identity/aliases.ts';
import {
  candidateView,
  PUBLISHED_DISPOSITIONS,
  resolveRfpCandidate,
  setDisposition,
} from '../identity/candidates.ts';
import type { CandidateRow } from '../identity/identityContext.ts';
import { isSameNotice, noticeMarks } from '../identity/sameNotice.ts';

type Fields = Record<string, unknown>;

const UNTITLED = 'Untitled government opportunity';
/** A score differs a little from scan to scan, which is no news. */
const NEWSWORTHY_FIELDS = [
  'title',
  'responseDeadline',
  'reportedResponseDeadline',
  'estimatedValue',
  'setAside',
  'summary',
  'verified',
];

/** What only a source can tell of a notice, and some tell less than others. */
const LISTED_FACTS = [
  'agency',
  'type',
  'solicitationNumber',
  'naics',
  'naicsCodes',
  'pscCodes',
  'postedDate',
  'setAside',
  'summary',
  'estimatedValue',
  'locations',
  'attachmentUrls',
  'contactEmail',
];

/**
 * The manifest is handed on only if it carries an assessmentFormatVersion. Otherwise the lookup
 * gets the candidate alone, as in the staged view.
 */
const currentAssessment = ({ candidate, manifest }: AssessmentInputs) =>
  latestRfpAssessment(candidate, manifest.assessmentFormatVersion ? manifest : undefined);

/**
 * A qualified result may be shown from any run. Anything less needs a reducer run and must also
 * pass provisionalRfpMatch against the profile's threshold.
 */
function mayBeShown({ candidate, profile, runId }: AssessmentInputs, { result }: AssessmentRow): boolean {
  if (result.status === 'qualified') return true;
  return (
    rfpAssessmentContext(candidate.workspaceId, runId)?.kind === 'reducer' &&
    provisionalRfpMatch({ result, fields: candidate.fieldsJson, threshold: profile.preferences?.threshold })
  );
}

/** Whether its current assessment is confirmed, or good enough to be shown provisionally. */
export function isPublishable(workspaceId: string, runId: string, key: string): boolean {
  // Expiry and deadline are not tested here, so a true answer does not promise that publishing
  // succeeds: qualifiedRfpPublication checks both and throws.
  const inputs = rfpAssessmentInputs(workspaceId, runId, key);
  const assessment = currentAssessment(inputs);
  return assessment !== undefined && mayBeShown(inputs, assessment);
}

/**
 * Builds the card's payload from three layers: the candidate's fields, then facts kept from the
 * stored opportunity, then the assessment. Later spreads win, so the assessment overrides what the
 * listing said, for example on the deadline.
 */
function publishedFields(
  candidate: CandidateRow,
  { id, result, createdAt }: AssessmentRow,
  stored: Fields = {},
): Fields {
  const listed = candidate.fieldsJson;
  // A fact is carried over only when this candidate lacks it and the stored card has it. A sparse
  // source thus cannot blank out an agency or summary that a fuller one supplied.
  const untold = LISTED_FACTS.filter((name) => !isPresent(listed[name]) && isPresent(stored[name]));
  const verified = result.status === 'qualified';
  const { officialUrl } = result;
  // Without a fit of its own, a confirmed result falls back on its score and a provisional one on
  // its discovery fit. An unconfirmed result with no fit and a discoveryFit of 71.6 shows 72; null
  // stays null instead of becoming 0.
  const fit = result.fit ?? (verified ? result.score : result.discoveryFit);
  const link = publicRfpLink({ officialUrl, sourceUrl: listed.sourceUrl, url: listed.url });
  return {
    ...candidateView(candidate),
    ...Object.fromEntries(untold.map((name) => [name, stored[name]])),
    score: fit === null ? null : Math.round(fit),
    discoveryFit: result.discoveryFit,
    relevancePolicyVersion: result.relevancePolicyVersion ?? 'rfp-relevance-v1',
    rationale: result.rationale,
    // What a card says of its record first.
    whyItMatters: result.rationale,
    responseDeadline: result.responseDeadline,
    ...(!verified && {
      reportedResponseDeadline: listed.responseDeadline ?? stored.reportedResponseDeadline ?? null,
    }),
    // The display chooses the link anew, and knows the issuer's by this.
    officialUrl,
    url: link.url,
    sourceLinkKind: link.kind,
    discoveryUrl: listed.discoveryUrl ?? listed.url,
    verified,
    verificationLevel: verified ? 'confirmed' : 'unconfirmed',
    assessmentId: id,
    evidenceStatus: verified ? 'confirmed' : 'partial',
    missingFacts: result.reasons,
    verificationEvidenceIds: result.evidence
      .filter(({ sourceTool }) => sourceTool !== LISTING_TOOL && sourceTool !== LISTED_NOTICE_TOOL)
      .map((item) => item.id),
    verifiedAt: verified ? createdAt : null,
    daysRemaining: result.daysRemaining,
  };
}

/**
 * Decides what may be published and under which key. Undefined means that the gate does not apply
 * to this run; a candidate that fails a check throws instead, so the two cases stay distinct for
 * the caller.
 */
function qualifiedRfpPublication(workspaceId: string, runId: string, key: string, fields: Fields) {
  // The offered fields serve only to identify the candidate. None of their other values reaches
  // the card.
  const candidate =
    rfpAssessmentContext(workspaceId, runId) && resolveRfpCandidate(workspaceId, runId, key, fields);
  if (!candidate) return undefined;
  // From here on the canonical key is used, because the caller's key may be an external id.
  const inputs = rfpAssessmentInputs(workspaceId, runId, candidate.canonicalKey);
  const assessment = currentAssessment(inputs);
  if (!assessment) throw new Error('RFP publication requires a current assessment');
  if (isExpired(assessment)) throw new Error('RFP assessment expired; verify again');
  if (!mayBeShown(inputs, assessment))
    throw new Error('RFP publication requires a confirmed or evidence-backed provisional assessment');
  // The assessment's publicationKey was fixed when it was made, so it is tried first and
  // publicationKeyOf then looks again at the opportunities as they are now.
  const { status, responseDeadline, publicationKey } = assessment.result;
  if (isConfirmedPastDeadline(responseDeadline)) throw new Error('RFP deadline has already passed');

  // Its twin from another source may have been published since it was assessed.
  const known =
    opportunityByKey(workspaceId, publicationKey) ??
    opportunityByKey(workspaceId, publicationKeyOf(candidate).key);
  // An opportunity without a payload becomes an empty object, not undefined, so it still counts as
  // stored and is reported as updated rather than new.
  const stored = known && (known.payload ?? {});
  // A provisional result never downgrades a confirmed card: the stored fields are kept whole. The
  // comparison in admitRfpCard then finds no difference and the disposition becomes 'existing'.
  const staysVerified = status !== 'qualified' && stored?.verified === true;
  return {
    candidate,
    stored,
    key: known?.dedupKey ?? publicationKey,
    fields: staysVerified ? stored : publishedFields(candidate, assessment, stored),
  };
}

/** A notice that another source has brought before is published into the opportunity that it already has. */
export function publicationKeyOf(candidate: CandidateRow): { key: string; isConflicting: boolean } {
  const { workspaceId, canonicalKey, fieldsJson: fields } = candidate;
  // An opportunity already under the candidate's own key settles the matter without any search for
  // twins.
  if (opportunityByKey(workspaceId, canonicalKey)) return { key: canonicalKey, isConflicting: false };
  const marks = noticeMarks(fields);
  // The addresses as the record gave them are added to the derived links, so a stored url can
  // match in either form.
  const links = [...marks.links, ...[fields.sourceUrl, fields.url].flatMap((url) => textOf(url) ?? [])];
  // Finds the number however it is punctuated, and a few others, which the comparison below drops.
  const likeNumber = `%${marks.number.replaceAll(/./g, '$&%')}`;
  // The query casts a wide net and isSameNotice decides; its undefined, for no proof either way,
  // drops out like false. A number "AB-12" becomes "ab12" and the pattern "%a%b%1%2%". The pattern
  // is used only with a claimed identity, which needs at least three characters in the number; an
  // empty number would give "%" and match every number.
  const [same, another] = getDb()
    .select({ dedupKey: opportunities.dedupKey, payload: opportunities.payload })
    .from(opportunities)
    .where(
      and(
        eq(opportunities.workspaceId, workspaceId),
        or(
          inArray(opportunities.url, links),
          marks.claimed ? sql`${opportunities.solicitationNumber} LIKE ${likeNumber}` : undefined,
        ),
      ),
    )
    .all()
    .filter(({ payload }) => payload && isSameNotice(marks, noticeMarks(payload)));
  // Only a single match lends its key. With two or more there is no telling which is meant, so the
  // candidate keeps its own key and the conflict is reported.
  return { key: same && !another ? same.dedupKey : canonicalKey, isConflicting: Boolean(another) };
}

/**
 * Replaces title, key and payload of an offered card with those of the assessed candidate, and
 * records the disposition on the way. Undefined is passed on for runs outside the gate.
 */
export const admitRfpCard: RfpRecords['admitRfpCard'] = ({ workspaceId, runId, dedupKey, payload }) => {
  const publication = qualifiedRfpPublication(workspaceId, runId, dedupKey, payload);
  if (!publication) return undefined;
  const { candidate, stored, key, fields } = publication;
  // Missing and null count as equal, so a field that merely appears as null is no change. The
  // comparison is by strict equality, which suits plain values but would report any array or
  // object rebuilt anew as a change.
  const isSame = NEWSWORTHY_FIELDS.every((name) => (stored?.[name] ?? null) === (fields[name] ?? null));
  setDisposition(candidate.id, stored ? (isSame ? 'existing' : 'published_updated') : 'published_new');
  return { title: textOf(fields.title) ?? UNTITLED, dedupKey: key, payload: fields };
};

/** Card, opportunity and disposition are written together or not at all, and once for a scan. */
export function publishRfpCandidate(input: {
  workspaceId: string;
  runId: string;
  playbookId?: string | null | undefined;
  key: string;
  rfpReductionLease?: RfpReductionLease | undefined;
}): RfpDisposition {
  const { key, ...card } = input;
  // Having canonicalKey among the fields makes resolveRfpCandidate look for the exact key and skip
  // its search by source.
  const payload = { canonicalKey: key };
  // A function rather than a value, since the write below is expected to change the disposition
  // and the return must read it afresh.
  const standing = () => rfpAssessmentInputs(card.workspaceId, card.runId, key).candidate.disposition;
  // A candidate already published is not written again, so a repeated call returns the same
  // disposition. The empty title below is only a placeholder, which admitRfpCard replaces.
  if (!PUBLISHED_DISPOSITIONS.includes(standing())) {
    const written = upsertRecordFeedItem({
      ...card,
      recordType: 'rfp_opportunity',
      title: '',
      dedupKey: key,
      payload,
    });
    if (!written) throw new Error('RFP publication writer returned no card');
  }
  return standing();
}
