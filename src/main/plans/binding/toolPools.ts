import { bareToolName } from '#shared/toolNames.ts';
import { rankByHealth, type ConnectionHealthSnapshot } from '../context/connectionHealth.ts';
import { listCatalogTools, type CatalogTool, type ToolCatalog } from '../context/toolCatalog.ts';
import { toSnakeCase } from '../rules/fieldRules.ts';
import { isDeliveryTool, isInternalSearchTool } from '../rules/toolRoles.ts';
import { getRequiredInputFields, propertiesOf, sourcePolicyOf } from '../toolSchemas.ts';

/** In lower case, the likeliest first. */
const QUERY_FIELDS = [
  'query',
  'q',
  'search_query',
  'searchquery',
  'search_term',
  'searchterm',
  'keywords',
  'keyword',
  'search',
  'term',
];

/** Texts that hold a value of a fixed kind, never a phrase. */
const NON_QUERY_FIELD =
  /(?:^|_)(?:url|uri|path|date|since|until|from|to|cursor|token|page|sort|order|format|type|status|symbol|ticker|code|email|channel|collection|stream)s?$/;
const IDENTIFIER_FIELD = /(?:^|_)(?:id|uuid|key|ref|slug)s?$/;
const DATE_DESCRIPTION = /\b(?:iso ?8601|date|datetime|timestamp)\b/i;

/** They take a text, but look up one thing rather than search for records. */
const NON_QUERY_SEARCH_TOOLS: ReadonlySet<string> = new Set([
  'fetch_web',
  'list_available_sources',
  'resolve_procurement_domains',
]);

/** The preferred one comes first. */
export const OPEN_WEB_TOOLS: readonly string[] = [
  'web_search',
  'tavily_web_search',
  'tavily_search',
  'brave_web_search',
];

const WELL_KNOWN_DELIVERY_TOOLS = [
  'gmail_send',
  'outlook_send_message',
  'send_email',
  'slack_post_message',
  'slack_send_message',
];

function holdsValue(name: string): boolean {
  const snake = toSnakeCase(name);
  return NON_QUERY_FIELD.test(snake) || IDENTIFIER_FIELD.test(snake);
}

function isFreeTextField(name: string, schema: Record<string, unknown>): boolean {
  const { type, format, description } = schema;
  if (type !== 'string' || 'enum' in schema || format === 'date' || format === 'date-time') return false;
  return !holdsValue(name) && !(typeof description === 'string' && DATE_DESCRIPTION.test(description));
}

function findQueryField(tool: CatalogTool): string | null {
  const properties = new Map(propertiesOf(tool.inputSchema));
  const required = [...getRequiredInputFields(tool)];
  if (properties.size === 0 && required.length === 0) return 'query';
  for (const usual of QUERY_FIELDS) {
    for (const [name, schema] of properties) {
      if (name.toLowerCase() === usual && isFreeTextField(name, schema)) return name;
    }
  }
  const takesPhrase = (name: string) => {
    const policy = sourcePolicyOf(tool, name);
    if (policy === 'upstream' || policy === 'derived' || policy === 'record_map') return false;
    const schema = properties.get(name);
    return schema ? isFreeTextField(name, schema) : !holdsValue(name);
  };
  return required.find(takesPhrase) ?? null;
}

/** Every operation without a source asks this of every search tool. */
const queryFields = new WeakMap<CatalogTool, string | null>();

/** The input that takes the phrase to search for; null for a tool that cannot be searched so. */
export function searchToolQueryField(tool: CatalogTool): string | null {
  if (!queryFields.has(tool)) queryFields.set(tool, findQueryField(tool));
  return queryFields.get(tool) ?? null;
}

export interface PoolOptions {
  domain?: string | undefined;
  /** The name of the record schema that the plan wants. */
  outputSchemaRef?: string | undefined;
  health?: ConnectionHealthSnapshot | undefined;
}

export type SearchSegment = 'curated-domain-match' | 'curated-other' | 'open-web' | 'untagged';
type DeliverySegment = 'curated-domain-match' | 'curated-other' | 'well-known' | 'other-send';

interface PoolEntry<Segment> {
  tool: CatalogTool;
  segment: Segment;
}

/** Built-in tools carry no tier, which only integrations are given. */
export const isOpenWebTool = ({ name, curationTier }: CatalogTool): boolean =>
  curationTier ? curationTier === 'open-web' : OPEN_WEB_TOOLS.includes(name);

/** In the list's order, and after those the others in their own. */
function preferring(names: readonly string[], tools: readonly CatalogTool[] = []): CatalogTool[] {
  const rank = ({ name }: CatalogTool) => {
    const index = names.indexOf(bareToolName(name));
    return index === -1 ? names.length : index;
  };
  return tools.toSorted((a, b) => rank(a) - rank(b));
}

const entries = <Segment>(segment: Segment, tools: readonly CatalogTool[] = []): PoolEntry<Segment>[] =>
  tools.map((tool) => ({ tool, segment }));

/** The tools that can search for records, the best suited first. */
export function buildSearchCandidatePool(
  catalog: ToolCatalog,
  { domain, outputSchemaRef }: PoolOptions = {},
): PoolEntry<SearchSegment>[] {
  const searchers = listCatalogTools(catalog).filter(
    (tool) =>
      tool.producesExternalRecords &&
      !NON_QUERY_SEARCH_TOOLS.has(bareToolName(tool.name)) &&
      !isInternalSearchTool(tool.name) &&
      searchToolQueryField(tool) !== null,
  );
  const groups = Object.groupBy(searchers, (tool) => {
    if (tool.curationTier !== 'curated') return isOpenWebTool(tool) ? 'web' : 'untagged';
    if (domain && tool.domain === domain) return 'matching';
    if (outputSchemaRef && tool.outputSchemaRef === outputSchemaRef) return 'matching';
    return tool.domain ? 'foreign' : 'general';
  });
  return [
    ...entries<SearchSegment>('curated-domain-match', groups.matching),
    ...entries<SearchSegment>('curated-other', groups.general),
    ...entries<SearchSegment>('open-web', preferring(OPEN_WEB_TOOLS, groups.web)),
    ...entries<SearchSegment>('curated-other', groups.foreign),
    ...entries<SearchSegment>('untagged', groups.untagged),
  ];
}

/** The tools that send outside the workspace. Health only orders them within a segment. */
export function buildDeliveryCandidatePool(
  catalog: ToolCatalog,
  { domain, health }: PoolOptions = {},
): PoolEntry<DeliverySegment>[] {
  const senders = listCatalogTools(catalog).filter((tool) => isDeliveryTool(tool.name, tool));
  const groups = Object.groupBy(senders, (tool) => {
    if (tool.curationTier === 'curated') return domain && tool.domain === domain ? 'matching' : 'curated';
    return WELL_KNOWN_DELIVERY_TOOLS.includes(bareToolName(tool.name)) ? 'known' : 'other';
  });
  return [
    entries<DeliverySegment>('curated-domain-match', groups.matching),
    entries<DeliverySegment>('curated-other', groups.curated),
    entries<DeliverySegment>('well-known', preferring(WELL_KNOWN_DELIVERY_TOOLS, groups.known)),
    entries<DeliverySegment>('other-send', groups.other),
  ].flatMap((segment) => rankByHealth(segment, health));
}
