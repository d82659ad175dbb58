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

/**
 * 'Q&A bot-2' gives q, a, bot and 2. Without a match, `match` returns null, and a Set made from
 * null is empty.
 */
const wordsOf = (text: string): Set<string> => new Set(text.toLowerCase().match(/[a-z\d]+/g));

/** The words by which a message may mean a connection. */
export function connectionIdentityTerms(connectionName: string | null | undefined): string[] {
  if (!connectionName) return [];
  // 'My QuickBooks account' keeps only quickbooks: "my" is too short and "account" is generic.
  const words = [...wordsOf(connectionName)].filter(
    (word) => word.length >= 3 && !GENERIC_CONNECTION_WORDS.has(word),
  );
  // The patterns see the whole name, generic words included, and their terms skip the filter
  // above. 'Google Workspace' thus yields google, gmail, email, inbox and calendar.
  const synonyms = CONNECTION_SYNONYMS.filter(({ pattern }) => pattern.test(connectionName));
  return [...new Set([...words, ...synonyms.flatMap(({ terms }) => terms)])];
}

export const connectionExplicitlyMentioned = (
  userMessage: string,
  connectionName: string | null | undefined,
): boolean => mentionFinder(userMessage)(connectionName);

/** `connectionExplicitlyMentioned` for many connections and one message. */
export function mentionFinder(userMessage: string): (connectionName: string | null | undefined) => boolean {
  // Split once here, outside the returned function, so that checking many connections doesn't
  // split the message again.
  const tokens = wordsOf(userMessage);
  const longTokens = [...tokens].filter((token) => token.length >= 4);
  // Prefixes count both ways, so "notions" meets notion and "book" meets bookkeeping. Both sides
  // need four characters for that: the term crm has three, so "crmx" doesn't meet it.
  return (connectionName) =>
    connectionIdentityTerms(connectionName).some(
      (term) =>
        tokens.has(term) ||
        (term.length >= 4 && longTokens.some((token) => token.startsWith(term) || term.startsWith(token))),
    );
}
