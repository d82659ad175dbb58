/** What holds of every draft and review, whatever the models say. */
import { decodeHTMLStrict } from 'entities';
import { lettersOf } from '../../sources/segments.ts';
import { locatorsResolve } from '../sources/evidence.ts';
import type { ProposalDraft, ProposalEvidence, ProposalReview } from '../stageResults.ts';
import { NEEDS_CONFIRMATION } from './prompts.ts';

/** How the issue of a mandatory requirement begins that no citation answers. */
export const UNANSWERED = 'MISSING-';

export function enforceReview(
  evidence: ProposalEvidence,
  draft: ProposalDraft,
  review: ProposalReview,
): ProposalReview {
  const issues = [...review.issues];
  const block = (id: string, message: string, requirementId?: string) =>
    issues.push({ id, severity: 'blocking', message, ...(requirementId && { requirementId }) });

  if (review.draftHash !== draft.draftHash) block('HASH-DRAFT', 'Review is not tied to the current draft.');
  if (review.evidenceHash !== evidence.evidenceHash || draft.evidenceHash !== evidence.evidenceHash)
    block('HASH-EVIDENCE', 'Draft or review is not tied to the current evidence.');
  for (const problem of locatorsResolve(evidence, draft)) block(`LOCATOR-${issues.length + 1}`, problem);
  for (const reference of draft.knowledgeSourceRefs) {
    if (evidence.knowledgeSourceRefs.includes(reference)) continue;
    block(
      `KNOWLEDGE-${issues.length + 1}`,
      `Draft used project knowledge outside its frozen evidence: ${reference}.`,
    );
  }
  const cited = new Set(draft.citations.map(({ requirementId }) => requirementId));
  for (const { id, mandatory } of evidence.requirements) {
    if (mandatory && !cited.has(id))
      block(`${UNANSWERED}${id}`, 'Mandatory requirement is not cited in the draft.', id);
  }
  const isBlocked = issues.some(({ severity }) => severity === 'blocking');
  return { ...review, issues, verdict: isBlocked ? 'repair' : review.verdict };
}

/** The claims that get a bid thrown out or bind the company: credentials, sums of money, years in the trade. */
const WEIGHTY_CLAIM = new RegExp(
  [
    /\bISO(?:\/IEC)?[ -]?\d{4,5}|\bSOC ?[123]\b|\b(?:CMM[CI]|FedRAMP|StateRAMP|HITRUST|PCI[ -]DSS|CJIS)\b/,
    /\b8\(a\)|\b(?:HUBZone|(?:ED)?WOSB|(?:SD)?VOSB|[DMW]BE)\b|\b(?:wom[ae]n|veteran|minority)[ -]owned\b/,
    /\$ ?\d+(?:[,.]\d+)*(?: ?(?:million|billion|[KM])\b)?/,
    /\b\d+\+? years(?=['’]? (?:of )?(?:\w+ )?experience| in business)/,
  ]
    .map(({ source }) => source)
    .join('|'),
  'gi',
);

/** The text as it is read: emphasis, an entity, or another kind of space or hyphen hides nothing. */
const asRead = (text: string): string =>
  decodeHTMLStrict(text)
    .normalize('NFKC')
    .replaceAll(/[*_`\\\p{Cf}]/gu, '')
    .replaceAll(/\p{Pd}/gu, '-')
    .replaceAll(/[^\S\n]+/g, ' ');

const weightyClaims = (text: string): string[] => (asRead(text).match(WEIGHTY_CLAIM) ?? []).map(lettersOf);

/** The sites that a reader would be led to. */
const linkedSites = (text: string): string[] =>
  [...asRead(text).matchAll(/(?:\/\/(?:www\.)?|\bwww\.)([^\s/?#()<>[\]"'|]+)/gi)].map(([, site = '']) =>
    site.toLowerCase(),
  );

/** Again and again, since what stood around one picture may close up to another. */
function withoutPictures(markdown: string): string {
  const picture = /!+(?=\[)|<img\b[^<>]*>/gi;
  let rest = markdown;
  while (rest.search(picture) >= 0) rest = rest.replaceAll(picture, '');
  return rest;
}

/**
 * Marks each sentence with such a claim, or a link, that the company's material does not have, since one notice can
 * mislead both models. Pictures go: an address in one would be fetched without a click.
 */
export function withinCompanyFacts(markdown: string, companyMaterial: string): string {
  const held = new Set(weightyClaims(companyMaterial));
  // Whole names: who may write "signworks.example" does not own "works.example".
  const named = new Set(
    asRead(companyMaterial)
      .toLowerCase()
      .match(/[\p{L}\p{N}-]+(?:\.[\p{L}\p{N}-]+)+/gu),
  );
  const isNamed = (site: string) => named.has(site) || named.has(`www.${site}`);
  // A sentence, an item or a cell.
  return withoutPictures(markdown).replaceAll(/(?:[^.!?|\n]|[.!?](?=[^\s|]))+/g, (sentence) =>
    sentence.includes(NEEDS_CONFIRMATION.slice(0, -1)) ||
    (weightyClaims(sentence).every((claim) => held.has(claim)) && linkedSites(sentence).every(isNamed))
      ? sentence
      : `${sentence.trimEnd()} ${NEEDS_CONFIRMATION}`,
  );
}
