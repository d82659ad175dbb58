import { mcpBridge, parseConnectionId, type CachedTool } from '#main/connections/index.ts';

/** The tools of connections to authoritative sources; of one domain when it is given. */
export function listCuratedTools(domain?: string): { tool: CachedTool; domain: string | undefined }[] {
  const curated = new Map(
    [...mcpBridge.getConnectionCurationTags()]
      .filter(([, tags]) => tags.curationTier === 'curated' && (!domain || tags.domain === domain))
      .map(([id, tags]) => [id, tags.domain]),
  );
  if (curated.size === 0) return [];
  return mcpBridge
    .getCachedToolsByConnectionIds([...curated.keys()])
    .map((tool) => ({ tool, domain: curated.get(parseConnectionId(tool.name) ?? '') }));
}
