/** Why an opportunity is listed, from its newest assessment. */
import { textOf } from '#shared/isRecord.ts';
import type { RfpAssessmentReason, RfpAssessmentResult } from '#shared/rfp/index.ts';
import { newestAssessmentOf } from '../../discovery/assessment/assessmentRows.ts';
import { findEvidenceSpan } from '../../discovery/assessment/evidenceSpans.ts';
import type { RfpJudgment } from '../../discovery/assessment/judgment.ts';
import type { OpportunityRow } from '../../opportunities/opportunityRows.ts';
import type { Pilot } from '../pilotRows.ts';

const QUOTE_CHARS = 200;
const RATIONALE_CHARS = 240;

const ROLES: Record<string, string> = {
  main: 'what you sell is the main deliverable',
  component: 'what you sell is one part of a larger contract',
  unclear: 'it asks for what you sell, though how much of the contract that is remains unclear',
};

/** What the owner can look up, and the reasons that call for it. */
const CHECKS: readonly [check: string, reasons: readonly RfpAssessmentReason[]][] = [
  [
    'whether you are eligible',
    [
      'eligibility_or_exclusions_unknown',
      'eligibility_evidence_missing',
      'invalid_eligibility_evidence',
      'missing_eligibility_evidence',
    ],
  ],
  [
    'the deadline',
    [
      'deadline_unproven',
      'conflicting_deadline',
      'deadline_time_unknown',
      'invalid_deadline_evidence',
      'missing_deadline_evidence',
    ],
  ],
  ['that it is still open', ['open_status_unproven', 'verification_expired']],
  [
    'the official notice',
    [
      'notice_evidence_missing',
      'notice_identity_unproven',
      'invalid_notice_evidence',
      'issuer_authority_unproven',
      'ambiguous_identity',
      'conflicting_existing_opportunities',
    ],
  ],
  [
    'how much of the work is yours',
    ['primary_scope_review', 'main_deliverable_unclear', 'product_fit_unknown', 'product_fit_unquoted'],
  ],
  ['whether it asks for a bid or only for information', ['information_request_only']],
  ['whether there is time enough to respond', ['insufficient_response_time']],
];

const bidChecklist = (reasons: readonly string[]): string[] =>
  CHECKS.filter(([, causes]) => causes.some((cause) => reasons.includes(cause))).map(([check]) => check);

export const oneLine = (text: string): string => text.replace(/\s+/g, ' ').trim();

/** A passage may be a page's markdown or a source's raw record. */
export function readableQuote(passage: string): string | null {
  const text = oneLine(passage);
  if (/"\w+" ?:/.test(text)) {
    const summary = /"summary" ?: ?"((?:[^"\\]|\\.)*)/.exec(text)?.[1] ?? '';
    return (
      oneLine(summary.replace(/\\(["\\/nr])/g, (_, sign: string) => (/[nr]/.test(sign) ? ' ' : sign))) || null
    );
  }
  const plain = text
    .replace(/(?<=^| )#{1,6}(?= )|\*\*|__|`/g, '')
    .replace(/ - (?=\p{Lu})/gu, ' · ')
    .replace(/^ *(?:Title|Agency|Notice type|Link): /, '');
  return oneLine(plain) || null;
}

function evidenceQuote({ evidence }: RfpAssessmentResult, judgment: RfpJudgment | null): string | null {
  const [cited] = judgment?.productEvidence ?? [];
  if (!cited) return null;
  const passage = cited.quote || findEvidenceSpan(evidence, cited.spanId)?.text;
  const quote = readableQuote(passage ?? '');
  if (!quote || quote.length <= QUOTE_CHARS) return quote;
  return `${quote.slice(0, QUOTE_CHARS - 3).trimEnd()}...`.toWellFormed();
}

function assessedReason(result: RfpAssessmentResult, judgment: RfpJudgment | null): string {
  const role = ROLES[result.mainContractRole ?? ''];
  const checks = result.status === 'needs_review' ? bidChecklist(result.reasons) : [];
  const quote = evidenceQuote(result, judgment);
  return [
    role && `Why it matched: ${role}.`,
    checks.length > 0 && `To check before bidding: ${checks.join('; ')}.`,
    quote && `Evidence: "${quote}"`,
  ]
    .filter(Boolean)
    .join('\n');
}

export function opportunityReason(
  { config }: Pilot,
  { workspaceId, dedupKey, payload }: OpportunityRow,
): string {
  const assessment = newestAssessmentOf(workspaceId, dedupKey);
  const own = oneLine(textOf(payload?.rationale) ?? '').slice(0, RATIONALE_CHARS);
  return (
    (assessment && assessedReason(assessment.result, assessment.judgment)) ||
    (own && `Why it matched: ${own.toWellFormed()}`) ||
    `Meets the configured fit threshold of ${config.minimumFit}. Review eligibility before bidding.`
  );
}
