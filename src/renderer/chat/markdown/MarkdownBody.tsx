import { Children, cloneElement, memo, useId, useMemo, type ReactElement, type ReactNode } from 'react';
import Markdown, { type Components } from 'react-markdown';
import remarkGfm from 'remark-gfm';
import { cn } from '#renderer/ui/cn.ts';
import { markdownElements, type MarkdownVariant } from './markdownElements.tsx';
import { keepCellsWhole, markAmounts, refuseDeepNesting, tellRealHosts, type Node } from './treeRules.ts';

/** Text that other parts of the document refer to: such a document is only understood as a whole. */
const DEFINITION = /^[ \t>*+-]*\[[^\]\n]+\]:/m;
/** Blocks stand in stretches of about this many characters, which React and the browser pass over as one. */
const STRETCH_CHARS = 1000;

interface MarkdownBodyProps {
  text: string;
  variant: MarkdownVariant;
  scopeId?: string;
}

/** Reads and draws markdown. Of a text that grows only the last block is read and drawn again. */
export function MarkdownBody({ text, variant, scopeId }: MarkdownBodyProps) {
  const id = useId();
  const read = useMemo(() => createReader(markdownElements(variant, scopeId), id), [variant, scopeId, id]);
  const stretches = Map.groupBy(read(text), ({ start }) => Math.floor(start / STRETCH_CHARS));
  return [...stretches].map(([key, blocks], index) => (
    <Stretch key={key} blocks={blocks} isFirst={index === 0} />
  ));
}

/** A paragraph, heading, list or table. */
interface Block {
  /** Where it begins in the text; stays the same while the text grows. */
  start: number;
  drawn: ReactNode;
}

const Stretch = memo(
  function Stretch({ blocks, isFirst }: { blocks: Block[]; isFirst: boolean }) {
    return <div className={cn('isolate', isFirst && '*:first:mt-0')}>{blocks.map(({ drawn }) => drawn)}</div>;
  },
  (last, { blocks }) =>
    last.blocks.length === blocks.length && blocks.every((block, index) => block === last.blocks[index]),
);

/** Keeps the blocks that more text can no longer change, and reads on from where they end. */
function createReader(elements: Components, id: string): (text: string) => Block[] {
  let settled = { text: '', blocks: [] as Block[] };
  return (text) => {
    if (!text.startsWith(settled.text) || DEFINITION.test(text)) settled = { text: '', blocks: [] };
    const blocks = [...settled.blocks, ...readBlocks(text, settled.text.length, elements, id)];
    // A line that is still coming may yet turn out to belong to what stands before.
    const lastLine = text.lastIndexOf('\n');
    const open = blocks.findLast(({ start }) => start < lastLine);
    if (open) {
      settled = {
        text: text.slice(0, text.lastIndexOf('\n', open.start) + 1),
        blocks: blocks.slice(0, blocks.lastIndexOf(open)),
      };
    }
    return blocks;
  };
}

/** `id` keeps the footnotes of different texts apart. */
function readBlocks(text: string, from: number, elements: Components, id: string): Block[] {
  let starts: number[] = [];
  const noteBlocks = () => (tree: Node) => {
    const blocks = (tree.children ?? []).filter(({ type }) => type !== 'text');
    // The footnotes stand nowhere in the text, and come last.
    starts = blocks.map(({ position }) => from + (position?.start.offset ?? text.length));
    // HTML shows as text, which needs a paragraph around it.
    tree.children = blocks.map((block) =>
      block.type === 'raw' ? { type: 'element', tagName: 'p', properties: {}, children: [block] } : block,
    );
  };
  // Called, not drawn: it has no state, and what it makes of each block is kept apart.
  const { props } = Markdown({
    children: text.slice(from),
    components: elements,
    remarkPlugins: [remarkGfm, refuseDeepNesting],
    rehypePlugins: [tellRealHosts, markAmounts, keepCellsWhole, noteBlocks],
    remarkRehypeOptions: { clobberPrefix: `${id}-` },
  }) as ReactElement<{ children?: ReactNode }>;
  const drawn = Children.toArray(props.children) as ReactElement<object>[];
  return drawn.map((element, index) => {
    const start = starts[index] ?? from;
    return { start, drawn: cloneElement(element, { key: start }) };
  });
}
