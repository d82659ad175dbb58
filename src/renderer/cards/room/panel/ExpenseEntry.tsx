/*
 * Shows the expense on a card as a list of facts, followed by the warnings that apply to it.
 * Before an import is prepared the facts come from the room's reading; once an action exists they
 * come from that action's own payload, so the owner sees what is or would be posted. A purchase
 * reference on the action adds a link into QuickBooks.
 */
import { api } from '#renderer/shell/procedures/index.ts';
import { quickBooksExpenseUrl } from '#shared/expenses/index.ts';
import { Facts } from './CardConfirmation.tsx';
import { Notice } from './CardNotices.tsx';
import { expenseFacts, purchaseFacts } from './expenseFacts.ts';
import type { CardPanel } from './useCardPanel.ts';

function PurchaseLink({ room, purchaseId }: Pick<CardPanel, 'room'> & { purchaseId: string }) {
  const books = api.programs.roomQuickBooksStatus.useQuery(room).data;
  // The address depends on the environment of the books, so no link appears until the status query
  // has answered.
  const url = books && quickBooksExpenseUrl(purchaseId, books.environment);
  return (
    url && (
      <a
        href={url}
        target="_blank"
        rel="noopener noreferrer"
        className="inline-block text-ui text-accent-ink underline"
      >
        Open in QuickBooks
      </a>
    )
  );
}

/** What goes into the books, or has, and what speaks against it. */
export function ExpenseEntry({ panel: { edits, view, room } }: { panel: CardPanel }) {
  const { expenseCandidate: expense } = edits.card;
  if (!expense) return null;
  // The action decides between the two sources of facts below. The reading may change after an
  // import, which is why a confirmed action with a changed source gets its own warning.
  const { action, possibleDuplicateOf, sourceChangedAfterImport } = expense;
  return (
    <>
      <Facts facts={action ? purchaseFacts(action) : expenseFacts(expense)} />
      {action?.providerReference && (
        <PurchaseLink room={room} purchaseId={action.providerReference.purchaseId} />
      )}
      {view.isDuplicate && (
        <Notice>
          <p>This may be a duplicate of {possibleDuplicateOf ?? 'another expense'}.</p>
        </Notice>
      )}
      {action?.state === 'confirmed' && sourceChangedAfterImport && (
        <Notice>
          <p>The receipt changed after it was imported. QuickBooks still has the entry above.</p>
        </Notice>
      )}
      {view.importable && (
        <p className="text-small text-ink-3">
          If something is wrong, write it in the room’s message box while this card is open there.
        </p>
      )}
    </>
  );
}
