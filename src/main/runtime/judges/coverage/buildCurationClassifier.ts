/*
 * Builds a lookup that gives a tool's curation tier. The connection tags are fetched once, when
 * the classifier is built, and each lookup then weighs the tool's own entry against its
 * connection's.
 */
import { mcpBridge, parseConnectionId, type CurationTags } from '#main/connections/index.ts';
import { createLogger } from '#main/log/index.ts';
import { toolRegistry } from '#main/tools/index.ts';

const log = createLogger('research-coverage');

export interface CurationVerdict {
  /** "curated", "open-web" or "unknown". */
  tier: string;
  domain?: string;
}

/** Tells whether a tool asks an authoritative source or the open web. */
export function buildCurationClassifier(): (toolName: string) => CurationVerdict {
  const tags = readTags();
  return (toolName) => {
    const connectionId = parseConnectionId(toolName, tags.keys());
    const connection = connectionId === undefined ? undefined : tags.get(connectionId);
    // The tool's own tier goes before that of its connection. The domain comes from the entry that
    // gave the tier, so the two are not mixed.
    for (const { curationTier: tier, domain } of [toolRegistry.get(toolName) ?? {}, connection ?? {}]) {
      if (tier) return { tier, ...(domain && { domain }) };
    }
    return { tier: 'unknown' };
  };
}

function readTags(): Map<string, CurationTags> {
  try {
    return mcpBridge.getConnectionCurationTags();
  } catch (err) {
    log.debug({ err }, 'Could not read what connections are good for (non-fatal)');
    // With no tags, a tier can still come from the tool registry.
    return new Map();
  }
}
