/*
 * Turns extracted facts into proposals that the owner can confirm. landCandidates sends a
 * catch-all fact to proposeOrganizationFact and any other to captureStateEntity as an observed
 * candidate, after leaving out repeats and category names that were turned down.
 * captureRoomMessageFacts runs the whole path for one chat message: extraction in message mode
 * first, then landing with the default contract.
 */
import { and, eq } from 'drizzle-orm';
import { getDb, knowledgeEntities } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import { type ContextContract, RFP_CONTEXT_CONTRACT, substrateTypesFor } from '#shared/knowledge/index.ts';
import { namesOf } from '../graph/entities.ts';
import { normalizeEntityName } from '../graph/entityNames.ts';
import { extractCompanyFactsCached, type ExtractedFact } from './extractFacts.ts';
import { OTHER_CATEGORY } from './extractionPrompt.ts';
import { proposeOrganizationFact } from './organizationFacts.ts';
import { captureStateEntity } from './stateEntities.ts';

const log = createLogger('company-state-extractor');

/** Puts extracted facts before the owner. What the owner has turned down does not come back. */
export function landCandidates(
  workspaceId: string,
  facts: readonly ExtractedFact[],
  contract: ContextContract = RFP_CONTEXT_CONTRACT,
): { landed: number; skipped: number } {
  // Read once for the whole batch. Names are normalized on both sides, so a different spelling
  // that normalizes alike is still recognized.
  const turnedDown = new Set(
    getDb()
      .select()
      .from(knowledgeEntities)
      .where(and(eq(knowledgeEntities.workspaceId, workspaceId), eq(knowledgeEntities.status, 'deprecated')))
      .all()
      .flatMap(namesOf)
      .map(normalizeEntityName),
  );

  function land({ category, name, note, quote, label, value }: ExtractedFact): boolean {
    if (category === OTHER_CATEGORY) {
      return !!label && !!value && proposeOrganizationFact(workspaceId, label, value, quote);
    }
    const requirement = contract.requirements.find(({ key }) => key === category);
    const [type] = requirement ? substrateTypesFor(requirement) : [];
    // Refuses a category that the contract does not have or that maps to no type, as well as a
    // name the owner has turned down.
    if (!type || turnedDown.has(normalizeEntityName(name))) return false;
    captureStateEntity({
      workspaceId,
      type,
      name,
      note: [note, quote && `“${quote}”`].filter(Boolean).join(' — '),
      authority: 'observed',
      asCandidate: true,
    });
    return true;
  }

  const seen = new Set<string>();
  let landed = 0;
  for (const fact of facts) {
    // The category is part of the key, so the same name may land once under each of two
    // categories.
    const batchKey = `${fact.category}:${normalizeEntityName(fact.name)}`;
    if (!seen.has(batchKey) && land(fact)) landed++;
    // Marked even when land refused the fact, so a repeat is not tried again and counts as
    // skipped.
    seen.add(batchKey);
  }
  return { landed, skipped: facts.length - landed };
}

/** Reads a message that the owner typed in a room. Answers how many facts it put before them. */
export async function captureRoomMessageFacts(workspaceId: string, message: string): Promise<number> {
  const { facts, error, cached } = await extractCompanyFactsCached(
    workspaceId,
    message,
    undefined,
    'message',
  );
  // Covers failed calls and unreadable answers only. A skip for want of a model or budget carries
  // no error and ends in the branch for empty facts below.
  if (error) {
    log.warn(
      { workspaceId },
      'company-state-extractor: room capture extraction failed (transient — not cached)',
    );
    return 0;
  }
  if (facts.length === 0) {
    log.debug({ workspaceId, cached }, 'company-state-extractor: room message had no extractable facts');
    return 0;
  }
  // Also runs on a cached answer, so a message seen before can propose its facts again without a
  // new model call.
  const counts = landCandidates(workspaceId, facts);
  log.info({ workspaceId, ...counts }, 'company-state-extractor: room capture landed candidates');
  return counts.landed;
}
