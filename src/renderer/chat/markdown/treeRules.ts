/** A part of a text that was read, as far as it matters here. */
export interface Node {
  type: string;
  tagName?: string;
  value?: string;
  properties?: { className?: string[]; href?: string };
  position?: { start: { offset?: number } };
  children?: Node[];
}

/** Nobody reads a text that is nested deeper, and the browser would run out of stack in laying it out. */
const MAX_DEPTH = 40;
/** A date, a name or an amount: up to this many characters a cell stays on one line. */
const SHORT_CELL = 24;

/** Also one that is still coming, and a difference with its share, such as "−$30 (−9%)". */
const AMOUNT = /^[-−+]?(?:[$€£¥]\s?[\d.,]*|\d[\d.,]*\s?€)(?: \([-−+]?[\d.,]+\s?%\))?$/;
/** There is no amount. */
const NONE = /^[-–—−]?$/;

const textOf = ({ value, children = [] }: Node): string => value ?? children.map(textOf).join('');
const isAmount = (node: Node): boolean => AMOUNT.test(textOf(node).trim());

function all(node: Node, tagName: string): Node[] {
  const found = (node.children ?? []).flatMap((child) => all(child, tagName));
  return node.tagName === tagName ? [node, ...found] : found;
}

function addClass(node: Node, className: string): void {
  node.properties = { ...node.properties, className: [...(node.properties?.className ?? []), className] };
}

const isTooDeep = ({ children = [] }: Node, depth = 0): boolean =>
  depth > MAX_DEPTH || children.some((child) => isTooDeep(child, depth + 1));

export const refuseDeepNesting = () => (tree: Node) => {
  if (isTooDeep(tree)) throw new Error('The text is nested too deeply to be drawn.');
};

/** A table that lacks room scrolls: short cells stay whole, and sentences keep a width that can be read. */
export const keepCellsWhole = () => (tree: Node) => {
  for (const cell of [...all(tree, 'th'), ...all(tree, 'td')]) {
    addClass(cell, textOf(cell).length <= SHORT_CELL ? 'whitespace-nowrap' : 'min-w-44');
  }
};

/** Sets money in bold and columns of money apart from the words around them, as everywhere in the window. */
export const markAmounts = () => (tree: Node) => {
  for (const strong of all(tree, 'strong').filter(isAmount)) addClass(strong, 'text-money-ink');
  for (const table of all(tree, 'table')) {
    const [head, ...rows] = all(table, 'tr').map((row) => [...all(row, 'th'), ...all(row, 'td')]);
    for (const [column, heading] of (head ?? []).entries()) {
      const cells = rows.flatMap((row) => row[column] ?? []);
      const amounts = cells.filter((cell) => !NONE.test(textOf(cell).trim()));
      if (amounts.length === 0 || !amounts.every(isAmount)) continue;
      addClass(heading, 'text-right');
      for (const cell of cells) addClass(cell, 'text-right font-semibold text-money-ink');
    }
  }
};

/** With its scheme, "www" or a path: "report.pdf" is a name. */
const ADDRESS = /(?:https?:\/\/|\bwww\.)([\w.-]+)|((?:[\w-]+\.)+[a-z]{2,})\//i;
const hostOf = (address: string | undefined): string | undefined =>
  URL.parse(address ?? '')?.hostname.replace(/^www\./, '');

/** Words that look like one address must not lead to another. */
export const tellRealHosts = () => (tree: Node) => {
  for (const link of all(tree, 'a')) {
    const [, withScheme, named = withScheme] = ADDRESS.exec(textOf(link)) ?? [];
    const host = hostOf(link.properties?.href);
    if (!named || !host || hostOf(`https://${named.toLowerCase()}`) === host) continue;
    link.children = [...(link.children ?? []), { type: 'text', value: ` (opens ${host})` }];
  }
};
