import { expect, test } from 'vitest';
import { migrateUIStore } from './migrateUIStore.ts';

test('a state of version 1 passes every step', () => {
  const stored = {
    chatSidebarOpen: false,
    feedFilter: 'tasks',
    homeHistoryOpen: true,
    homeCalendarWidgetCollapsed: true,
    homeTodosWidgetCollapsed: false,
    activeProjectId: 'p1',
  };
  expect(migrateUIStore(stored, 1)).toEqual({
    chatSidebarOpen: true,
    feedFilter: 'all',
    agentsViewMode: 'list',
    playbooksViewMode: 'list',
    activeProjectId: 'p1',
  });
});

test('a state of version 3 keeps what the owner chose', () => {
  const stored = {
    chatSidebarOpen: false,
    feedFilter: 'documents',
    agentsViewMode: 'cards',
    playbooksViewMode: 'cards',
    homeHistoryOpen: true,
  };
  expect(migrateUIStore(stored, 3)).toEqual({
    chatSidebarOpen: false,
    feedFilter: 'documents',
    agentsViewMode: 'cards',
    playbooksViewMode: 'cards',
  });
});

test.each([null, undefined, 'text', 7])('%s is handed back unchanged', (stored) => {
  expect(migrateUIStore(stored, 1)).toBe(stored);
});
