/*
 * Offers to post several purchases to QuickBooks in one go. The banner counts and sums the cards
 * at hand, but the list to confirm comes from the prepareReadyExpenses mutation, and PostTogether
 * is mounted for as long as that list is not empty. There the owner can untick purchases, and
 * approveExpenses gets the id and revision of each chosen one. An empty answer means all were
 * posted and closes the dialog with a toast. Otherwise NotPosted takes its place, lists what is
 * left with reasons, and can start over with a fresh list.
 */
import { useState } from 'react';
import { toast } from 'sonner';
import { newVendorOf, purchaseFacts } from '#renderer/cards/room/panel/expenseFacts.ts';
import { api } from '#renderer/shell/procedures/index.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { Checkbox } from '#renderer/ui/Checkbox.tsx';
import { ConfirmDialog } from '#renderer/ui/ConfirmDialog.tsx';
import { toastError } from '#renderer/ui/toastError.ts';
import { bookedAmount, isReadyToPost, moneyLabel, type ExpenseAction } from '#shared/expenses/index.ts';
import type { ListedCard } from '#shared/rooms/index.ts';
import { useRoom } from '../screen/roomContext.ts';

const purchases = (count: number): string => (count === 1 ? '1 purchase' : `${count} purchases`);

/** One sum for each currency. */
function totalOf(cards: readonly ListedCard[]): string {
  // Keyed by currency, so that amounts in different currencies are never added up. Two cards in
  // EUR and one in USD give two labels joined by " and ", in the order in which the currencies
  // first appear. No cards give an empty string, which PostTogether shows as "nothing".
  const sums = new Map<string, number>();
  for (const { record } of cards) {
    // A record without a candidate, currency or amount still goes through: it adds the booked
    // amount of 0 under the empty currency.
    const { amount, currency = '' } = record.expenseCandidate ?? {};
    sums.set(currency, (sums.get(currency) ?? 0) + bookedAmount(amount ?? 0));
  }
  return [...sums].map(([currency, sum]) => moneyLabel(sum, currency)).join(' and ');
}

/** Above the cards: the receipts that lack only the owner's word, to be read and posted at once. */
export function ReadyExpenses({ cards }: { cards: readonly ListedCard[] }) {
  const { key, refresh } = useRoom();
  // The list as it was when it was prepared. A refresh of the room does not change it, so the rows
  // do not shift while the owner reads them.
  const [waiting, setWaiting] = useState<readonly ListedCard[]>([]);
  // The answer decides what can be posted, not the count in the banner: the two can differ, down
  // to an empty answer, which gives only a toast. The refresh runs after a failure as well.
  const prepare = api.programs.prepareReadyExpenses.useMutation({
    onSuccess(found) {
      if (found.length > 0) setWaiting(found);
      else toast.info('None of them can be posted as it is. Their cards say why.');
    },
    onError: toastError,
    onSettled: refresh,
  });
  // Judged from the cards on the screen, for the banner only. The mutation gets just the room's
  // key, not these cards.
  const ready = cards.filter(({ record }) => isReadyToPost(record));
  return (
    <>
      {/* A single one is posted from its own card. */}
      {ready.length > 1 && (
        <div className="flex items-center gap-3 border-b border-line px-4 py-3 text-ui">
          <p className="min-w-0 flex-1 text-ink-2">
            {purchases(ready.length)} ready for QuickBooks, {totalOf(ready)}
          </p>
          <Button size="sm" pending={prepare.isPending} onClick={() => prepare.mutate(key)}>
            Post together…
          </Button>
        </div>
      )}
      {waiting.length > 0 && (
        <PostTogether
          waiting={waiting}
          onClose={() => setWaiting([])}
          onAgain={() => {
            // Emptying the list unmounts PostTogether, and with it go its unticked rows and its
            // last answer. Without this, the old answer would keep NotPosted on the screen when
            // the new list arrives.
            setWaiting([]);
            prepare.mutate(key);
          }}
        />
      )}
    </>
  );
}

/**
 * Used by both dialogs, one after the other.
 */
interface PostTogetherProps {
  /**
   * All prepared purchases in PostTogether, but only those that were sent in NotPosted.
   */
  waiting: readonly ListedCard[];
  onClose: () => void;
  /** Shows what is ready by then. */
  onAgain: () => void;
}

function PostTogether({ waiting, onClose, onAgain }: PostTogetherProps) {
  const { key, refresh } = useRoom();
  // Holds the unticked ids rather than the ticked ones, so each purchase starts out chosen.
  const [leftOut, setLeftOut] = useState<ReadonlySet<string>>(new Set());
  const chosen = waiting.filter(({ id }) => !leftOut.has(id));
  const approve = api.programs.approveExpenses.useMutation({
    // Gets the purchases that were not posted. If there are any, the dialog stays mounted and the
    // next render hands them to NotPosted.
    onSuccess(left) {
      if (left.length > 0) return;
      // The rows are disabled while the mutation runs, so `chosen` is still what was sent.
      toast.success(`${purchases(chosen.length)} posted to QuickBooks, ${totalOf(chosen)}`);
      onClose();
    },
    onSettled: refresh,
  });
  // Stands below the hooks, so that they run in the same order on each render. An empty array
  // counts as true here too, but NotPosted stays closed with nothing left.
  if (approve.data) return <NotPosted {...{ waiting: chosen, onClose, onAgain }} left={approve.data} />;

  // Only for the wording of the description, and taken from the first purchase alone.
  const company = waiting[0]?.record.expenseCandidate?.action?.destinationCompanyLabel;
  // Looks at the chosen purchases, so unticking the last one with a new vendor also takes the new
  // vendors out of the description.
  const addsVendors = chosen.some(({ record }) => {
    const action = record.expenseCandidate?.action;
    return action && newVendorOf(action);
  });
  function choose(id: string, isChosen: boolean) {
    // A copy, because React skips the render when the state is set to the same Set object.
    const next = new Set(leftOut);
    if (isChosen) next.delete(id);
    else next.add(id);
    setLeftOut(next);
  }
  return (
    <ConfirmDialog
      open
      // What was not posted is told when all is over.
      onOpenChange={() => !approve.isPending && onClose()}
      title={`Post exactly ${chosen.length === 1 ? 'this purchase' : `these ${purchases(chosen.length)}`}?`}
      description={`QuickBooks${company ? ` (${company})` : ''} gets each of them right away, once${addsVendors ? ', and each new vendor with it' : ''}. Afterwards they can be changed only there.`}
      confirmLabel={`Approve and post ${chosen.length}`}
      variant="go"
      cancelLabel="Not now"
      className="max-w-150"
      pending={approve.isPending}
      disabled={chosen.length === 0}
      onConfirm={() =>
        approve.mutate({
          ...key,
          cards: chosen.map(({ id, record }) => ({ id, revision: record.revision })),
        })
      }
    >
      <ul className="mt-3 max-h-[50vh] divide-y divide-line overflow-auto border-y border-line">
        {waiting.map(({ id, record: { expenseCandidate } }) => {
          const { action } = expenseCandidate ?? {};
          return (
            action && (
              <Purchase
                key={id}
                action={action}
                isChosen={!leftOut.has(id)}
                disabled={approve.isPending}
                onChoose={(isChosen) => choose(id, isChosen)}
              />
            )
          );
        })}
      </ul>
      <p className="mt-3 text-ui">
        {approve.isPending ? 'Posting one after the other…' : `Together ${totalOf(chosen) || 'nothing'}`}
      </p>
      {approve.error && (
        <p role="alert" className="mt-3 text-ui text-failed-ink">
          {approve.error.message}
        </p>
      )}
    </ConfirmDialog>
  );
}

interface PurchaseProps {
  action: ExpenseAction;
  isChosen: boolean;
  disabled: boolean;
  onChoose: (isChosen: boolean) => void;
}

/** All that is posted of it, on two lines. */
function Purchase({ action, isChosen, disabled, onChoose }: PurchaseProps) {
  // Facts are looked up by their label, so the names used below must match those that
  // purchaseFacts gives.
  const facts = new Map<string, string | null | undefined>(purchaseFacts(action));
  const newVendor = newVendorOf(action);
  // Sets the order of the second line. A fact that is missing or null turns into an empty array,
  // which flatMap drops, so no stray separator is left.
  const details = ['Date', 'Category', 'Paid from', 'Paid by'].flatMap((name) => facts.get(name) ?? []);
  return (
    <li className="flex items-start gap-3 py-2 pr-3 text-ui">
      <div className="min-w-0 flex-1 wrap-anywhere">
        <Checkbox
          label={newVendor ? `${newVendor} (new vendor)` : facts.get('Vendor')}
          checked={isChosen}
          disabled={disabled}
          onCheckedChange={onChoose}
        />
        <p className="pl-6 text-small text-ink-3">{details.join(' · ')}</p>
      </div>
      <span className="font-semibold whitespace-nowrap">{facts.get('Amount')}</span>
    </li>
  );
}

interface NotPostedProps extends PostTogetherProps {
  /**
   * Each `id` is that of a card in `waiting`, through which its title is found.
   */
  left: readonly { id: string; reason: string }[];
}

function NotPosted({ waiting, left, onClose, onAgain }: NotPostedProps) {
  // Worked out by elimination: with five sent and two left, three count as posted. This holds only
  // because `waiting` has just the purchases that were sent, without the unticked ones.
  const posted = waiting.filter(({ id }) => left.every((card) => card.id !== id));
  const news = posted.length > 0 ? `In QuickBooks: ${purchases(posted.length)}, ${totalOf(posted)}. ` : '';
  return (
    <ConfirmDialog
      open={left.length > 0}
      onOpenChange={onClose}
      title={`${purchases(left.length)} still open`}
      description={`${news}What is left waits for you on its card.`}
      confirmLabel="Look again"
      cancelLabel="Close"
      className="max-w-150"
      onConfirm={onAgain}
    >
      <ul className="mt-3 max-h-[50vh] space-y-2 overflow-auto text-ui wrap-anywhere">
        {left.map(({ id, reason }) => (
          <li key={id}>
            <p className="font-semibold">{waiting.find((card) => card.id === id)?.title}</p>
            <p className="text-ink-2">{reason}</p>
          </li>
        ))}
      </ul>
    </ConfirmDialog>
  );
}
