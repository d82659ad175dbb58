/** The model gives points and citations; the verdict is derived here. */
import {
  informationRequestOnly,
  nonBidNotice,
  parseDeadline,
  primaryConstructionScopeReview,
  RFP_ASSESSMENT_POLICY,
  RFP_VERIFICATION_MS,
  RfpScanPreferencesSchema,
  verifiedNoticeUrl,
  type RfpAssessmentReason as Reason,
  type RfpAssessmentResult,
  type RfpRetrievalAttempt,
} from '#shared/rfp/index.ts';
import { isClosedNotice } from '../screening/rankRecord.ts';
import { publicationKeyOf } from '../publication/publicationGate.ts';
import {
  appendAssessment,
  rfpAssessmentInputs,
  type AssessmentInputs,
  type AssessmentRow,
} from './assessmentRows.ts';
import { checkCitations } from './citations.ts';
import { RfpAssessmentValidationError, type RfpJudgment } from './judgment.ts';
import { DAY_MS, RFP_RELEVANCE_MAX, scoreRfpRelevance } from './relevance.ts';

/**
 * The cut falls on the JSON text, so a longer answer is kept as a fragment that need not parse.
 */
const MAX_FAILED_ANSWER_CHARS = 8000;
const MAX_RATIONALE_CHARS = 1000;
/**
 * Tested against the owner's bid policy, never against the notice. "Only in Ohio" or "two
 * counties" makes geography count in the score, while "country" does not, because the word
 * boundaries demand a whole word.
 */
const PLACE_POLICY =
  /\b(?:miles|states?|statewide|regions?|count(?:y|ies)|areas?|located|only in|outside)\b/i;
/**
 * A dollar sign matches wherever it stands, whereas the words must stand alone.
 */
const VALUE_POLICY = /\$|\b(?:dollars|budget|value|worth)\b/i;

/** Any other reason leaves a candidate for review. */
const REJECTING: ReadonlySet<Reason> = new Set([
  'not_a_bid',
  'information_request_only',
  'source_notice_excluded',
  'notice_not_open',
  'deadline_passed',
  'insufficient_response_time',
  'weak_product_fit',
  'below_threshold',
] as const);

type Checked = ReturnType<typeof checkCitations>;

/**
 * Turns a table of conditions into the list of reasons whose value is truthy, in the order
 * written. The values need not be booleans: a string or an object holds, while null, 0 and an
 * empty string do not.
 */
const holding = (conditions: Partial<Record<Reason, unknown>>) =>
  (Object.keys(conditions) as Reason[]).filter((reason) => conditions[reason]);

/**
 * Date.parse reads a bare date as midnight UTC, so 2999-03-05 lasts until 23:59:59.999 UTC on that
 * day. A deadline with a time ends at exactly that time.
 */
const isDayOnly = (deadline: string) => !deadline.includes('T');
/** A deadline without a time lasts through its day. */
const endOf = (deadline: string) => Date.parse(deadline) + (isDayOnly(deadline) ? DAY_MS - 1 : 0);

/**
 * Facts of another type yield an empty array, which flatMap drops. Without a bid policy the result
 * is an empty string, so neither pattern above matches and geography and value are not applicable.
 */
const bidPolicyOf = ({ profile }: AssessmentInputs): string =>
  (profile.confirmedFacts ?? []).flatMap(({ type, text }) => (type === 'bid_policy' ? text : [])).join('\n');

/**
 * Gathers what speaks against the candidate itself, apart from its dates and its notice. These are
 * only reasons: verdictOf decides through REJECTING whether they reject or leave it for review,
 * and "ineligible" and "owner_exclusion" are not in that set.
 */
function scopeReasons(inputs: AssessmentInputs, { judgment, partialErrors }: Checked): Reason[] {
  const fields = inputs.candidate.fieldsJson;
  const { products, originalProducts } = inputs.profile;
  const { eligibility, productPoints } = judgment;
  // join writes a missing product text as an empty line, so no "undefined" gets into the policy.
  const ownerPolicy = [originalProducts, products, bidPolicyOf(inputs)].join('\n');
  // Zero product points need no quotation, since 0 is falsy, and null points give
  // product_fit_unknown instead. Missing eligibility evidence is left out when checkCitations has
  // already reported it as invalid, so that one fault does not appear under two reasons.
  return holding({
    ambiguous_identity: fields.identityReviewReason,
    source_notice_excluded: isClosedNotice(fields),
    not_a_bid: nonBidNotice(fields),
    information_request_only: informationRequestOnly(fields) || fields.type === 'rfi',
    primary_scope_review: primaryConstructionScopeReview(fields, ownerPolicy),
    product_fit_unknown: productPoints === null,
    product_fit_unquoted: productPoints && judgment.productEvidence.length === 0,
    main_deliverable_unclear: judgment.mainContractRole !== 'main',
    owner_exclusion: eligibility === 'excluded',
    ineligible: eligibility === 'ineligible',
    eligibility_or_exclusions_unknown: eligibility === 'unknown',
    missing_eligibility_evidence:
      eligibility !== 'unknown' &&
      judgment.eligibilityEvidence.length === 0 &&
      !partialErrors.includes('invalid_eligibility_evidence'),
  });
}

/**
 * Takes the model's claims about the notice only as far as checkCitations proved them. A judgment
 * without a notice yields undefined fields, which end in the unproven reasons rather than in an
 * exception.
 */
function noticeFindings({ evidence, now }: AssessmentInputs, checked: Checked) {
  const { page, hasNoticePage, provesStatus, provesDeadline, judgment } = checked;
  const { status, deadlineKind, deadline: claimed, deadlineSpanId, deadlineQuote } = judgment.notice ?? {};
  const officialUrl = page ? verifiedNoticeUrl(page.url, evidence, now) : null;
  // A claimed date whose passage does not prove it becomes null here, so it reaches neither the
  // score nor the published deadline.
  const deadline = provesDeadline && deadlineKind === 'dated' ? parseDeadline(claimed) : null;
  const isRolling = provesDeadline && deadlineKind === 'rolling';
  const isConflicting = deadlineKind === 'conflicting';
  const isUncited = deadlineKind === 'dated' && !deadlineSpanId && !deadlineQuote;
  // A closed status rejects only when it is proven; unproven, it gives open_status_unproven and a
  // review. deadline_time_unknown holds only during the final UTC day of a deadline without a
  // time, when the hour may already have passed.
  const reasons = holding({
    notice_evidence_missing: !hasNoticePage,
    notice_identity_unproven: hasNoticePage && !page,
    issuer_authority_unproven: page && !officialUrl,
    verification_expired: page && now - Date.parse(page.fetchedAt) > RFP_VERIFICATION_MS,
    notice_not_open: provesStatus && status === 'closed',
    open_status_unproven: !provesStatus || status === 'unknown',
    conflicting_deadline: isConflicting,
    missing_deadline_evidence: isUncited && checked.partialErrors.length === 0,
    deadline_unproven: !deadline && !isRolling && !isConflicting,
    deadline_time_unknown:
      deadline && isDayOnly(deadline) && Date.parse(deadline) <= now && now < endOf(deadline),
  });
  // Means something only while deadline is null. It is also "unknown" beside a proven date, so a
  // caller has to look at deadline first.
  const undated = isRolling ? 'rolling' : isConflicting ? 'conflicting' : 'unknown';
  return { reasons, officialUrl, deadline, undated } as const;
}

function verdictOf(inputs: AssessmentInputs, checked: Checked) {
  const { candidate, profile, now } = inputs;
  const { judgment, partialErrors } = checked;
  const { candidateKey, productPoints, eligibility } = judgment;
  const preferences = RfpScanPreferencesSchema.parse(profile.preferences ?? {});
  // The rest pattern leaves only the reasons in notice, to be merged below.
  const { officialUrl, deadline, undated, ...notice } = noticeFindings(inputs, checked);
  // The score gets the end of the deadline's day, not its midnight start, so that the last day
  // still counts towards the response window.
  const relevance = scoreRfpRelevance({
    candidateKey,
    now: new Date(now).toISOString(),
    policy: {
      ...preferences,
      version: 'rfp-relevance-v1',
      geographyApplicable: PLACE_POLICY.test(bidPolicyOf(inputs)),
      valueApplicable: VALUE_POLICY.test(bidPolicyOf(inputs)),
    },
    judgment: {
      candidateKey,
      product: { points: productPoints },
      geography: { points: judgment.geographyPoints },
      value: { points: judgment.valuePoints },
    },
    responseWindow: deadline
      ? { kind: 'dated', at: new Date(endOf(deadline)).toISOString() }
      : { kind: undated },
  });
  // A listing cannot confirm a deadline, but it is enough to keep an expired notice from being offered.
  const listed = !deadline && undated === 'unknown' && parseDeadline(candidate.fieldsJson.responseDeadline);
  // Infinity switches off both checks on the listing below. Otherwise, a listed deadline of
  // 2999-03-05 seen at noon UTC on 2999-03-03 leaves about 2.5 days, which is
  // insufficient_response_time if the minimum is 3.
  const listedDays = listed ? (endOf(listed) - now) / DAY_MS : Infinity;
  const { key: publicationKey, isConflicting } = publicationKeyOf(candidate);
  const reasons = [
    ...relevance.rejectionReasons,
    ...holding({
      deadline_passed: listedDays <= 0,
      insufficient_response_time: listedDays > 0 && listedDays < preferences.minimumResponseDays,
      conflicting_existing_opportunities: isConflicting,
    }),
    ...scopeReasons(inputs, checked),
    ...notice.reasons,
    ...partialErrors,
  ];
  // Exclusion or ineligibility rejects only with a cited passage; without one the candidate goes
  // to review.
  const isBarred =
    ['excluded', 'ineligible'].includes(eligibility) && judgment.eligibilityEvidence.length > 0;
  // One reason of any kind prevents qualification, even one that would not reject, and the
  // relevance threshold must be met as well.
  const isQualified = reasons.length === 0 && relevance.meetsRelevanceThreshold;
  // A single rejecting reason outweighs any number of those that only ask for review.
  const otherwise = isBarred || reasons.some((reason) => REJECTING.has(reason)) ? 'rejected' : 'needs_review';
  // daysRemaining rounds down, so 2.5 days become 2 and a deadline missed by an hour gives -1.
  return {
    status: isQualified ? 'qualified' : otherwise,
    score: relevance.score,
    fit: relevance.fit,
    discoveryFit: productPoints === null ? null : (100 * productPoints) / RFP_RELEVANCE_MAX.product,
    productPoints,
    reasons,
    responseDeadline: deadline,
    daysRemaining: deadline ? Math.floor((endOf(deadline) - now) / DAY_MS) : null,
    officialUrl,
    publicationKey,
    relevancePolicyVersion: relevance.policyVersion,
  } as const;
}

interface Subject {
  workspaceId: string;
  runId: string;
  candidateKey: string;
  retrievalAttempts: RfpRetrievalAttempt[];
}

/**
 * Loads the inputs afresh and checks that the judgment still belongs to them before anything is
 * stored. Both errors are thrown ahead of appendAssessment, so a refused judgment leaves no row.
 */
export function saveRfpAssessment(
  input: Subject & { sourceRevision: number; profileHash: string; judgment: RfpJudgment },
): AssessmentRow {
  const inputs = rfpAssessmentInputs(input.workspaceId, input.runId, input.candidateKey);
  const { canonicalKey, revision, profileHash } = inputs.candidate;
  if (input.judgment.candidateKey !== canonicalKey)
    throw new RfpAssessmentValidationError('foreign_candidate');
  // The candidate or the profile may have changed while the model was answering, and a verdict on
  // the old text must not be filed under the new revision.
  if (input.sourceRevision !== revision || input.profileHash !== profileHash)
    throw new RfpAssessmentValidationError('stale_inputs');
  // From here on the judgment that checkCitations returns is used, not the one passed in.
  const checked = checkCitations(inputs, input.judgment);
  const { judgment, partialErrors } = checked;
  // The cut can split a surrogate pair, and toWellFormed replaces the stray half.
  return appendAssessment(inputs, judgment, {
    ...verdictOf(inputs, checked),
    rationale: judgment.rationale.slice(0, MAX_RATIONALE_CHARS).toWellFormed(),
    mainContractRole: judgment.mainContractRole,
    partialErrors,
    retrievalAttempts: input.retrievalAttempts,
    evidence: inputs.evidence,
    policyVersion: RFP_ASSESSMENT_POLICY,
  });
}

/** A candidate that could not be judged is still to be done, and never counts as rejected. */
export function recordRfpAssessmentFailure(
  input: Subject & {
    code: 'budget_exhausted' | 'judgment_failed';
    detail?: string | undefined;
    failureKind?: string | undefined;
    answer?: unknown;
  },
): void {
  const { code, detail, failureKind, answer, retrievalAttempts } = input;
  const inputs = rfpAssessmentInputs(input.workspaceId, input.runId, input.candidateKey);
  // An absent detail or failureKind becomes an empty array, which flat removes, so reasons holds
  // only strings.
  const result: RfpAssessmentResult = {
    status: 'unprocessed',
    score: null,
    discoveryFit: null,
    productPoints: null,
    reasons: [code, detail ?? [], failureKind ?? []].flat(),
    rationale:
      code === 'budget_exhausted'
        ? 'Assessment paused at the run budget; this candidate has not been rejected.'
        : 'The assessment could not be validated; this candidate has not been rejected.',
    responseDeadline: null,
    daysRemaining: null,
    officialUrl: null,
    publicationKey: inputs.candidate.canonicalKey,
    retrievalAttempts,
    evidence: [],
    policyVersion: RFP_ASSESSMENT_POLICY,
  };
  // An answer of null is still recorded, as the text "null"; only undefined leaves the field out.
  if (answer !== undefined) result.failedAnswer = JSON.stringify(answer).slice(0, MAX_FAILED_ANSWER_CHARS);
  appendAssessment(inputs, null, result);
}
