/*
 * Finds which of the given connections cannot be read now and describes each as a hold: first
 * those whose stored status is not connected, then connected ones for which serviceCause returns
 * something.
 */
import { inArray } from 'drizzle-orm';
import { serviceCause } from '#main/connections/index.ts';
import { connections, getDb } from '#main/db/index.ts';
import type { NewHold } from '#main/lib/index.ts';

export const lostConnection = (causeId: string, name: string, isSignedOut: boolean): NewHold => ({
  cause: 'connection',
  causeId,
  reason: `${name} ${isSignedOut ? 'is signed out' : 'does not answer'}.`,
});

/** Those that cannot be read now. What waits for the owner to sign in comes first. */
export function allAwayAmong(ids: readonly string[]): NewHold[] {
  if (ids.length === 0) return [];
  const { id, name, status } = connections;
  const called = getDb().select({ id, name, status }).from(connections).where(inArray(id, ids)).all();
  // A group without members is missing from the result, hence the empty defaults.
  const { up = [], lost = [] } = Object.groupBy(called, (each) =>
    each.status === 'connected' ? 'up' : 'lost',
  );
  return [
    ...lost.map((each) => lostConnection(each.id, each.name, each.status === 'needs_reauth')),
    ...up.flatMap((each) => serviceCause(each.id, each.name) ?? []),
  ];
}

/**
 * Undefined when nothing is away, as for an empty list of ids.
 */
export const awayAmong = (ids: readonly string[]): NewHold | undefined => allAwayAmong(ids)[0];
