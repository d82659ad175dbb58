import { useEffect, useRef, type ReactNode } from 'react';
import { cn } from '#renderer/ui/cn.ts';
import type { NavGroup } from './items.ts';
import { isOfTeam } from './navigationGroups.ts';
import { NavSection } from './NavSection.tsx';

/** What is set up once and then looked up. */
const FOOT = new Set(['Studio', 'System']);

/** What the rooms' lower end fades over, in pixels. */
const SHADE = 16;

/** What then keeps the faded entry off the next heading. */
const GAP = 8;

/** Ends a list that is too long below a whole entry: the next one shows in the shade that there are more. */
function endBelowEntry(list: HTMLElement): void {
  list.style.minHeight = list.style.maxHeight = list.style.marginBottom = '';
  // A lower window has moved it by less than an entry: its heading would stay cut.
  if (list.scrollTop < 2 * SHADE) list.scrollTop = 0;
  const { clientHeight, scrollHeight, scrollTop } = list;
  if (scrollHeight <= clientHeight) return;
  const top = list.getBoundingClientRect().top - scrollTop;
  const ends = Array.from(list.querySelectorAll('li'), (entry) => entry.getBoundingClientRect().bottom - top);
  const end = ends.findLast((bottom) => bottom + SHADE + GAP <= clientHeight);
  if (!end) return;
  list.style.minHeight = list.style.maxHeight = `${end + SHADE}px`;
  list.style.marginBottom = `${GAP}px`;
}

interface NavigationRailProps {
  groups: NavGroup[];
  activeId: string | null;
  collapsed: boolean;
  /** The rooms are still to come. What would make room for them shows with them, and does not move under the pointer. */
  isLoading?: boolean;
  /** The workspace button, above the entries. */
  top: ReactNode;
}

export function NavigationRail({ groups, activeId, collapsed, isLoading = false, top }: NavigationRailProps) {
  // However many rooms there are, only they scroll, and every other place stands still.
  const {
    places = [],
    team = [],
    foot = [],
  } = Object.groupBy(groups, (group) => {
    if (isOfTeam(group)) return 'team';
    return FOOT.has(group.heading) ? 'foot' : 'places';
  });
  const scroller = useRef<HTMLDivElement>(null);
  const rooms = useRef<HTMLDivElement>(null);
  const length = groups.reduce((sum, { items }) => sum + items.length, 0);
  // The entry of the open screen may lie below the fold. The observer also reports its first look.
  useEffect(() => {
    const rail = scroller.current;
    if (!rail) return;
    // By hand: after scrollIntoView the next Tab would start from the entry.
    const observer = new ResizeObserver(() => {
      if (rooms.current) endBelowEntry(rooms.current);
      const entry = rail.querySelector('[aria-current=page]');
      for (let area = entry?.parentElement; entry && area && rail.contains(area); area = area.parentElement) {
        const { top, bottom } = entry.getBoundingClientRect();
        const frame = area.getBoundingClientRect();
        area.scrollTop += Math.min(0, top - frame.top) + Math.max(0, bottom + SHADE - frame.bottom);
      }
    });
    observer.observe(rail);
    return () => observer.disconnect();
  }, [activeId, length]);
  const section = (group: NavGroup) => (
    <NavSection
      key={group.heading || group.items[0]?.id}
      group={group}
      headingHidden={group === groups[0]}
      activeId={activeId}
      collapsed={collapsed}
    />
  );
  return (
    <nav
      aria-label="Main"
      data-places
      className={cn(
        'relative z-20 flex shrink-0 flex-col bg-rail text-ui text-rail-ink-2 [--focus:var(--rail-ink)]',
        collapsed ? 'w-(--rail-w-small)' : 'w-(--rail-w)',
      )}
    >
      {/* Wider than the rail, so that flags can stick out of it. */}
      <div
        ref={scroller}
        className={cn(
          'pointer-events-none flex min-h-0 w-[calc(100%+12px)] flex-1 flex-col overflow-x-hidden overflow-y-auto pt-2.5 pb-2 [scrollbar-width:none] *:shrink-0 *:pointer-events-auto',
          collapsed ? 'pr-4.5 pl-1.5 low:pt-1' : 'pr-5 pl-2',
        )}
      >
        <div>{top}</div>
        <div className="mt-2 low:mt-1">{places.map(section)}</div>
        {team.length > 0 && (
          <div
            ref={rooms}
            className={cn(
              'pointer-events-none! shrink! overflow-x-hidden overflow-y-auto [scrollbar-width:none] *:pointer-events-auto',
              // It ends in shades, so that what lies beyond the fold is looked for.
              'before:pointer-events-none before:sticky before:top-0 before:z-1 before:-mb-2 before:block before:h-2 before:bg-linear-to-b before:from-rail',
              'after:pointer-events-none after:sticky after:bottom-0 after:block after:h-4 after:bg-linear-to-t after:from-rail',
              // Room for two at least.
              isLoading && 'invisible',
              collapsed ? 'min-h-24 -mr-4.5 -ml-1.5 pr-4.5 pl-1.5' : 'min-h-26 -mr-5 -ml-2 pr-5 pl-2',
            )}
          >
            {team.map(section)}
          </div>
        )}
        {/* Above the shade, which would hide the line that divides it off. */}
        <div
          className={cn(
            'relative -mt-2 flex flex-1 flex-col [&>:last-child]:mt-auto',
            isLoading && 'invisible',
          )}
        >
          {foot.map(section)}
        </div>
      </div>
    </nav>
  );
}
