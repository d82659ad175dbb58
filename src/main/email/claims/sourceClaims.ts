/** Who owns a message, so that no two rooms work on it and Tavrin's own mail is never taken for new work. */
import { and, eq, inArray, type SQL } from 'drizzle-orm';
import { programDirectory } from '#main/contracts/programDirectory.ts';
import { getDb, programSourceClaims as claims, timestamp } from '#main/db/index.ts';
import { generateId } from '#shared/ids.ts';

export type SourceClaim = typeof claims.$inferSelect;
export type ClaimOwner = { kind: 'program'; programId: string } | { kind: 'tavrin_outbound' };

export interface ClaimInput {
  workspaceId: string;
  account: string;
  /** Gmail's id, not the Message-ID header. */
  messageId: string;
  threadId?: string | null;
  owner: ClaimOwner;
  origin: SourceClaim['origin'];
}

export const normalizeAccount = (account: string): string => account.trim().toLowerCase();

const claimsWhere = (workspaceId: string, account: string | undefined, condition: SQL) =>
  getDb()
    .select()
    .from(claims)
    .where(
      and(
        eq(claims.workspaceId, workspaceId),
        eq(claims.sourceKind, 'gmail'),
        condition,
        account ? eq(claims.account, normalizeAccount(account)) : undefined,
      ),
    );

/** Without an account it finds the claim in any mailbox of the workspace. */
export const findClaim = (
  workspaceId: string,
  { messageId, account }: { messageId: string; account?: string },
): SourceClaim | undefined => claimsWhere(workspaceId, account, eq(claims.messageId, messageId)).get();

/** Answers the claim that holds. The first one wins for good, so its owner may be another. */
export function claimSourceItem({
  workspaceId,
  messageId,
  owner,
  origin,
  ...input
}: ClaimInput): SourceClaim {
  const account = normalizeAccount(input.account);
  if (!workspaceId || !account || !messageId) {
    throw new Error('A claim needs a workspace, a mailbox and a message id');
  }
  if (owner.kind === 'program' && !owner.programId) throw new Error('A room claim needs a program id');
  const threadId = input.threadId || null;

  const earlier = findClaim(workspaceId, { messageId, account });
  if (earlier) {
    if (earlier.threadId || !threadId) return earlier;
    getDb().update(claims).set({ threadId }).where(eq(claims.id, earlier.id)).run();
    return { ...earlier, threadId };
  }
  const claim: SourceClaim = {
    id: generateId(),
    workspaceId,
    sourceKind: 'gmail',
    account,
    messageId,
    threadId,
    ownerKind: owner.kind,
    programId: owner.kind === 'program' ? owner.programId : null,
    origin,
    createdAt: timestamp(),
  };
  getDb().insert(claims).values(claim).run();
  return claim;
}

/** Call it after a delivery, in the transaction that stores its receipt. */
export const recordSourceClaim = (input: ClaimInput): void => void claimSourceItem(input);

export const ownedByLiveOtherRoom = (workspaceId: string, claim: SourceClaim, programId: string): boolean =>
  claim.ownerKind === 'program' &&
  claim.programId !== null &&
  claim.programId !== programId &&
  programDirectory.hasProgram(workspaceId, claim.programId);

export interface ClaimQuery {
  /** The room that asks. */
  programId: string;
  messageIds: readonly (string | null | undefined)[];
  threadIds: readonly (string | null | undefined)[];
  account?: string;
}

/** What forbids a room to take a message. Tavrin's own mail blocks only itself, a room its whole thread. */
export function blockingClaim(workspaceId: string, query: ClaimQuery): SourceClaim | undefined {
  // One lookup for each index, sorted here: given an OR or an order, SQLite reads the whole workspace.
  const oldestFirst = (
    column: typeof claims.messageId | typeof claims.threadId,
    ids: ClaimQuery['messageIds'],
  ) => {
    const asked = [...new Set(ids.flatMap((id) => id || []))];
    if (asked.length === 0) return [];
    return claimsWhere(workspaceId, query.account, inArray(column, asked))
      .all()
      .toSorted((a, b) => Date.parse(a.createdAt) - Date.parse(b.createdAt));
  };
  const isOfOtherRoom = (claim: SourceClaim) => ownedByLiveOtherRoom(workspaceId, claim, query.programId);
  const onMessages = oldestFirst(claims.messageId, query.messageIds);
  return (
    onMessages.find(({ ownerKind }) => ownerKind === 'tavrin_outbound') ??
    onMessages.find(isOfOtherRoom) ??
    oldestFirst(claims.threadId, query.threadIds).find(isOfOtherRoom)
  );
}

export interface RoomIntake extends Omit<ClaimInput, 'owner'> {
  programId: string;
  /** The owner gave the message to this room, so no claim stands in the way. */
  isHandedOver?: boolean;
}

/** Asks the claims, claims the message for a room and stores it, all in one transaction or not at all. */
export function takeForRoom<Stored>(
  { programId, isHandedOver, ...message }: RoomIntake,
  store: () => Stored,
): { stored: Stored } | { blockedBy: SourceClaim } {
  const { workspaceId, account, messageId, threadId } = message;
  return getDb().transaction(() => {
    const query = { programId, account, messageIds: [messageId], threadIds: [threadId] };
    const blockedBy = isHandedOver ? undefined : blockingClaim(workspaceId, query);
    if (blockedBy) return { blockedBy };
    claimSourceItem({ ...message, owner: { kind: 'program', programId } });
    return { stored: store() };
  });
}

/** It is empty for Tavrin's own mail. */
export const claimOwnerName = (workspaceId: string, { programId }: SourceClaim): string =>
  programId ? programDirectory.roomName(workspaceId, programId) || programId : '';

/** Tells a room's agent that it reached a claimed message. */
export function claimRefusal(workspaceId: string, claim: SourceClaim): string {
  const room = claimOwnerName(workspaceId, claim);
  return room
    ? `This message belongs to the ${room} room; leave it there. Do not publish a card for it, and move on to the next message.`
    : 'Tavrin sent this message itself, so it is not new work. Leave it and move on to the next message.';
}

/** When a room goes. What Tavrin sent for it stays Tavrin's own. */
export function releaseProgramClaims(workspaceId: string, programId: string): void {
  getDb()
    .delete(claims)
    .where(and(eq(claims.workspaceId, workspaceId), eq(claims.programId, programId)))
    .run();
}
