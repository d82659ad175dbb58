export const UI_STORE_VERSION = 4;

const FEED_FILTERS = ['all', 'decisions', 'documents', 'insights'] as const;
export type FeedFilter = (typeof FEED_FILTERS)[number];

const isRecord = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null && !Array.isArray(value);

/** Brings a state that an older version stored up to date, in place. */
export function migrateUIStore(persistedState: unknown, fromVersion: number): unknown {
  if (!isRecord(persistedState)) return persistedState;
  const state = persistedState;
  if (!FEED_FILTERS.some((filter) => filter === state.feedFilter)) state.feedFilter = 'all';
  if (fromVersion < 2) state.chatSidebarOpen = true;
  if (fromVersion < 3) {
    state.agentsViewMode = 'list';
    state.playbooksViewMode = 'list';
  }
  if (fromVersion < 4) {
    delete state.homeHistoryOpen;
    delete state.homeCalendarWidgetCollapsed;
    delete state.homeTodosWidgetCollapsed;
  }
  return state;
}
