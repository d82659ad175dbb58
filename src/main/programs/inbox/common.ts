/** What every folder of the Inbox needs, and what needs none of them. */
import { getProgramFlag, ServiceError } from '#main/lib/index.ts';

/** Whether the ledger puts its mail on the room's Work. */
export const inboxCardsOn = (workspaceId: string): boolean =>
  getProgramFlag(workspaceId, 'programs.inboxLedger');

/** Whether the ledger is kept at all, if only out of sight. */
export const inboxLedgerJobsOn = (workspaceId: string): boolean =>
  inboxCardsOn(workspaceId) || getProgramFlag(workspaceId, 'programs.inboxLedgerShadow');

/** An action of the owner's that cannot be done. The window shows its sentence. */
export class InboxActionRefused extends ServiceError {
  constructor(message: string, options?: ErrorOptions) {
    super('BAD_REQUEST', message, options);
  }
}

/** Work that a click starts in the background. */
export type InboxKick = 'open' | 'review_next' | 'cycle';

const runningKicks = new Map<string, Set<InboxKick>>();

/** Answers what ends the kick, or null while one of its kind is running in the workspace. */
export function beginInboxKick(workspaceId: string, kind: InboxKick): (() => void) | null {
  const kinds = runningKicks.get(workspaceId) ?? new Set();
  if (kinds.has(kind)) return null;
  runningKicks.set(workspaceId, kinds.add(kind));
  return () => void kinds.delete(kind);
}

export const isInboxKickRunning = (workspaceId: string): boolean =>
  Boolean(runningKicks.get(workspaceId)?.size);
