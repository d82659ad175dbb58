/*
 * Renders the wall's tabs as one keyboard-operable strip. Tabs are filtered and grouped first, and
 * everything after, from separators to arrow keys, works on that shown order. Two layout effects
 * follow the render: one measures whether all labels fit and collapses the inactive tabs if not,
 * the other scrolls the active tab into view. Selecting and closing are left to the caller, which
 * passes the active id back in.
 */
import { Activity, BookOpen, FileText, Files, Inbox, Radio, Table2, X } from 'lucide-react';
import { Fragment, useLayoutEffect, useRef, useState, type KeyboardEvent } from 'react';
import { cn } from '#renderer/ui/cn.ts';
import { CHANNELS_TAB_ID, labelFor, type ShownTab } from './wallTabs.ts';

const SCROLL_MARGIN = 8;
const ICONS = {
  queue: Inbox,
  knowledge: BookOpen,
  documents: Files,
  activity: Activity,
  records: Table2,
  object: FileText,
};

interface ProgramWallTabsProps {
  tabs: readonly ShownTab[];
  activeId: string;
  onSelect: (id: string) => void;
  onClose: (id: string) => void;
}

/**
 * The rank decides both the sort and where a separator is drawn. Origin is tested first, so a
 * program tab ranks 0 even when it is pinned.
 */
const groupOf = ({ origin, pinned }: ShownTab) => (origin === 'program' ? 0 : pinned ? 1 : 2);

/** The room's own tabs, the pinned ones, then the one that is open for a look. Short of space they show only icons. */
export function ProgramWallTabs({ tabs, activeId, onSelect, onClose }: ProgramWallTabsProps) {
  // Only an explicit false hides a tab; one whose earned is still undefined is shown. The sort is
  // stable, so tabs keep their given order within a group.
  const shown = tabs.filter(({ earned }) => earned !== false).toSorted((a, b) => groupOf(a) - groupOf(b));
  const strip = useRef<HTMLDivElement>(null);
  const [tight, setTight] = useState(false);
  // Serves as the effect's dependency: the observer notices a change in the strip's own size, but
  // not a title or count that makes its content wider.
  const labels = shown.map((tab) => `${tab.title}${tab.count}`).join();

  useLayoutEffect(() => {
    const element = strip.current;
    if (!element) return undefined;
    const measure = () => {
      // With every label showing: collapsed tabs always fit, and the strip would flicker between the two.
      element.dataset.measuring = '';
      // The extra pixel absorbs rounding: a content width of 401 in a strip of 400 still counts as
      // fitting, 402 does not.
      setTight(element.scrollWidth > element.clientWidth + 1);
      // Set and removed within one synchronous pass, so the expanded labels are measured but not
      // painted.
      delete element.dataset.measuring;
    };
    measure();
    const observer = new ResizeObserver(measure);
    observer.observe(element);
    return () => observer.disconnect();
  }, [labels]);

  // Depends on tight as well, because collapsing the labels moves the tabs.
  useLayoutEffect(() => {
    const element = strip.current;
    const tab = element?.querySelector<HTMLElement>('[aria-selected=true]');
    if (!element || !tab) return;
    // A tab at 380 that is 100 wide ends at 488 with the margin; in a strip of 400 scrolled to 0,
    // scrollLeft becomes 88. Offsets count from the strip because it is positioned relative.
    const right = tab.offsetLeft + tab.offsetWidth + SCROLL_MARGIN;
    if (right > element.scrollLeft + element.clientWidth) element.scrollLeft = right - element.clientWidth;
    else if (tab.offsetLeft < element.scrollLeft)
      element.scrollLeft = Math.max(0, tab.offsetLeft - SCROLL_MARGIN);
  }, [activeId, tight]);

  function onKeyDown({ key }: KeyboardEvent, tab: ShownTab, place: number) {
    // The room's own tabs cannot be closed, so Delete does nothing on them.
    if (key === 'Delete' && tab.origin !== 'program') onClose(tab.id);
    // Any key other than the two arrows gives undefined and stops here.
    const step = { ArrowLeft: -1, ArrowRight: 1 }[key];
    if (!step) return;
    // Adding the length keeps the index from going negative: with four tabs, ArrowLeft on the
    // first gives (0 - 1 + 4) % 4 = 3, the last.
    const next = (place + step + shown.length) % shown.length;
    // The buttons stand in the same order as shown, so one index serves both. Focus has to be
    // moved by hand, since tabIndex leaves only the active tab reachable with the Tab key.
    strip.current?.querySelectorAll<HTMLElement>('[role=tab]')[next]?.focus();
    onSelect(shown[next]?.id ?? tab.id);
  }

  return (
    <div
      ref={strip}
      role="tablist"
      aria-label="Wall tabs"
      className="relative flex items-center gap-0.5 overflow-x-auto px-2.5 text-ui [scrollbar-width:none]"
    >
      {shown.map((tab, place) => {
        const label = tab.title ?? labelFor(tab);
        const isActive = tab.id === activeId;
        const isClosable = tab.origin !== 'program';
        const before = shown[place - 1];
        // Channels is recognised by its id; the other icons follow from the tab's kind.
        const Icon = tab.id === CHANNELS_TAB_ID ? Radio : ICONS[tab.kind];
        return (
          <Fragment key={tab.id}>
            {before && groupOf(before) !== groupOf(tab) && (
              <span className="mx-1 h-4 w-px shrink-0 bg-line-2" />
            )}
            <button
              type="button"
              role="tab"
              title={label}
              aria-label={tab.count === undefined ? label : `${label} ${tab.count}`}
              aria-selected={isActive}
              aria-keyshortcuts={isClosable ? 'Delete' : undefined}
              tabIndex={isActive ? 0 : -1}
              className={cn(
                'flex h-8.5 shrink-0 items-center gap-1.5 rounded-t-2 px-2.5 font-medium -outline-offset-2',
                isActive ? 'bg-sheet text-ink' : 'text-ink-2 hover:text-ink',
              )}
              onClick={() => onSelect(tab.id)}
              onKeyDown={(event) => onKeyDown(event, tab, place)}
            >
              {tab.pinned && tab.origin === 'user' ? <span>✦</span> : <Icon className="size-3.5!" />}
              <span
                className={cn(
                  'items-center gap-1.5 in-data-measuring:flex',
                  tight && !isActive ? 'hidden' : 'flex',
                )}
              >
                <span className="max-w-36 truncate">{label}</span>
                {tab.count !== undefined && <span className="text-small text-ink-3"> {tab.count}</span>}
                {isClosable && (
                  // A tab may hold no second control: the keyboard closes it with Delete.
                  <span
                    title={`Close ${label}`}
                    className="-mr-1 rounded-1 p-0.5 hover:bg-hover"
                    onClick={(event) => {
                      // Without this the click would also reach the surrounding button and select
                      // the tab that is being closed.
                      event.stopPropagation();
                      onClose(tab.id);
                    }}
                  >
                    <X className="size-3.5!" />
                  </span>
                )}
              </span>
            </button>
          </Fragment>
        );
      })}
    </div>
  );
}
