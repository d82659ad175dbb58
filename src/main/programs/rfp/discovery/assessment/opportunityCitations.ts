/*
 * Turns the newest judgment of an opportunity into a list of quotable passages, each with the
 * claims it supports. The judgment's citations are grouped by claim, looked up in the evidence
 * stored with the result, and merged by their text. Spans are cut anew from that stored evidence,
 * so their ids match those the judgment cites. Without a judgment the list is empty.
 */
import { oneLine } from '#shared/oneLine.ts';
import { publicListingUrl, type RfpEvidence } from '#shared/rfp/index.ts';
import { newestAssessmentOf } from './assessmentRows.ts';
import { buildRfpEvidenceSpans, roleOf } from './evidenceSpans.ts';

type Claim = 'product' | 'eligibility' | 'identity' | 'status' | 'deadline';

interface Cited {
  spanId?: string | null | undefined;
  quote?: string | null | undefined;
}

export interface RfpCitation {
  text: string;
  supports: Claim[];
  url: string | null;
  /** From a page that was fetched, not from a provider's listing. */
  isNotice: boolean;
}

/** The passages that an opportunity's newest judgment cites, each once. What its source does not hold is left out. */
export function opportunityCitations(workspaceId: string, dedupKey: string): RfpCitation[] {
  const { judgment, result } = newestAssessmentOf(workspaceId, dedupKey) ?? {};
  if (!judgment || !result) return [];
  const { notice } = judgment;
  const claims: [Claim, Cited[]][] = [
    ['product', judgment.productEvidence],
    ['eligibility', judgment.eligibilityEvidence],
    ['identity', [{ spanId: notice?.identitySpanId, quote: notice?.identityQuote }]],
    ['status', [{ spanId: notice?.statusSpanId, quote: notice?.statusQuote }]],
    ['deadline', [{ spanId: notice?.deadlineSpanId, quote: notice?.deadlineQuote }]],
  ];
  const spans = buildRfpEvidenceSpans(result.evidence);
  // A span that is found decides both text and source; otherwise the quote is searched for in each
  // document. An empty text would match any document, so the caller drops it.
  function lookUp({ spanId, quote }: Cited): [text: string | undefined, source: RfpEvidence | undefined] {
    const span = spans.find(({ id }) => id === spanId);
    const text = (span?.text ?? quote)?.trim();
    const isSource = ({ id, content }: RfpEvidence) =>
      span ? id === span.evidenceId : oneLine(content).includes(oneLine(text ?? ''));
    return [text, result?.evidence.find(isSource)];
  }

  const found = new Map<string, RfpCitation>();
  for (const [claim, cited] of claims) {
    for (const [text, source] of cited.map(lookUp)) {
      if (!text || !source) continue;
      const isNotice = roleOf(source) === 'fetched_notice';
      // A passage cited for both product and status becomes one entry that supports both, with the
      // url of the source found first.
      const citation = found.get(text) ?? { text, supports: [], url: publicListingUrl(source.url), isNotice };
      if (!citation.supports.includes(claim)) citation.supports.push(claim);
      found.set(text, citation);
    }
  }
  return [...found.values()];
}
