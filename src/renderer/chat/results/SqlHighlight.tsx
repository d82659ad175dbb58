/*
 * Cuts a query into typed pieces with one regular expression and draws them in a scrolling block,
 * with a colour for some kinds. The pieces are cut again only when the query changes. No grammar
 * is known here: a string or block comment that is never closed runs to the end of the text.
 */
import { useMemo } from 'react';

/**
 * Kinds without an entry are drawn as bare text, with no span around them.
 */
const STYLE_MAP: Partial<Record<SqlToken['type'], string>> = {
  comment: 'text-ink-3 italic',
  string: 'text-done-ink',
  number: 'text-money-ink',
  keyword: 'font-semibold text-running-ink',
};

export function SqlHighlight({ sql }: { sql: string }) {
  const tokens = useMemo(() => tokenize(sql), [sql]);
  return (
    <pre
      tabIndex={0}
      className="max-h-48 overflow-auto rounded-2 bg-well px-3 py-2 font-mono text-small break-all whitespace-pre-wrap"
    >
      {tokens.map(({ type, text }, index) =>
        STYLE_MAP[type] ? (
          // eslint-disable-next-line react/no-array-index-key
          <span key={index} className={STYLE_MAP[type]}>
            {text}
          </span>
        ) : (
          text
        ),
      )}
    </pre>
  );
}

interface SqlToken {
  type: 'comment' | 'string' | 'number' | 'keyword' | 'identifier' | 'whitespace' | 'operator';
  text: string;
}

// The groups follow each other so that every character belongs to one of them.
const TOKEN_RE =
  /(--[^\n]*|\/\*[\s\S]*?(?:\*\/|$))|('(?:[^']|'')*(?:'|$)|"(?:[^"]|"")*(?:"|$)|`[^`]*(?:`|$))|(\d+(?:\.\d+)?)|([\p{L}_][\p{L}\p{N}_$]*)|(\s+)|([\s\S])/gu;
/**
 * In the order of the capture groups in TOKEN_RE; a group added or moved there must be added or
 * moved here too.
 */
const GROUPS = ['comment', 'string', 'number', 'identifier', 'whitespace', 'operator'] as const;

const SQL_KEYWORDS: ReadonlySet<string> = new Set(
  `ALL ALTER AND AS ASC BETWEEN BY CASE CAST CREATE CROSS DELETE DESC DISTINCT DROP ELSE END EXCEPT EXISTS
  FALSE FROM FULL GROUP HAVING IN INNER INSERT INTERSECT INTERVAL INTO IS JOIN LEFT LIKE ILIKE LIMIT NOT
  NULL OFFSET ON OR ORDER OUTER OVER PARTITION RIGHT SELECT SET TABLE THEN TRUE UNION UPDATE USING VALUES
  WHEN WHERE WITH`.split(/\s+/),
);

/** The parts of a query; put together they are the query again. */
export const tokenize = (sql: string): SqlToken[] =>
  [...sql.matchAll(TOKEN_RE)].map(([text, ...groups]) => {
    // One group is defined per match: for `42` it is the third, index 2, which gives 'number'.
    const type = GROUPS[groups.findIndex((group) => group !== undefined)] ?? 'operator';
    // Keywords have no group of their own: `select` matches as an identifier and is looked up in
    // capitals, while its text keeps the case it was written in.
    const isKeyword = type === 'identifier' && SQL_KEYWORDS.has(text.toUpperCase());
    return { type: isKeyword ? 'keyword' : type, text };
  });
