/**
 * Which of a table's first lines names its columns, by the filled cells of each. A report's name, firm and month stand
 * above its table, in a cell or two.
 */
export function headerIndex(filled: number[]): number {
  const times = Map.groupBy(
    filled.filter((count) => count > 0),
    (count) => count,
  );
  const [usual = 1] =
    [...times].toSorted(([a, one], [b, other]) => other.length - one.length || b - a)[0] ?? [];
  return Math.max(
    0,
    filled.findIndex((count) => count > usual / 2),
  );
}
