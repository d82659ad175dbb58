import { create } from 'zustand';
import { createJSONStorage, persist, type StateStorage } from 'zustand/middleware';
import {
  changeTab,
  emptyTabSet,
  pinnedOnly,
  TAB_LIMIT_MESSAGE,
  withOpenTab,
  withoutTab,
  type OpenTabResult,
  type TabDetails,
  type WorkbenchTabSet,
} from './tabSet.ts';

const WRITE_PAUSE_MS = 250;

let timer: ReturnType<typeof setTimeout> | undefined;

/** Storage for a store that changes in bursts: only the last state of each is written. */
const debouncedLocalStorage: StateStorage = {
  getItem: (key) => {
    try {
      return localStorage.getItem(key);
    } catch {
      return null;
    }
  },
  setItem: (key, text) => {
    clearTimeout(timer);
    timer = setTimeout(() => {
      try {
        localStorage.setItem(key, text);
      } catch {
        // The state then lasts as long as the window.
      }
    }, WRITE_PAUSE_MS);
  },
  removeItem: (key) => {
    try {
      localStorage.removeItem(key);
    } catch {
      // Nothing can be stored either.
    }
  },
};

interface StoredTabs extends WorkbenchTabSet {
  /** Null until the first workspace is set. */
  workspaceId: string | null;
  /** The tabs of the workspaces that are not open. */
  byWorkspace: Record<string, WorkbenchTabSet>;
  /** Tabs from before they belonged to a workspace; the first one that is set takes them over. */
  pendingAdoption: WorkbenchTabSet | null;
}

export interface WorkbenchTabsState extends StoredTabs {
  /** Callers set the workspace before they open one of its documents. */
  setWorkspace: (workspaceId: string) => void;
  openInPreview: (id: string, details: TabDetails) => OpenTabResult;
  openPinned: (id: string, details: TabDetails) => OpenTabResult;
  pin: (id: string) => void;
  unpin: (id: string) => void;
  close: (id: string) => void;
  /** Closes pinned and unsaved ones too. */
  closeOthers: (id: string) => void;
  showHome: () => void;
  setActive: (id: string) => void;
  /** Unsaved changes also pin the tab. */
  setDirty: (id: string, dirty: boolean) => void;
  setAgentActive: (id: string, active: boolean) => void;
  updateName: (id: string, name: string) => void;
  reorder: (fromIndex: number, toIndex: number) => void;
}

const empty: StoredTabs = { ...emptyTabSet, workspaceId: null, byWorkspace: {}, pendingAdoption: null };

/** Version 1 had one list of tabs for all workspaces. */
function migrate(persisted: unknown, version: number): StoredTabs {
  if (version >= 2) return persisted as StoredTabs;
  const { tabs = [], activeTabId = null } = (persisted ?? {}) as Partial<WorkbenchTabSet>;
  return { ...empty, pendingAdoption: tabs.length > 0 ? { tabs, activeTabId } : null };
}

const isOther = (workspaceId: string | null) => (entry: [string, WorkbenchTabSet]) =>
  entry[0] !== workspaceId;

/** The documents that are open in the workbench, for each workspace. */
export const useWorkbenchTabs = create<WorkbenchTabsState>()(
  persist(
    (set, get) => {
      const open = (id: string, details: TabDetails, pinned: boolean): OpenTabResult => {
        const next = withOpenTab(get(), id, details, pinned);
        if (!next) return { refused: true, reason: TAB_LIMIT_MESSAGE };
        set(next);
        return { refused: false };
      };
      return {
        ...empty,
        setWorkspace: (workspaceId) =>
          set((state) => {
            const { workspaceId: left, tabs, activeTabId, byWorkspace, pendingAdoption } = state;
            if (workspaceId === left) return state;
            const saved = left === null ? byWorkspace : { ...byWorkspace, [left]: { tabs, activeTabId } };
            return {
              ...(pendingAdoption ?? saved[workspaceId] ?? emptyTabSet),
              workspaceId,
              byWorkspace: Object.fromEntries(Object.entries(saved).filter(isOther(workspaceId))),
              pendingAdoption: null,
            };
          }),
        openInPreview: (id, details) => open(id, details, false),
        openPinned: (id, details) => open(id, details, true),
        pin: (id) => set((state) => changeTab(state, id, { pinned: true })),
        unpin: (id) => set((state) => changeTab(state, id, { pinned: false })),
        close: (id) => set((state) => withoutTab(state, id)),
        closeOthers: (id) =>
          set((state) => {
            const kept = state.tabs.filter((tab) => tab.id === id);
            return kept.length > 0 ? { tabs: kept, activeTabId: id } : state;
          }),
        showHome: () => set({ activeTabId: null }),
        setActive: (id) =>
          set((state) =>
            state.tabs.some((tab) => tab.id === id)
              ? { ...changeTab(state, id, { lastActiveAt: Date.now() }), activeTabId: id }
              : state,
          ),
        setDirty: (id, isDirty) =>
          set((state) => changeTab(state, id, { isDirty, ...(isDirty && { pinned: true }) })),
        setAgentActive: (id, agentActive) => set((state) => changeTab(state, id, { agentActive })),
        updateName: (id, name) => set((state) => changeTab(state, id, { name })),
        reorder: (fromIndex, toIndex) =>
          set(({ tabs }) => {
            const moved = tabs[fromIndex];
            return moved ? { tabs: tabs.toSpliced(fromIndex, 1).toSpliced(toIndex, 0, moved) } : {};
          }),
      };
    },
    {
      name: 'tavrin-workbench-tabs',
      version: 2,
      storage: createJSONStorage(() => debouncedLocalStorage),
      migrate,
      partialize: (state): StoredTabs => ({
        ...pinnedOnly(state),
        workspaceId: state.workspaceId,
        byWorkspace: Object.fromEntries(
          Object.entries(state.byWorkspace)
            .filter(isOther(state.workspaceId))
            .map(([id, tabs]) => [id, pinnedOnly(tabs)]),
        ),
        pendingAdoption: state.pendingAdoption && pinnedOnly(state.pendingAdoption),
      }),
    },
  ),
);
