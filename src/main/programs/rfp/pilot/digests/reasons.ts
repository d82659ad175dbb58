/** Why an opportunity is listed, from its newest assessment. */
import { textOf } from '#shared/isRecord.ts';
import { oneLine } from '#shared/oneLine.ts';
import type { RfpAssessmentReason } from '#shared/rfp/index.ts';
import { newestAssessmentOf, newestJudgmentOf } from '../../discovery/assessment/assessmentRows.ts';
import { findEvidenceSpan, withoutListedFacts } from '../../discovery/assessment/evidenceSpans.ts';
import type { OpportunityRow } from '../../opportunities/opportunityRows.ts';
import type { Pilot } from '../pilotRows.ts';

/**
 * Counts the closing dots too, while the limit for the rationale below is a plain cut that leaves
 * no sign of it.
 */
const QUOTE_CHARS = 200;
const RATIONALE_CHARS = 240;

/**
 * Lines are joined before the cut, so the limit applies to the text as shown. The cut counts
 * UTF-16 units and can split an emoji in two; `toWellFormed` replaces a stray half with the
 * replacement character.
 */
const shortReason = (rationale = ''): string => oneLine(rationale).slice(0, RATIONALE_CHARS).toWellFormed();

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

/**
 * Keeps the order of CHECKS, not of the reasons, and names a check once however many reasons call
 * for it. `conflicting_deadline`, `deadline_unproven` and `eligibility_evidence_missing` give
 * "whether you are eligible", then "the deadline". Unlisted reasons add nothing.
 */
const bidChecklist = (reasons: readonly unknown[]): string[] =>
  CHECKS.filter(([, causes]) => causes.some((cause) => reasons.includes(cause))).map(([check]) => check);

/** A passage may be a page's markdown or a source's raw record. */
export function readableQuote(passage: string): string | null {
  const text = oneLine(passage);
  // A quoted key with a colon marks a raw JSON record, of which only the summary is fit to read;
  // without one there is no quote. The pattern needs no closing quote, so a summary that was cut
  // off still counts. `{"id": 7, "summary": "Road\nPhase 2"}` gives `Road Phase 2`.
  if (/"\w+" ?:/.test(text)) {
    const summary = /"summary" ?: ?"((?:[^"\\]|\\.)*)/.exec(text)?.[1] ?? '';
    return (
      oneLine(summary.replace(/\\(["\\/nr])/g, (_, sign: string) => (/[nr]/.test(sign) ? ' ' : sign))) || null
    );
  }
  // The steps build on each other: `## Title: Signals - Agency: City` loses its heading marks,
  // then the dash before a capital becomes a dot, then the leading label goes, which leaves
  // `Signals · Agency: City`. The space left by the heading marks is why the label pattern allows
  // spaces before it.
  const plain = text
    .replace(/(?<=^| )#{1,6}(?= )|\*\*|__|`/g, '')
    .replace(/ - (?=\p{Lu})/gu, ' · ')
    .replace(/^ *(?:Title|Agency|Notice type|Link): /, '');
  return oneLine(plain) || null;
}

function evidenceQuote(passage: string | null | undefined): string | null {
  const quote = readableQuote(withoutListedFacts(passage ?? ''));
  if (!quote || quote.length <= QUOTE_CHARS) return quote;
  // 197 characters and three dots make the 200 allowed.
  return `${quote.slice(0, QUOTE_CHARS - 3).trimEnd()}...`.toWellFormed();
}

/** A card carries what its assessment said, so that a digest of a thousand need not read all their evidence. */
function newestVerdict({ workspaceId, dedupKey, payload }: OpportunityRow) {
  const newest = newestJudgmentOf(workspaceId, dedupKey);
  if (!newest) return undefined;
  const [cited] = newest.judgment.productEvidence;
  // The card serves only while it comes from the newest judgment, and only if the first citation,
  // where there is one, carries its own quote. Otherwise the full assessment is read, where a
  // missing quote can be found by its span id.
  if (newest.id === payload?.assessmentId && (!cited || cited.quote)) {
    const { missingFacts } = payload;
    const toCheck: unknown[] = Array.isArray(missingFacts) ? missingFacts : [];
    return { reason: newest.judgment.rationale, toCheck, passage: cited?.quote };
  }
  const result = newestAssessmentOf(workspaceId, dedupKey)?.result;
  return (
    result && {
      reason: result.rationale,
      toCheck: result.status === 'needs_review' ? result.reasons : [],
      passage: cited && (cited.quote || findEvidenceSpan(result.evidence, cited.spanId)?.text),
    }
  );
}

function assessedReason(row: OpportunityRow): string {
  const verdict = newestVerdict(row);
  if (!verdict) return '';
  const reason = shortReason(verdict.reason);
  const checks = bidChecklist(verdict.toCheck);
  const quote = evidenceQuote(verdict.passage);
  return [
    reason && `Why it matched: ${reason}`,
    checks.length > 0 && `To check before bidding: ${checks.join('; ')}.`,
    quote && `Evidence: "${quote}"`,
  ]
    .filter(Boolean)
    .join('\n');
}

/**
 * Falls from the newest assessment to the card's own rationale, and then to a fixed sentence, so
 * the answer is never empty.
 */
export function opportunityReason({ config }: Pilot, row: OpportunityRow): string {
  const own = shortReason(textOf(row.payload?.rationale));
  return (
    assessedReason(row) ||
    (own && `Why it matched: ${own}`) ||
    `Meets the configured fit threshold of ${config.minimumFit}. Review eligibility before bidding.`
  );
}
