import { Compass, Plus } from 'lucide-react';
import type { ReactNode } from 'react';
import {
  homeEntry,
  memoryEntry,
  roomsEntry,
  settingsEntry,
  spineEntries,
  studioEntries,
  todosEntry,
} from './fixedEntries.ts';
import type { NavGroup, NavItem } from './items.ts';

export interface NavigationProgram {
  id: string;
  name: string;
  installed: boolean;
  route: string;
  roomHandle: string | null;
  /** How many questions in the room wait for the owner. */
  needsInput?: number;
}

interface NavigationInput {
  /** Whether rooms have a group of their own. */
  roomsLayout: boolean;
  programs: readonly NavigationProgram[];
  /** Rooms are presented as the owner's team. */
  oneTeammate: boolean;
  /** How many approvals and questions wait for the owner on Home. */
  waitingCount?: number;
  /** What can be done with a room from its entry. */
  menuOf?: (program: NavigationProgram) => ReactNode;
  /** Fixed entries below Home; only tests give others. */
  spine?: NavItem[];
}

const programEntry = (program: NavigationProgram, menu?: ReactNode): NavItem => ({
  id: `program-${program.id}`,
  label: program.name,
  icon: Compass,
  path: program.route,
  ...(program.roomHandle ? { keywords: [program.roomHandle] } : {}),
  ...(program.needsInput ? { alert: program.needsInput } : {}),
  ...(menu ? { menu: { label: `${program.name} options`, content: menu } } : {}),
});

/** What the rail lists, in order. */
export function navigationGroups({
  roomsLayout,
  programs,
  oneTeammate,
  waitingCount = 0,
  menuOf,
  spine = spineEntries,
}: NavigationInput): NavGroup[] {
  const rooms: NavItem = {
    ...roomsEntry,
    ...(oneTeammate && { label: 'Team', keywords: [roomsEntry.label] }),
    ...(programs.some((program) => program.installed && program.needsInput) && { needsInput: true }),
  };
  const home: NavItem = waitingCount > 0 ? { ...homeEntry, alert: waitingCount } : homeEntry;
  const system = { heading: 'System', items: [settingsEntry, memoryEntry] };
  if (!roomsLayout) {
    return [
      { heading: 'Navigation', items: [home] },
      { heading: 'Work', items: [rooms, ...spine, todosEntry] },
      { heading: 'Manage', items: studioEntries },
      system,
    ];
  }
  const todos = spine.some((entry) => entry.id === 'operations') ? [] : [todosEntry];
  const newProgram: NavItem = {
    id: 'new-program',
    label: oneTeammate ? 'Add a teammate' : 'New room',
    icon: Plus,
    path: '/programs/new?fresh=1',
  };
  return [
    { heading: 'Navigation', items: [home, rooms, ...spine, ...todos] },
    {
      heading: oneTeammate ? 'Team' : 'Rooms',
      items: [
        ...programs
          .filter((program) => program.installed)
          .map((program) => programEntry(program, menuOf?.(program))),
        newProgram,
      ],
    },
    { heading: 'Studio', items: studioEntries },
    system,
  ];
}

/** How well an entry fits an address; 0 when it does not. */
function fit(item: NavItem, pathname: string, search: string): number {
  const [itemPath = '', itemQuery = ''] = item.path.split('?');
  const covers = pathname === itemPath || (itemPath !== '/' && pathname.startsWith(`${itemPath}/`));
  if (!covers) return 0;
  const length = itemPath.length * 2;
  if (!itemQuery) return length;
  const query = new URLSearchParams(search);
  const sameQuery = [...new URLSearchParams(itemQuery)].every(([key, value]) => query.get(key) === value);
  return sameQuery ? length + 1 : length - 1;
}

/** The entry that stands for an address: the one that covers most of it. */
export function activeNavigationId(
  items: readonly NavItem[],
  pathname: string,
  search: string,
): string | null {
  let best: { id: string; fit: number } | null = null;
  for (const item of items) {
    const itemFit = fit(item, pathname, search);
    if (itemFit > (best?.fit ?? 0)) best = { id: item.id, fit: itemFit };
  }
  return best?.id ?? null;
}
