import { expect, test } from 'vitest';
import { directSection, type DirectThread } from './directSection.ts';
import { homeEntry } from './fixedEntries.ts';
import { activeNavigationId, navigationGroups, type NavigationProgram } from './navigationGroups.ts';

const program = (id: string, change: Partial<NavigationProgram> = {}): NavigationProgram => ({
  id,
  name: id.toUpperCase(),
  installed: true,
  route: `/programs/${id}`,
  roomHandle: id,
  ...change,
});

const outline = (groups: ReturnType<typeof navigationGroups>) =>
  Object.fromEntries(groups.map((group) => [group.heading, group.items.map((item) => item.id)]));

test('rooms are a group of their own, in the order of the programs', () => {
  const programs = [program('sales'), program('ops', { installed: false }), program('books')];
  const groups = navigationGroups({ roomsLayout: true, programs });
  expect(outline(groups)).toEqual({
    Navigation: ['home', 'programs', 'artifacts', 'knowledge', 'todos'],
    Rooms: ['program-sales', 'program-books', 'new-program'],
    Studio: ['agents', 'playbooks', 'jobs', 'arm', 'skills'],
    System: ['settings', 'memory-settings'],
  });
  expect(groups[1]?.items.at(-1)?.label).toBe('New room');
});

test('a spine with its own operations entry needs no to-dos entry', () => {
  const spine = [{ ...homeEntry, id: 'operations', path: '/operations' }];
  const [first] = navigationGroups({ roomsLayout: true, programs: [], spine });
  expect(first?.items.map((item) => item.id)).toEqual(['home', 'programs', 'operations']);
});

test('without the rooms layout there are four fixed groups', () => {
  const groups = navigationGroups({ roomsLayout: false, programs: [program('ops')] });
  expect(groups.map((group) => group.heading)).toEqual(['Navigation', 'Work', 'Manage', 'System']);
  expect(groups.at(-1)?.items.at(-1)?.id).toBe('memory-settings');
});

test('a room that waits for the owner marks its entry and the rooms entry', () => {
  const programs = [program('ops', { needsInput: 2 }), program('sales', { needsInput: 0 })];
  const groups = navigationGroups({ roomsLayout: true, programs });
  expect(groups[0]?.items.find((item) => item.id === 'programs')?.needsInput).toBe(true);
  expect(groups[1]?.items.map((item) => item.alert)).toEqual([2, undefined, undefined]);
});

const thread = (agentId: string, change: Partial<DirectThread> = {}): DirectThread => ({
  agentId,
  name: 'Odile',
  avatar: null,
  programs: [],
  unread: false,
  needsInput: 0,
  ...change,
});

const options = { onMessageColleague: () => {}, colleaguePicker: null };

test('direct conversations say whose crew an agent is in and what waits', () => {
  const items = directSection(
    [
      thread('a1', { programs: [{ roomHandle: 'ops' }, { roomHandle: 'sales' }], needsInput: 2 }),
      thread('a2', { unread: true }),
    ],
    { ...options, menuOf: () => 'items' },
  );
  expect(items[0]).toMatchObject({
    id: 'direct-a1',
    path: '/programs/direct/a1',
    hint: 'Crew of ops, sales',
    alert: 2,
    sectionLabel: 'Direct',
    menu: { label: 'Odile options' },
  });
  expect(items[1]).toMatchObject({ hint: 'Not in a room', unread: true });
  expect(items[1]).not.toHaveProperty('alert');
  expect(items[1]).not.toHaveProperty('sectionLabel');
});

test('without conversations the heading and its button stay', () => {
  expect(directSection([], options)).toMatchObject([
    {
      id: 'direct-section-empty',
      sectionHeaderOnly: true,
      sectionLabel: 'Direct',
      sectionAction: { label: 'Message a colleague' },
    },
  ]);
});

test.each([
  ['/', '', 'home'],
  ['/programs', '', 'programs'],
  ['/programs/ops', '?panel=crew', 'program-ops'],
  ['/programs/operations-desk', '', 'programs'],
  ['/agents/a1', '', 'agents'],
  ['/settings', '?section=models', 'settings'],
  ['/settings', '?section=memory', 'memory-settings'],
  ['/operations', '', 'todos'],
  ['/nowhere', '', null],
])('%s%s belongs to %s', (pathname, search, id) => {
  const groups = navigationGroups({ roomsLayout: true, programs: [program('ops')] });
  const items = groups.flatMap((group) => group.items);
  expect(activeNavigationId(items, pathname, search)).toBe(id);
});
