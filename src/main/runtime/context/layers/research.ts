/*
 * Adds instructions for broad research when the task has researchMode set. The fixed method comes
 * first, followed by the connected sources that can be read and by hints from what was learned
 * about sources in the workspace. Either of these two may be empty or fail without costing the
 * rest.
 */
import { qualifiedToolName, templateFor, type FullCatalogEntry } from '#main/connections/index.ts';
import { loadSourceLearnings, renderSourceLearningHints } from '#main/oversight/index.ts';
import { toolRegistry } from '#main/tools/index.ts';
import { isReadOnlySideEffect } from '#shared/schemas/toolContract.ts';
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

export function researchLayer(draft: PromptDraft): string {
  const { request, budget } = draft;
  const { researchMode, workspaceId } = request.task;
  if (!researchMode) return '';
  // Each block is passed as a function so that its errors arise inside attempt. They are caught
  // one by one: if the catalog fails, the learned hints still appear.
  const blocks = [METHOD, attempt(() => curatedSources(draft)), attempt(() => learnedHints(workspaceId))];
  // Empty blocks are dropped before joining, as they would leave extra blank lines.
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

/** What each source covers stands beside it: bids are no help with suppliers, and the model knows what it needs. */
function curatedSources({ desk }: PromptDraft): string {
  const lines = listCuratedTools(desk.connections.catalog).map(
    ({ tools, purpose }) => `- **${tools.join(', ')}**: ${purpose}`,
  );
  // Without this the prompt would hold a heading with no sources under it.
  if (lines.length === 0) return '';
  return `## Connected authoritative sources — use these FIRST
Where your question lies in the field of one, lead your coverage map with it, and use open-web search only to widen the coverage.
${lines.join('\n')}`;
}

/** The tools that read outside sources. The owner's own books are connected too, but know nothing of the world. */
function listCuratedTools(
  catalog: readonly FullCatalogEntry[],
): Pick<FullCatalogEntry, 'tools' | 'purpose'>[] {
  return catalog.flatMap(({ connectionId, purpose, tools }) => {
    // A connection without a template yields undefined for both fields and is dropped by the next
    // check.
    const { curationTier, usesSources } = templateFor(connectionId) ?? {};
    if (curationTier !== 'curated' || !usesSources) return [];
    const reading = tools.filter((name) => {
      // The registry is asked by the name qualified with the connection, not by the bare one. A
      // tool whose effects it does not know is left out, just like one that writes.
      const effect = toolRegistry.getSideEffects(qualifiedToolName(connectionId, name));
      return effect !== undefined && isReadOnlySideEffect(effect);
    });
    // A connection with three tools of which one writes is listed with the other two. One with no
    // reading tool vanishes from the list.
    return reading.length > 0 ? { purpose, tools: reading } : [];
  });
}

/**
 * Runs inside attempt, so an error in loading or rendering ends as an empty block.
 */
const learnedHints = (workspaceId: string): string =>
  renderSourceLearningHints(loadSourceLearnings(workspaceId));
