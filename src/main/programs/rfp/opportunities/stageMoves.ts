/** What the owner does with an opportunity. Every change of stage adds one entry to its history. */
import { getDb, timestamp } from '#main/db/index.ts';
import {
  canGoBackToNew,
  RFP_STAGE_TRANSITIONS,
  type RfpBidDecision,
  type RfpStage,
} from '#shared/rfp/index.ts';
import { requireOpportunity, writeOpportunity, type OpportunityRow } from './opportunityRows.ts';

interface Cause {
  /** Where the action came from, such as `room`. */
  origin?: string | undefined;
  reason?: string | undefined;
}

/**
 * In the order in which a bid walks them; setBidDecision relies on it, since one step makes the
 * next one legal.
 */
const BID_PATH = ['evaluating', 'qualified', 'pursuing'] as const;

const mayMove = ({ stage }: OpportunityRow, to: RfpStage) => RFP_STAGE_TRANSITIONS[stage].includes(to);

/**
 * Does not ask whether the move is legal: that is for the callers to settle first, by the
 * transition table or by a condition of their own. The row must carry the current stage and
 * history, because both go into what is written.
 */
function move(row: OpportunityRow, to: RfpStage, { origin, reason }: Cause): OpportunityRow {
  const at = timestamp();
  // Origin and reason are left out of the entry when they are missing or empty, rather than stored
  // as blanks.
  const entry = { from: row.stage, to, at, ...(origin && { origin }), ...(reason && { reason }) };
  const stageHistory = [...(row.stageHistory ?? []), entry];
  return writeOpportunity(row.id, { stage: to, stageUpdatedAt: at, stageHistory });
}

export function transitionStage(id: string, to: RfpStage, cause: Cause = {}): OpportunityRow {
  const row = requireOpportunity(id);
  // Checked before legality, so that a name which is no stage gets its own message. Only own keys
  // count, so an inherited one such as toString is refused too.
  if (!Object.hasOwn(RFP_STAGE_TRANSITIONS, to)) throw new Error(`unknown stage: ${to}`);
  if (!mayMove(row, to)) {
    // An empty list of targets marks a final stage, hence "won → review (legal: none — terminal)".
    const legal = RFP_STAGE_TRANSITIONS[row.stage].join(', ') || 'none — terminal';
    throw new Error(`illegal stage transition ${row.stage} → ${to} (legal: ${legal})`);
  }
  return move(row, to, cause);
}

/** The decision is kept even where no move follows from it. */
export function setBidDecision(id: string, decision: RfpBidDecision, cause: Cause = {}): OpportunityRow {
  const { origin, reason } = cause;
  return getDb().transaction(() => {
    // A decision without a reason clears the reason given for an earlier one.
    let row = writeOpportunity(requireOpportunity(id).id, {
      bidDecision: decision,
      bidDecisionReason: reason ?? null,
      bidDecidedAt: timestamp(),
    });
    if (decision === 'no_bid' && mayMove(row, 'rejected'))
      return move(row, 'rejected', { origin, reason: reason ?? 'no-bid decision' });
    // Steps that are not legal from the present stage are passed over, and row is replaced after
    // each move so that the next step is judged from the new stage. An opportunity partway along
    // the path thus walks only the rest.
    for (const step of decision === 'bid' ? BID_PATH : []) {
      if (mayMove(row, step)) row = move(row, step, { origin, reason: 'bid decision' });
    }
    return row;
  });
}

export function reopenOpportunity(id: string, { origin }: Pick<Cause, 'origin'> = {}): OpportunityRow {
  const row = requireOpportunity(id);
  if (!canGoBackToNew(row.stage)) {
    throw new Error(
      `only an opportunity that is not yet being drafted can go back to New (stage is ${row.stage})`,
    );
  }
  // Decision and stage go back together. The row read before can still serve for the move, as the
  // write between touches neither stage nor history.
  return getDb().transaction(() => {
    writeOpportunity(id, { bidDecision: 'undecided', bidDecisionReason: null, bidDecidedAt: null });
    return move(row, 'discovered', { origin, reason: 'moved back to New' });
  });
}

export function recordOutcome(id: string, outcome: string, cause: Cause = {}): OpportunityRow {
  const { stage } = requireOpportunity(id);
  if (stage !== 'submitted')
    throw new Error(`outcome can only be recorded from submitted (stage is ${stage})`);
  return getDb().transaction(() => {
    const row = writeOpportunity(id, {
      outcome,
      outcomeReason: cause.reason ?? null,
      outcomeAt: timestamp(),
    });
    // Any outcome but won or lost is stored while the stage stays submitted, so another outcome
    // can be recorded afterwards.
    return outcome === 'won' || outcome === 'lost' ? move(row, outcome, cause) : row;
  });
}

export function linkProposalArtifact(
  id: string,
  artifactId: string,
  { origin = 'tailor' }: Pick<Cause, 'origin'> = {},
): OpportunityRow {
  return getDb().transaction(() => {
    const row = writeOpportunity(requireOpportunity(id).id, { proposalArtifactId: artifactId });
    // In other stages only the link changes: replacing the draft while already drafting adds
    // nothing to the history.
    return row.stage === 'pursuing'
      ? move(row, 'drafting', { origin, reason: 'proposal draft created' })
      : row;
  });
}

export function acknowledgeAmendment(id: string): void {
  // The rest of the payload is copied along, since the write replaces it as a whole.
  writeOpportunity(id, { payload: { ...requireOpportunity(id).payload, __amendmentSeenAt: timestamp() } });
}
