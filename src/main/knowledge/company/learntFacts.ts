import { and, desc, eq, isNull } from 'drizzle-orm';
import { getDb, knowledgeClaims } from '#main/db/index.ts';
import { refusal } from '#main/lib/index.ts';
import { archiveClaim, getClaim } from '../graph/claims.ts';
import { isOvertaken, outdatedSources, papersOfClaim } from '../retrieval/claimSources.ts';
import { isClaimLive } from '../retrieval/liveKnowledge.ts';

export interface LearntFact {
  claimId: string;
  statement: string;
  /** The newest knowledge document that says so. */
  paper: { id: string; title: string; changedOn: string };
}

/** What agents are told because a paper of the owner says so, by the newest papers first. */
export function listLearntFacts(workspaceId: string): LearntFact[] {
  const outdated = outdatedSources();
  return getDb()
    .select()
    .from(knowledgeClaims)
    .where(
      and(eq(knowledgeClaims.workspaceId, workspaceId), isNull(knowledgeClaims.authority), isClaimLive()),
    )
    .orderBy(desc(knowledgeClaims.createdAt))
    .all()
    .flatMap((claim) => {
      const papers = papersOfClaim(claim.id, outdated);
      const [paper] = papers;
      return paper && !isOvertaken(claim, papers, outdated)
        ? [{ claimId: claim.id, statement: claim.statement, paper }]
        : [];
    })
    .toSorted((a, b) => b.paper.changedOn.localeCompare(a.paper.changedOn));
}

/** Agents are no longer told it, also when its paper is read again. The paper stays as it is. */
export function removeLearntFact(workspaceId: string, claimId: string): void {
  const claim = getClaim(claimId);
  if (claim?.workspaceId !== workspaceId || claim.authority)
    throw refusal('This fact is no longer in the list. Open the page again.');
  archiveClaim(claimId);
}
