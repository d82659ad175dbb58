import { createHash } from 'node:crypto';
import { and, desc, eq, isNull, type SQL } from 'drizzle-orm';
import { z } from 'zod';
import type { RoomScope } from '#main/contracts/agents.ts';
import { getDb, programRoomActionDecisions, programRoomActionGrants, timestamp } from '#main/db/index.ts';
import { roomAuthority } from '#main/rooms/directory/index.ts';
import {
  decideAct,
  type ActFacts,
  type ActDecision,
  type ActReason,
  type Standing,
} from '#shared/approval/index.ts';
import { generateId } from '#shared/ids.ts';
import { SideEffectTypeSchema } from '#shared/schemas/toolContract.ts';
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
  /** He is asked once more about something that he may have allowed: then that does not count. */
  isDoubted?: boolean | undefined;
  act?: ActFacts;
  /** Left out, the owner is. */
  whoIsThere?: Pick<Standing, 'isOwnerHere' | 'canAsk' | 'hasOutsideText'> | undefined;
}

export interface RoomActionVerdict {
  allowed: boolean;
  basis:
    | 'non_mutating'
    | 'internal_write'
    | 'to_the_owner'
    | 'one_time_approval'
    | 'standing_grant'
    | 'forced_confirmation'
    | 'approval_required';
  payloadRevision: string;
  /** The owner may allow such actions for good. */
  standingAllowed: boolean;
  decision: ActDecision;
  /** To be consumed before the action is done. */
  oneTimeDecisionId?: string;
}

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

const inRoom = (
  { action, act, forceConfirm, isDoubted }: RoomActionRequest,
  standing?: Partial<Standing>,
): ActDecision =>
  decideAct(
    { ...act, effect: action.sideEffect, asksEachTime: forceConfirm || isDoubted },
    { isOwnerHere: true, ...standing, isInRoom: true },
  );

const BASES: Partial<Record<ActReason, RoomActionVerdict['basis']>> = {
  approved: 'one_time_approval',
  allowed_before: 'standing_grant',
  to_the_owner: 'to_the_owner',
  each_time: 'forced_confirmation',
};

/** Whether the action may be done now. Only reads: a one-time approval still has to be consumed. */
export function evaluateProgramRoomActionAuthority(request: RoomActionRequest): RoomActionVerdict {
  const { workspaceId, whoIsThere, action, isDoubted } = request;
  const inspected = inspect(request);
  const { payloadRevision, named, requestId } = inspected;
  const unasked = inRoom(request, whoIsThere);
  if (unasked.because === 'harmless') {
    const basis = action.sideEffect === 'internal_write' ? 'internal_write' : 'non_mutating';
    return { allowed: true, basis, payloadRevision, standingAllowed: false, decision: unasked };
  }

  const isGenerated = generatedCardActionRequest(workspaceId, requestId);
  const approval = isDoubted
    ? undefined
    : getDb()
        .select({ id: decisions.id })
        .from(decisions)
        .where(unspentApproval(inspected))
        .orderBy(desc(decisions.decidedAt))
        .get();
  const grant =
    !isGenerated &&
    getDb()
      .select({ id: grants.id })
      .from(grants)
      .where(and(namesAction(grants, named), eq(grants.status, 'active')))
      .get();
  const allowed = approval ? 'this_act' : grant ? 'this_kind' : undefined;
  const decision = inRoom(request, { ...whoIsThere, allowed });
  return {
    allowed: decision.answer === 'do',
    basis: BASES[decision.because] ?? 'approval_required',
    payloadRevision,
    standingAllowed: decision.mayStand && !isGenerated,
    decision,
    ...(approval && { oneTimeDecisionId: approval.id }),
  };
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
  const { decision, consume } = request;
  const { named, requestId, requester, payloadRevision } = inspect(request);
  const approvalMode = decision === 'rejected' ? 'one_time' : request.mode;
  if (approvalMode === 'standing' && !inRoom(request).mayStand) {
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
