import type { PageTourId } from '#shared/pageTours.ts';

const listeners = new Set<(id: PageTourId) => void>();

/** Asks for a tour now, also for one that the owner has seen. Heard only on its own page. */
export const requestPageTour = (id: PageTourId): void => listeners.forEach((listener) => listener(id));

export function onPageTourRequest(listener: (id: PageTourId) => void): () => void {
  listeners.add(listener);
  return () => void listeners.delete(listener);
}
