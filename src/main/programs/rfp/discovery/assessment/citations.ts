/** Finds each citation of a judgment again in the evidence. What is not found is not believed. */
import { textOf } from '#shared/isRecord.ts';
import { oneLine } from '#shared/oneLine.ts';
import { parseDeadline, type RfpAssessmentReason, type RfpEvidence } from '#shared/rfp/index.ts';
import { plainNumber } from '../identity/sameNotice.ts';
import { tokensOf } from '../screening/rankRecord.ts';
import type { AssessmentInputs } from './assessmentRows.ts';
import { buildRfpEvidenceSpans, roleOf } from './evidenceSpans.ts';
import { RfpAssessmentValidationError, type RfpJudgment } from './judgment.ts';

/** A shorter quotation is found on any page. */
const MIN_QUOTE_CHARS = 8;
/** A span may end in the middle of a date. */
const SPAN_MARGIN_CHARS = 24;
const TITLE_OVERLAP = 0.6;
const MONTHS = 'jan feb mar apr may jun jul aug sep oct nov dec'.split(' ');

type Citation = RfpJudgment['productEvidence'][number];

interface Passage {
  source: RfpEvidence;
  /** The cited words alone. */
  quote: string;
  /** With what stands beside them. */
  text: string;
}

const isGiven = ({ spanId, quote }: Citation) => Boolean(spanId || quote);

function passageFinder({ evidence, manifest }: AssessmentInputs) {
  const spans = new Map(buildRfpEvidenceSpans(evidence).map((span) => [span.id, span]));
  return ({ spanId, quote }: Citation, among = evidence): Passage | undefined => {
    if (!manifest.assessmentFormatVersion) {
      const text = oneLine(quote ?? '');
      const source = among.find(
        ({ content }) => text.length >= MIN_QUOTE_CHARS && oneLine(content).includes(text),
      );
      return source && { source, quote: text, text };
    }
    const span = spans.get(spanId ?? '');
    const source = among.find(({ id }) => id === span?.evidenceId);
    if (!span || !source) return undefined;
    const start = Math.max(0, span.start - SPAN_MARGIN_CHARS);
    const text = oneLine(source.content.slice(start, span.end + SPAN_MARGIN_CHARS));
    return { source, quote: span.text.trim(), text };
  };
}

/** Whether the day of the deadline is written in the text, in one of the ways that notices write it. */
function namesDay(text: string, deadline: string): boolean {
  const iso = /^\d{4}-/.test(deadline) ? deadline : (parseDeadline(deadline) ?? '');
  const [year = 0, month = 0, day = 0] = iso.slice(0, 10).split('-').map(Number);
  const [name, nth] = [`${MONTHS[month - 1]}[a-z]*\\.?`, `0?${day}(?:st|nd|rd|th)?`];
  const forms = [
    `${year}-0?${month}-0?${day}`,
    `0?${month}[/.-]0?${day}[/.-](?:${year}|${String(year).slice(2)})`,
    `${name} ${nth},? ${year}`,
    `${nth}(?: day of | |-)${name},?[ -]${year}`,
  ];
  return new RegExp(`(?<!\\d)(?:${forms.join('|')})(?!\\d)`, 'i').test(text.replaceAll(/[*_\\]/g, ''));
}

/** However the page parts its letters and digits, but not as a piece of a longer number. */
function namesNumber(page: string, number: string): boolean {
  const written = number.split('').join('[^a-z\\d]{0,3}');
  return number.length >= 4 && new RegExp(`(?<!\\d)${written}(?!\\d)`, 'i').test(page);
}

function isAbout({ content, title }: RfpEvidence, fields: Record<string, unknown>): boolean {
  const page = `${title ?? ''} ${content}`;
  if (namesNumber(page, plainNumber(fields.solicitationNumber))) return true;
  const words = tokensOf(textOf(fields.title));
  return words.size > 0 && words.intersection(tokensOf(page)).size / words.size >= TITLE_OVERLAP;
}

/**
 * The judgment without the citations that were set aside, and what the rest proves. The product fit is what a
 * match rests on, so a false citation for it fails the judgment. Each citation that stays quotes its source,
 * whatever words the model gave with it.
 */
export function checkCitations(inputs: AssessmentInputs, given: RfpJudgment) {
  const find = passageFinder(inputs);
  const found = (citations: Citation[]) =>
    citations.flatMap((citation) => {
      const passage = find(citation);
      return passage ? { ...citation, quote: passage.quote } : [];
    });
  const partialErrors = new Set<RfpAssessmentReason>();
  const productEvidence = found(given.productEvidence);
  if (productEvidence.length < given.productEvidence.length)
    throw new RfpAssessmentValidationError('unsupported_product_claim', 'invalid_citation');
  const eligibilityEvidence = found(given.eligibilityEvidence);
  if (eligibilityEvidence.length < given.eligibilityEvidence.length)
    partialErrors.add('invalid_eligibility_evidence');

  const pages = inputs.evidence.filter((item) => roleOf(item) === 'fetched_notice');
  // Without a fetched page there is nothing to put right by asking again.
  const notice = given.notice && pages.length > 0 ? { ...given.notice } : null;
  const setAside = (claim: 'identity' | 'status' | 'deadline', error: RfpAssessmentReason): undefined => {
    Object.assign(notice ?? {}, { [`${claim}SpanId`]: null, [`${claim}Quote`]: null });
    partialErrors.add(error);
  };
  const proofOf = (claim: 'identity' | 'status' | 'deadline'): Passage | undefined => {
    const citation = { spanId: notice?.[`${claim}SpanId`], quote: notice?.[`${claim}Quote`] };
    if (!isGiven(citation)) return undefined;
    const passage = find(citation, pages);
    if (!passage) return setAside(claim, 'invalid_notice_evidence');
    return isAbout(passage.source, inputs.candidate.fieldsJson) ? passage : undefined;
  };
  const [identity, status] = [proofOf('identity'), proofOf('status')];
  let deadline = proofOf('deadline');
  if (deadline && notice?.deadlineKind === 'dated') {
    const claimed = notice.deadline?.trim() ?? '';
    if (!parseDeadline(claimed) || !namesDay(deadline.text, claimed))
      deadline = setAside('deadline', 'invalid_deadline_evidence');
  }
  return {
    judgment: { ...given, productEvidence, eligibilityEvidence, notice },
    partialErrors: [...partialErrors],
    hasNoticePage: pages.length > 0,
    /** The fetched page that is this solicitation's. Status and deadline count only with it. */
    page: identity?.source,
    provesStatus: Boolean(identity && status),
    provesDeadline: Boolean(identity && deadline),
  };
}
