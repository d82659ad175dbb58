/*
 * Draws grouped documents as one scrolling list in which the lines outside the view are not
 * mounted, either as rows under a column header or as tiles side by side. The groups are flattened
 * into lines, each a heading or a slice of documents as long as the column count, so one
 * virtualizer serves both layouts. The column count comes from the measured width of the scroller,
 * which is zero at first, so tiles wait for the first measurement. Which document is being renamed
 * is held here, above the lines that come and go while scrolling.
 */
import { useVirtualizer } from '@tanstack/react-virtual';
import {
  useCallback,
  useEffect,
  useEffectEvent,
  useMemo,
  useRef,
  useState,
  type CSSProperties,
  type RefObject,
} from 'react';
import { cn } from '#renderer/ui/cn.ts';
import { useKeptScroll } from '#renderer/ui/wayBack.ts';
import { DocRow, DocTile, ROW_COLUMNS } from './DocTile.tsx';
import { useDocumentActions } from './documentActions.ts';
import { makerOf, typeLabel, type DocumentGroup, type ListedDocument } from './documentList.ts';

const TILE_WIDTH = 200;
/**
 * First guesses in pixels, for placing lines that have not been drawn yet; the measured height of
 * a drawn line takes over.
 */
const HEIGHTS = { heading: 40, row: 56, tiles: 230 };

interface DocumentGroupsProps {
  groups: DocumentGroup[];
  asTiles: boolean;
  showFolder: boolean;
  now: number;
  revealedId: string | undefined;
}

/** A group's heading, or as many documents as stand side by side. */
interface Line {
  /**
   * React and the virtualizer both know a line by this key, so it has to be unique across all
   * groups.
   */
  key: string;
  heading?: DocumentGroup;
  docs: ListedDocument[];
}

/** Only the lines in view are drawn. */
export function DocumentGroups({ groups, asTiles, showFolder, now, revealedId }: DocumentGroupsProps) {
  const { onRename } = useDocumentActions();
  // One id for the whole list, so starting a second rename ends the first.
  const [renamingId, setRenamingId] = useState<string>();
  const scroller = useRef<HTMLDivElement>(null);
  const width = useWidth(scroller);
  // A width of 850 gives 4 columns. A width of 150 would give 0, and linesOf would then step by
  // zero and never finish, hence the lower bound of 1.
  const columns = asTiles ? Math.max(1, Math.floor(width / TILE_WIDTH)) : 1;
  const lines = useMemo(() => groups.flatMap((group) => linesOf(group, columns)), [groups, columns]);
  // oxlint-disable-next-line react/incompatible-library
  const virtual = useVirtualizer({
    count: asTiles && width === 0 ? 0 : lines.length,
    getScrollElement: () => scroller.current,
    // Until the list is measured, which is once it is drawn.
    initialRect: { width: 0, height: window.innerHeight },
    getItemKey: useCallback((index: number) => lines[index]?.key ?? index, [lines]),
    estimateSize: (index) => HEIGHTS[lines[index]?.heading ? 'heading' : asTiles ? 'tiles' : 'row'],
    overscan: asTiles ? 2 : 6,
  });

  useKeptScroll(scroller);

  // An effect event reads the current lines without making them a dependency, so a changed list
  // does not pull the reader back to the revealed document. Headings carry no documents and cannot
  // match, nor can an undefined id.
  const reveal = useEffectEvent(() => {
    const index = lines.findIndex(({ docs }) => docs.some(({ id }) => id === revealedId));
    if (index >= 0) virtual.scrollToIndex(index, { align: 'center' });
  });
  // Width counts as well, because tiles have no lines to scroll to until it is known, and a new
  // column count moves the document to another line.
  useEffect(() => reveal(), [revealedId, width]);

  const Doc = asTiles ? DocTile : DocRow;
  // Decided over all groups, so the header and the rows leave out the same columns.
  const showMaker = differ(groups, makerOf);
  const showType = differ(groups, ({ type, fileFormat }) => typeLabel(type, fileFormat));
  // Has to follow the order of the cells in the header and in DocRow. With the maker shown and the
  // type not, it becomes: minmax(0,1fr) 24% 5.5rem 1.75rem.
  const widths = ['minmax(0,1fr)', showMaker && '24%', showType && '6rem', '5.5rem', '1.75rem'];
  const columnStyle: CSSProperties & Record<'--columns', string> = {
    '--columns': widths.filter(Boolean).join(' '),
  };
  return (
    <div
      className={cn(
        '@container flex min-h-0 flex-col',
        asTiles ? '-mx-1 flex-1' : 'overflow-hidden rounded-3 bg-sheet shadow-1',
      )}
      style={columnStyle}
    >
      {!asTiles && (
        <div
          aria-hidden
          className={cn(
            ROW_COLUMNS,
            'kind h-8 shrink-0 overflow-hidden border-b border-line [scrollbar-gutter:stable]',
          )}
        >
          <span>Name</span>
          {showMaker && <span className="@max-2xl:hidden">Made by</span>}
          {showType && <span className="@max-2xl:hidden">Type</span>}
          <span className="text-right @max-2xl:hidden">Changed</span>
        </div>
      )}
      <div ref={scroller} className="min-h-0 overflow-y-auto [scrollbar-gutter:stable]">
        <div className="relative" style={{ height: virtual.getTotalSize() }}>
          {virtual.getVirtualItems().map(({ key, index, start }) => {
            const { heading, docs = [] } = lines[index] ?? {};
            return (
              <div
                key={key}
                ref={virtual.measureElement}
                data-index={index}
                className={cn('absolute inset-x-0 grid gap-x-5', asTiles && 'p-1')}
                style={{ top: start, gridTemplateColumns: `repeat(${columns}, minmax(0, 1fr))` }}
              >
                {heading && (
                  <h2
                    className={cn(
                      'col-span-full truncate pb-1',
                      asTiles ? 'pt-1 text-title' : 'px-4 pt-4 text-small font-semibold text-ink-2',
                    )}
                  >
                    {heading.title}
                    {heading.subtitle && (
                      <span className="ml-2 text-small font-normal text-ink-2">{heading.subtitle}</span>
                    )}
                  </h2>
                )}
                {docs.map((doc) => (
                  <Doc
                    key={doc.id}
                    {...{ doc, now, showFolder, showMaker, showType }}
                    revealed={doc.id === revealedId}
                    renaming={doc.id === renamingId}
                    onRenameStart={() => setRenamingId(doc.id)}
                    onRenameEnd={(name) => {
                      // The name box closes whatever the outcome; a null or unchanged name causes
                      // no rename.
                      setRenamingId(undefined);
                      if (name !== null && name !== doc.name) onRename(doc.id, name);
                    }}
                  />
                ))}
              </div>
            );
          })}
        </div>
      </div>
    </div>
  );
}

/** What is the same for every document tells nothing of any. */
function differ(groups: DocumentGroup[], tell: (doc: ListedDocument) => string): boolean {
  // Comparing with the first document is enough, since if none differs from it, all are alike.
  // Without a first document the answer is false.
  const first = groups[0]?.items[0];
  return first !== undefined && groups.some(({ items }) => items.some((doc) => tell(doc) !== tell(first)));
}

/**
 * Five documents in two columns give four lines: the heading, two full lines and one with a single
 * document.
 */
function linesOf(group: DocumentGroup, columns: number): Line[] {
  const lines: Line[] = [{ key: `group:${group.key}`, heading: group, docs: [] }];
  for (let first = 0; first < group.items.length; first += columns) {
    const docs = group.items.slice(first, first + columns);
    lines.push({ key: docs[0]?.id ?? '', docs });
  }
  return lines;
}

function useWidth(measured: RefObject<HTMLElement | null>): number {
  const [width, setWidth] = useState(0);
  useEffect(() => {
    const element = measured.current;
    if (!element) return;
    // Waiting for the next frame keeps the new width from changing the layout inside the
    // observer's own callback, which browsers report as a resize loop.
    const observer = new ResizeObserver(() => requestAnimationFrame(() => setWidth(element.clientWidth)));
    observer.observe(element);
    return () => observer.disconnect();
  }, [measured]);
  return width;
}
