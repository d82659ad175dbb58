/*
 * Holds the content of the page tours and decides from an address which one applies. A tour lists
 * steps that point at elements by selector, and names in `ready` what has to be shown before it
 * can start. The steps are plain data: `resolveTourSteps` drops those whose element is not shown,
 * so a tour may list more than a page has at the moment. Targets used more than once are
 * constants, which keeps a tour's `ready` and its steps on the same element.
 */
import {
  BookOpen,
  Bot,
  CalendarClock,
  FileText,
  Gauge,
  Library,
  ListChecks,
  Sparkles,
  Users,
  Zap,
} from 'lucide-react';
import type { PageTourId } from '#shared/pageTours.ts';
import type { PageTour, TourStep } from './tourSteps.ts';

/** An element that a tour points at says so in its markup: data-tour="compose". */
const marked = (name: string) => `[data-tour="${name}"]`;
/** The part of the rail that an entry stands in. */
const railAround = (entry: string) => `section:has(${entry})`;

/**
 * These values have to match the `data-tour` attributes in the markup. A renamed attribute raises
 * no error here: a step that points at it is left out, and a tour that waits for it in `ready`
 * does not become ready.
 */
const compose = marked('compose');
const rooms = marked('nav-programs');
const roomCompose = marked('room-compose');
const knowledge = marked('nav-knowledge');
const documents = marked('nav-artifacts');
const agents = marked('nav-agents');

/**
 * Shared by the home tour and the studio tour, so a change of wording shows in both. It points at
 * the whole section: `railAround(agents)` gives `section:has([data-tour="nav-agents"])`, which
 * matches the section around the entry and not the entry itself.
 */
const studio: TourStep = {
  element: railAround(agents),
  side: 'right',
  align: 'start',
  title: 'Who does the work, and how',
  description: 'You can leave all of this as it is. When you want it different, it is in here.',
  items: [
    { icon: Bot, title: 'Agents', text: 'who does the work' },
    { icon: BookOpen, title: 'Workflows', text: 'how recurring work is done' },
    { icon: Zap, title: 'Jobs', text: 'what is under way, and what came of the rest' },
    { icon: Gauge, title: 'Resources', text: 'what it cost' },
    { icon: Sparkles, title: 'Skills', text: 'what agents can learn to do' },
  ],
};

/**
 * The record type demands an entry for every `PageTourId`, so a new id does not compile until its
 * tour is written here. Steps run in the order of the array. None sets `centerIfMissing`, so a
 * step without its element disappears instead of turning into a card in the middle.
 */
export const PAGE_TOURS: Readonly<Record<PageTourId, PageTour>> = {
  home: {
    // Waits for the two targets in the page itself. The later steps, in the rail and at the
    // search, are not waited for and drop out if they are not shown.
    ready: () => [compose, marked('briefings')],
    // Home asks one thing at a time, and the tour is one of them.
    autoStartBlockedBy: '[data-home-stack-card="setup"]',
    steps: [
      {
        element: compose,
        side: 'top',
        align: 'start',
        title: 'Say what should get done',
        description:
          'Write it the way you would tell a colleague. An agent takes it on, and asks you before anything leaves your business.',
      },
      {
        element: marked('briefings'),
        side: 'bottom',
        align: 'start',
        title: 'See what needs you',
        description:
          'Questions for you and finished work come in here. A yellow flag says that an agent can’t go on until you answer.',
      },
      {
        element: railAround(rooms),
        side: 'right',
        align: 'start',
        title: 'Everything has its place',
        description: 'What you and your agents work with from day to day.',
        items: [
          { icon: Users, title: 'Rooms', text: 'look after recurring work' },
          { icon: FileText, title: 'Documents', text: 'what gets written' },
          { icon: Library, title: 'Knowledge', text: 'what your agents know' },
          { icon: ListChecks, title: 'To-dos', text: 'what you have to do' },
        ],
      },
      studio,
      {
        element: marked('search'),
        side: 'right',
        align: 'start',
        title: 'Find anything',
        description: 'Documents, chats and commands are one search away, from every page.',
      },
    ],
  },
  programs: {
    // The entry in the rail is enough to start. The second step, for opening a new room, joins in
    // if its element is shown by then.
    ready: () => [rooms],
    steps: [
      {
        element: rooms,
        side: 'right',
        align: 'start',
        title: 'Rooms look after recurring work',
        description: 'Each has a goal, a crew of agents, and a record of what they did.',
      },
      {
        element: marked('nav-new-program'),
        side: 'right',
        align: 'start',
        title: 'Open one for each kind of work',
        description: 'Say what should be looked after. Tavrin suggests the crew, the schedule and the rules.',
      },
    ],
  },
  room: {
    // The compose field is the second step, yet it is what the tour waits for. Crew and menu are
    // optional: without them the tour still has this one step.
    ready: () => [roomCompose],
    steps: [
      {
        element: marked('room-crew'),
        side: 'bottom',
        align: 'end',
        title: 'This room works for you',
        description: 'It goes on by itself, and comes to you with what it can’t decide.',
        items: [
          { icon: Users, title: 'Crew', text: 'the agents that work here' },
          { icon: CalendarClock, title: 'Schedule', text: 'when they look for work' },
        ],
      },
      {
        element: roomCompose,
        side: 'top',
        align: 'start',
        title: 'Ask the room',
        description: 'Give it something to do, or ask how things stand.',
      },
      {
        element: marked('room-menu'),
        side: 'bottom',
        align: 'end',
        title: 'Change how it works',
        description: 'Its goal and its rules are in the settings. You can also pause the room here.',
      },
    ],
  },
  knowledge: {
    // Waits for the entry in the rail, not for the button that adds knowledge, so the tour can
    // also run with its first step alone.
    ready: () => [knowledge],
    steps: [
      {
        element: knowledge,
        side: 'right',
        align: 'start',
        title: 'What your agents know',
        description: 'Files, notes and facts about your business. Agents look here before they answer.',
      },
      {
        element: marked('add-knowledge'),
        side: 'bottom',
        align: 'end',
        title: 'Add what they should know',
        description: 'Prices, terms, how you like things done. The more they know, the less they ask.',
      },
    ],
  },
  documents: {
    ready: () => [documents],
    steps: [
      {
        element: documents,
        side: 'right',
        align: 'start',
        title: 'Everything that gets written',
        description: 'Offers, reports and letters end up here. Open one to change it yourself.',
      },
      {
        element: marked('new-document'),
        side: 'bottom',
        align: 'end',
        title: 'Start one yourself',
        description: 'Begin with an empty page, or let an agent write the first draft.',
      },
    ],
  },
  studio: {
    // The tour's single step points at the section around this entry, so once the entry is shown,
    // its section can be found too.
    ready: () => [agents],
    steps: [studio],
  },
};

/**
 * Whole paths only: "/jobs" is in the table, while "/jobs/p1" finds nothing here and ends without
 * a tour.
 */
const EXACT: Readonly<Record<string, PageTourId>> = {
  '/programs': 'programs',
  '/programs/new': 'programs',
  '/knowledge': 'knowledge',
  '/company': 'knowledge',
  '/artifacts': 'documents',
  '/agents': 'studio',
  '/playbooks': 'studio',
  '/jobs': 'studio',
};

/** Over an open document the offer would hide what is read, and a page that asks one question explains itself. */
export const mayOfferTour = (pathname: string): boolean =>
  !pathname.startsWith('/artifacts/') && pathname !== '/programs/new';

/** The tour that an address belongs to, if any. */
export function pageTourForLocation(pathname: string, search = ''): PageTourId | null {
  const query = new URLSearchParams(search);
  // The chat shares its path with home, so the query has to tell them apart. Any other value of
  // `view`, or none, counts as home.
  if (pathname === '/') return query.get('view') === 'chat' ? null : 'home';
  // Without a section, or with one other than "documents", the library gets the knowledge tour.
  if (pathname === '/library') return query.get('section') === 'documents' ? 'documents' : 'knowledge';
  // The table has to be asked before the room pattern below, which would read "/programs/new" as a
  // room called "new".
  const exact = EXACT[pathname];
  if (exact) return exact;
  if (pathname.startsWith('/artifacts/')) return 'documents';
  // Takes exactly one segment after "/programs/": "/programs/ops" gives "ops", while
  // "/programs/ops/cards" does not match and gives undefined.
  const room = /^\/programs\/([^/]+)$/.exec(pathname)?.[1];
  return room && room !== 'direct' ? 'room' : null;
}
