import { mcpBridge, parseConnectionId, type CachedTool } from '#main/connections/index.ts';
import { loadSourceLearnings, renderSourceLearningHints } from '#main/oversight/index.ts';
import { bareToolName } from '#shared/toolNames.ts';
import { LAYER_CAPS } from '../limits.ts';
import type { PromptDraft } from './PromptDraft.ts';

const METHOD = `# Research Mode — Comprehensive Discovery
The owner wants a broad and complete result. Cover the field before you answer.

## Build a coverage map first
- Your first response is one \`create_plan\` call. Its steps are the source classes to cover, for example "Authoritative/primary sources", "Official portals & registries", "Aggregators", "Open-web long tail", plus the query dimensions.
- Enumerate concrete sources for each class. Prefer authoritative sources and curated integrations over open-web search.
- Vary your queries across synonyms, facets and regions.

## Work the map; stage as you go
- A source counts as covered only once you have attempted it. Mark each class done with \`update_plan\`.
- Stage every result with \`stage_record\` into one run collection: one record per item, with its source. Build the answer from the staged records.
- Note every source that was unreachable, paywalled, login-gated, rate-limited or empty as a known gap.

## Stop deliberately, then report
- Do not stop while planned classes are unattempted. Stop when coverage is adequate or the iteration budget is spent.
- The system appends a per-source Coverage Report to your answer. Do not write a coverage table of your own.`;

export function researchLayer({ request: { task }, budget }: PromptDraft): string {
  if (!task.researchMode) return '';
  const blocks = [METHOD, attempt(curatedSources), attempt(() => learnedHints(task.workspaceId))];
  return budget.fit(blocks.filter(Boolean).join('\n\n'), LAYER_CAPS.principles);
}

/** The method is worth more than the hints that go with it. */
function attempt(block: () => string): string {
  try {
    return block();
  } catch {
    return '';
  }
}

function curatedSources(): string {
  const names = new Set(listCuratedTools().map(({ tool }) => bareToolName(tool.name)));
  if (names.size === 0) return '';
  return `## Connected authoritative sources — use these FIRST
**${[...names].join(', ')}**
Lead your coverage map with them, and use open-web search only to widen the coverage.`;
}

/** The tools of connections to authoritative sources; of one domain when it is given. */
function listCuratedTools(domain?: string): { tool: CachedTool; domain: string | undefined }[] {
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

const learnedHints = (workspaceId: string): string =>
  renderSourceLearningHints(loadSourceLearnings(workspaceId));
