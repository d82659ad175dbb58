/** Work on what the whole workspace knows and sees, whatever happened to set it off. */
export const WORKSPACE_UPKEEP_USAGE_TYPES: ReadonlySet<string> = new Set([
  'feed_rank',
  'knowledge_extraction',
  'knowledge_gap',
  'memory_extraction',
]);
