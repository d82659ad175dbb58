/*
 * Words what was learned of an integration's tools as a short claim. One function takes the
 * integration's name from the stored source, one finds the tool's name in the wording, and the
 * last joins a tool's name to a title without its opening. They share no state, and only the first
 * reads the database.
 */
import { eq } from 'drizzle-orm';
import { connections, getDb } from '#main/db/index.ts';

const UNKNOWN_TOOL = 'unknown-tool';
const SEARCHED_CHARS = 600;
const STATEMENT_CHARS = 180;

/**
 * Two to five words joined by underscores. A name of six is not matched in part, since an
 * underscore ends no word.
 */
const OPERATION = String.raw`([a-z][a-z0-9]*(?:_[a-z0-9]+){1,4})`;
const CALLED = new RegExp(String.raw`\b(?:use|call|invoke)\s+${OPERATION}\b`, 'i');
const DESCRIBED = new RegExp(String.raw`\b${OPERATION}\s+(?:with|(?:to|for|when)\s|returns)`, 'i');
const NO_OPERATIONS: ReadonlySet<string> = new Set(
  'with_the when_the can_be will_be use_the and_the in_the for_the of_the'.split(' '),
);
const END_OF_WORD = String.raw`(?![\p{L}\p{N}])`;

/** The name of the integration that a pattern was learned of. */
export function parseMcpSource(source: string): string {
  if (!source.startsWith('mcp:')) return source || UNKNOWN_TOOL;
  const id = source.slice('mcp:'.length);
  const connection = getDb()
    .select({ name: connections.name })
    .from(connections)
    .where(eq(connections.id, id))
    .get();
  // A connection that is gone, or whose name is empty, goes by its id.
  return connection?.name || id || UNKNOWN_TOOL;
}

const isValidOpName = (name: string): boolean => name.includes('_') && !NO_OPERATIONS.has(name);

/** The name of a tool, such as search_threads, that the pattern is about. */
export function extractToolOperation(text: string, title: string | null): string | undefined {
  const searched = `${title ?? ''}\n${text.slice(0, SEARCHED_CHARS)}`;
  const name = (CALLED.exec(searched) ?? DESCRIBED.exec(searched))?.[1]?.toLowerCase();
  return name && isValidOpName(name) ? name : undefined;
}

/** Does not repeat the integration's name, which the claim's subject carries. */
export function buildCleanPatternStatement(
  integration: string,
  operation: string | undefined,
  title: string | null,
  text: string,
): string {
  if (!title) return text.slice(0, STATEMENT_CHARS);
  // Escaping comes first, or it would spoil the brackets that the second step adds: "my-shop
  // (v1.2)" becomes my[-\s]shop[-\s]\(v1\.2\), which fits "My Shop (v1.2)" too.
  const literal = integration
    .replaceAll(/[\\^$.*+?()[\]{}|]/g, '\\$&')
    .replaceAll(/[-\s]/g, String.raw`[-\s]`);
  const name = `${literal}${END_OF_WORD}`;
  // The word has to end after "to", or "Use Gmail tools" would leave "ols".
  const useOfIt = String.raw`^(?:use|using|how\s+to\s+use)\s+${name}\s*(?:(?:to|for)${END_OF_WORD}|:)?\s*`;
  const rest = title
    .replace(new RegExp(useOfIt, 'iu'), '')
    .replace(new RegExp(String.raw`^${name}\s*[:-]?\s*`, 'iu'), '')
    .trim();
  if (!rest) return title;
  return operation ? `${operation}: ${rest}` : rest;
}
