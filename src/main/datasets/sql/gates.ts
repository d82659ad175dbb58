/** The gates give a plain reason early. That nothing is written is ensured by how a statement is run. */
import { hasBalancedParentheses, tokenize, withoutFinalSemicolon, wordSet } from './sqlText.ts';

export type GateVerdict = { ok: true } | { ok: false; reason: string };

const refuse = (reason: string): GateVerdict => ({ ok: false, reason });

/** Few, since they are refused inside texts too, and "Call" or "Install" are what a business's rows say. */
const FORBIDDEN_IN_DATASETS = wordSet('INSERT UPDATE DELETE PRAGMA ATTACH DETACH');

const FORBIDDEN_KEYWORDS = wordSet(
  'insert update delete merge into drop alter create truncate grant revoke attach detach pragma vacuum',
);

/** Checks a statement over a dataset. */
export function assertSelectOnly(sql: string): GateVerdict {
  if (!sql.trim()) return refuse('SQL is empty');
  const statement = withoutFinalSemicolon(sql);
  if (statement.includes(';')) return refuse('Multiple statements are not allowed in query_dataset.');
  const upper = statement.toUpperCase();
  if (!/^(?:\(?SELECT|WITH)/.test(upper)) {
    return refuse('query_dataset only accepts SELECT or WITH ... SELECT statements.');
  }
  const keyword = upper.match(/[A-Z_]+/g)?.find((run) => FORBIDDEN_IN_DATASETS.has(run));
  if (keyword) return refuse(`Forbidden keyword in SELECT: ${keyword}`);
  return hasBalancedParentheses(statement) ? { ok: true } : refuse('Unbalanced parentheses in SELECT.');
}

/** For a statement to a database that the owner has connected. */
export function assertReadOnlySql(sql: string): GateVerdict {
  const statement = withoutFinalSemicolon(sql);
  if (!statement) return refuse('Empty SQL.');
  if (containsStatementSeparator(statement)) return refuse('Multiple statements are not allowed.');
  const leading = /^[a-z]+/i.exec(statement)?.[0].toLowerCase();
  if (!leading) return refuse('Cannot determine leading keyword.');
  if (leading !== 'select' && leading !== 'with') {
    return refuse('Only SELECT or WITH ... SELECT statements are allowed.');
  }
  // A literal or a quoted name keeps its quotes, and so equals no keyword.
  const keyword = tokenize(statement).find(({ text }) => FORBIDDEN_KEYWORDS.has(text.toLowerCase()));
  return keyword ? refuse(`Forbidden keyword: ${keyword.text.toUpperCase()}`) : { ok: true };
}

/** Knows quotes and nothing else, so a semicolon in a comment counts. */
function containsStatementSeparator(sql: string): boolean {
  let openQuote: string | undefined;
  for (const character of sql) {
    if (character === openQuote) openQuote = undefined;
    else if (openQuote) continue;
    else if (character === ';') return true;
    else if (character === "'" || character === '"') openQuote = character;
  }
  return false;
}
