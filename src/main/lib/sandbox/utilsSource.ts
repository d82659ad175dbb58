/*
 * Builds, once at load, the source text of an object of helpers for dates, lists, sums and CSV.
 * The worker pastes that text into its program, so it must stay a self-contained expression:
 * whatever it needs from this module is written into it through `${...}`, as the two amount
 * patterns are, which turn into regular expression literals. `String.raw` keeps backslashes such
 * as the one in '\n' for the engine that reads the text later. Inside, the week and day helpers
 * share one date calculation, grouping and counting share one map, and sums read each value
 * through the same number parser.
 */
import { COMMA_NUMBER } from '#shared/decimalComma.ts';

/**
 * An optional currency symbol or three-letter code. The codes are listed here, by Node, so the
 * finished pattern carries them as plain text and the sandbox needs no currency data. The group
 * captures nothing, because `numberOf` takes the captures of `AMOUNT` by position: minus, bracket,
 * second minus, digits. "-$5" gives a minus and "5", so -5; "(200.00)" gives a bracket and
 * "200.00", so -200. A word that is no currency, as in "INV 1042", keeps the pattern from
 * matching, so an invoice number is not added up as money. `\p{Sc}` works only with the `u` flag.
 */
const SIGN = String.raw`(?:\p{Sc}|${Intl.supportedValuesOf('currency').join('|')})?`;
/** "$1,850.00", "(200.00)" and "USD 45". */
const AMOUNT = new RegExp(
  String.raw`^(-?)(\(?)${SIGN} ?(-?)(\d{1,3}(?:,\d{3})+(?:\.\d+)?|\d*\.?\d+)\)? ?${SIGN}$`,
  'u',
);

/** An expression that gives the `utils` of sandboxed code. Text, because it runs in the sandbox's own engine. */
export const UTILS_SOURCE = String.raw`(() => {
  const pad = (n) => String(n).padStart(2, '0');

  // The engine takes the wrong offset in the hours around a clock change, so it is asked a second time.
  const daysLater = (d, days, ...time) => {
    const parts = [d.getFullYear(), d.getMonth(), d.getDate() + days, ...time];
    return new Date(Date.UTC(...parts) + new Date(...parts).getTimezoneOffset() * 60000);
  };

  // A map, because a key may be "constructor" or "__proto__".
  const groups = (arr, fn) => {
    const found = new Map();
    for (const item of arr) {
      const key = String(fn(item));
      if (found.has(key)) found.get(key).push(item);
      else found.set(key, [item]);
    }
    return [...found];
  };

  // Amounts are texts in most files, and one that is left out of a sum is missed by nobody.
  const numberOf = (value) => {
    const number = Number(value);
    if (typeof value !== 'string' || !Number.isNaN(number)) return number || 0;
    const text = value.trim().replace('\u2212', '-');
    const amount = ${AMOUNT}.exec(text);
    const [, minus, bracket, sign, digits] = amount ?? ${COMMA_NUMBER}.exec(text) ?? [];
    if (!digits) return 0;
    const size = amount ? digits.replaceAll(',', '') : digits.replaceAll('.', '').replace(',', '.');
    return minus || bracket || sign ? -size : +size;
  };

  // As many digits as a number really holds: 1.005 times 100 is 100.49999... otherwise.
  const asWritten = (n) => Number(Number(n).toPrecision(15));

  const readRows = (text, delimiter) => {
    const rows = [];
    let row = [];
    let cell = '';
    let quoted = false;
    for (let i = 0; i < text.length; i++) {
      const c = text[i];
      if (quoted) {
        if (c !== '"') cell += c;
        else if (text[i + 1] === '"') cell += text[++i];
        else quoted = false;
      } else if (c === '"' && !cell.trim()) quoted = true;
      else if (c === delimiter || c === '\n') {
        row.push(cell);
        cell = '';
        if (c === '\n') {
          rows.push(row);
          row = [];
        }
      } else if (c !== '\r') cell += c;
    }
    if (row.length > 0 || cell !== '') rows.push([...row, cell]);
    return rows;
  };

  return {
    formatDate(value, pattern) {
      const d = new Date(value);
      if (Number.isNaN(d.getTime())) return '';
      const day = d.getFullYear() + '-' + pad(d.getMonth() + 1) + '-' + pad(d.getDate());
      return pattern === 'yyyy-MM-dd HH:mm' ? day + ' ' + pad(d.getHours()) + ':' + pad(d.getMinutes()) : day;
    },
    addDays(value, n) {
      const d = new Date(value);
      return daysLater(d, Number(n), d.getHours(), d.getMinutes(), d.getSeconds(), d.getMilliseconds());
    },
    diffDays: (a, b) => Math.round((new Date(a) - new Date(b)) / 86400000),
    startOfWeek(value) {
      const d = new Date(value);
      return daysLater(d, -d.getDay(), 0, 0, 0, 0);
    },
    endOfWeek(value) {
      const d = new Date(value);
      return daysLater(d, 6 - d.getDay(), 23, 59, 59, 999);
    },
    groupBy: (arr, fn) => Object.fromEntries(groups(arr, fn)),
    countBy: (arr, fn) => Object.fromEntries(groups(arr, fn).map(([key, items]) => [key, items.length])),
    sortBy: (arr, fn) =>
      Array.from(arr, (item) => ({ item, key: fn(item) }))
        .sort((a, b) => (a.key < b.key ? -1 : a.key > b.key ? 1 : 0))
        .map(({ item }) => item),
    sumBy: (arr, fn) => asWritten(arr.reduce((sum, item) => sum + numberOf(fn(item)), 0)),
    uniqBy(arr, fn) {
      const seen = new Set();
      return arr.filter((item) => {
        const key = fn(item);
        return !seen.has(key) && seen.add(key);
      });
    },
    roundTo: (n, decimals = 0) => Math.round(asWritten(n * 10 ** decimals)) / 10 ** decimals,
    parseCSV(text, delimiter) {
      const [header = [], ...rows] = readRows(String(text), delimiter || ',');
      return rows.map((row) => Object.fromEntries(header.map((name, i) => [name, row[i] ?? ''])));
    },
  };
})()`;
