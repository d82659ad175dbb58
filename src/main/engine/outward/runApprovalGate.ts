import { mcpBridge } from '#main/connections/index.ts';
import { programRooms } from '#main/contracts/rooms.ts';
import type { RoomScope } from '#main/contracts/agents.ts';
import { createLogger } from '#main/log/index.ts';
import { redactValue } from '#main/runtime/index.ts';
import { isReadOnlySideEffect } from '#shared/schemas/toolContract.ts';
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
  | { outcome: 'approve'; input: ToolArgs; byOwner?: true }
  /** `declined`: by the owner himself. */
  | ({ outcome: 'reject'; error: string } & Pick<
      DispatchFailure,
      'declined' | 'needsStandingApproval' | 'heldBack'
    >);

const reject = (error: string): ApprovalOutcome => ({ outcome: 'reject', error });

/** For this very call, and not by a rule. */
const approvedByOwner = (input: ToolArgs): ApprovalOutcome => ({ outcome: 'approve', input, byOwner: true });

const nobodyPresent = ({ toolName }: ConnectionCall, reason = ''): ApprovalOutcome => ({
  outcome: 'reject',
  error:
    `${reason} "${toolName}" needs the owner's approval, and nobody is present to give it. It was not done. Say so in your answer.`.trimStart(),
  heldBack: true,
});

const notApproved = ({ toolName }: ConnectionCall, answered: boolean): ApprovalOutcome =>
  answered
    ? { outcome: 'reject', error: `Tool call "${toolName}" was rejected by the user.`, declined: true }
    : reject(`"${toolName}" was not done: the user has not answered the question for approval.`);

/** Whether a call may be made now. Asks the owner where nothing else allows it. */
export async function runApprovalGate(request: ApprovalRequest): Promise<ApprovalOutcome> {
  const { call, options, reason } = request;
  const { roomScope } = options;
  if (roomScope) return approveInRoom(request, roomScope);
  if (reason === undefined && isAllowed(call, options)) return { outcome: 'approve', input: call.input };
  if (options.unattended || options.cannotAsk) return nobodyPresent(call, reason);
  const forceConfirm = call.forceConfirm || reason !== undefined;
  const answer = await askForCall({ call, options, reason, forceConfirm });
  return answer.approved ? approvedByOwner(answer.input) : notApproved(call, answer.answered);
}

function isAllowed(
  { connectionId, toolName, qualifiedName, sideEffect, forceConfirm, page }: ConnectionCall,
  { runId, approved, unattended, autoApproveTools, autoApprovedToolNames = [] }: DispatchOptions,
): boolean {
  // Only the owner himself can allow it, and no rule in his place.
  if (forceConfirm) return approved === true && !unattended;
  if (approved === true || isReadOnlySideEffect(sideEffect) || sideEffect === 'internal_write') return true;
  // A reply is written from a stranger's message, and only the model says that it is the one that was reviewed.
  if (runId !== undefined && readRun(runId)?.inputs?.replyContext) return false;
  return (
    page?.isAllowed === true ||
    autoApproveTools === true ||
    autoApprovedToolNames.some((name) => name === toolName || name === qualifiedName) ||
    mcpBridge.isToolAutoApproved(connectionId, toolName)
  );
}

/** In rooms only the owner's decisions about the room count. */
async function approveInRoom(
  { call, options, reason }: ApprovalRequest,
  scope: RoomScope,
): Promise<ApprovalOutcome> {
  const { toolName, connectionId, input } = call;
  const { workspaceId, unattended } = options;
  if (!programRooms.getProgramRoomAccessSet(workspaceId, scope).connectionIds.has(connectionId)) {
    return reject(`"${toolName}" was not run: ${call.connectionName} is not connected to this room.`);
  }
  const forceConfirm = call.forceConfirm || reason !== undefined;
  const authorityFor = (payload: ToolArgs): RoomActionRequest => ({
    workspaceId,
    scope,
    forceConfirm,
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
      recordProgramRoomActionDecision({ ...authorityFor(payload), decision, mode, consume: true });
      return true;
    } catch (err) {
      log.warn({ err, toolName }, 'The decision about an action of a room could not be saved');
      return false;
    }
  };
  const notSaved = () => reject(`"${toolName}" was not run because its room approval could not be saved.`);

  let verdict: RoomActionVerdict;
  try {
    verdict = evaluateProgramRoomActionAuthority(authorityFor(input));
  } catch (err) {
    log.warn({ err, toolName }, 'The authority of a room could not be established');
    return reject(`"${toolName}" was not run because its room approval was invalid.`);
  }
  if (reason === undefined) {
    if (verdict.allowed) return useAuthority(call, authorityFor(input), verdict);
    if (options.approved && !unattended) {
      return save('approved', input) ? approvedByOwner(input) : notSaved();
    }
  }
  const { standingAllowed, basis } = verdict;
  if (unattended)
    return { ...nobodyPresent(call, reason), ...(standingAllowed && { needsStandingApproval: true }) };

  const answer = await askForCall({
    call,
    options,
    reason,
    forceConfirm: forceConfirm || basis === 'forced_confirmation',
    standingAllowed,
  });
  if (!answer.approved) {
    if (answer.answered) save('rejected', input);
    return notApproved(call, answer.answered);
  }
  const isSaved = save(
    'approved',
    answer.input,
    answer.standing && standingAllowed ? 'standing' : 'one_time',
  );
  return isSaved ? approvedByOwner(answer.input) : notSaved();
}

function useAuthority(
  { toolName, input }: ConnectionCall,
  request: RoomActionRequest,
  { oneTimeDecisionId: decisionId }: RoomActionVerdict,
): ApprovalOutcome {
  if (decisionId === undefined) return { outcome: 'approve', input };
  try {
    if (consumeProgramRoomOneTimeApproval({ ...request, decisionId })) return approvedByOwner(input);
    return reject(`"${toolName}" was not run because its one-time room approval has been used already.`);
  } catch (err) {
    log.warn({ err, toolName }, 'The approval of an action of a room could not be claimed');
    return reject(`"${toolName}" was not run because its room approval could not be claimed.`);
  }
}
