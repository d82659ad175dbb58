/** Taken from the matches at first. Each further time ten times as many. */
const FIRST_BATCH = 500;

/**
 * The first matches that are among the candidates. There may be a hundred thousand of these: to look for
 * the few matches among them takes a fraction of the time that SQLite needs to take them all in.
 */
export function keepCandidates<Match extends { id: string }>(
  matches: Iterable<Match>,
  candidateIds: readonly string[],
  limit: number,
): Match[] {
  const kept: Match[] = [];
  let batch = new Map<string, Match>();
  let batchSize = FIRST_BATCH;
  const keepFromBatch = () => {
    if (batch.size === 0) return;
    const found = new Set(candidateIds.filter((id) => batch.has(id)));
    for (const [id, match] of batch) if (found.has(id)) kept.push(match);
    batch = new Map();
    batchSize *= 10;
  };
  for (const match of matches) {
    batch.set(match.id, match);
    if (batch.size < batchSize) continue;
    keepFromBatch();
    if (kept.length >= limit) break;
  }
  keepFromBatch();
  return kept.slice(0, limit);
}
