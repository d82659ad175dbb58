/** Reads one expense: the lists, one model call, and a look for the same purchase in the books. */
import { classifyNonTerminalFailure } from '#main/engine/index.ts';
import { generateId } from '#shared/ids.ts';
import type { AgentEvent } from '#shared/schemas/agentEvent.ts';
import { quickBooksSaid } from '../books/answers.ts';
import { duplicateFlag, DUPLICATES_UNCHECKED } from '../books/duplicates.ts';
import { findPurchasesNear, listAccounts, listVendors, type QuickBooksReadFailure } from '../books/reads.ts';
import { checkProposal, type CheckedProposal } from './checkProposal.ts';
import { buildResolverPrompt, type Proposal, type ResolverInput } from './prompt.ts';

/**
 * Both kinds carry the events gathered so far, so the caller can record them however the reading
 * ended. Only a failed model call fills in error; a failed QuickBooks read gives its reason and a
 * last event instead.
 */
export type Resolution =
  | { kind: 'blocked'; events: AgentEvent[]; reason: string; error?: unknown }
  | { kind: 'proposal'; events: AgentEvent[]; publish: CheckedProposal };

export const QUICKBOOKS_READS = { listAccounts, listVendors, findPurchasesNear };

const toolResult = (tool: string, outcome: 'ok' | 'error', output: string | null = null): AgentEvent => ({
  type: 'tool_result',
  id: generateId(),
  tool,
  outcome,
  output,
  durationMs: 0,
});

/** The room's blocker rules go by "reconnect" and "unexpected response". */
export function readFailure(tool: string, answer: QuickBooksReadFailure): AgentEvent {
  const { text } = answer;
  if (answer.kind === 'transport_error') return toolResult(tool, 'error', text);
  // Transport errors have kept their own text above. Whatever is neither that nor a provider error
  // gets the "unexpected response" wording.
  if (answer.kind !== 'provider_error')
    return toolResult(tool, 'error', `QuickBooks returned an unexpected response: ${text}`);
  return toolResult(
    tool,
    'error',
    answer.signIn ? `QuickBooks needs to reconnect: ${text}` : `QuickBooks returned an error: ${text}`,
  );
}

export async function resolveExpense(
  input: ResolverInput,
  propose: (system: string, user: string) => Promise<Proposal>,
  quickBooks = QUICKBOOKS_READS,
): Promise<Resolution> {
  const { card, connectionId } = input;
  const events: AgentEvent[] = [];
  // Appends the failed read after the ones that succeeded, so the last event names the tool that
  // stopped the reading. The copy leaves the events array itself as it was.
  const blocked = (tool: string, failure: QuickBooksReadFailure, reason: string): Resolution => ({
    kind: 'blocked',
    events: [...events, readFailure(tool, failure)],
    reason,
  });

  const accounts = await quickBooks.listAccounts(connectionId);
  if (accounts.kind !== 'ok')
    return blocked('search_accounts', accounts, 'QuickBooks accounts could not be read');
  events.push(toolResult('search_accounts', 'ok'));
  const vendors = await quickBooks.listVendors(connectionId);
  if (vendors.kind !== 'ok')
    return blocked('search_vendors', vendors, 'QuickBooks vendors could not be read');
  events.push(toolResult('search_vendors', 'ok'));

  // The prompt and checkProposal get this same object, so the answer is checked with the very
  // lists that the prompt was built from.
  const inputs = { ...input, accounts: accounts.value, vendors: vendors.value };
  const { system, user } = buildResolverPrompt(inputs);
  let proposal;
  try {
    proposal = await propose(system, user);
  } catch (error) {
    // The engine pauses the run until the room's budget allows it.
    if (classifyNonTerminalFailure(error, '') === 'budget') throw error;
    // The detail is cut to 200 characters, and an empty one leaves out the parentheses as well.
    const message = quickBooksSaid(error).slice(0, 200);
    const reason = `The receipt could not be read just now${message && ` (${message})`}`;
    return { kind: 'blocked', events, reason, error };
  }

  const publish = checkProposal(proposal, inputs);
  const entry = publish.expenseCandidate;
  const { amount, transactionDate: date } = entry;
  // The search needs both an amount and a date. Amount is compared with null, so a zero would
  // still be looked up. An entry that already has a duplicateReview is not searched for again.
  if (amount === null || !date || card.expenseCandidate?.duplicateReview)
    return { kind: 'proposal', events, publish };

  const near = await quickBooks.findPurchasesNear(connectionId, { amount, date });
  // A failed search blocks the whole reading: the proposal is dropped, although the model call is
  // already paid for.
  if (near.kind !== 'ok') return blocked('search_purchases', near, DUPLICATES_UNCHECKED);
  events.push(toolResult('search_purchases', 'ok'));
  // The entry is the object inside publish, so changing it in place is what puts the flag into the
  // returned proposal.
  Object.assign(entry, duplicateFlag(near.value, entry));
  return { kind: 'proposal', events, publish };
}
