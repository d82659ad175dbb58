/*
 * Draws one tab for each entry of the workbench tab store, in the store's order. Pinning and
 * moving go straight to that store, while showing and closing are handed to the parent, which can
 * navigate or ask first. The listed rows serve only to pick an icon; name, pin, unsaved and agent
 * marks come from the tab itself.
 */
import { X } from 'lucide-react';
import { useRef } from 'react';
import { useWorkbenchTabs } from '#renderer/shell/workbenchTabs/useWorkbenchTabs.ts';
import { cn } from '#renderer/ui/cn.ts';
import { Spinner } from '#renderer/ui/Spinner.tsx';
import type { ListedDocument } from '../library/documentList.ts';
import { iconOf } from '../library/marks.tsx';

interface TabBarProps {
  rows: readonly ListedDocument[];
  /** None over the list of documents, where no sheet lies under the tabs. */
  shownId: string | undefined;
  /**
   * A double click calls this twice before it pins, since the browser sends both clicks first.
   * Showing a tab that is already shown must therefore do no harm.
   */
  onShow: (id: string) => void;
  onClose: (id: string) => void;
}

/** The open documents. A double click pins a tab or lets it go; dragging moves it. */
export function TabBar({ rows, shownId, onShow, onClose }: TabBarProps) {
  // On a double click `unpin` is chosen only for a tab that is pinned and has no unsaved changes.
  // In the other cases `pin` is called, even for a tab that is pinned already.
  const { tabs, pin, unpin, reorder } = useWorkbenchTabs();
  // Index of the tab being dragged, or undefined. The tests compare with undefined because 0 is a
  // valid index. A browser allows a drop only where dragover was cancelled, and that happens only
  // while this is set, so files or tree documents dragged across are not taken. Dropping the first
  // tab on the third calls reorder(0, 2).
  const dragged = useRef<number>(undefined);
  // Has to stay below the hooks, which React must meet in the same order on each render.
  if (tabs.length === 0) return null;
  return (
    <nav
      aria-label="Open documents"
      className={cn(
        'flex min-w-0 overflow-x-auto [scrollbar-width:none]',
        shownId ? 'self-end' : 'self-center',
      )}
    >
      {tabs.map((tab, index) => {
        // While the list is loading or lacks the document, the tab itself is enough to choose an
        // icon.
        const Icon = iconOf(rows.find(({ id }) => id === tab.id) ?? tab);
        const isShown = tab.id === shownId;
        // Dragging and the middle click belong to the outer element. The two buttons lie side by
        // side in it, since a button may not contain another.
        return (
          <div
            key={tab.id}
            ref={isShown ? bringIntoView : undefined}
            draggable
            onDragStart={() => (dragged.current = index)}
            onDragEnd={() => (dragged.current = undefined)}
            onDragOver={(event) => dragged.current !== undefined && event.preventDefault()}
            onDrop={() => dragged.current !== undefined && reorder(dragged.current, index)}
            onAuxClick={({ button }) => button === 1 && onClose(tab.id)}
            className={cn(
              'group flex max-w-60 min-w-28 items-center pr-1 text-ui font-medium',
              shownId ? 'h-8.5 rounded-t-2' : 'h-7 rounded-2',
              isShown ? 'shrink-0 bg-sheet' : 'text-ink-2 hover:bg-hover',
            )}
          >
            <button
              type="button"
              title={`${tab.name}\n${tab.pinned ? 'Pinned. Double-click to unpin.' : 'Double-click to pin.'}`}
              aria-current={isShown ? 'page' : undefined}
              onClick={() => onShow(tab.id)}
              // Unsaved changes keep it pinned: it must not make room for another.
              onDoubleClick={() => (tab.pinned && !tab.isDirty ? unpin : pin)(tab.id)}
              className="flex h-full min-w-0 flex-1 items-center gap-1.5 rounded-2 pl-2.5 -outline-offset-2"
            >
              {tab.agentActive ? (
                <Spinner className="size-3.5 text-running-ink" />
              ) : (
                <Icon className="size-3.5!" />
              )}
              <span className={cn('truncate pr-0.5', !tab.pinned && 'italic')}>{tab.name}</span>
              {tab.isDirty && <span className="sr-only">, unsaved changes</span>}
              {tab.agentActive && <span className="sr-only">, Tavrin is editing</span>}
            </button>
            <button
              type="button"
              title="Close"
              aria-label={`Close ${tab.name}`}
              onClick={() => onClose(tab.id)}
              className="grid size-6 shrink-0 place-items-center rounded-1 -outline-offset-2 hover:bg-hover"
            >
              {tab.isDirty && <span className="size-2 rounded-full bg-current group-hover:hidden" />}
              <X className={cn('size-3.5!', tab.isDirty && 'hidden group-hover:block')} />
            </button>
          </div>
        );
      })}
    </nav>
  );
}

/**
 * Serves as a ref callback: React calls it with the element when a tab becomes the shown one and
 * with null when it lets go. As a module-level function it keeps its identity, so further renders
 * of the same tab do not scroll again. With 'nearest', a tab that is already in full view does not
 * move.
 */
function bringIntoView(tab: HTMLElement | null): void {
  tab?.scrollIntoView({ block: 'nearest', inline: 'nearest' });
}
