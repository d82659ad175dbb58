/** All that a proposal may rest on, frozen under one digest. */
import { renderChannelKnowledgeSnapshot } from '#main/knowledge/index.ts';
import { sha256 } from '#main/lib/index.ts';
import type { ProposalRequest } from '../request.ts';
import type { Locator, ProposalDraft, ProposalEvidence } from '../stageResults.ts';
import { lettersOf, markedSegments, markerOf, type SolicitationSource } from '../../sources/segments.ts';

/** A shorter quote would be found anywhere. */
const MIN_QUOTE_CHARS = 12;

/**
 * The only place that sets the digest. Evidence that is changed must pass through here again, or
 * its hash no longer speaks for its content.
 */
function sealed(evidence: Omit<ProposalEvidence, 'evidenceHash'>): ProposalEvidence {
  const {
    sourceText: source,
    requirements,
    companyMaterial,
    template,
    knowledgeSnapshotHash = null,
  } = evidence;
  // The digest covers what a draft rests on. Outline, deadlines, gaps and limitations are left
  // out, so a change in those alone keeps the hash.
  const material = { source, requirements, companyMaterial, template, knowledgeSnapshotHash };
  return { ...evidence, evidenceHash: sha256(JSON.stringify(material)) };
}

export function baseEvidence(request: ProposalRequest, source: SolicitationSource): ProposalEvidence {
  const { knowledgeSnapshot: snapshot } = request;
  // Derived from the address, not the text: the same address gives the same id even when its
  // content changes, which sourceHash shows instead.
  const sourceId = `solicitation:${sha256(source.url).slice(0, 16)}`;
  // Until a requirement's words are found in the source, it points to the first segment. A source
  // without segments falls back to text segment 1.
  const { kind = 'text_segment', value = '1' } = source.segments[0] ?? {};
  const retained = source.segments.reduce((sum, { text }) => sum + text.length, 0);
  // A text that was cut before it came here has lost nothing since: the figures would say that all is there.
  const limitation =
    retained < source.totalCharacters
      ? `Only ${retained} of ${source.totalCharacters} source characters were retained.`
      : 'Only a part of the solicitation was available.';
  return sealed({
    sourceId,
    sourceUrl: request.solicitation.url,
    sourceHash: sha256(source.content),
    complete: source.complete,
    limitations: source.complete ? [] : [limitation],
    sourceText: source.content,
    requirements: request.requirements.map(({ id, text, mandatory }, index) => ({
      id: id ?? `REQ-${index + 1}`,
      text,
      mandatory,
      locator: { sourceId, kind, value },
      responseStatus: 'planned',
    })),
    outline: [],
    deadlines: [],
    gaps: [],
    companyMaterial: [request.companyMaterial, snapshot && renderChannelKnowledgeSnapshot(snapshot)]
      .filter(Boolean)
      .join('\n\n'),
    template: request.template,
    ...(snapshot && { knowledgeSnapshotHash: snapshot.snapshotHash, knowledgeReceipt: snapshot.receipt }),
    knowledgeSourceRefs: snapshot?.evidence.map(({ sourceRef }) => sourceRef) ?? [],
  });
}

/** Finds the segment in which a quote begins. */
function quoteFinder({ sourceId, sourceText }: ProposalEvidence): (quote: string) => Locator | undefined {
  // All segments are joined into one string of normalised text, and each remembers where it
  // starts. This lets a quote run over a page break and still be found.
  let whole = '';
  const starts = markedSegments(sourceText).map(({ kind, value, text }) => {
    const start = whole.length;
    whole += lettersOf(text);
    return { start, locator: { sourceId, kind, value } };
  });
  return (quote) => {
    const letters = lettersOf(quote);
    const at = letters.length < MIN_QUOTE_CHARS ? -1 : whole.indexOf(letters);
    // The last segment that starts at or before the hit holds the quote's beginning. With starts 0
    // and 24, a hit at 20 gives the first segment. A miss is -1, which no start reaches, so the
    // result is undefined.
    return starts.findLast(({ start }) => start <= at)?.locator;
  };
}

interface Reading extends Pick<ProposalEvidence, 'outline' | 'gaps'> {
  requirements: { text: string; mandatory: boolean; quote: string }[];
  deadlines: { text: string; quote: string }[];
}

/** Adds what a model has read, as far as its quotes stand in the source. It can take no known requirement away. */
export function withReading(evidence: ProposalEvidence, reading: Reading): ProposalEvidence {
  const locate = quoteFinder(evidence);
  // Known requirements keep their id, text and mandatory flag; only the locator improves, and only
  // when the text itself is found in the source.
  const requirements = evidence.requirements.map((known) => ({
    ...known,
    locator: locate(known.text) ?? known.locator,
  }));
  const gaps = [...reading.gaps];
  let number = requirements.length;
  for (const { text, mandatory, quote } of reading.requirements) {
    // Compares with the requirements added in this loop too, so a demand that the model lists
    // twice enters once.
    if (requirements.some((known) => lettersOf(known.text) === lettersOf(text))) continue;
    const locator = locate(quote);
    if (locator) {
      // Ids from the request may have gaps, so the count alone is not enough. With REQ-1 and REQ-3
      // known, the number starts at 2, finds REQ-3 taken and gives REQ-4.
      do number += 1;
      while (requirements.map(({ id }) => id).includes(`REQ-${number}`));
      requirements.push({ id: `REQ-${number}`, text, mandatory, locator, responseStatus: 'planned' });
    } else if (mandatory) {
      // An optional demand without a matching quote is dropped silently; a mandatory one is kept
      // as a question for the owner.
      gaps.push(`Check whether the solicitation really asks this; I could not find the words: ${text}`);
    }
  }
  const deadlines = reading.deadlines.filter(({ quote }) => locate(quote)).map(({ text }) => text);
  // The spread brings the old evidenceHash along, and sealing overwrites it.
  return sealed({ ...evidence, requirements, deadlines, gaps, outline: reading.outline });
}

/**
 * Returns one message for each bad citation, so an empty list means that all of them resolve. The
 * source is compared first, since a marker such as page 1 could exist in another source as well.
 */
export const locatorsResolve = (
  evidence: ProposalEvidence,
  draft: Pick<ProposalDraft, 'citations'>,
): string[] =>
  draft.citations.flatMap(({ requirementId, locator }) => {
    if (locator.sourceId !== evidence.sourceId)
      return `Citation for ${requirementId} uses an unknown source.`;
    return evidence.sourceText.includes(markerOf(locator))
      ? []
      : `Citation for ${requirementId} uses an unknown locator.`;
  });
