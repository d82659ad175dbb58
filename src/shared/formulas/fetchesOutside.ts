/**
 * In Excel, LibreOffice or Google Sheets these fetch an address or start a program, also where another function is
 * handed their name.
 */
const OUTWARD_FUNCTION =
  /\b(?:WEBSERVICE|DDE|RTD|IMPORT(?:XML|DATA|HTML|FEED|RANGE|TEXT|CSV)|HYPERLINK|IMAGE|CALL|EXEC|REGISTER(?:\.ID)?|PY)\s*[(),]/i;
/** A link whose whole address can be read carries no cell's value. */
const PLAIN_LINK = /^HYPERLINK\("(?:https?:\/\/|mailto:)[^"]*"(?=[,)])/i;

/** Whether a formula, without its "=", calls what takes a cell's value out of the workbook. */
export const fetchesOutside = (formula: string): boolean =>
  OUTWARD_FUNCTION.test(formula.replace(PLAIN_LINK, '').replaceAll(/"[^"]*"|'(?:[^']|'')*'/g, ' '));
