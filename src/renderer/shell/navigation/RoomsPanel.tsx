import type { NavGroup } from './items.ts';
import { NavSection } from './NavSection.tsx';

interface RoomsPanelProps {
  groups: NavGroup[];
  activeId: string | null;
}

/** Rooms and conversations in full beside a collapsed rail, in the page's own colours. */
export function RoomsPanel({ groups, activeId }: RoomsPanelProps) {
  return (
    <nav
      aria-label="Rooms"
      data-places
      className="w-60 shrink-0 overflow-auto pr-5 pl-4 pt-2.5 text-ui text-ink-2 [--rail-hover:var(--hover)] [--rail-ink-2:var(--ink-2)] [--rail-ink:var(--ink)] [--rail-selected:var(--selected)] [scrollbar-width:none]"
    >
      {groups.map((group) => (
        <NavSection
          key={group.heading || group.items[0]?.id}
          group={group}
          activeId={activeId}
          collapsed={false}
        />
      ))}
    </nav>
  );
}
