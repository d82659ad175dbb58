/** How many documents can be open at once. */
export const MAX_TABS = 12;
export const TAB_LIMIT_MESSAGE = 'Tab limit reached. Close or unpin a tab first.';

/** A document that is open. */
interface WorkbenchTab {
  /** The document's own id: it is open at most once. */
  id: string;
  name: string;
  /** "unknown" where the caller has none. */
  type: string;
  /** Never closed to make room, and open again after a restart. */
  pinned: boolean;
  /** It has changes that are not saved. */
  isDirty: boolean;
  /** An agent is editing it. */
  agentActive: boolean;
  /** When it was last opened or shown, in epoch milliseconds. */
  lastActiveAt: number;
}

export interface WorkbenchTabSet {
  tabs: WorkbenchTab[];
  /** Null shows the workbench's home. */
  activeTabId: string | null;
}

export type OpenTabResult = { refused: false } | { refused: true; reason: string };

export type TabDetails = Pick<WorkbenchTab, 'name' | 'type'>;

export const emptyTabSet: WorkbenchTabSet = { tabs: [], activeTabId: null };

const makeTab = (id: string, { name, type }: TabDetails, pinned: boolean): WorkbenchTab => ({
  id,
  name,
  type,
  pinned,
  isDirty: false,
  agentActive: false,
  lastActiveAt: Date.now(),
});

/** The tab that makes room for another: unpinned, not shown, and left alone for longest; -1 without one. */
function lruUnpinnedIndex(tabs: readonly WorkbenchTab[], activeTabId: string | null): number {
  let oldest = -1;
  for (const [index, tab] of tabs.entries()) {
    if (tab.pinned || tab.id === activeTabId) continue;
    if (tab.lastActiveAt < (tabs[oldest]?.lastActiveAt ?? Infinity)) oldest = index;
  }
  return oldest;
}

export const changeTab = (
  { tabs }: WorkbenchTabSet,
  id: string,
  change: Partial<WorkbenchTab>,
): Pick<WorkbenchTabSet, 'tabs'> => ({
  tabs: tabs.map((tab) => (tab.id === id ? { ...tab, ...change } : tab)),
});

/** Shows a document, in a tab of its own when it is not open yet; null when there is no room for one. */
export function withOpenTab(
  set: WorkbenchTabSet,
  id: string,
  details: TabDetails,
  pinned: boolean,
): WorkbenchTabSet | null {
  const { tabs, activeTabId } = set;
  if (tabs.some((tab) => tab.id === id)) {
    const shown = { lastActiveAt: Date.now(), ...(pinned && { pinned }) };
    return { ...changeTab(set, id, shown), activeTabId: id };
  }
  const tab = makeTab(id, details, pinned);
  if (tabs.length < MAX_TABS) return { tabs: [...tabs, tab], activeTabId: id };
  const evicted = lruUnpinnedIndex(tabs, activeTabId);
  return evicted < 0 ? null : { tabs: tabs.with(evicted, tab), activeTabId: id };
}

/** The tab to the right takes a closed one's place on the screen, else the one to the left. */
export function withoutTab({ tabs, activeTabId }: WorkbenchTabSet, id: string): WorkbenchTabSet {
  const index = tabs.findIndex((tab) => tab.id === id);
  if (index < 0) return { tabs, activeTabId };
  const left = tabs.toSpliced(index, 1);
  return {
    tabs: left,
    activeTabId: activeTabId === id ? ((left[index] ?? left[index - 1])?.id ?? null) : activeTabId,
  };
}

/** What a restart leaves of a tab set. */
export function pinnedOnly({ tabs, activeTabId }: WorkbenchTabSet): WorkbenchTabSet {
  const pinned = tabs
    .filter((tab) => tab.pinned)
    .map((tab) => ({ ...tab, isDirty: false, agentActive: false }));
  const isKept = pinned.some((tab) => tab.id === activeTabId);
  return { tabs: pinned, activeTabId: isKept ? activeTabId : (pinned[0]?.id ?? null) };
}
