/*
 * Asks a room's Gmail source whether it holds mail that no review has seen, and answers with new
 * work, no change or a source error. The newest page is searched first. Only when nothing on it is
 * unreviewed does one remembered older page get a turn, and the list of remembered pages is then
 * handed back updated. The set of reviewed ids is shared by both searches.
 */
import { isSignInFailure } from '#shared/email/signInFailure.ts';
import type { PendingSourcePage, SourceHit } from '#shared/rooms/index.ts';
import { localProgramDefinition } from '../../definitions/programs.ts';
import { reviewedIds } from '../../reviews/sessionRows.ts';
import { findAccount, isUsable } from '../../setup/accounts.ts';
import { getProgramSourceBinding } from '../../setup/sources.ts';
import { failureLine, onePerThread, searchQueryFor, searchSource, UnusablePageError } from './gmailSearch.ts';
import { INBOX_UNAVAILABLE } from './policy.ts';
import { searchesGmail } from './scope.ts';

const PROBE_PAGE_SIZE = 20;

export type ProbeOutcome =
  | {
      kind: 'new_work';
      hits: SourceHit[];
      since: string | undefined;
      nextCursor: string | null;
      fromPending: boolean;
      /** Even the oldest mail of the page is new, so there may be more behind it. */
      fillsPage: boolean;
    }
  | { kind: 'no_change'; pendingPages: PendingSourcePage[] }
  | { kind: 'source_error'; reason: string };

const sourceError = (reason: string): ProbeOutcome => ({ kind: 'source_error', reason });

function errorOutcome(error: unknown, connectionId: string): ProbeOutcome {
  if (error instanceof UnusablePageError) return sourceError(error.message);
  // The account is looked up again after the failure, so one that has become unusable is reported
  // as such even when the error text does not mention sign-in.
  return isSignInFailure(failureLine(error)) || !isUsable(findAccount(connectionId))
    ? sourceError(INBOX_UNAVAILABLE)
    : sourceError('The inbox search did not respond.');
}

/** Whether unread mail waits that no review has seen: two searches at most, and no model. Never throws. */
export async function probeRoomBackgroundOpportunity(
  workspaceId: string,
  programId: string,
  input: { since?: string | undefined; pendingPages?: readonly PendingSourcePage[] } = {},
): Promise<ProbeOutcome> {
  const program = localProgramDefinition(workspaceId, programId);
  const contract = program?.workContract;
  const adapter = contract?.sourceAdapter;
  if (!adapter || !searchesGmail(program)) return sourceError('This room has no background source probe.');
  const binding = getProgramSourceBinding(workspaceId, programId, contract.sourceKey);
  if (!binding?.verifiedAt) return sourceError('The inbox connection is not verified.');

  // Filled when the first thread is tested and kept for the second search; a page without threads
  // never loads it.
  let reviewed: ReturnType<typeof reviewedIds> | undefined;
  const look = async (since: string | undefined, cursor?: string) => {
    const query = searchQueryFor('bounded', since);
    const page = await searchSource(binding.connectionId, adapter, { query, size: PROBE_PAGE_SIZE, cursor });
    const threads = onePerThread(page.hits);
    const hits = threads.filter(
      ({ messageId }) => !(reviewed ??= reviewedIds(workspaceId, programId)).has(messageId),
    );
    // fillsPage compares the last objects of both lists: with threads a, b, c and only b reviewed
    // it is true, with c reviewed it is false. Two empty lists also give true, but a result
    // without hits is never returned to the caller.
    return {
      kind: 'new_work' as const,
      hits,
      since,
      nextCursor: page.nextCursor,
      fromPending: cursor !== undefined,
      fillsPage: hits.at(-1) === threads.at(-1),
    };
  };

  try {
    const fresh = await look(input.since);
    if (fresh.hits.length > 0) return fresh;
  } catch (error) {
    return errorOutcome(error, binding.connectionId);
  }
  const [pending, ...others] = input.pendingPages ?? [];
  // Page tokens expire. The mailbox has just answered, so a page that fails is given up.
  const older = pending && (await look(pending.since, pending.cursor).catch(() => undefined));
  if (older?.hits.length) return older;
  // A page without news makes way for its successor at the end of the list, so the others get
  // their turn: A, B becomes B, A2. A page that failed or was the last one drops out.
  const movedOn = older?.nextCursor ? [{ ...pending, cursor: older.nextCursor }] : [];
  return { kind: 'no_change', pendingPages: [...others, ...movedOn] };
}
