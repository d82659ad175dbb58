/*
 * Loads claims by id in one query that leaves out those not live, then drops the overtaken ones in
 * code, so fewer may come back than were asked for.
 */
import { and, inArray } from 'drizzle-orm';
import { getDb, knowledgeClaims } from '#main/db/index.ts';
import { isOvertaken, outdatedSources, papersOfClaim, withPaper } from './claimSources.ts';
import { isClaimLive } from './liveKnowledge.ts';

/** Those claims that still hold, each with the paper that says so. */
export function tellClaims(ids: readonly string[]): { id: string; told: string }[] {
  // Worked out once and used for all claims of the call.
  const outdated = outdatedSources();
  return getDb()
    .select()
    .from(knowledgeClaims)
    .where(and(inArray(knowledgeClaims.id, [...ids]), isClaimLive()))
    .all()
    .flatMap((claim) => {
      const papers = papersOfClaim(claim.id, outdated);
      return isOvertaken(claim, papers, outdated)
        ? []
        : [{ id: claim.id, told: withPaper(claim.statement, papers) }];
    });
}
