import { memo, useId, useMemo, useState } from 'react';
import Markdown, { type Components } from 'react-markdown';
import remarkGfm from 'remark-gfm';
import { createBlockSplitter } from './createBlockSplitter.ts';
import { markAmounts } from './markAmounts.ts';
import { markdownElements, type MarkdownVariant } from './markdownElements.tsx';

interface MarkdownBodyProps {
  text: string;
  variant: MarkdownVariant;
  scopeId?: string;
}

/** Reads and draws markdown. Of a text that grows only the end is read again. */
export function MarkdownBody({ text, variant, scopeId }: MarkdownBodyProps) {
  const elements = useMemo(() => markdownElements(variant, scopeId), [variant, scopeId]);
  const [splitter] = useState(createBlockSplitter);
  const id = useId();
  return splitter
    .split(text)
    .map((block) => (
      <MarkdownBlock key={block.start} {...block} elements={elements} id={id} onRead={splitter.learn} />
    ));
}

interface MarkdownBlockProps {
  start: number;
  text: string;
  elements: Components;
  /** Keeps the footnotes of different texts apart. */
  id: string;
  onRead: (start: number, lastPart: number) => void;
}

const MarkdownBlock = memo(function MarkdownBlock({ start, text, elements, id, onRead }: MarkdownBlockProps) {
  const tellLastPart = () => (tree: { children: { position?: { start: { offset?: number } } }[] }) =>
    onRead(start, tree.children.at(-1)?.position?.start.offset ?? 0);
  return (
    <Markdown
      components={elements}
      remarkPlugins={[remarkGfm, tellLastPart]}
      rehypePlugins={[markAmounts]}
      remarkRehypeOptions={{ clobberPrefix: `${id}-` }}
    >
      {text}
    </Markdown>
  );
});
