/*
 * Decides whether a call on a connection may be made, and asks the owner where nothing else
 * settles it. Outside rooms, what was allowed before is weighed by `decideAct`; in a room, the
 * stored decisions of that room are used and the owner's answers are recorded. Either way the
 * caller gets an approval with the arguments to use, or a rejection with a text for the model. In
 * rooms a one-time approval has to be claimed, or a new one saved, before the call is let through.
 */
import { mcpBridge } from '#main/connections/index.ts';
import type { RoomScope } from '#main/contracts/agents.ts';
import { createLogger } from '#main/log/index.ts';
import { programRooms } from '#main/rooms/directory/index.ts';
import { isAllowedMessage, redactValue } from '#main/runtime/index.ts';
import { decideAct, type Standing } from '#shared/approval/index.ts';
import { readRun } from '../runs.ts';
import { askForCall } from './askForCall.ts';
import type { ConnectionCall, DispatchOptions, ToolArgs } from './connectionCall.ts';
import type { DispatchFailure } from './executeWithRetry.ts';
import {
  consumeProgramRoomOneTimeApproval,
  evaluateProgramRoomActionAuthority,
  recordProgramRoomActionDecision,
  type RoomActionRequest,
  type RoomActionVerdict,
} from './roomActions.ts';

const log = createLogger('connection-dispatch');

export interface ApprovalRequest {
  call: ConnectionCall;
  options: DispatchOptions;
  /** Why the owner is asked again. Then nothing counts that was allowed before. */
  reason?: string | undefined;
}

export type ApprovalOutcome =
  /** With the arguments as the owner has approved them. */
  { outcome: 'approve'; input: ToolArgs; byOwner?: true } | Rejection;

/** `declined`: by the owner himself. */
type Rejection = { outcome: 'reject'; error: string } & Pick<
  DispatchFailure,
  'declined' | 'needsStandingApproval' | 'heldBack'
>;

const reject = (error: string): Rejection => ({ outcome: 'reject', error });

/** For this very call, and not by a rule. */
const approvedByOwner = (input: ToolArgs): ApprovalOutcome => ({ outcome: 'approve', input, byOwner: true });

/**
 * `heldBack` tells this apart from a refusal: nobody has said no. Without a reason the text would
 * begin with a blank, hence the trim.
 */
const nobodyPresent = ({ toolName }: ConnectionCall, reason = ''): ApprovalOutcome => ({
  outcome: 'reject',
  error:
    `${reason} "${toolName}" needs the owner's approval, and nobody is present to give it. It was not done. Say so in your answer.`.trimStart(),
  heldBack: true,
});

export const notApproved = (toolName: string, answered: boolean): Rejection =>
  answered
    ? { outcome: 'reject', error: `Tool call "${toolName}" was rejected by the user.`, declined: true }
    : reject(`"${toolName}" was not done: the user has not answered the question for approval.`);

/** Whether a call may be made now. Asks the owner where nothing else allows it. */
export async function runApprovalGate(request: ApprovalRequest): Promise<ApprovalOutcome> {
  const { call, options, reason } = request;
  if (options.roomScope) return approveInRoom(request, options.roomScope);
  const { sideEffect, act, forceConfirm, input } = call;
  // His yes is looked at again, now that the account is there.
  const isAsked = reason !== undefined || options.earlyApproval !== undefined;
  // When the owner is asked again, earlier permission is left out and asking is forced as well, so
  // no rule can answer in his place.
  const decision = decideAct(
    { ...act, effect: sideEffect, asksEachTime: forceConfirm || isAsked },
    {
      isOwnerHere: true,
      ...options.whoIsThere,
      allowed: isAsked ? undefined : allowedBefore(call, options),
    },
  );
  if (decision.because === 'approved') return approvedByOwner(input);
  if (decision.answer === 'do') return { outcome: 'approve', input };
  if (decision.answer === 'leave') return nobodyPresent(call, reason);
  // The owner may change the arguments while approving, so the ones to use come from the answer
  // and not from `call`.
  const answer = await askForCall({ call, options, reason, decision });
  return answer.approved ? approvedByOwner(answer.input) : notApproved(call.toolName, answer.answered);
}

function allowedBefore(
  { connectionId, toolName, qualifiedName, input, page }: ConnectionCall,
  { runId, approved, autoApproveTools, autoApprovedToolNames = [] }: DispatchOptions,
): Standing['allowed'] {
  // The order matters: a yes to this very call holds even for a reply, while the rules further
  // down are not reached for one. The first match also names how wide the permission is.
  if (approved) return 'this_act';
  // A reply is written from a stranger's message, and only the model says that it is the one that was reviewed.
  if (runId !== undefined && readRun(runId)?.inputs?.replyContext) return undefined;
  if (isAllowedMessage({ runId, toolName: qualifiedName, args: input })) return 'these_people';
  if (autoApproveTools) return 'everything';
  const isAllowed =
    page?.isAllowed === true ||
    autoApprovedToolNames.some((name) => name === toolName || name === qualifiedName) ||
    mcpBridge.isToolAutoApproved(connectionId, toolName);
  return isAllowed ? 'this_kind' : undefined;
}

/** In rooms only the owner's decisions about the room count. */
async function approveInRoom(
  { call, options, reason }: ApprovalRequest,
  scope: RoomScope,
): Promise<ApprovalOutcome> {
  const { toolName, connectionId, input, act } = call;
  const { workspaceId } = options;
  // Checked before any approval, so a grant given earlier does not help once the connection has
  // left the room.
  if (!programRooms.getProgramRoomAccessSet(workspaceId, scope).connectionIds.has(connectionId)) {
    return reject(`"${toolName}" was not run: ${call.connectionName} is not connected to this room.`);
  }
  // Evaluating, saving and claiming all build their request here, because the approval is found by
  // a hash of the payload; redacting in just one of them would give another hash. The payload is a
  // parameter since the owner may have changed the arguments.
  const authorityFor = (payload: ToolArgs): RoomActionRequest => ({
    workspaceId,
    scope,
    act,
    whoIsThere: options.whoIsThere,
    forceConfirm: call.forceConfirm,
    isDoubted: reason !== undefined,
    action: {
      toolName: call.qualifiedName,
      connectionId,
      sideEffect: call.sideEffect,
      // Secrets come in anew with each call, and no hash of them is kept.
      payload: redactValue(payload, options.secrets),
    },
  });
  /** False when the decision could not be kept: then the action must not be done. */
  const save = (
    decision: 'approved' | 'rejected',
    payload: ToolArgs,
    mode: 'one_time' | 'standing' = 'one_time',
  ): boolean => {
    try {
      // `consume` marks a one-time approval as used in the same insert, as the call follows at
      // once. It has no effect on a standing approval or a rejection.
      recordProgramRoomActionDecision({ ...authorityFor(payload), decision, mode, consume: true });
      return true;
    } catch (err) {
      log.warn({ err, toolName }, 'The decision about an action of a room could not be saved');
      return false;
    }
  };
  const saved = (payload: ToolArgs, mode?: 'standing'): ApprovalOutcome =>
    save('approved', payload, mode)
      ? approvedByOwner(payload)
      : reject(`"${toolName}" was not run because its room approval could not be saved.`);

  let verdict: RoomActionVerdict;
  try {
    // This throws when the scope is not accepted, which ends in a rejection and not in a question
    // to the owner.
    verdict = evaluateProgramRoomActionAuthority(authorityFor(input));
  } catch (err) {
    log.warn({ err, toolName }, 'The authority of a room could not be established');
    return reject(`"${toolName}" was not run because its room approval was invalid.`);
  }
  const { decision, standingAllowed } = verdict;
  if (decision.answer === 'do') return useAuthority(call, authorityFor(input), verdict);
  // The yes was given before this gate, so it is recorded here and nobody is asked, even if nobody
  // is there. A reason to ask again sets it aside.
  if (options.approved && reason === undefined) return saved(input);
  if (decision.answer === 'leave')
    return { ...nobodyPresent(call, reason), ...(standingAllowed && { needsStandingApproval: true }) };

  const answer = await askForCall({ call, options, reason, decision, standingAllowed });
  // Both are needed: recording a standing approval for an action that may not have one throws, and
  // the approved call would then be rejected. Without either, the yes counts once.
  if (answer.approved)
    return saved(answer.input, answer.standing && standingAllowed ? 'standing' : undefined);
  // An unanswered question is not stored as a rejection. Whether saving works makes no difference
  // here, as the call is not made anyway.
  if (answer.answered) save('rejected', input);
  return notApproved(call.toolName, answer.answered);
}

function useAuthority(
  { toolName, input }: ConnectionCall,
  request: RoomActionRequest,
  { oneTimeDecisionId: decisionId }: RoomActionVerdict,
): ApprovalOutcome {
  // A standing grant or a harmless action has nothing to use up, and is not reported as the
  // owner's yes to this call.
  if (decisionId === undefined) return { outcome: 'approve', input };
  try {
    // Two calls may both have seen the approval as unspent. The update matches only while it still
    // is, so one of them goes on and the other is rejected.
    if (consumeProgramRoomOneTimeApproval({ ...request, decisionId })) return approvedByOwner(input);
    return reject(`"${toolName}" was not run because its one-time room approval has been used already.`);
  } catch (err) {
    log.warn({ err, toolName }, 'The approval of an action of a room could not be claimed');
    return reject(`"${toolName}" was not run because its room approval could not be claimed.`);
  }
}
