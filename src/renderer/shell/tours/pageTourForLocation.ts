/*
 * Maps an address to the tour that explains it: the root and the library are decided by their
 * query, fixed pages by a table, and open documents and rooms by the shape of their path.
 */
import type { PageTourId } from '#shared/pageTours.ts';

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

/** The tour that an address belongs to, if any. */
export function pageTourForLocation(pathname: string, search = ''): PageTourId | null {
  const query = new URLSearchParams(search);
  if (pathname === '/') return query.get('view') === 'chat' ? null : 'home';
  if (pathname === '/library') return query.get('section') === 'documents' ? 'documents' : 'knowledge';
  const exact = EXACT[pathname];
  if (exact) return exact;
  if (pathname.startsWith('/artifacts/')) return 'documents';
  // Reached after the table, so "/programs/new" is not taken for a room.
  const room = /^\/programs\/([^/]+)$/.exec(pathname)?.[1];
  return room && room !== 'direct' ? 'room' : null;
}
