/** A part of a text that was read, as far as it matters here. */
interface Node {
  type: string;
  tagName?: string;
  value?: string;
  properties?: { className?: unknown };
  children?: Node[];
}

/** Also one that is still coming. */
const AMOUNT = /^[-−]?[$€£¥]\s?[\d.,]*$|^[-−]?\d[\d.,]*\s?€$/;

const textOf = ({ value, children = [] }: Node): string => value ?? children.map(textOf).join('');
const isAmount = (node: Node): boolean => AMOUNT.test(textOf(node).trim());

function all(node: Node, tagName: string): Node[] {
  const found = (node.children ?? []).flatMap((child) => all(child, tagName));
  return node.tagName === tagName ? [node, ...found] : found;
}

function setClass(node: Node, className: string): void {
  node.properties = { ...node.properties, className: [className] };
}

/** Sets money in bold and columns of money apart from the words around them, as everywhere in the window. */
export const markAmounts = () => (tree: Node) => {
  for (const strong of all(tree, 'strong').filter(isAmount)) setClass(strong, 'text-money-ink');
  for (const table of all(tree, 'table')) {
    const [head, ...rows] = all(table, 'tr').map((row) => [...all(row, 'th'), ...all(row, 'td')]);
    for (const [column, heading] of (head ?? []).entries()) {
      const cells = rows.flatMap((row) => row[column] ?? []).filter((cell) => textOf(cell).trim() !== '');
      if (cells.length === 0 || !cells.every(isAmount)) continue;
      setClass(heading, 'text-right');
      for (const cell of cells) setClass(cell, 'text-right font-semibold text-money-ink');
    }
  }
};
