/** A notice that reads as it did, weighed for a business that is described as it was, keeps its judgment. */
import { hashJson } from '#main/lib/index.ts';
import type { RfpEvidence } from '#shared/rfp/index.ts';
import { scanProfile, scanRow } from '../../scans/scanRows.ts';
import { publicationKeyOf } from '../publication/publicationGate.ts';
import { businessOf } from './askModel.ts';
import { newestAssessmentOf, type AssessmentInputs } from './assessmentRows.ts';
import { buildRfpEvidenceSpans } from './evidenceSpans.ts';
import { renameSpans, type RfpJudgment } from './judgment.ts';

const textsOf = (evidence: readonly RfpEvidence[]): string =>
  [...new Set(evidence.map(({ contentHash }) => contentHash))].toSorted().join();

/** The verdict is derived anew from it, since a deadline may have passed. */
export function knownJudgment({ candidate, profile, evidence }: AssessmentInputs): RfpJudgment | undefined {
  const { workspaceId, scanId, canonicalKey } = candidate;
  const {
    judgment,
    result,
    scanId: earlierId,
  } = newestAssessmentOf(workspaceId, publicationKeyOf(candidate).key) ?? {};
  const earlier = earlierId && earlierId !== scanId ? scanRow(workspaceId, earlierId) : undefined;
  if (!judgment || !result || !earlier || result.partialErrors?.length) return undefined;
  if (hashJson(businessOf(scanProfile(earlier))) !== hashJson(businessOf(profile))) return undefined;
  if (textsOf(result.evidence) !== textsOf(evidence)) return undefined;
  // A page that is read again is filed under a new name.
  const placeOf = ({ contentHash, start }: { contentHash: string; start: number }) =>
    `${contentHash}:${start}`;
  const now = new Map(buildRfpEvidenceSpans(evidence).map((span) => [placeOf(span), span.id]));
  const names = buildRfpEvidenceSpans(result.evidence).map(
    (span) => [span.id, now.get(placeOf(span)) ?? span.id] as const,
  );
  return { ...renameSpans(judgment, new Map(names)), candidateKey: canonicalKey };
}
