/**
 * Defines the reason codes of an RFP assessment with the sentences shown for them, and the shapes
 * in which assessments are stored and listed in pages. A result carries its reasons as codes, and
 * `rfpReasonSentences` turns them into text when they are shown. That function accepts any value,
 * because the types here vanish at run time and check no stored data.
 */
export const RFP_ASSESSMENT_POLICY = 'shared-qualification-v1';

/**
 * Stored results hold the keys, not the sentences. A sentence can be reworded freely, but after a
 * key is renamed or removed, older results that hold it lose that reason without an error, since
 * unknown codes are skipped: `['ineligible', 'old_code']` gives one sentence.
 */
export const RFP_ASSESSMENT_REASONS = {
  not_a_bid: 'This is an event or announcement, not an invitation to bid',
  invalid_eligibility_evidence: 'The eligibility citation could not be validated',
  missing_eligibility_evidence: 'The eligibility claim has no supporting citation',
  invalid_deadline_evidence: 'The deadline citation could not be validated',
  missing_deadline_evidence: 'The deadline claim has no supporting citation',
  invalid_notice_evidence: 'The cited notice could not be validated',
  ambiguous_identity: 'The opportunity identity needs review',
  conflicting_existing_opportunities: 'Existing opportunities have conflicting identities',
  eligibility_or_exclusions_unknown: 'Eligibility or your exclusion criteria could not be confirmed',
  eligibility_evidence_missing: 'Eligibility evidence is missing',
  owner_exclusion: 'Matches one of your exclusions',
  ineligible: 'Eligibility requirements are not met',
  primary_scope_review: 'The main contract may be construction or electrical installation you do not bid',
  main_deliverable_unclear:
    'Your offering is not clearly the main contract deliverable; review supplier or partner fit',
  information_request_only: 'This is a request for information, not an invitation to bid',
  issuer_authority_unproven: 'The issuing authority could not be verified',
  notice_identity_unproven: 'The page could not be matched to this solicitation',
  verification_expired: 'The source needs a fresh check',
  notice_not_open: 'The notice is closed or awarded',
  open_status_unproven: 'Open status could not be confirmed',
  deadline_unproven: 'The deadline could not be confirmed',
  conflicting_deadline: 'Sources disagree about the deadline',
  notice_evidence_missing: 'The official notice could not be read',
  deadline_time_unknown: 'The deadline is today but the closing time is not confirmed',
  deadline_passed: 'The response deadline has passed',
  insufficient_response_time: 'Too little time remains to respond',
  weak_product_fit: 'The core deliverable does not closely match your offering',
  below_threshold: 'The relevance score is below your threshold',
  product_fit_unknown: 'Product fit could not be assessed',
  product_fit_unquoted: 'The fit score is not backed by text from the notice',
  source_notice_excluded: 'The source identifies an award or closed notice',
} as const;
/**
 * Derived from the table, so a new entry there extends this type by itself.
 */
export type RfpAssessmentReason = keyof typeof RFP_ASSESSMENT_REASONS;

/** The sentences for a result's `reasons` or a payload's `missingFacts`. Codes of a failure have none. */
export const rfpReasonSentences = (codes: unknown): string[] =>
  (Array.isArray(codes) ? codes : [])
    .filter((code): code is RfpAssessmentReason => Object.hasOwn(RFP_ASSESSMENT_REASONS, code))
    .map((code) => RFP_ASSESSMENT_REASONS[code]);

/** A text about a candidate: its listing, or a page that was fetched for it. */
export interface RfpEvidence {
  id: string;
  content: string;
  contentHash: string;
  sourceTool: string;
  /**
   * Null for evidence that has no address of its own, so it cannot serve as a key; `id` can.
   */
  url: string | null;
  title: string | null;
  fetchedAt: string;
}

export interface RfpRetrievalAttempt {
  url: string;
  status: 'fetched' | 'failed';
  /**
   * The type does not tie this to `status`, so a reader must cope with a failed attempt that has
   * no text here.
   */
  error?: string;
}

export type RfpAssessmentStatus = 'qualified' | 'needs_review' | 'rejected' | 'unprocessed';

/** What is stored of an assessment, beside the model's judgment. */
export type RfpAssessmentResult = {
  status: RfpAssessmentStatus;
  /**
   * Null means that there is no score, which is not the same as 0. Compare with null, since a test
   * for truthiness would treat both alike.
   */
  score: number | null;
  discoveryFit: number | null;
  /** What the owner sees, and all are ranked by: how well it suits the business, by all that is known. */
  fit?: number | null;
  productPoints: number | null;
  /**
   * Plain strings and not `RfpAssessmentReason`, because codes of failures can stand here too.
   */
  reasons: string[];
  rationale: string;
  responseDeadline: string | null;
  /**
   * 0 is a value of its own here, apart from null for an unknown number of days.
   */
  daysRemaining: number | null;
  officialUrl: string | null;
  /** The dedup key of its opportunity. */
  publicationKey: string;
  /**
   * Keeps failed fetches as well, which have no content to put into `evidence`.
   */
  retrievalAttempts: RfpRetrievalAttempt[];
  /** Whole, so that a reader can find the cited spans again. */
  evidence: RfpEvidence[];
  policyVersion: string;
  /**
   * Optional, unlike `policyVersion`, so code that compares versions must allow for its absence.
   */
  relevancePolicyVersion?: string;
  mainContractRole?: string;
  partialErrors?: string[];
  failedAnswer?: string;
};

export interface RfpAssessmentPage {
  /**
   * A short form of each result, without evidence or rationale, which keeps a page small.
   */
  records: {
    key: string;
    status: RfpAssessmentStatus;
    score: number | null;
    partialErrors?: string[];
    /**
     * A single string, where the stored result has a list of codes.
     */
    reason?: string;
  }[];
  assessed: number;
  nextCursor: string | null;
  incomplete: boolean;
  note?: string;
}
