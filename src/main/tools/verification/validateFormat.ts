/*
 * Checks a text against the form expected of it, and counts the entries of its tables and JSON
 * lists. `validateFormat` picks a check by the name of the format; the check returns null or a
 * sentence, which becomes the `detail` of a single issue and reaches the model through the repair
 * hint. The two counts work on their own and do not throw on broken input: what is no table or
 * does not parse adds nothing.
 */
import { isTableLine, isTableSeparator, tableCells } from '#shared/documents/tableLines.ts';
import type { VerificationIssue } from './findings.ts';

/** Whether a text has the form that its playbook declares. Prose and forms of one's own always do. */
export function validateFormat(content: string, format: string): VerificationIssue[] {
  const detail = findFault(content, format);
  return detail ? [{ kind: 'format_mismatch', expected: format, detail }] : [];
}

function findFault(content: string, format: string): string | null {
  switch (format) {
    case 'table':
      return validateTable(content);
    case 'bullets':
      return validateBullets(content);
    case 'json':
      return validateJson(content);
    case 'slides':
      return validateSlides(content);
    default:
      return null;
  }
}

function validateTable(content: string): string | null {
  const lines = content.split('\n').map((line) => line.trim());
  const rows = lines.filter(isTableLine);
  // A header with its separator is enough, so a table without any entries passes.
  if (rows.length < 2) {
    return 'Expected a markdown table but found no table rows (lines starting and ending with |).';
  }
  // Separator lines are left out, and the set keeps each width once: a header of 3 cells above a
  // row of 4 gives "3, 4", while equal rows leave one entry.
  const counts = new Set(rows.filter((row) => !isTableSeparator(row)).map((row) => tableCells(row).length));
  if (counts.size < 2) return null;
  return `Table column counts are inconsistent across rows (found ${[...counts].join(', ')} columns).`;
}

function validateBullets(content: string): string | null {
  // The blank behind the marker is required, so a line that opens with "**bold**" is no item.
  // Indented items count as well.
  const items = content.match(/^\s*([-*]|\d+\.)\s/gm) ?? [];
  return items.length < 2 ? 'Expected a bulleted/numbered list but found fewer than 2 list items.' : null;
}

function validateJson(content: string): string | null {
  // Words around a fence are allowed, since only its body is parsed. Without a fence the whole
  // text has to be JSON.
  const fenced = /```(?:json)?[ \t]*\n([\s\S]*?)\n\s*```/i.exec(content)?.[1];
  try {
    JSON.parse((fenced ?? content).trim());
    return null;
  } catch {
    return 'Expected valid JSON but the content did not parse.';
  }
}

/** Any text converts to slides, so only the separators can be missing. */
function validateSlides(content: string): string | null {
  return /^[ \t]*---[ \t]*$/m.test(content)
    ? null
    : 'Expected slide content with --- separators but found none.';
}

/** The rows below the headers of all tables. A table without a separator line has none. */
export function countMarkdownTableRows(content: string): number {
  let rows = 0;
  let isInTable = false;
  let hasHeader = false;
  // The first table line is taken as the header and later ones are tested for the separator; only
  // lines behind that are counted. Any other line ends the table, so the next one needs a
  // separator of its own.
  for (const line of content.split('\n').map((raw) => raw.trim())) {
    if (!isTableLine(line)) {
      isInTable = false;
      hasHeader = false;
    } else if (!isInTable) isInTable = true;
    else if (hasHeader) rows++;
    else hasHeader = isTableSeparator(line);
  }
  return rows;
}

/** The items of all lists in fenced JSON. */
export function countJsonArrayItems(content: string): number {
  const blocks = Array.from(content.matchAll(/```json[ \t]*\n([\s\S]*?)```/g), ([, body = '']) => body);
  return blocks.reduce((total, body) => total + listLength(body), 0);
}

function listLength(json: string): number {
  try {
    const value: unknown = JSON.parse(json);
    // Only a list at the top counts, with its direct items: "[1, [2, 3]]" gives 2 and an object
    // gives 0.
    return Array.isArray(value) ? value.length : 0;
  } catch {
    return 0;
  }
}
