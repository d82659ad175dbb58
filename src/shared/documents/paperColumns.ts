const CURRENCY = String.raw`(?:\p{Sc}|[A-Z]{2,3}\$?|kr|zł)`;
const NUMBER = String.raw`(?:\d{1,3}(?:[.,'’\s]\d{3})+|\d+)(?:[.,]\d+)?`;
/** "$1,250.00", "(200.00)", "1.250 €", "−12.5 %", but no date. */
const AMOUNT = new RegExp(
  String.raw`^\(?[+−–-]?\s*(?:${CURRENCY}\s*)?[+−–-]?${NUMBER}(?:\s*(?:${CURRENCY}|%))?\)?$`,
  'u',
);

/** In letters: what a long text may ask for beside others. */
const LONGEST_LINE = 60;
/** On a page's width, where a wide font stands in for the document's own. */
const PAGE_LETTERS = 64;
/** A cell's margins, in letters. */
const MARGINS = 2;

export interface PaperColumn {
  /** All that it holds are numbers, which stand under each other by their ends. */
  isOfAmounts: boolean;
  /** Of the table's width. */
  share: number;
}

const withoutMarks = (markdown: string): string => markdown.replaceAll(/[*_~`\\]/g, '').trim();

/** How the columns of a markdown table are set on paper. The first row names them. */
export function paperColumns(rows: readonly (readonly { text: string }[])[]): PaperColumn[] {
  const columns = (rows[0] ?? []).map((_, index) => {
    const [name = '', ...texts] = rows.map((row) => withoutMarks(row[index]?.text ?? ''));
    const values = texts.filter((text) => /[\p{L}\d]/u.test(text));
    const isOfAmounts = values.length > 0 && values.every((text) => AMOUNT.test(text));
    const parts = [
      ...name.split(/\s+/),
      ...texts.flatMap((text) => (isOfAmounts ? [text] : text.split(/\s+/))),
    ];
    const longest = (of: string[]) =>
      Math.min(LONGEST_LINE, Math.max(...of.map(({ length }) => length))) + MARGINS;
    const least = longest(parts);
    return { isOfAmounts, least, wish: Math.max(0, longest([name, ...texts]) - least) };
  });
  const sum = (of: (column: (typeof columns)[number]) => number) =>
    columns.reduce((total, column) => total + of(column), 0);
  const [least, wish] = [sum((column) => column.least), sum((column) => column.wish)];
  // No word is cut as long as all of them fit on the page; the rest goes to whoever has more to say.
  const spare = Math.max(0, PAGE_LETTERS - least);
  return columns.map((column) => ({
    isOfAmounts: column.isOfAmounts,
    share: (column.least + spare * (wish > 0 ? column.wish / wish : column.least / least)) / (least + spare),
  }));
}
