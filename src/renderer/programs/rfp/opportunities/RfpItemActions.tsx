import { useState } from 'react';
import { WorkItemActions, type WorkItemMenuItem } from '#renderer/cards/WorkItemActions.tsx';
import { ConfirmDialog } from '#renderer/ui/ConfirmDialog.tsx';
import { canGoBackToNew, RFP_STAGE_TRANSITIONS, rfpBucketOf, type RfpBucketId } from '#shared/rfp/index.ts';
import type { Opportunity } from './opportunityWords.ts';
import type { OpportunityActions, ProposalState } from './useOpportunities.ts';

type ActionId = 'pursue' | 'pass' | 'open_proposal' | 'draft' | 'tailor' | 'submitted' | 'won' | 'lost';

const MARK_SUBMITTED = 'Mark as submitted';

/** What cannot be taken back asks first. */
const QUESTIONS = {
  submitted: {
    title: 'Have you submitted this bid?',
    description: (bid: string) =>
      `Tavrin sends nothing to the buyer. It only moves “${bid}” to Submitted, where it stays until you record it as won or lost.`,
    confirmLabel: MARK_SUBMITTED,
  },
  won: {
    title: 'Did you win this bid?',
    description: (bid: string) => `“${bid}” is closed as won. This can’t be changed later.`,
    confirmLabel: 'Record as won',
  },
  lost: {
    title: 'Did you lose this bid?',
    description: (bid: string) => `“${bid}” is closed as lost. This can’t be changed later.`,
    confirmLabel: 'Record as lost',
  },
} as const;

const action = (id: ActionId, label: string, enabled: boolean, primary = false) =>
  ({ id, role: 'typed', label, enabled, primary }) as const;

function rfpItemActions(
  bucket: RfpBucketId | undefined,
  { artifactId, isDrafting }: ProposalState,
  pending: OpportunityActions['pending'],
) {
  if (bucket === 'new')
    return [action('pursue', 'Pursue', !pending.bid, true), action('pass', 'Pass', !pending.bid)];
  if (bucket === 'submitted')
    return [action('won', 'Won', !pending.outcome, true), action('lost', 'Lost', !pending.outcome)];
  if (bucket !== 'inprogress') return [];
  if (artifactId) return [action('open_proposal', 'Open proposal', true, true)];
  if (isDrafting) return [action('draft', 'Drafting…', false, true)];
  return [action('draft', 'Draft for me', !pending.draft, true), action('tailor', 'Tailor', true)];
}

interface RfpItemActionsProps {
  opportunity: Opportunity;
  proposal: ProposalState;
  actions: OpportunityActions;
  /** They lead the menu. */
  menuItems: readonly WorkItemMenuItem[];
}

/** What can be done with an opportunity at its stage. */
export function RfpItemActions({ opportunity, proposal, actions, menuItems }: RfpItemActionsProps) {
  const [isAsking, setAsking] = useState(false);
  const [asked, setAsked] = useState<keyof typeof QUESTIONS>('submitted');
  const { id, stage, title } = opportunity;
  const { pending } = actions;
  const ask = (about: typeof asked) => {
    setAsked(about);
    setAsking(true);
  };
  const effects: Record<ActionId, () => void> = {
    pursue: () => actions.decide(id, 'bid'),
    pass: () => actions.decide(id, 'no_bid'),
    open_proposal: () => actions.openProposal(proposal.artifactId ?? ''),
    draft: () => actions.draft(id),
    tailor: () => actions.tailor(opportunity),
    submitted: () => ask('submitted'),
    won: () => ask('won'),
    lost: () => ask('lost'),
  };
  const buttons = rfpItemActions(rfpBucketOf(stage), proposal, pending);
  const menu = [...menuItems];
  // A bid may have been written elsewhere; with a proposal here, submitting it is what comes next.
  if (RFP_STAGE_TRANSITIONS[stage].includes('submitted') && !proposal.isDrafting) {
    if (proposal.artifactId) buttons.push(action('submitted', MARK_SUBMITTED, !pending.stage));
    else menu.push({ label: MARK_SUBMITTED, onSelect: effects.submitted, disabled: pending.stage });
  }
  if (canGoBackToNew(stage))
    menu.push({ label: 'Back to New', onSelect: () => actions.reopen(id), disabled: pending.reopen });

  return (
    <>
      <WorkItemActions
        actions={buttons.map((one) => ({ ...one, onClick: effects[one.id] }))}
        menuItems={menu}
        about={title}
      />
      <ConfirmDialog
        open={isAsking}
        onOpenChange={setAsking}
        title={QUESTIONS[asked].title}
        description={QUESTIONS[asked].description(title)}
        confirmLabel={QUESTIONS[asked].confirmLabel}
        onConfirm={() => {
          setAsking(false);
          if (asked === 'submitted') actions.markSubmitted(id);
          else actions.recordOutcome(id, asked);
        }}
      />
    </>
  );
}
