/*
 * Picks the tools that suit one message from the usable ones among the given connections.
 * Full-text matches are scored by position, and plain keyword scoring takes over when there are
 * none. A connection named in the message raises the budget and has its own tools put in front,
 * even those that match nothing. Duplicate names are then removed and the list is cut to the
 * budget, in that order, so that duplicates don't use up places.
 */
import { ftsSearch, keywordScorer, type FtsMatch } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import type { BridgeState } from '../../bridge/bridgeState.ts';
import type { CachedTool } from '../../bridge/cachedTool.ts';
import { bareMcpToolName } from '../names/toolNames.ts';
import { usableConnections } from '../toolConnections.ts';
import { toolEntityId } from '../toolIndex.ts';
import { visibleTools } from './toolSelections.ts';
import { trimByRelevance } from './trimByRelevance.ts';

const log = createLogger('tool-relevance');

/** Part of too many names to tell which connection is meant. */
const GENERIC_CONNECTION_WORDS: ReadonlySet<string> = new Set(
  (
    'account api app apps business cloud com connection connector custom data default file files for get http ' +
    'https integration local main mcp new official online personal pro remote search server service source ' +
    'sources stdio test the tool tools web work workspace'
  ).split(' '),
);

/** What owners call a connection whose name says something else. */
const CONNECTION_SYNONYMS: readonly { pattern: RegExp; terms: readonly string[] }[] = [
  { pattern: /google|gmail/i, terms: ['gmail', 'email', 'inbox', 'calendar'] },
  { pattern: /microsoft|outlook|office/i, terms: ['outlook', 'email', 'inbox', 'calendar'] },
  { pattern: /quickbooks|\bqbo\b/i, terms: ['quickbooks', 'qbo', 'bookkeeping'] },
  { pattern: /jira|confluence|atlassian/i, terms: ['jira', 'confluence', 'atlassian'] },
  { pattern: /\brfp\b/i, terms: ['tender', 'rfps', 'solicitation'] },
];

export const MAX_MCP_TOOLS = 20;
/** Instead, when the message names a connection. */
export const EXPLICIT_MENTION_TOTAL_BUDGET = 30;
/**
 * With one connection named, its tools take at most 12 of the 30 places, which leaves 18 or more
 * for others.
 */
export const EXPLICIT_MENTION_PER_CONN_CAP = 12;

export interface ScoredTool {
  tool: CachedTool;
  /** 1 for the best. */
  score: number;
}

/**
 * `id` joins a tool to its full-text match, while `bareName` is what tells duplicates across
 * connections.
 */
interface Candidate {
  id: string;
  connectionId: string;
  bareName: string;
  tool: CachedTool;
}

type Scored = Candidate & { score: number };

/**
 * Sorting is stable, so equal scores keep the order of the candidates.
 */
const byScore = (a: Scored, b: Scored) => b.score - a.score;

/** The tools of the given connections that fit a message best, best first, each name once. */
export async function getCachedToolsByRelevance(
  state: BridgeState,
  connectionIds: readonly string[],
  userMessage: string,
): Promise<ScoredTool[]> {
  if (connectionIds.length === 0) return [];
  const wanted = new Set(connectionIds);
  // Connections that aren't usable drop out here even if the caller asked for them, and the order
  // is that of `usableConnections`, not of `connectionIds`.
  const connections = usableConnections(state).filter(({ id }) => wanted.has(id));
  const candidates = connections.flatMap((connection) =>
    visibleTools(state, connection).map((tool): Candidate => {
      const bareName = bareMcpToolName(tool.name, connection.id);
      return { id: toolEntityId(connection.id, bareName), connectionId: connection.id, bareName, tool };
    }),
  );
  if (candidates.length === 0) return [];

  const isMentioned = mentionFinder(userMessage);
  // Judged by the connection's name alone. A named connection without visible tools still raises
  // the budget.
  const namedIds = connections.filter(({ name }) => isMentioned(name)).map(({ id }) => id);
  const budget = namedIds.length > 0 ? EXPLICIT_MENTION_TOTAL_BUDGET : MAX_MCP_TOOLS;
  const matches = ftsSearch(userMessage, 'mcp_tool', {
    broaden: true,
    candidateIds: candidates.map(({ id }) => id),
    limit: budget,
  });
  // Trimming applies only to full-text matches. When a connection is named, `goodMatches` cuts
  // first, so the workspace's cutoff sees what is left.
  const scored =
    matches.length > 0
      ? scoreMatches(
          trimByRelevance(namedIds.length > 0 ? goodMatches(matches) : matches, connections[0]?.workspaceId),
          candidates,
        )
      : scoreKeywords(userMessage, candidates);
  // Takes the untrimmed matches, so a tool of a named connection keeps its place in the order even
  // if trimming dropped it from `scored`.
  const forced = forceNamed(namedIds, candidates, matches);
  // The forced tools must come first: the first of two entries with one name survives, so the
  // named connection's copy wins.
  return uniqueByName([...forced, ...scored])
    .slice(0, budget)
    .map(({ tool, score }) => ({ tool, score }));
}

/** Beside the connection that the message names, only tools that match it about as well as the best one help. */
function goodMatches(matches: FtsMatch[]): FtsMatch[] {
  // Ranks are negative, and the smallest is the best.
  const best = matches[0]?.rank ?? 0;
  // With a best rank of -10 the limit is -5: a match at -6 stays, and one at -4 goes.
  return matches.filter(({ rank }) => rank <= best / 2);
}

const wordsOf = (text: string): Set<string> => new Set(text.toLowerCase().match(/[a-z\d]+/g));

/** The words by which a message may mean a connection. */
function connectionIdentityTerms(connectionName: string | null | undefined): string[] {
  if (!connectionName) return [];
  // 'Acme CRM online' leaves acme and crm, as "online" is generic. A name made only of generic
  // words has no terms, unless a synonym pattern fits it.
  const words = [...wordsOf(connectionName)].filter(
    (word) => word.length >= 3 && !GENERIC_CONNECTION_WORDS.has(word),
  );
  const synonyms = CONNECTION_SYNONYMS.filter(({ pattern }) => pattern.test(connectionName));
  return [...new Set([...words, ...synonyms.flatMap(({ terms }) => terms)])];
}

export const connectionExplicitlyMentioned = (
  userMessage: string,
  connectionName: string | null | undefined,
): boolean => mentionFinder(userMessage)(connectionName);

/** `connectionExplicitlyMentioned` for many connections and one message. */
function mentionFinder(userMessage: string): (connectionName: string | null | undefined) => boolean {
  const tokens = wordsOf(userMessage);
  const longTokens = [...tokens].filter((token) => token.length >= 4);
  // A term under four characters has to appear as a whole word, since short prefixes would fit too
  // many words.
  return (connectionName) =>
    connectionIdentityTerms(connectionName).some(
      (term) =>
        tokens.has(term) ||
        (term.length >= 4 && longTokens.some((token) => token.startsWith(term) || term.startsWith(token))),
    );
}

function scoreMatches(matches: readonly FtsMatch[], candidates: readonly Candidate[]): Scored[] {
  // The score tells the place, not the strength: the first match gets 1, the second 0.99, the
  // eleventh 0.90. It relies on the matches arriving best first.
  const scores = new Map(matches.map(({ id }, position) => [id, 1 - 0.01 * position]));
  return candidates
    .flatMap((candidate) => {
      // Undefined marks a tool without a match. A plain falsy test would also drop a score of 0.
      const score = scores.get(candidate.id);
      return score === undefined ? [] : { ...candidate, score };
    })
    .sort(byScore);
}

function scoreKeywords(userMessage: string, candidates: readonly Candidate[]): Scored[] {
  const scoreOf = keywordScorer(userMessage);
  // A score of 0 is left out, so a message that shares nothing with the tools gives an empty list.
  return candidates
    .map((candidate) => ({ ...candidate, score: scoreOf([candidate.bareName, candidate.tool.description]) }))
    .filter(({ score }) => score > 0)
    .sort(byScore);
}

/** The best tools of each connection that the message names, whether or not they match it. */
function forceNamed(
  namedIds: readonly string[],
  candidates: readonly Candidate[],
  matches: readonly FtsMatch[],
): Scored[] {
  const positions = new Map(matches.map(({ id }, position) => [id, position]));
  // Tools without a match share the place after the last one. With 3 matches, at 0 to 2, they all
  // get 3 and keep their stored order.
  const positionOf = ({ id }: Candidate) => positions.get(id) ?? matches.length;
  const byPosition = (a: Candidate, b: Candidate) => positionOf(a) - positionOf(b);
  // Each connection is capped on its own, then the groups are merged by position. Three named
  // connections can bring 36 tools, and the caller's cut to 30 then removes those with the worst
  // positions.
  return namedIds
    .flatMap((namedId) =>
      candidates
        .filter(({ connectionId }) => connectionId === namedId)
        .sort(byPosition)
        .slice(0, EXPLICIT_MENTION_PER_CONN_CAP),
    )
    .sort(byPosition)
    .map((candidate) => ({ ...candidate, score: 1 }));
}

/** The same tool on two connections would only confuse a model. */
function uniqueByName(tools: readonly Scored[]): Scored[] {
  const ids = new Set<string>();
  const names = new Set<string>();
  let dropped = 0;
  const kept = tools.filter(({ id, bareName }) => {
    // The same id means one tool that was both forced and scored. That is expected, so it isn't
    // counted as dropped; only a name shared by different ids is.
    if (ids.has(id)) return false;
    ids.add(id);
    if (names.has(bareName)) dropped++;
    const isNew = !names.has(bareName);
    names.add(bareName);
    return isNew;
  });
  if (dropped > 0) log.info({ dropped, kept: kept.length }, 'mcp_tool_duplicates_dropped');
  return kept;
}
