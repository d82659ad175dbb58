/*
 * Remembers in `localStorage`, by workspace, the few things that were opened last. Places are
 * noted by an effect when the location leads to another one; found things are noted by whoever
 * opens them. Nothing is cached here: a write reads the stored list anew, puts the new use in
 * front and stores the whole again.
 */
import { useEffect } from 'react';
import { useLocation } from 'react-router';
import type { NavGroup } from '#renderer/shell/navigation/items.ts';
import { activeNavigationId } from '#renderer/shell/navigation/navigationGroups.ts';
import { useActiveProjectId } from '#renderer/shell/uiStore.ts';
import { isRecord } from '#shared/isRecord.ts';
import type { ResultTarget, ResultType } from './searchResults.ts';

export interface FoundThing {
  type: ResultType;
  name: string;
  target: ResultTarget;
}

/** A place of the rail, by its id there, or what was found by searching. */
type Used = { place: string } | { found: FoundThing };

const MOST = 6;
const keyOf = (workspaceId: string) => `tavrin.lastUsed.${workspaceId}`;

const isUsed = (one: unknown): one is Used =>
  isRecord(one) && (typeof one.place === 'string' || (isRecord(one.found) && isRecord(one.found.target)));

/** The latest comes first. */
export function readLastUsed(workspaceId: string): Used[] {
  try {
    const stored: unknown = JSON.parse(localStorage.getItem(keyOf(workspaceId)) ?? '[]');
    return Array.isArray(stored) ? stored.filter(isUsed) : [];
  } catch {
    // Text that does not parse counts as an empty list, and the next use that is noted overwrites
    // it.
    return [];
  }
}

/**
 * A found thing is told by its target and not by its name, so one that was renamed replaces its
 * older entry instead of standing there twice.
 */
const nameOf = (used: Used) => ('found' in used ? JSON.stringify(used.found.target) : used.place);

export function noteUse(workspaceId: string, used: Used): void {
  const others = readLastUsed(workspaceId).filter((one) => nameOf(one) !== nameOf(used));
  // With a, b, c, d, e, f stored, noting c gives c, a, b, d, e, f; noting g instead gives g, a, b,
  // c, d, e, and f is dropped.
  localStorage.setItem(keyOf(workspaceId), JSON.stringify([used, ...others].slice(0, MOST)));
}

/** The place of the rail that the window shows. */
export function usePlaceId(places: readonly NavGroup[]): string | null {
  const { pathname, search } = useLocation();
  const items = places.flatMap((group) => group.items);
  return activeNavigationId(items, pathname, search);
}

export function useNotingPlaces(places: readonly NavGroup[]): void {
  const workspaceId = useActiveProjectId();
  const place = usePlaceId(places);
  useEffect(() => {
    // A switch of the workspace notes the open place for the new one too, even when the place
    // stays the same.
    if (place) noteUse(workspaceId, { place });
  }, [workspaceId, place]);
}
