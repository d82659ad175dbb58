import { useEffect, useRef, type ReactNode } from 'react';
import { cn } from '#renderer/ui/cn.ts';
import type { NavGroup } from './items.ts';
import { NavSection } from './NavSection.tsx';

interface NavigationRailProps {
  groups: NavGroup[];
  activeId: string | null;
  collapsed: boolean;
  /** The workspace button, above the entries. */
  top: ReactNode;
}

export function NavigationRail({ groups, activeId, collapsed, top }: NavigationRailProps) {
  // Settings stays in reach, however many rooms there are.
  const { foot = [], scrolling = [] } = Object.groupBy(groups, ({ heading }) =>
    heading === 'System' ? 'foot' : 'scrolling',
  );
  const scroller = useRef<HTMLDivElement>(null);
  const length = scrolling.reduce((sum, { items }) => sum + items.length, 0);
  // In a low window the entry of the open screen may lie below the fold. The observer also reports its first look.
  useEffect(() => {
    const rail = scroller.current;
    if (!rail) return;
    // By hand: after scrollIntoView the next Tab would start from the entry.
    const observer = new ResizeObserver(() => {
      const entry = rail.querySelector('[aria-current=page]')?.getBoundingClientRect();
      const { top, bottom } = rail.getBoundingClientRect();
      if (entry) rail.scrollTop += Math.min(0, entry.top - top) + Math.max(0, entry.bottom - bottom);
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
          'pointer-events-none min-h-0 w-[calc(100%+12px)] overflow-x-hidden overflow-y-auto pt-2.5 pb-1 [scrollbar-width:none] *:pointer-events-auto',
          collapsed ? 'pr-4.5 pl-1.5' : 'pr-5 pl-2',
        )}
      >
        {top}
        <div className="h-2" />
        {scrolling.map(section)}
      </div>
      <div className={cn('shrink-0 pb-2', collapsed ? 'px-1.5' : 'px-2')}>{foot.map(section)}</div>
    </nav>
  );
}
