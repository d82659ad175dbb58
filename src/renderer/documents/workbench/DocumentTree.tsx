/*
 * Draws the document tree as a flat list of lines, of which only those near the visible part are
 * rendered. The open folders and the search text decide the lines; the lines feed the virtualizer,
 * the arrow keys and the search for the shown document. A search replaces the tree with a list of
 * matching documents but leaves the open folders as they were.
 */
import { useVirtualizer } from '@tanstack/react-virtual';
import { useEffect, useMemo, useRef, useState } from 'react';
import { Link } from 'react-router';
import { SearchField } from '#renderer/ui/SearchField.tsx';
import { documentPath } from '../library/documentActions.ts';
import {
  allFolderPaths,
  filterDocs,
  folderPathOf,
  isDocument,
  NO_FILTER,
  type ListedDocument,
} from '../library/documentList.ts';
import { DocumentsNewMenu } from '../library/DocumentsNewMenu.tsx';
import { buildFolderTree, visibleNodes, fileNode } from './folderTree.ts';
import { TreeNodeItem } from './TreeNodeItem.tsx';

/**
 * Rows are placed by this number and not measured, so a row drawn at another height would overlap
 * the next or leave a gap.
 */
const ROW_HEIGHT = 30;

/** The folders and their documents, beside the one that is open. */
export function DocumentTree({ rows, shownId }: { rows: readonly ListedDocument[]; shownId: string }) {
  const [query, setQuery] = useState('');
  const [opened, setOpened] = useState<ReadonlySet<string>>(new Set());
  const isSearching = query.trim() !== '';
  const tree = useMemo(() => buildFolderTree(rows), [rows]);
  // `found` is a function so that the documents are filtered only during a search.
  const lines = useMemo(() => {
    const found = () => filterDocs(rows.filter(isDocument), { ...NO_FILTER, query }).map(fileNode);
    return visibleNodes(isSearching ? found() : tree, (path) => opened.has(path));
  }, [rows, query, tree, opened, isSearching]);
  const scroller = useRef<HTMLDivElement>(null);
  // oxlint-disable-next-line react/incompatible-library
  const virtual = useVirtualizer({
    count: lines.length,
    getScrollElement: () => scroller.current,
    estimateSize: () => ROW_HEIGHT,
    overscan: 8,
  });

  // The way to the shown document opens once; the owner may close it again.
  const shown = rows.find(({ id }) => id === shownId);
  // Holds the folder as well as the id, so a shown document that is moved has its new folders
  // opened too.
  const place = shown ? `${shownId}/${folderPathOf(shown)}` : '';
  const [openedFor, setOpenedFor] = useState('');
  // State is set during rendering, so React renders again before showing the closed tree. The
  // comparison ends this after one round; without it the component would render forever.
  if (shown && place !== openedFor) {
    setOpenedFor(place);
    setOpened(new Set([...opened, ...allFolderPaths([shown])]));
  }
  const shownIndex = lines.findIndex(({ node }) => node.id === `file-${shownId}`);
  const scrolledFor = useRef('');
  useEffect(() => {
    // Waits until the document has a line, then scrolls once for each place. Otherwise opening a
    // folder above it would shift its index and pull the list back.
    if (shownIndex < 0 || scrolledFor.current === place) return;
    scrolledFor.current = place;
    virtual.scrollToIndex(shownIndex);
  }, [shownIndex, place, virtual]);

  // Removes the path if it is there and adds it if not. The result is a new set, which makes the
  // lines recalculate.
  const toggle = (path: string) => setOpened(opened.symmetricDifference(new Set([path])));
  // Tries to focus at once, for a row that is already drawn, and again two frames later if the
  // focus is not inside the list.
  const focus = (index: number) => {
    const take = () =>
      scroller.current?.querySelector<HTMLElement>(`[data-index="${index}"] button`)?.focus();
    virtual.scrollToIndex(index);
    take();
    // One that was far away is drawn only after the scroll.
    requestAnimationFrame(() =>
      requestAnimationFrame(() => scroller.current?.contains(document.activeElement) || take()),
    );
  };
  // Expects arrow keys only: any other key on a closed folder would open it. Left closes an open
  // folder and right opens a closed one; right on an open folder goes to its first child, and left
  // elsewhere goes to the nearest line above with a smaller depth, its parent.
  const onArrow = (key: string, index: number) => {
    const { node, depth = 0 } = lines[index] ?? {};
    const folder = node?.type === 'folder' ? node : undefined;
    // Both directions wrap: of five lines, down from 4 leads to 0, and up from 0 takes 5 - 1 = 4.
    if (key === 'ArrowDown') focus((index + 1) % lines.length);
    else if (key === 'ArrowUp') focus((index || lines.length) - 1);
    else if (folder && opened.has(folder.path) === (key === 'ArrowLeft')) toggle(folder.path);
    else if (key === 'ArrowRight' && folder?.children.length) focus(index + 1);
    else if (key === 'ArrowLeft' && depth > 0)
      focus(lines.slice(0, index).findLastIndex((line) => line.depth < depth));
  };

  return (
    <>
      <div className="flex h-(--bar) shrink-0 items-center justify-between pl-2">
        <Link to={documentPath(null)} className="rounded-1 text-title font-semibold hover:underline">
          Documents
        </Link>
        <DocumentsNewMenu compact />
      </div>
      <SearchField label="Search documents" value={query} onChange={setQuery} />
      {isSearching && lines.length === 0 && <p className="px-2 pt-4 text-ink-2">No documents match.</p>}
      <div ref={scroller} className="mt-3 mb-4 min-h-0 flex-1 overflow-y-auto">
        <ul className="relative" style={{ height: virtual.getTotalSize() }}>
          {virtual.getVirtualItems().map(({ index, start }) => {
            const line = lines[index];
            if (!line) return null;
            const { node, depth } = line;
            const path = node.type === 'folder' ? node.path : '';
            return (
              <li
                key={node.id}
                data-index={index}
                data-row
                className="group absolute inset-x-0"
                style={{ top: start }}
              >
                <TreeNodeItem
                  {...{ node, depth }}
                  isCurrent={index === shownIndex}
                  isOpen={opened.has(path)}
                  showsFolder={isSearching}
                  onArrow={(key) => onArrow(key, index)}
                  onToggle={() => toggle(path)}
                />
              </li>
            );
          })}
        </ul>
      </div>
    </>
  );
}
