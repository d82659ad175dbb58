import { Children, type ReactNode } from 'react';
import { CitationBadge } from './CitationBadge.tsx';
import { FilePathLink } from './FilePathLink.tsx';

const PATH_CHARACTERS = String.raw`[^\s,;:'")\]>]+\.\w+`;
const FILE_PATH_RE = new RegExp(
  String.raw`/(?:Users|home|tmp|var|opt)${PATH_CHARACTERS}|[A-Z]:\\${PATH_CHARACTERS}`,
);
const CITATION_RE = /\[cite:(\d+)\]/;
const MARKS = new RegExp(`${FILE_PATH_RE.source}|${CITATION_RE.source}`, 'g');

/** Makes links of the absolute file paths in a text, and badges of its citation markers. */
export function processTextNodes(text: string, keyOffset = 0, scopeId?: string): ReactNode {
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
