import { createHash } from 'node:crypto';
import { and, desc, eq, isNull, type SQL } from 'drizzle-orm';
import { z } from 'zod';
import type { RoomScope } from '#main/contracts/agents.ts';
import { roomAuthority } from '#main/contracts/roomAuthority.ts';
import { getDb, programRoomActionDecisions, programRoomActionGrants, timestamp } from '#main/db/index.ts';
import { generateId } from '#shared/ids.ts';
import { SideEffectTypeSchema, type SideEffectType } from '#shared/schemas/toolContract.ts';
import { stableJson } from '#shared/canonicalJson.ts';

const RoomActionSchema = z.object({
  toolName: z.string().min(1),
  connectionId: z.string().nullish(),
  sideEffect: SideEffectTypeSchema,
  payload: z.unknown().optional(),
});

/** One thing that an agent of a room wants to do: this tool, on this connection, with exactly these arguments. */
export type RoomAction = z.input<typeof RoomActionSchema>;

export interface RoomActionRequest {
  workspaceId: string;
  scope: RoomScope;
  action: RoomAction;
  /** Asks the owner every time. */
  forceConfirm?: boolean | undefined;
}

export interface RoomActionVerdict {
  allowed: boolean;
  basis:
    | 'non_mutating'
    | 'internal_write'
    | 'one_time_approval'
    | 'standing_grant'
    | 'forced_confirmation'
    | 'approval_required';
  payloadRevision: string;
  /** The owner may allow such actions for good. */
  standingAllowed: boolean;
  /** To be consumed before the action is done. */
  oneTimeDecisionId?: string;
}

export type ActionGrant = typeof programRoomActionGrants.$inferSelect;

const STANDING_EFFECTS: ReadonlySet<SideEffectType> = new Set(['external_write', 'external_send']);

/** An approval holds for one revision: whoever changes the arguments has to ask again. */
export function programRoomPayloadRevision(action: RoomAction): string {
  const { toolName, connectionId, sideEffect, payload } = RoomActionSchema.parse(action);
  const text = stableJson({ toolName, connectionId: connectionId ?? '', sideEffect, payload });
  return createHash('sha256').update(text).digest('hex');
}

/** Buttons that a model or a catalog has made cannot lean on what the owner allowed in general. */
export function generatedCardActionRequest(workspaceId: string, requestId: string): boolean {
  const origin = roomAuthority.cardActionOrigin(workspaceId, requestId);
  return origin === 'generator' || origin === 'catalog';
}

function inspect({ workspaceId, scope, action }: RoomActionRequest) {
  const { roomId, requestId, requester } = roomAuthority.validateProgramRoomExecutionScope(
    workspaceId,
    scope,
  );
  const { toolName, connectionId, sideEffect } = RoomActionSchema.parse(action);
  return {
    requester,
    /** The columns that name the action in both tables. */
    named: { workspaceId, roomId, toolName, connectionKey: connectionId ?? '', sideEffect },
    requestId,
    payloadRevision: programRoomPayloadRevision(action),
  };
}

const decisions = programRoomActionDecisions;
const grants = programRoomActionGrants;

function namesAction(
  table: typeof decisions | typeof grants,
  { workspaceId, roomId, toolName, connectionKey, sideEffect }: ReturnType<typeof inspect>['named'],
): SQL | undefined {
  return and(
    eq(table.workspaceId, workspaceId),
    eq(table.roomId, roomId),
    eq(table.toolName, toolName),
    eq(table.connectionKey, connectionKey),
    eq(table.sideEffect, sideEffect),
  );
}

/** The owner's unspent approvals of exactly this action. */
const unspentApproval = ({
  named,
  requestId,
  payloadRevision,
}: ReturnType<typeof inspect>): SQL | undefined =>
  and(
    namesAction(decisions, named),
    eq(decisions.requestId, requestId),
    eq(decisions.payloadRevision, payloadRevision),
    eq(decisions.decision, 'approved'),
    eq(decisions.approvalMode, 'one_time'),
    isNull(decisions.consumedAt),
  );

const mayStand = ({ workspaceId, forceConfirm, action }: RoomActionRequest, requestId: string): boolean =>
  !forceConfirm &&
  STANDING_EFFECTS.has(action.sideEffect) &&
  !generatedCardActionRequest(workspaceId, requestId);

/** Whether the action may be done now. Only reads: a one-time approval still has to be consumed. */
export function evaluateProgramRoomActionAuthority(request: RoomActionRequest): RoomActionVerdict {
  const inspected = inspect(request);
  const { payloadRevision, named, requestId } = inspected;
  const { sideEffect } = named;
  const verdict = (
    allowed: boolean,
    basis: RoomActionVerdict['basis'],
    standingAllowed = false,
  ): RoomActionVerdict => ({ allowed, basis, payloadRevision, standingAllowed });

  switch (sideEffect) {
    case 'none':
    case 'internal_read':
    case 'external_read':
      return verdict(true, 'non_mutating');
    case 'internal_write':
      return verdict(true, 'internal_write');
    case 'external_write':
    case 'external_send':
    case 'financial':
    case 'destructive':
  }

  const standingAllowed = mayStand(request, requestId);
  const approval = getDb()
    .select({ id: decisions.id })
    .from(decisions)
    .where(unspentApproval(inspected))
    .orderBy(desc(decisions.decidedAt))
    .get();
  if (approval) {
    return { ...verdict(true, 'one_time_approval', standingAllowed), oneTimeDecisionId: approval.id };
  }
  if (request.forceConfirm || !STANDING_EFFECTS.has(sideEffect)) return verdict(false, 'forced_confirmation');
  const grant =
    standingAllowed &&
    getDb()
      .select({ id: grants.id })
      .from(grants)
      .where(and(namesAction(grants, named), eq(grants.status, 'active')))
      .get();
  return grant
    ? verdict(true, 'standing_grant', standingAllowed)
    : verdict(false, 'approval_required', standingAllowed);
}

export interface RoomActionDecision extends RoomActionRequest {
  decision: 'approved' | 'rejected';
  /** `standing`: this and every later action of the kind. A rejection only ever counts for this one. */
  mode: 'one_time' | 'standing';
  /** The action is done right away, so that nobody can use the approval again. */
  consume?: boolean | undefined;
}

export function recordProgramRoomActionDecision(request: RoomActionDecision): {
  payloadRevision: string;
  decisionId: string;
} {
  const { decision, consume, forceConfirm } = request;
  const { named, requestId, requester, payloadRevision } = inspect(request);
  const approvalMode = decision === 'rejected' ? 'one_time' : request.mode;
  if (approvalMode === 'standing' && (forceConfirm || !STANDING_EFFECTS.has(named.sideEffect))) {
    throw new Error(`Standing room approval is not allowed for ${named.sideEffect} actions`);
  }
  const now = timestamp();
  const decisionId = generateId();
  const isSpent = consume && decision === 'approved' && approvalMode === 'one_time';
  getDb().transaction((db) => {
    db.insert(decisions)
      .values({
        ...named,
        id: decisionId,
        requestId,
        payloadRevision,
        decision,
        approvalMode,
        decidedByKind: requester.kind,
        decidedByAccountId: requester.accountId,
        decidedAt: now,
        consumedAt: isSpent ? now : null,
      })
      .run();
    if (approvalMode !== 'standing') return;
    const grant = {
      workspaceId: named.workspaceId,
      status: 'active' as const,
      grantedByKind: requester.kind,
      grantedByAccountId: requester.accountId,
      grantedAt: now,
      revokedAt: null,
    };
    db.insert(grants)
      .values({ ...named, ...grant, id: generateId() })
      .onConflictDoUpdate({
        target: [grants.roomId, grants.toolName, grants.connectionKey, grants.sideEffect],
        set: grant,
      })
      .run();
  });
  return { payloadRevision, decisionId };
}

/** True for the one caller that may do the action now. */
export function consumeProgramRoomOneTimeApproval(
  request: RoomActionRequest & { decisionId: string },
): boolean {
  const { changes } = getDb()
    .update(decisions)
    .set({ consumedAt: timestamp() })
    .where(and(eq(decisions.id, request.decisionId), unspentApproval(inspect(request))))
    .run();
  return changes === 1;
}

/** What the room may do without asking. */
export function listProgramRoomActionGrants(workspaceId: string, roomId: string): ActionGrant[] {
  if (!roomAuthority.hasRoom(workspaceId, roomId)) throw new Error('Room not found in this workspace');
  return getDb()
    .select()
    .from(grants)
    .where(and(eq(grants.workspaceId, workspaceId), eq(grants.roomId, roomId), eq(grants.status, 'active')))
    .all();
}

export function revokeProgramRoomActionGrant(workspaceId: string, roomId: string, grantId: string): boolean {
  const { changes } = getDb()
    .update(grants)
    .set({ status: 'revoked', revokedAt: timestamp() })
    .where(
      and(
        eq(grants.id, grantId),
        eq(grants.workspaceId, workspaceId),
        eq(grants.roomId, roomId),
        eq(grants.status, 'active'),
      ),
    )
    .run();
  return changes === 1;
}
