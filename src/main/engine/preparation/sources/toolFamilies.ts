/** The tools with which a scan looks for opportunities on web pages, and in the data sources. */
const WEB_DISCOVERY = ['web_search', 'fetch_web', 'resolve_procurement_domains'];
const API_DISCOVERY = ['search_rfps'];

export type ToolFamily = (toolName: string) => boolean;

/** A connection's tool ends in its own name. */
const family =
  (tools: readonly string[]): ToolFamily =>
  (toolName) =>
    tools.some((tool) => toolName === tool || toolName.endsWith(`_${tool}`));

export const isWebDiscovery = family(WEB_DISCOVERY);
export const isApiDiscovery = family(API_DISCOVERY);

/** Whether a text or a record names a tool of the family. */
export const mentionsFamily = (value: unknown, isOfFamily: ToolFamily): boolean =>
  JSON.stringify(value)
    .split(/\W+/)
    .some((word) => isOfFamily(word));
