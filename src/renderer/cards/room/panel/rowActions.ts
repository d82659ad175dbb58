/*
 * Turns the state of one open card into its row of buttons. rowActionsOf joins the expense
 * actions, the actions of an unlocked card, the ways to settle a write in doubt, and the buttons
 * to reopen or mark read; a button that does not apply is `false` until the last step filters it
 * out. No state is kept here: labels, enabled flags and handlers come from the panel passed in, so
 * a changed panel needs a new row. A name given to `work.run` or `panel.change`, such as `retry`
 * or `settle`, is the one `isDoing` is asked about.
 */
import type { NavigateFunction } from 'react-router';
import { isCardActionLive, type CardButton } from '#shared/rooms/index.ts';
import type { WorkItemAction } from '../../WorkItemActions.tsx';
import { expenseActions, importChoicesAction } from './expenseActions.ts';
import { PRIMARY, typed, type Row } from './typedAction.ts';
import type { CardPanel } from './useCardPanel.ts';

export const CONNECTIONS_ADDRESS = '/settings?section=connections';

/**
 * The order of the tests matters. Three catalog entries have a place of their own to go; any other
 * catalog entry, or a `fastPath`, asks for confirmation first; what is left is dispatched at once
 * by its key. Testing `catalog || fastPath` earlier would put links and navigation behind the
 * confirmation too.
 */
export function clickProposal(panel: CardPanel, proposal: CardButton, navigate: NavigateFunction): void {
  const { catalog, fastPath, key } = proposal;
  if (catalog?.entry === 'open_link') panel.openLink(catalog.target);
  else if (catalog?.entry === 'reconnect_source') void navigate(CONNECTIONS_ADDRESS);
  else if (catalog?.entry === 'set_schedule')
    void navigate(
      `/programs/${encodeURIComponent(panel.room.programId)}?${new URLSearchParams({ panel: 'direvi', job: catalog.target })}`,
    );
  else if (catalog || fastPath) panel.confirm({ kind: 'proposal', card: panel.edits.card, proposal });
  else void panel.dispatchCardAction({ key });
}

function answersAction({
  view,
  work,
  edits,
  host,
  stale,
  answersSent,
  submitAnswers,
}: CardPanel): WorkItemAction {
  const sends = view.answerMode === 'send';
  const saving = work.isDoing('answers', 'save');
  // One answer may settle the rest: nobody needs to say which account paid for a private purchase.
  const isChanged = edits.dirty || view.unsavedGuesses;
  // When sending, a full set of answers is enough without a new change: with nothing edited,
  // `allAnswered` true and `answersSent` false, this is false and the button stays live. Once
  // sent, it is off whatever else holds. When only saving, a change is required.
  const nothingToDo = sends ? !(isChanged || view.allAnswered) || answersSent : !isChanged;
  const sendLabel = view.hasChoices && !view.isExpense ? 'Use these answers' : 'Send answers';
  // The first match wins: a draft in send mode reads "Update reply" even when it has choices,
  // because `sendLabel` is reached last.
  const label = saving ? 'Saving…' : !sends ? 'Save answers' : view.isDraft ? 'Update reply' : sendLabel;
  // A busy room holds answers back, except those of an expense.
  return typed(
    'answers',
    label,
    saving || (host.busy && !view.isExpense) || stale || nothingToDo,
    submitAnswers,
    PRIMARY,
  );
}

function openCardActions(panel: CardPanel, navigate: NavigateFunction): Row {
  const { view, work, edits, host, stale, room, client } = panel;
  const { card, revision } = edits;
  const { isDoing } = work;
  const { programs } = client;
  const { refPicks, requiredFields } = view;
  // The revision is the one the edits began from, which can be older than the card's. The buttons
  // that send it are disabled while `stale`.
  const asRead = { ...panel.address, revision };
  const saving = isDoing('save', 'answers');
  // Inside a host's row the send button sends the draft directly and needs only non-blank text, so
  // "Review reply" is hidden. Elsewhere sending needs `view.ready` and opens a confirmation.
  const reviewsBySending = view.canSend && host.rowless === true;
  const outward = { primary: true, outward: true };

  // The host moves on to the next card only if the change reports success.
  const complete = async () => {
    if (await panel.change('complete', () => programs.completeRoomRecord.mutate(asRead))) host.onNext?.();
  };
  // Serves both "Retry resolution" and "Resolve". A failed case is retried as such; otherwise the
  // room gets a new request aimed at this record and revision. Each call makes a fresh
  // `clientRequestId`, so it is the `isDoing('retry')` check on the buttons that holds back a
  // second click.
  const retry = () =>
    view.caseFailed
      ? programs.retryRoomCase.mutate(asRead)
      : programs.submitRoomRequest.mutate({
          ...room,
          clientRequestId: crypto.randomUUID(),
          objective: `Retry resolution of saved card ${asRead.id}. Read the current record, resolve safe references, and publish_room_result for its same source item. Do not prepare or submit an import.`,
          displayText: view.unread ? 'Read this expense.' : 'Retry resolution',
          target: { kind: 'record', id: asRead.id, revision },
        });

  // Conditions here must give real booleans. The final filter drops only `false`, so a bare
  // `requiredFields.length` of 0 would stay in the row.
  return [
    view.canSend &&
      (reviewsBySending
        ? typed(
            'send_email',
            'Send email',
            !edits.draft.trim() || saving || stale || host.busy,
            panel.sendFromPreview,
            outward,
          )
        : typed(
            'send_email',
            'Send email',
            !view.ready || host.busy,
            () => panel.confirm({ kind: 'send', card }),
            outward,
          )),
    view.isDraft &&
      view.ready &&
      !view.canSend &&
      typed(
        'complete',
        isDoing('complete') ? 'Saving…' : 'Mark handled & next',
        isDoing('complete') || host.busy || stale,
        complete,
        PRIMARY,
      ),
    view.choiceImport && importChoicesAction(panel),
    requiredFields.length > 0 && !refPicks && !view.retryExpenseResolution && answersAction(panel),
    view.isAction &&
      card.gmail !== undefined &&
      typed('open_email', 'Open email', isDoing('link'), panel.openGmail, PRIMARY),
    view.isDraft &&
      !view.ready &&
      !reviewsBySending &&
      typed(
        'review_reply',
        isDoing('save') ? 'Saving…' : 'Review reply',
        saving || stale || view.issues.length > 0 || (!edits.dirty && !view.unsavedGuesses && card.reviewed),
        () => work.run('save', () => panel.save(true)),
        { primary: requiredFields.length === 0 },
      ),
    view.retryExpenseResolution &&
      typed(
        'resolve_saved',
        isDoing('answers') ? 'Sending…' : 'Resolve with saved answers',
        isDoing('answers') || stale,
        panel.submitAnswers,
      ),
    view.retryFailedAttempt &&
      typed(
        'retry_resolution',
        isDoing('retry') ? 'Starting…' : 'Retry resolution',
        isDoing('retry') || stale,
        () => work.run('retry', retry),
      ),
    view.unread &&
      typed(
        'resolve',
        isDoing('retry') ? 'Starting…' : 'Resolve',
        isDoing('retry') || stale,
        () => work.run('retry', retry),
        PRIMARY,
      ),
    ...view.availableProposals.map((proposal) => {
      // The prefix keeps a generated key apart from the fixed ids: a key of `complete` becomes
      // `proposed:complete`.
      const id = `proposed:${proposal.key}`;
      // Only a live action with this proposal's key disables it; one running for another proposal
      // does not.
      const isRunning = card.cardAction?.key === proposal.key && isCardActionLive(card.cardAction.state);
      const { catalog, summary: hint } = proposal;
      // The label is a model's text: where a link really leads stands beside it.
      const label =
        catalog?.entry === 'open_link' ? `${proposal.label} (${catalog.targetLabel})` : proposal.label;
      return typed(id, label, isDoing(id) || isRunning, () => clickProposal(panel, proposal, navigate), {
        role: 'generated',
        hint,
      });
    }),
    !view.isDraft &&
      !view.isExpense &&
      typed(
        'acknowledge',
        isDoing('acknowledge') ? 'Updating…' : view.marksReadOnAcknowledge ? 'Mark read' : 'Mark handled',
        isDoing('acknowledge') || host.busy || stale,
        () => panel.change('acknowledge', () => programs.acknowledgeRoomRecord.mutate(asRead)),
        { role: 'exit' },
      ),
  ];
}

/** The ways out of a write in doubt. Gmail can be asked about a reply; of an action only the owner knows. */
function outcomeActions({ view, work, edits, address, client, change, checkGmail }: CardPanel): Row {
  if (!view.awaitingOutcome && !view.awaitingActionOutcome) return [];
  const pending = work.isDoing('check', 'settle');
  // The outer call fixes the outcome while the row is built, the inner one runs on click. It sends
  // the newest card's revision, not that of the edits, so older unsaved edits do not matter here.
  const settle = (outcome: 'sent' | 'not_sent') => () =>
    change('settle', () =>
      client.programs.resolveUnconfirmedRoomRecord.mutate({
        ...address,
        revision: edits.card.revision,
        outcome,
      }),
    );
  // For an action the wording changes but the values do not: "It was done" is still recorded as
  // `sent`.
  return [
    view.awaitingOutcome &&
      typed('check_gmail', work.isDoing('check') ? 'Checking…' : 'Check Gmail', pending, checkGmail, PRIMARY),
    typed('confirm_sent', view.awaitingOutcome ? 'It was sent' : 'It was done', pending, settle('sent')),
    typed('not_sent', view.awaitingOutcome ? 'Not sent' : 'Not done', pending, settle('not_sent')),
  ];
}

export function rowActionsOf(panel: CardPanel, navigate: NavigateFunction): WorkItemAction[] {
  const { view } = panel;
  const { card } = panel.edits;
  // Only a deferred card gets its reopen button here; useMoreMenu offers the same for a locked
  // card in another status.
  const row: Row = [
    ...expenseActions(panel),
    ...(view.locked ? [] : openCardActions(panel, navigate)),
    ...outcomeActions(panel),
    view.canReopen &&
      card.status === 'deferred' &&
      typed('reopen', 'Reopen card', panel.work.isDoing('reopen'), panel.reopen, PRIMARY),
    card.status === 'completed' &&
      view.marksReadOnAcknowledge &&
      !view.readReceipt &&
      typed('mark_read_after', 'Mark read', false, () => panel.confirm({ kind: 'mark_read', card }), {
        role: 'exit',
      }),
  ];
  return row.filter((action) => action !== false);
}
