/** The buttons that take an expense into QuickBooks. None of them posts: only the confirmation does. */
import type { RoomResult } from '#shared/rooms/index.ts';
import type { WorkItemAction } from '../../WorkItemActions.tsx';
import { PRIMARY, typed, type Row } from './typedAction.ts';
import type { CardPanel } from './useCardPanel.ts';

const OUTWARD = { primary: true, outward: true };

/**
 * Names the card together with the revision that the panel holds, so that a write says which
 * version of the card the owner acted on.
 */
const asRead = ({ address, edits }: CardPanel) => ({ ...address, revision: edits.card.revision });

const importLabel = ({ work }: CardPanel) => (work.isDoing('import') ? 'Preparing…' : 'Import to QuickBooks');

/** Preparing may find a twin instead, and then there is nothing to approve. */
const prepareAndAsk = (panel: CardPanel, prepare: () => Promise<RoomResult>) =>
  panel.work.run('import', async () => {
    // The edits are dropped only after this has succeeded; a failure leaves them in place. The
    // confirmation gets the card that came back, because its revision and action are the ones to
    // approve, not those on the panel before the click.
    const card = await prepare();
    panel.edits.discard();
    panel.edits.show(card);
    if (card.expenseCandidate?.action?.state === 'pending_approval') panel.confirm({ kind: 'import', card });
  });

export const closeExpense = (panel: CardPanel) =>
  panel.change('acknowledge', () => panel.client.programs.acknowledgeRoomRecord.mutate(asRead(panel)));

export function importChoicesAction(panel: CardPanel): WorkItemAction {
  const { view, work, stale, client } = panel;
  // Null disables the button, and the click handler tests it again before sending. The choices and
  // the request to prepare travel in one call, so there is no second click between them.
  const picks = view.refPicks;
  return typed(
    'import_choices',
    importLabel(panel),
    !picks || work.isDoing('import') || stale,
    () =>
      picks &&
      prepareAndAsk(panel, () =>
        client.programs.applyExpenseChoices.mutate({ ...asRead(panel), picks, prepare: true }),
      ),
    OUTWARD,
  );
}

export function expenseActions(panel: CardPanel): Row {
  const { view, work, edits, client, change, confirm } = panel;
  const { programs } = client;
  const { card } = edits;
  const { action, sourceChangedAfterImport } = card.expenseCandidate ?? {};
  // One flag covers all five kinds of work, so while any of them runs the buttons that use it wait
  // together.
  const pending = work.isDoing('import', 'withdraw', 'check', 'duplicate', 'acknowledge');
  const prepare = () => prepareAndAsk(panel, () => programs.prepareExpenseAction.mutate(asRead(panel)));

  // The question of the duplicate comes first, and no import is offered until it is answered.
  if (view.isDuplicate) {
    const clear = () => change('duplicate', () => programs.clearExpenseDuplicateFlag.mutate(asRead(panel)));
    return [
      typed('close_duplicate', 'Close as duplicate', pending, () => closeExpense(panel), PRIMARY),
      typed('not_duplicate', 'Not a duplicate', pending, clear),
    ];
  }
  if (!action) return [view.importable && typed('import', importLabel(panel), pending, prepare, OUTWARD)];

  // A finished import leaves nothing to do unless its receipt has changed since. The new import
  // then goes through a confirmation.
  if (action.state === 'confirmed') {
    return [
      Boolean(sourceChangedAfterImport) &&
        typed('new_import', 'Start a new import', false, () => confirm({ kind: 'new_import', card })),
    ];
  }
  // The purchase may already be in the books, so there is no import button here. Giving it up
  // takes a status check that found nothing as well as an unknown outcome.
  if (action.state === 'submitting' || action.state === 'outcome_unknown') {
    const isUnknown = action.state === 'outcome_unknown';
    return [
      typed('check_status', pending ? 'Checking…' : 'Check status', pending, panel.checkImport, {
        primary: isUnknown,
      }),
      isUnknown &&
        panel.importCheck?.notFound === true &&
        typed('not_posted', 'Mark as not posted', pending, () => confirm({ kind: 'not_posted', card })),
    ];
  }
  // Preparing one that waits would void the entry that was mailed for approval.
  const ask = action.state === 'pending_approval' ? () => confirm({ kind: 'import', card }) : prepare;
  // Left are an entry that waits for approval and one that failed before it was sent. The first
  // opens its confirmation again, the second is prepared anew, and both can be withdrawn.
  return [
    typed('import', importLabel(panel), pending, ask, OUTWARD),
    typed('withdraw', 'Change or close', pending, () =>
      change('withdraw', () => programs.withdrawUnapprovedExpenseAction.mutate(asRead(panel))),
    ),
  ];
}
