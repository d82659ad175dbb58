/** The run that reads an expense card in place of an agent. */
import { timestamp } from '#main/db/index.ts';
import { readRun } from '#main/engine/index.ts';
import { getProgramFlag } from '#main/lib/index.ts';
import { callLLMAndParse, computeCost, modelForDrafts, withinBudget } from '#main/models/index.ts';
import {
  canonicalRoomResultBinding,
  findRoomRecord,
  persistRoomResolutionBlocker,
} from '#main/rooms/cards/index.ts';
import { quickBooksCompanyOf, selectedRoomQuickBooksBinding } from '#main/rooms/requests/index.ts';
import { waitWhileReconnecting } from '#main/tools/index.ts';
import { EMAIL_INTAKE_PLACEHOLDER_VENDOR } from '#shared/expenses/index.ts';
import { programCardIsLocked, resultStatus, roomInputsOf, type RoomRunInputs } from '#shared/rooms/index.ts';
import { type AgentEvent } from '#shared/schemas/agentEvent.ts';
import { storeAccounts } from '../books/accountCache.ts';
import { isFromPhoto } from '../mail/messages.ts';
import { closeUnposted } from '../posting/closeUnposted.ts';
import { OF_NO_COMPANY } from '../posting/company.ts';
import { isExpenseCard, readCard, writeExpense } from '../posting/expenseCard.ts';
import { shareAnswers, withKnownAnswers } from '../posting/sharedAnswers.ts';
import { ownersFiles } from './ownersFiles.ts';
import { MAX_CORRECTION, proposalSchema } from './prompt.ts';
import { QUICKBOOKS_READS, readFailure, resolveExpense, type Resolution } from './resolveExpense.ts';

const TASK = 'expense_resolver';
const MAX_ANSWER_TOKENS = 2000;
const PRIVATE = 'Closed without posting: you said that this was private. ';
const FROM_PHOTO = 'Read from a photo, so check the amount and date.';
/** What the card's retry button sends. */
const RETRY = /^Retry resolution of saved card /;

/** The run with the expense card that it is about. A button on the card has a task of its own, for an agent. */
function boundExpense(runId: string) {
  // An unknown run is given empty inputs, so it falls out at the check below instead of throwing.
  const run = readRun(runId);
  const inputs = roomInputsOf(run ?? { inputs: {} });
  const { roomProgramId: programId, roomResultUpdate, roomCardAction } = inputs;
  if (!run || !programId || !roomResultUpdate || roomCardAction) return undefined;
  const card = findRoomRecord(run.workspaceId, programId, roomResultUpdate.id)?.result;
  if (!card || !isExpenseCard(card)) return undefined;
  return { run, inputs, card, at: { workspaceId: run.workspaceId, programId, id: roomResultUpdate.id } };
}

/**
 * Needs an expense card, the flag and a chosen QuickBooks connection. Whether that connection is
 * live is left to the run, which can put a blocker on the card.
 */
export function isExpenseResolution(runId: string): boolean {
  const at = boundExpense(runId)?.at;
  return (
    at !== undefined &&
    getProgramFlag(at.workspaceId, 'programs.expenseSingleCallResolver') &&
    selectedRoomQuickBooksBinding(at.workspaceId, at.programId) !== undefined
  );
}

/** What the owner has written on the card counts as a correction. */
function correctionIn(inputs: RoomRunInputs): string | undefined {
  const { expenseCorrection, roomAdmission: asked, roomWorkRole } = inputs;
  // Submitted card answers, requests with a work role and the text of the retry button are no
  // corrections, although they can come in as conversation too.
  const isOwnersReply =
    asked?.kind === 'conversation' && !asked.cardAnswers && !roomWorkRole && !RETRY.test(asked.objective);
  // An explicit expenseCorrection goes before the reply, and either is cut to MAX_CORRECTION.
  return (expenseCorrection ?? (isOwnersReply ? asked.objective : undefined))?.slice(0, MAX_CORRECTION);
}

export interface ExpenseResolution {
  events: AgentEvent[];
  /** Whether the card has a result. */
  published: boolean;
  /** What the room says about it in its conversation. */
  reply?: string;
  error?: string;
  costUsd: number;
}

/** Reads one expense with a single model call. */
export async function runExpenseResolution(runId: string, signal: AbortSignal): Promise<ExpenseResolution> {
  const bound = boundExpense(runId);
  const binding = bound && canonicalRoomResultBinding(bound.at.workspaceId, runId);
  if (!bound || !binding) throw new Error('This item run has no durable room request.');
  const { run, inputs, card, at } = bound;
  const { workspaceId, programId } = at;
  const { expenseCandidate: before } = card;
  // Kept outside propose, so that a reading which fails after the model has answered still reports
  // its cost. It stays 0 if the call throws.
  let costUsd = 0;
  // Refused before anything is read or paid for: a new reading must not change an entry whose
  // import is already prepared.
  if (programCardIsLocked(card.status) || before.action) {
    return {
      events: [],
      published: false,
      costUsd,
      error: 'This expense is already closed or being imported.',
    };
  }

  async function propose(system: string, user: string) {
    // Thrown inside propose, this lands in the catch of resolveExpense, which makes it a blocker
    // or, if it is classified as a budget failure, lets it through to pause the run.
    if (!withinBudget(workspaceId)) throw new Error('the monthly budget is used up; raise it in Settings');
    const model = modelForDrafts(workspaceId, TASK);
    const options = {
      workspaceId,
      runId,
      signal,
      usageType: TASK,
      maxTokens: MAX_ANSWER_TOKENS,
      skipRepair: true,
    };
    const { data, inputTokens, outputTokens } = await callLLMAndParse(
      model,
      system,
      user,
      proposalSchema,
      options,
    );
    costUsd = computeCost(model, inputTokens, outputTokens);
    return data;
  }

  const correction = correctionIn(inputs);
  const connectionId = await liveConnection(workspaceId, programId, signal);
  // Taken before the lists are: a sign-in during the reading must not lend them another company's name.
  const companyId = connectionId ? quickBooksCompanyOf(connectionId) : null;
  // An entry saved under another company has the fields of OF_NO_COMPANY laid over it before the
  // reading, so they are not carried into this company's books.
  const kept =
    before.companyId === companyId ? card : { ...card, expenseCandidate: { ...before, ...OF_NO_COMPANY } };
  const input = connectionId && {
    card: kept,
    connectionId,
    correction,
    files: ownersFiles(at),
    answeredBy: inputs.expenseAnsweredBy,
  };
  const resolution = input ? await resolveExpense(input, propose, readsOf(workspaceId)) : notConnected();
  const { events } = resolution;
  // An aborted run writes neither a result nor a blocker, but still hands back its events and
  // cost.
  if (signal.aborted) return { events, published: false, costUsd };
  // The reading took time, so the card is fetched again. If it was read at revision 4 and a pick
  // has made it 5, the result is dropped rather than written over the pick. No await follows in
  // this function, so nothing can slip in between this check and the write.
  if (resolution.kind === 'blocked' || readCard(at).revision !== card.revision) {
    const { reason, error } =
      resolution.kind === 'blocked'
        ? resolution
        : { reason: 'This expense changed while it was being read', error: undefined };
    persistRoomResolutionBlocker(workspaceId, programId, runId, at.id, events, true, { reason, error });
    return { events, published: false, costUsd, error: reason };
  }

  const { expenseCandidate: entry, isPrivate, ...content } = resolution.publish;
  const reading = {
    runId,
    requestId: binding.requestId,
    acceptedRevision: binding.revision,
    publishedRevision: card.revision + 1,
    at: timestamp(),
  };
  // A private expense is closed here and never reaches writeExpense. The trailing space of PRIVATE
  // is trimmed for the conversation.
  if (isPrivate) {
    closeUnposted(at, card, PRIVATE, reading);
    return { events, published: true, reply: PRIVATE.trim(), costUsd };
  }
  // A later reading starts from the receipt again, and has to know what was put right.
  const values = { ...card.values, ...(correction && { [`correction_${card.revision}`]: correction }) };
  // True only for a vendor that was really read and has no match in the books; the placeholder
  // name of a mail must not become a vendor. False turns into undefined.
  const hasNewVendor = (!entry.vendorRef && entry.vendor !== EMAIL_INTAKE_PLACEHOLDER_VENDOR) || undefined;
  const cautions = isFromPhoto(at.id) ? [FROM_PHOTO] : [];
  // Order matters: the new content overrides the card, and the fields after it are reset whatever
  // either held. The status below is worked out from this merged card.
  const read = { ...kept, ...content, values, draft: '', cautions, reviewed: false };
  const saved = writeExpense(
    at,
    read,
    { ...entry, companyId },
    {
      status: resultStatus(read),
      error: undefined,
      resolutionBlocker: undefined,
      ownerAgentId: card.ownerAgentId ?? run.agentId,
      vendorCreationRequested: hasNewVendor,
      vendorAddedOnApproval: hasNewVendor,
      lastResolution: reading,
    },
  );
  if (isExpenseCard(saved)) {
    const known = withKnownAnswers(at, saved);
    // The same object coming back means that no known answer applied, so a second write is spared.
    if (known !== saved) writeExpense(at, known, {});
    // What the owner has answered in words is read into the card, and only now it is known what it means.
    shareAnswers(at, known);
  }
  return { events, published: true, reply: content.finding, costUsd };
}

async function liveConnection(workspaceId: string, programId: string, signal: AbortSignal) {
  const id = selectedRoomQuickBooksBinding(workspaceId, programId)?.connectionId;
  // Waits while the connection is being renewed. No chosen connection, or any state but live at
  // the end, gives undefined, and the run reports that it is not connected.
  return id && (await waitWhileReconnecting(id, { signal })) === 'live' ? id : undefined;
}

/**
 * Takes the shape of a failed account read, so the card gets the same kind of blocker. With signIn
 * set, readFailure words it as "QuickBooks needs to reconnect: it is not connected."
 */
const notConnected = (): Resolution => ({
  kind: 'blocked',
  reason: 'QuickBooks accounts could not be read',
  events: [
    readFailure('search_accounts', { kind: 'provider_error', signIn: true, text: 'it is not connected.' }),
  ],
});

/** The accounts that the model sees are those that the card's choices are made from. */
const readsOf = (workspaceId: string): typeof QUICKBOOKS_READS => ({
  ...QUICKBOOKS_READS,
  async listAccounts(connectionId) {
    // Looked up before the list is awaited, so the accounts are stored under the company that was
    // connected when the read began.
    const companyId = quickBooksCompanyOf(connectionId);
    const answer = await QUICKBOOKS_READS.listAccounts(connectionId);
    // Only a successful read is stored; after a failed one the accounts stored earlier are left
    // alone.
    if (answer.kind === 'ok') storeAccounts(workspaceId, connectionId, companyId, answer.value);
    return answer;
  },
});
