/*
 * Filters claims by status and by text in the statement or predicate, then sorts them.
 */
import type { Claim } from '../graph/entities.ts';

type Searched = Pick<Claim, 'statement' | 'predicate' | 'status' | 'confidence'>;

/** Disputed claims first, then the surest. */
export function matchingClaims<Row extends Searched>(
  claims: readonly Row[],
  status: string,
  search: string,
): Row[] {
  const words = search.toLowerCase();
  const holdsWords = (text: string) => text.toLowerCase().includes(words);
  const rank = (claim: Row) => (claim.status === 'disputed' ? 0 : 1);
  // The filters make a new array, so sorting in place leaves the caller's claims untouched. An
  // empty search matches every text.
  return claims
    .filter((claim) => status === 'all' || claim.status === status)
    .filter(({ statement, predicate }) => holdsWords(statement) || holdsWords(predicate))
    .sort((a, b) => rank(a) - rank(b) || b.confidence - a.confidence);
}
