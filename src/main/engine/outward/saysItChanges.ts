import { valuesOf } from '#main/runtime/index.ts';

const METHOD_FIELD = /^(?:http|request)?_?(?:method|verb)$/i;
const CHANGING_METHOD = /^(?:post|put|patch|delete)$/i;

/** What no database carries out. Read in one go: what looks like a comment may stand in a quotation. */
const NOT_CARRIED_OUT = /'(?:[^']|'')*'|"[^"]*"|`[^`]*`|\/\*.*?\*\/|--[^\n]*/gs;

/** There only a statement that is known to read passes. */
const SQL_FIELD = /sql|statement/i;
const READS = /^[\s(]*(?:select|with|show|desc(?:ribe)?|explain|values|table)\b/i;
const CHANGES =
  /\b(?:insert|update|delete|merge|drop|alter|create|truncate|grant|revoke|copy|call|exec(?:ute)?|do|into)\b/i;

/** Elsewhere a search may begin with "update", and only the whole form of a statement tells. */
const THING = '(?:table|view|index|database|schema|column|user|role|trigger|function|procedure)';
const STATEMENT = new RegExp(
  // Analysed, a statement is carried out as well.
  '(?:^|[;()])\\s*(?:explain\\s+(?:(?:analy[sz]e|verbose)\\s+)+)?(?:' +
    [
      'delete\\s+from\\s',
      '(?:insert|replace|merge)\\s+(?:\\w+\\s+){0,2}into\\s',
      'update\\s+(?:only\\s+)?(?:"[^"]+"|[^\\s;]+)\\s+(?:\\w+\\s+)?set\\s+\\S+\\s*=',
      `(?:drop|truncate|alter|rename)\\s+${THING}\\s+\\S`,
      "copy\\s[^;]{0,2000}\\s(?:to|from)\\s+(?:program\\s*)?'",
      'grant\\s+(?:all|select|insert|update|delete|usage|execute)\\s[^;]{0,2000}\\sto\\s',
      'call\\s+[\\w.]+\\(',
      'do\\s+\\$\\w*\\$',
      'select\\s[^;]{0,2000}\\sinto\\s+(?:out|dump)file\\s',
      `create\\s+(?:or\\s+replace\\s+)?(?:\\w+\\s+)?${THING}\\s+[^;(]*(?:\\(|\\sas\\s)`,
    ].join('|') +
    ')',
  'is',
);
const MUTATION = /(?:^|\})\s*mutation\b[^{}]*\{/;

/**
 * Whether a call says in a language of its own (SQL, GraphQL, HTTP) that it changes something. A tool that takes such
 * words is known as one that reads by its name alone.
 */
export const saysItChanges = (input: Record<string, unknown>): boolean =>
  valuesOf(input).some(([path, text]) => {
    const field = path.at(-1) ?? '';
    if (METHOD_FIELD.test(field)) return CHANGING_METHOD.test(text.trim());
    const code = text.replaceAll(NOT_CARRIED_OUT, ' ');
    if (SQL_FIELD.test(field) && /\s/.test(text.trim())) return !READS.test(code) || CHANGES.test(code);
    return [text, code].some((read) => STATEMENT.test(read) || MUTATION.test(read));
  });
