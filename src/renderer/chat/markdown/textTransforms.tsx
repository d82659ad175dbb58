import { getUntypedClient } from '@trpc/client';
import { FolderOpen } from 'lucide-react';
import { Children, type ReactNode } from 'react';
import { api } from '#renderer/shell/procedures/index.ts';
import { Tooltip } from '#renderer/ui/Tooltip.tsx';
import { useCitationContext } from './CitationProvider.tsx';

const PATH_CHARACTERS = String.raw`[^\s,;:'")\]>]+\.\w+`;
const FILE_PATH_RE = new RegExp(
  String.raw`/(?:Users|home|tmp|var|opt)${PATH_CHARACTERS}|[A-Z]:\\${PATH_CHARACTERS}`,
);
const CITATION_RE = /\[cite:(\d+)\]/;
const MARKS = new RegExp(`${FILE_PATH_RE.source}|${CITATION_RE.source}`, 'g');

/** Makes links of the absolute file paths in a text, and badges of its citation markers. */
function processTextNodes(text: string, keyOffset = 0, scopeId?: string): ReactNode {
  const pieces: ReactNode[] = [];
  let end = 0;
  for (const match of text.matchAll(MARKS)) {
    const [mark, index] = match;
    const key = `${keyOffset}-${match.index}`;
    if (match.index > end) pieces.push(text.slice(end, match.index));
    pieces.push(
      index === undefined ? (
        <FilePathLink key={key} filePath={mark} />
      ) : (
        <CitationBadge key={key} index={Number(index)} scopeId={scopeId} />
      ),
    );
    end = match.index + mark.length;
  }
  if (end === 0) return text;
  if (end < text.length) pieces.push(text.slice(end));
  return pieces;
}

/** Does so in the text that stands directly in an element. */
export const processChildren = (children: ReactNode, scopeId?: string): ReactNode =>
  Children.map(children, (child, index) =>
    typeof child === 'string' ? processTextNodes(child, index, scopeId) : child,
  );

interface CitationBadgeProps {
  index: number;
  /** The message that it stands in. */
  scopeId?: string;
}

/** The small number behind a statement that opens its source. */
function CitationBadge({ index, scopeId }: CitationBadgeProps) {
  const context = useCitationContext();
  if (!context) return `[cite:${index}]`;
  if (!context.citations.some((citation) => citation.index === index)) {
    return <sup className="ml-px text-[10px] leading-none text-ink-3">[{index}]</sup>;
  }
  return (
    <Tooltip text={`View source [${index}]`}>
      <button
        type="button"
        aria-label={`View source [${index}]`}
        onClick={() => context.openCitation(index, scopeId)}
        className="ml-px rounded-1 px-px align-super text-[10px] leading-none font-bold text-accent-ink hover:bg-accent-tint"
      >
        {index}
      </button>
    </Tooltip>
  );
}

const fileBasename = (path: string): string =>
  path.slice(path.lastIndexOf(path.includes('\\') ? '\\' : '/') + 1);

/** Shows a file in the system's file manager. */
function FilePathLink({ filePath }: { filePath: string }) {
  const { client } = api.useUtils();
  const reveal = () => {
    // The file may be gone: then nothing opens, and the path is still there to read.
    getUntypedClient(client)
      .mutation('artifacts.revealInFinder', { filePath })
      .catch(() => undefined);
  };
  return (
    <Tooltip text={<span className="break-all">{filePath}</span>}>
      <button
        type="button"
        onClick={reveal}
        className="inline-flex max-w-full items-baseline gap-1 rounded-1 font-medium text-accent-ink underline decoration-line-2 underline-offset-3 select-text hover:decoration-current"
      >
        <FolderOpen className="size-3.5! self-center" />
        <span className="truncate">{fileBasename(filePath)}</span>
      </button>
    </Tooltip>
  );
}
