/** Reading and writing the text of a statement. The engine's process loads this too, so it imports nothing. */

/** The one table of every dataset. */
export const DATASET_TABLE = 'data';

export const quoteIdent = (name: string): string => `"${name.replaceAll('"', '""')}"`;
export const quoteLiteral = (text: string): string => `'${text.replaceAll("'", "''")}'`;

export const withoutFinalSemicolon = (sql: string): string => sql.trim().replace(/;$/, '').trim();

export const wrapWithLimit = (sql: string, limit: number): string =>
  `SELECT * FROM (${withoutFinalSemicolon(sql)}) AS q LIMIT ${limit}`;

export interface SqlToken {
  /** A `name` stands in double quotes or back quotes, a `word` in none. */
  kind: 'blank' | 'comment' | 'literal' | 'name' | 'number' | 'word' | 'sign';
  text: string;
}

const TOKEN_FORMS: readonly [SqlToken['kind'], RegExp][] = [
  ['blank', /\s+/y],
  ['comment', /--[^\n\r]*/y],
  ['literal', /'(?:[^']|'')*'|e'(?:[^'\\]|''|\\.)*'/isy],
  ['literal', /(\$(?:[a-z_]\w*)?\$).*?\1/isy],
  ['name', /"(?:[^"]|"")*"|`[^`]*`/y],
  ['number', /\d[\w.]*/y],
  ['word', /[\p{L}_][\p{L}\p{M}\p{N}_$]*/uy],
  ['sign', /::|:=|=>|->/y],
];

/** The tokens add up to the text again. A quote that is never closed is a sign. */
export function tokenize(sql: string): SqlToken[] {
  const tokens: SqlToken[] = [];
  for (let at = 0; at < sql.length;) {
    const token = tokenAt(sql, at);
    tokens.push(token);
    at += token.text.length;
  }
  return tokens;
}

function tokenAt(sql: string, at: number): SqlToken {
  if (sql.startsWith('/*', at)) return { kind: 'comment', text: blockComment(sql.slice(at)) };
  for (const [kind, form] of TOKEN_FORMS) {
    form.lastIndex = at;
    const text = form.exec(sql)?.[0];
    if (text) return { kind, text };
  }
  return { kind: 'sign', text: sql.charAt(at) };
}

/** They nest. */
function blockComment(rest: string): string {
  let depth = 0;
  for (const { 0: mark, index } of rest.matchAll(/\/\*|\*\//g)) {
    depth += mark === '/*' ? 1 : -1;
    if (depth === 0) return rest.slice(0, index + mark.length);
  }
  return rest;
}

/** A comment at its end would swallow whatever is put behind the statement. */
export const withoutComments = (sql: string): string =>
  tokenize(sql)
    .map(({ kind, text }) => (kind === 'comment' ? ' ' : text))
    .join('');

export function hasBalancedParentheses(sql: string): boolean {
  let depth = 0;
  for (const { text } of tokenize(sql)) {
    if (text === '(') depth++;
    if (text === ')' && --depth < 0) return false;
  }
  return depth === 0;
}

export const wordSet = (words: string): ReadonlySet<string> => new Set(words.trim().split(/\s+/));
