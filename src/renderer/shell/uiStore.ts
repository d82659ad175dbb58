import { create } from 'zustand';
import { persist } from 'zustand/middleware';
import { DEFAULT_WORKSPACE_ID } from '#shared/workspace.ts';
import { migrateUIStore, UI_STORE_VERSION, type FeedFilter } from './migrateUIStore.ts';

/** What the mounted screen is about. The chat sends it with every message. */
interface PageContext {
  page: string;
  /** The kind of record shown, such as "agent" or "artifact". */
  entityType?: string;
  entityId?: string;
  editorPhase?: string;
}

interface UIState {
  activeProjectId: string;
  activeChatSessionId: string | null;
  pageContext: PageContext | null;
  /** The document workbench without distractions. */
  focusMode: boolean;
  insightsPanelOpen: boolean;
  /** True while the browser's live view is shown docked. */
  browserLiveDocked: boolean;
  feedFilter: FeedFilter;
  chatSidebarOpen: boolean;
  agentsViewMode: string;
  playbooksViewMode: string;
  setActiveProjectId: (id: string) => void;
  setActiveChatSessionId: (id: string | null) => void;
  setPageContext: (context: PageContext | null) => void;
  setFocusMode: (on: boolean) => void;
  setInsightsPanelOpen: (open: boolean) => void;
  setBrowserLiveDocked: (docked: boolean) => void;
  setFeedFilter: (filter: FeedFilter) => void;
  setChatSidebarOpen: (open: boolean) => void;
  setAgentsViewMode: (mode: string) => void;
  setPlaybooksViewMode: (mode: string) => void;
}

/** Interface state that is not the main process's data. */
export const useUIStore = create<UIState>()(
  persist(
    (set) => ({
      activeProjectId: DEFAULT_WORKSPACE_ID,
      activeChatSessionId: null,
      pageContext: null,
      focusMode: false,
      insightsPanelOpen: false,
      browserLiveDocked: false,
      feedFilter: 'all',
      chatSidebarOpen: true,
      agentsViewMode: 'list',
      playbooksViewMode: 'list',
      setActiveProjectId: (activeProjectId) => set({ activeProjectId }),
      setActiveChatSessionId: (activeChatSessionId) => set({ activeChatSessionId }),
      setPageContext: (pageContext) => set({ pageContext }),
      setFocusMode: (focusMode) => set({ focusMode }),
      setInsightsPanelOpen: (insightsPanelOpen) => set({ insightsPanelOpen }),
      setBrowserLiveDocked: (browserLiveDocked) => set({ browserLiveDocked }),
      setFeedFilter: (feedFilter) => set({ feedFilter }),
      setChatSidebarOpen: (chatSidebarOpen) => set({ chatSidebarOpen }),
      setAgentsViewMode: (agentsViewMode) => set({ agentsViewMode }),
      setPlaybooksViewMode: (playbooksViewMode) => set({ playbooksViewMode }),
    }),
    {
      name: 'tavrin-ui',
      version: UI_STORE_VERSION,
      migrate: (stored, fromVersion) => migrateUIStore(stored, fromVersion) as UIState,
      // What the mounted screens write anew carries nothing across a restart.
      partialize: ({
        activeProjectId,
        activeChatSessionId,
        insightsPanelOpen,
        feedFilter,
        chatSidebarOpen,
        agentsViewMode,
        playbooksViewMode,
      }) => ({
        activeProjectId,
        activeChatSessionId,
        insightsPanelOpen,
        feedFilter,
        chatSidebarOpen,
        agentsViewMode,
        playbooksViewMode,
      }),
    },
  ),
);

/** The id that nearly every call carries as `workspaceId`. */
export const useActiveProjectId = () => useUIStore((state) => state.activeProjectId);
