/*
 * Works out why a run left its card unresolved and stores that reason on the card. The run's tool
 * results are searched first, then a cause that passes by itself, then the card's own gaps; a
 * missing publication is the last resort. The stored blocker is then judged again as a possible
 * fault of the room itself, which may be raised as an app problem. A temporary cause also puts the
 * card's work on hold until it ends.
 */
import { bareMcpToolName, mcpBridge, parseConnectionId, templateFor } from '#main/connections/index.ts';
import { timestamp } from '#main/db/index.ts';
import { hasCauseEnded, holdWork, releaseWork, type NewHold, type Work } from '#main/lib/index.ts';
import { expenseVendorCreationRequested } from '#shared/expenses/index.ts';
import { endOf } from '#shared/heldWork.ts';
import { roomResolutionBlockerSchema, type RoomResolutionBlocker } from '#shared/rooms/cardParts.ts';
import { unansweredQuestions } from '#shared/rooms/draftIssues.ts';
import { programCardIsLocked, type RoomResult } from '#shared/rooms/roomResult.ts';
import type { AgentEvent, AgentEventOf } from '#shared/schemas/agentEvent.ts';
import { roomRow } from '../../definitions/roomBinding.ts';
import { causeOfFailedRun } from '../../jobs/budget/budgetHolds.ts';
import { connectedAccountId, selectedRoomQuickBooksBinding } from '../../requests/caseQueue.ts';
import { connectionRow } from '../replies/sourceConnection.ts';
import { changeRoomRecord, getRoomRecord } from '../store/records.ts';
import { raiseRoomAppProblem } from './appProblems.ts';
import { classifyWorkCard } from './classifyWorkCard.ts';
import { appCardRuleEnforced, logWorkCardVerdict, roomConnectionsForVerdict } from './verdicts.ts';

type ToolResult = AgentEventOf<'tool_result'>;

const MAX_DETAIL = 500;
const CREATE_VENDOR = 'create_vendor';

/**
 * Matches anywhere in the name, so a tool name with a connection prefix is recognised too.
 */
const QUICKBOOKS_WRITE = /create_vendor|create_purchase/;
const BAD_RESPONSE = /schema|parse|unexpected response|zod/i;
/**
 * The status codes count only as words of their own: "401" and "403" match, "4010" does not.
 */
const LOST_CONNECTION = /not connected to this room|expired|invalid token|reconnect|\b40[13]\b/i;
const MISSING_TOOL =
  /\benable .* tool|tool .* (?:disabled|unavailable|not found)|matched zero available tools/i;
const PASSING_FAULT = /timed out|timeout|temporarily unavailable|rate limit/i;

/**
 * `JSON.stringify` gives undefined for an undefined output, hence the fallback to an empty text.
 */
const outputText = ({ output }: ToolResult): string =>
  typeof output === 'string' ? output : (JSON.stringify(output) ?? '');

const blocker = (
  kind: RoomResolutionBlocker['kind'],
  explanation: string,
  nextAction: string,
  toolName?: string,
): RoomResolutionBlocker => ({ kind, explanation, nextAction, ...(toolName && { toolName }) });

interface Failure {
  /** The run's own, in plain words. */
  reason?: string | undefined;
  /** What the card waits for, and then goes on by itself. */
  heldBy?: NewHold | undefined;
}

/**
 * Holding and freeing must name the work alike, or a hold on the card would not be released.
 */
const workOf = (cardId: string): Work => ({ kind: 'room_card', workId: cardId });
export const freeCard = (cardId: string): void => releaseWork(workOf(cardId));

/** Only a room that reads its receipts by itself takes a card up again. */
function causeToWait(
  workspaceId: string,
  programId: string,
  runId: string,
  card: RoomResult,
  error: unknown,
) {
  const room = card.expenseCandidate && roomRow(workspaceId, programId);
  const cause = room?.queueProcessingEnabled ? causeOfFailedRun(room, runId, error) : undefined;
  const hold = cause && { ...cause, causeId: cause.causeId ?? '', since: timestamp(), workspaceId };
  // A cause that is already over gives no hold, since there is nothing left to wait for.
  return hold && !hasCauseEnded({ ...workOf(runId), ...hold }) ? hold : undefined;
}

/** What kept a run from resolving its card, if anything did. */
export function classifyRoomResolutionBlocker(
  events: readonly AgentEvent[],
  missingPublication: boolean,
  card: RoomResult,
  workspaceId: string,
  programId: string,
  { reason, heldBy }: Failure = {},
): RoomResolutionBlocker | undefined {
  // The order matters: a write that may have gone through must not be hidden behind advice to
  // retry, and what a tool reported outranks what the card merely lacks.
  const results = events.filter((event) => event.type === 'tool_result');
  const found =
    writeBlocker(results) ??
    failureBlocker(results) ??
    (heldBy &&
      blocker('transient_read', reason ?? heldBy.reason, `It is read by itself ${endOf(heldBy)}.`)) ??
    cardBlocker(card, workspaceId, programId);
  if (found || !missingPublication) return found;
  return {
    ...blocker(
      'implementation',
      reason ?? 'The attempt ended without a verified card publication.',
      'Retry resolution on this card.',
    ),
    retryRequired: true,
  };
}

/**
 * An error leaves open whether QuickBooks took the write, so it outranks any refusal, even a later
 * one. Of several refusals the last one counts.
 */
function writeBlocker(results: readonly ToolResult[]): RoomResolutionBlocker | undefined {
  const writes = results.filter(({ tool }) => QUICKBOOKS_WRITE.test(tool));
  const failed = writes.find(({ outcome }) => outcome === 'error');
  if (failed) {
    return blocker(
      'unconfirmed_external_write',
      'A QuickBooks write failed without a confirmed provider outcome.',
      'Check QuickBooks for the vendor or purchase before any new write.',
      failed.tool,
    );
  }
  const refused = writes.findLast(({ outcome }) => outcome === 'denied' || outcome === 'rejected');
  return (
    refused &&
    blocker(
      'owner_input',
      'The QuickBooks write was not approved or was rejected.',
      'Review the vendor request on this card.',
      refused.tool,
    )
  );
}

/**
 * The last failure decides, as earlier ones may have been overcome. An error that fits no pattern
 * gives undefined, so the caller goes on to the hold and the card.
 */
function failureBlocker(results: readonly ToolResult[]): RoomResolutionBlocker | undefined {
  const failures = results.filter(({ outcome }) => outcome === 'error');
  const last = failures.at(-1);
  if (!last) return undefined;
  const { tool } = last;
  // Cut before the patterns are tried, so words after the first 500 characters do not count. Only
  // the search for an earlier bad response reads the full text.
  const detail = outputText(last).slice(0, MAX_DETAIL);
  const badResponse = (text: string) =>
    blocker(
      'implementation',
      text.slice(0, MAX_DETAIL),
      'Retry after the integration response is fixed.',
      tool,
    );

  // A tool is taken from a run after it has failed; the first failure says why.
  const cause =
    /disabled for this run/i.test(detail) &&
    failures.find((failure) => failure.tool === tool && BAD_RESPONSE.test(outputText(failure)));
  if (cause) return badResponse(outputText(cause));
  // The first pattern that fits wins. "Please reconnect QuickBooks." is a lost connection, and
  // "Timeout: could not parse response" is a passing fault although it also fits `BAD_RESPONSE`.
  if (LOST_CONNECTION.test(detail)) {
    return blocker('connection', detail, `Reconnect or select ${serviceOf(tool)} for this room.`, tool);
  }
  if (MISSING_TOOL.test(detail)) {
    const name = bareMcpToolName(tool) || 'integration';
    return blocker('capability', detail, `Enable the required ${name} capability for this room.`, tool);
  }
  if (PASSING_FAULT.test(detail)) {
    return blocker('transient_read', detail, 'Retry resolution after the connection responds.', tool);
  }
  return BAD_RESPONSE.test(detail) ? badResponse(detail) : undefined;
}

/** An owner whose Gmail has expired must not be sent to QuickBooks. */
function serviceOf(tool: string): string {
  // Falls back to QuickBooks when the name holds no connection id or no template is known for it.
  const connectionId = parseConnectionId(tool);
  return (connectionId && templateFor(connectionId)?.name) || 'QuickBooks';
}

function cardBlocker(
  card: RoomResult,
  workspaceId: string,
  programId: string,
): RoomResolutionBlocker | undefined {
  // An open question comes before a missing vendor, because the card cannot advance without the
  // answer.
  if (unansweredQuestions(card).length > 0) {
    return blocker(
      'owner_input',
      'The room needs one specific answer before this card can advance.',
      'Answer the open question on this card.',
    );
  }
  // A vendor that is to be added on approval is not lacking.
  const lacksVendor =
    card.expenseCandidate && !card.expenseCandidate.vendorRef && !card.vendorAddedOnApproval;
  if (!lacksVendor || !expenseVendorCreationRequested(card)) return undefined;
  // With the tool on offer another attempt can succeed; without it the owner has to enable it
  // first.
  return offersCreateVendor(workspaceId, programId)
    ? blocker(
        'implementation',
        'The requested QuickBooks vendor record was not resolved.',
        'Retry vendor resolution with the lead agent.',
        CREATE_VENDOR,
      )
    : blocker(
        'capability',
        'QuickBooks create_vendor is unavailable for this room.',
        'Enable create_vendor on the selected QuickBooks connection.',
        CREATE_VENDOR,
      );
}

function offersCreateVendor(workspaceId: string, programId: string): boolean {
  const id = connectedAccountId(workspaceId, programId);
  const connection = id && connectionRow(id);
  // A tool that was switched off for the connection counts as missing, whatever the bridge lists.
  if (!connection || connection.disabledTools?.includes(CREATE_VENDOR)) return false;
  return mcpBridge
    .getToolsForConnection(connection.id)
    .some(({ name }) => bareMcpToolName(name, connection.id) === CREATE_VENDOR);
}

/** At the end of a run about a card: stores on the card what still blocks it. */
export function persistRoomResolutionBlocker(
  workspaceId: string,
  programId: string,
  runId: string,
  cardId: string,
  events: readonly AgentEvent[],
  missingPublication: boolean,
  { reason, error }: { reason?: string; error?: unknown } = {},
): void {
  const { result: card } = getRoomRecord(workspaceId, programId, cardId);
  // A card that was closed meanwhile needs nothing, and one that is being sent must stay at its revision.
  if (programCardIsLocked(card.status)) return;
  const expense = card.expenseCandidate;
  // A card without an expense has nothing to match. An expense needs its vendor, category and
  // source account, all three.
  const isMatched = !expense || (expense.vendorRef && expense.categoryAccountRef && expense.sourceAccountRef);
  // The run did its work, so nothing is classified or written.
  if (!missingPublication && card.missing.length === 0 && isMatched) return;

  // The reading has said itself what was in its way.
  if (card.resolutionBlocker?.runId === runId && reason === undefined) return;
  const heldBy = error ? causeToWait(workspaceId, programId, runId, card, error) : undefined;
  const failure = { reason, heldBy };
  const found = classifyRoomResolutionBlocker(
    events,
    missingPublication,
    card,
    workspaceId,
    programId,
    failure,
  );
  if (!found) return;
  // Only a passing fault may resume by itself. If a doubtful write or a lost connection was found
  // instead, the card waits for the owner even though a cause to wait exists.
  if (heldBy && found.kind === 'transient_read') holdWork(workspaceId, workOf(cardId), heldBy);
  // A reading names its tools bare, which tells neither the owner nor the card whose sign-in is wanted.
  const isOfBooks = expense && found.kind === 'connection' && !parseConnectionId(found.toolName ?? '');
  const connectionId = isOfBooks && selectedRoomQuickBooksBinding(workspaceId, programId)?.connectionId;
  // The source revision records which state of the source the blocker belongs to: a card whose
  // source has changed since is not resumed.
  const resolutionBlocker = roomResolutionBlockerSchema.parse({
    ...found,
    ...(connectionId && { connectionId }),
    runId,
    sourceRevision: card.sourceRevision,
  });
  // Guarded by the revision read at the start, while the blocker is put on the card as handed to
  // the callback, so its other fields stay.
  changeRoomRecord(workspaceId, programId, cardId, card.revision, (now) => ({ ...now, resolutionBlocker }), {
    sourceRunId: runId,
  });

  // Judged from the stored form of the blocker, which may carry the connection id added above.
  const verdict = classifyWorkCard({
    blocker: resolutionBlocker,
    boundCard: { id: cardId, title: card.title },
    connections: roomConnectionsForVerdict(workspaceId, programId),
  });
  const enforced = verdict.aboutTheApp && appCardRuleEnforced(workspaceId);
  // The verdict is logged even when the rule is not enforced; only an enforced one raises a
  // problem.
  logWorkCardVerdict({ workspaceId, programId, path: 'blocked_run', verdict, cardId, runId, enforced });
  if (enforced) raiseRoomAppProblem(workspaceId, programId, verdict, { detail: found.explanation, cardId });
}
