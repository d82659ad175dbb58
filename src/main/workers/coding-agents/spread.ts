/** Shares a whole number out by weight, as whole numbers that add up to it. Empty when there is nothing to share. */
export function spread(total: number, weights: ReadonlyMap<string, number>): Map<string, number> {
  const sum = [...weights.values()].reduce((all, weight) => all + weight, 0);
  if (total <= 0 || sum <= 0) return new Map();
  const shares = [...weights].map(([day, weight]) => {
    const exact = (total * weight) / sum;
    return { day, whole: Math.floor(exact), rest: exact - Math.floor(exact) };
  });
  let left = total - shares.reduce((all, { whole }) => all + whole, 0);
  for (const share of shares.toSorted(
    (one, other) => other.rest - one.rest || (one.day < other.day ? -1 : 1),
  )) {
    if (left <= 0) break;
    share.whole++;
    left--;
  }
  return new Map(shares.map(({ day, whole }) => [day, whole]));
}
