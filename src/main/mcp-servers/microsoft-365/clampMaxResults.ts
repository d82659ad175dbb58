/** How many results to ask for, whatever the caller wrote. */
export function clampMaxResults(requested: unknown, fallback: number): number {
  const count =
    typeof requested === 'number' && Number.isFinite(requested) ? Math.floor(requested) : fallback;
  return Math.min(Math.max(count, 1), 50);
}
