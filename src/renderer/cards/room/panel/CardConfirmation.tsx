/*
 * Asks the owner to confirm one act on a card and runs it. questionOf turns the kind of
 * confirmation into the dialog's texts, its details and an act function; CardConfirmation shows
 * them and closes once act reports success. The confirmation keeps the card as it was when the
 * question was opened, while the panel's edits hold the current one, and a difference in revision
 * blocks the button. Facts and ToolCall lay out the exact values that the act concerns.
 */
import type { ComponentProps } from 'react';
import { ToldSince } from '#renderer/chat/panels/ToldSince.tsx';
import { WrittenEarlier } from '#renderer/chat/panels/WrittenEarlier.tsx';
import { ConfirmDialog } from '#renderer/ui/ConfirmDialog.tsx';
import { Letter } from '#renderer/ui/Letter.tsx';
import { purchaseFacts } from './expenseFacts.ts';
import type { CardPanel, Confirmation } from './useCardPanel.ts';

/** Names and values, none of them cut. */
export const Facts = ({ facts }: { facts: readonly (readonly [string, string | null | undefined])[] }) => (
  <dl className="grid grid-cols-[fit-content(40%)_minmax(0,1fr)] gap-x-4 gap-y-1 text-ui wrap-anywhere">
    {facts.map(
      ([name, value]) =>
        value && (
          <div key={name} className="contents">
            <dt className="text-ink-3">{name}</dt>
            <dd className="whitespace-pre-wrap">{value}</dd>
          </div>
        ),
    )}
  </dl>
);

/** A button's label is a model's text: what runs is this tool with these arguments. */
export function ToolCall({ tool, input }: { tool?: string | null; input?: Record<string, unknown> }) {
  // Facts drops empty values, so an empty string is written as "" and stays visible. The same step
  // turns 0, false and null into text, which keeps an argument from vanishing before the owner
  // agrees to it.
  const given = Object.entries(input ?? {}).map(
    ([name, value]) => [name, typeof value === 'string' && value ? value : JSON.stringify(value)] as const,
  );
  return (
    <div className="space-y-2 rounded-2 bg-well p-3">
      <code className="font-mono text-ui font-medium wrap-anywhere">{tool}</code>
      <Facts facts={given} />
    </div>
  );
}

/**
 * The texts go straight to the dialog. act resolves to true only when the deed is done, and that
 * answer decides whether the dialog closes.
 */
type Question = Pick<
  ComponentProps<typeof ConfirmDialog>,
  'title' | 'description' | 'confirmLabel' | 'children'
> & {
  act: () => Promise<boolean>;
};

function questionOf(panel: CardPanel, confirmation: Confirmation): Question {
  const { programs } = panel.client;
  const { gmail, draft, revision } = confirmation.card;
  // Carries the revision of the card in the question, not the panel's latest, so the request names
  // exactly what the owner has read.
  const asShown = { ...panel.address, revision };

  if (confirmation.kind === 'import') {
    const action = confirmation.card.expenseCandidate?.action;
    return {
      title: 'Post this exact purchase?',
      description: 'QuickBooks gets it right away, once. Afterwards it can be changed only there.',
      confirmLabel: 'Approve and post',
      act: () => panel.change('confirm', () => programs.approveExpenseAction.mutate(asShown)),
      children: action && <Facts facts={purchaseFacts(action)} />,
    };
  }
  if (confirmation.kind === 'not_posted') {
    return {
      title: 'Mark it as not posted?',
      description:
        'Tavrin searches QuickBooks once more. If the purchase is still missing, you can import it again, with a new approval.',
      confirmLabel: 'Mark as not posted',
      // The returned card is shown first, even for a problem, so that the panel does not keep an
      // outdated one. The throw then turns the problem into a failed run; without it the dialog
      // would close as if the mark had been made.
      act: () =>
        panel.work.run('confirm', async () => {
          const { outcome, message, result } = await programs.markExpenseNotPosted.mutate(asShown);
          panel.edits.show(result);
          if (outcome === 'problem') throw new Error(message);
        }),
    };
  }
  if (confirmation.kind === 'new_import') {
    return {
      title: 'Start a new import?',
      description:
        'The purchase that was posted stays in QuickBooks. Delete it there if the new one is to replace it.',
      confirmLabel: 'Start a new import',
      act: () => panel.change('confirm', () => programs.startNewExpenseImport.mutate(asShown)),
    };
  }
  // Deals with send and with marking as read, the two kinds left beside a proposal. Past this
  // block the compiler knows that the confirmation carries a proposal.
  if (confirmation.kind !== 'proposal') {
    return confirmation.kind === 'send'
      ? {
          title: 'Send this exact reply?',
          description:
            'Gmail sends it right away, in the same thread and without attachments. It cannot be called back.',
          confirmLabel: 'Send email',
          // Sends only the address and the revision, not the text. The letter below comes from the
          // confirmation's card, so what is read and what is named belong to the same revision.
          act: () => panel.change('confirm', () => programs.sendRoomRecordChecked.mutate(asShown)),
          children: (
            <>
              <Facts
                facts={[
                  ['From account', gmail?.account],
                  ['To', gmail?.recipient],
                  ['In reply to', gmail?.subject],
                ]}
              />
              <WrittenEarlier at={confirmation.card.draftedAt} />
              <ToldSince written={confirmation.card.draftedAt} message={draft} />
              <Letter label="The reply" className="max-h-[38vh] border border-line shadow-none">
                {draft}
              </Letter>
            </>
          ),
        }
      : {
          title: 'Mark this message read?',
          description:
            'Removes Gmail’s Unread label from this message. Nothing is archived, deleted, or sent.',
          confirmLabel: 'Mark read',
          act: () => panel.change('confirm', () => programs.markRoomRecordRead.mutate(asShown)),
        };
  }

  const { key, label, catalog, fastPath } = confirmation.proposal;
  // A proposal with a catalog entry grants web access to its target instead of running a tool. It
  // has to be caught here, before the general case, which would ask about a tool call.
  if (catalog) {
    const grant = { ...panel.room, responsibilityId: catalog.target, decision: 'grant' } as const;
    return {
      title: 'Allow web access?',
      description: `“${catalog.targetLabel}” may then search and read the web whenever it runs.`,
      confirmLabel: 'Allow web access',
      act: () => panel.work.run('confirm', () => programs.answerWorkflowWebAccess.mutate(grant)),
    };
  }
  return {
    title: 'Run this action?',
    description: `“${label}” makes exactly this call, once.`,
    confirmLabel: 'Run action',
    // The key picks the proposal on the card, and the revision ties it to the card that was read.
    // The tool and its input are shown to the owner but not sent along.
    act: () =>
      panel.work.run('confirm', () =>
        programs.executeRoomProposedActionFast.mutate({
          ...panel.room,
          cardId: panel.address.id,
          revision,
          key,
        }),
      ),
    children: <ToolCall tool={fastPath?.tool} input={fastPath?.input} />,
  };
}

/** What changes nothing outside Tavrin, whose button is not green. */
const INWARD: ReadonlySet<Confirmation['kind']> = new Set(['not_posted', 'new_import']);

/** The last look before something happens that a click cannot take back. */
export function CardConfirmation({ panel, confirmation }: { panel: CardPanel; confirmation: Confirmation }) {
  const { work } = panel;
  const { act, children, ...texts } = questionOf(panel, confirmation);
  const pending = work.isDoing('confirm');
  // Opened at revision 4 with the panel now at 5, the question is out of date and its button is
  // disabled. While the act runs the test is off, because the act itself may bring in a new
  // revision, and that should not look like someone else's change.
  const moved = !pending && panel.edits.card.revision !== confirmation.card.revision;
  // An error from the work comes before the notice about a changed card. With neither, the value
  // is false and no paragraph is drawn.
  const problem =
    work.error ?? (moved && 'This card changed while you were reading. Close this and look at it again.');
  // Every request to open or close clears the confirmation, since the dialog exists only as long
  // as there is one. After a failed act it stays open, so the error can be read and the button
  // tried again.
  return (
    <ConfirmDialog
      {...texts}
      open
      onOpenChange={() => panel.confirm(undefined)}
      variant={INWARD.has(confirmation.kind) ? 'accent' : 'go'}
      cancelLabel="Not now"
      className={confirmation.kind === 'send' ? 'max-w-140' : undefined}
      pending={pending}
      disabled={moved}
      onConfirm={() => void act().then((done) => done && panel.confirm(undefined))}
    >
      {children && <div className="mt-3 space-y-3">{children}</div>}
      {problem && (
        <p role="alert" className="mt-3 text-ui text-failed-ink">
          {problem}
        </p>
      )}
    </ConfirmDialog>
  );
}
