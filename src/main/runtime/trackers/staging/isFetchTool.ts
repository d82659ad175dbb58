/*
 * Decides whether a tool's answers count as records from outside. A declaration is asked first,
 * then the list of internal tools, and only then the name.
 */
import type { ToolDefinition } from '#main/tools/index.ts';
import type { ToolContract } from '#shared/schemas/toolContract.ts';
import { bareToolName } from '#shared/toolNames.ts';

/** They search what the workspace already holds. */
const INTERNAL_SEARCH_TOOLS: ReadonlySet<string> = new Set([
  'fetch_linked_content',
  'find_in_text',
  'query_dataset',
  'query_records',
  'search_artifact_content',
  'search_evidence',
  'search_integration_tools',
  'search_workspace',
]);

/**
 * The verb must be a whole word between underscores: "search_bids" matches, "research_bids"
 * doesn't.
 */
const FETCH_NAME = /(?:^|_)(?:crawl|discover|fetch|find|lookup|query|scrape|search)(?:_|$)/;

/**
 * Brings names to the form the pattern expects: "webSearch" and "web-search" both become
 * "web_search".
 */
const toSnakeCase = (name: string): string =>
  name
    .replace(/([a-z\d])([A-Z])/g, '$1_$2')
    .replaceAll('-', '_')
    .toLowerCase();

export const isInternalSearchTool = (name: string): boolean => INTERNAL_SEARCH_TOOLS.has(name);

/** Whether the tool returns records from outside the workspace. What it declares wins over its name. */
export function isFetchTool({
  name,
  definition,
  contract,
}: {
  name: string;
  definition?: Pick<ToolDefinition, 'producesExternalRecords'> | undefined;
  contract?: Pick<ToolContract, 'producesExternalRecords'> | undefined;
}): boolean {
  // One true outweighs a false from the other side; undefined on both sides leaves it to the name.
  const declared = new Set([definition?.producesExternalRecords, contract?.producesExternalRecords]);
  if (declared.has(true)) return true;
  if (declared.has(false) || isInternalSearchTool(name)) return false;
  return FETCH_NAME.test(toSnakeCase(bareToolName(name)));
}
