/*
 * Shows and changes how a room handles expenses: which QuickBooks account it is bound to, and
 * whether its receipt queue runs by itself. `useExpenseRoom` gathers both states and decides
 * whether the room deals with expenses at all; the settings section and the warning above the
 * cards both start from it and render nothing without it. Turning the queue on goes through a
 * confirmation, turning it off does not. Mutations refresh the room afterwards, and the new state
 * comes back through the queries, not through local state.
 */
import { useState } from 'react';
import { api } from '#renderer/shell/procedures/index.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { ConfirmDialog } from '#renderer/ui/ConfirmDialog.tsx';
import { Select } from '#renderer/ui/Select.tsx';
import { Switch } from '#renderer/ui/Switch.tsx';
import { useRoom } from '../../screen/roomContext.ts';
import { useRefreshRoom } from '../../setup/useRefreshRoom.ts';
import { OpenLink, Problem, Row, Rows, Section, Warning, WATCHED } from '../paneParts.tsx';

/** Its ready-made room has no plan that would name QuickBooks. */
const ACCOUNTANT_PACK = 'quickbooks-accountant';

/**
 * The number counts for the grammar: 1 gives "1 unresolved card is", 0 and 3 give "cards are".
 */
const queueConfirmSentence = (lead: string, pending: number): string =>
  `${lead} will work through eligible expense cards from this room’s accepted sources, one at a time while Tavrin is open. Your saved answers stay on each card. Vendor creation and each QuickBooks purchase still require their own approval. The room’s existing budget applies. ${pending} unresolved ${pending === 1 ? 'card is' : 'cards are'} tracked now.`;

/** Nothing for a room that has no part in expenses. */
function useExpenseRoom() {
  const { key, session, program } = useRoom();
  // Neither status is asked for until the room has a session; until then both are undefined, and
  // so is the hook's result.
  const options = { ...WATCHED, enabled: session !== undefined };
  // Asks every 2 seconds while an account is bound but not live, so that a renewed sign-in shows
  // quickly, and otherwise every 10. The interval has to follow the spread, which carries the
  // slower one.
  const books = api.programs.roomQuickBooksStatus.useQuery(key, {
    ...options,
    // The owner may be signing in again at this moment.
    refetchInterval: ({ state }) =>
      state.data?.boundConnectionId && !state.data.boundLive ? 2000 : WATCHED.refetchInterval,
  }).data;
  const queue = api.programs.roomQueueState.useQuery(key, options).data;
  // The interview asks for an account only where the plan reads from one.
  const needsBooks = api.programs.activatedRoomSetup
    .useQuery(key)
    .data?.operationalPlan.responsibilities.some(({ requiredCapabilities }) =>
      requiredCapabilities.some(({ integrationId }) => integrationId === 'quickbooks'),
    );
  // Any one sign is enough: the plan, the pack, a bound account, an adopted queue or a card still
  // pending. A plan that has not loaded yet leaves `needsBooks` undefined, and the other signs
  // decide.
  const takesExpenses =
    needsBooks ||
    program.contributingPackIds.includes(ACCOUNTANT_PACK) ||
    Boolean(books?.boundConnectionId) ||
    queue?.adopted ||
    Boolean(queue?.pending);
  // Both states must have arrived, so the components below never handle half a result. While
  // loading, a room looks the same as one without expenses.
  return books && queue && takesExpenses ? { books, queue } : undefined;
}
/**
 * Derived from the hook, so a change to what it returns reaches the props that use it.
 */
type ExpenseRoom = NonNullable<ReturnType<typeof useExpenseRoom>>;

function QueueConfirmation({ pending, onClose }: { pending: number; onClose: () => void }) {
  const { key, program } = useRoom();
  const refresh = useRefreshRoom();
  // Closes only after the refresh has finished. The returned promise also keeps the mutation
  // pending until then, so the confirm button stays busy. If the start fails, `onClose` is not
  // called and the dialog stays open with the error in it.
  const start = api.programs.setRoomQueueProcessing.useMutation({ onSuccess: () => refresh().then(onClose) });
  return (
    <ConfirmDialog
      open
      onOpenChange={onClose}
      title="Process expenses automatically?"
      description={queueConfirmSentence(program.personas[0]?.name ?? program.name, pending)}
      confirmLabel="Start processing"
      pending={start.isPending}
      onConfirm={() => start.mutate({ ...key, enabled: true })}
    >
      <div className="mt-3 text-ui empty:hidden">
        <Problem of={start.error} />
      </div>
    </ConfirmDialog>
  );
}

/**
 * A binding that is no longer live is shown as no choice, even when its account is still in the
 * list, so the field does not suggest a working connection.
 */
function BooksChoice({ books: { choices, boundLive, boundConnectionId } }: Pick<ExpenseRoom, 'books'>) {
  const { key } = useRoom();
  const select = api.programs.selectRoomQuickBooks.useMutation({ onSettled: useRefreshRoom() });
  // With no account to choose from, an empty list would lead nowhere; the link goes to where
  // connections are made.
  if (choices.length === 0)
    return <OpenLink to="/settings?section=connections" label="Open Connections" of="in Settings" />;
  return (
    <div className="max-w-56 space-y-1">
      <Select
        size="sm"
        aria-label="QuickBooks account"
        options={choices.map(({ id, name }) => ({ value: id, label: name }))}
        value={boundLive ? boundConnectionId : null}
        disabled={select.isPending}
        onValueChange={(connectionId) => select.mutate({ ...key, connectionId })}
      />
      <Problem of={select.error} />
    </div>
  );
}

/** The books that the room posts to, and whether it reads receipts by itself. */
export function ExpenseSettings() {
  const { key } = useRoom();
  const room = useExpenseRoom();
  // Switching on only opens the dialog. The switch is controlled by `queue.enabled`, so it stays
  // off until the start has gone through, and cancelling needs nothing undone.
  const [isAsking, setAsking] = useState(false);
  // Switching off takes effect without a question. The switch shows off as soon as this is
  // pending; if it fails, it goes back to on and the error appears under the rows.
  const stop = api.programs.setRoomQueueProcessing.useMutation({ onSettled: useRefreshRoom() });
  if (!room) return null;
  const { books, queue } = room;
  // Any environment but `sandbox` is worded as the real books.
  const where = books.environment === 'sandbox' ? 'a sandbox company' : 'your books';
  return (
    <Section title="Expenses">
      <Rows>
        <Row
          title="QuickBooks account"
          hint={
            books.boundLive
              ? `Approved expenses go into ${where}.`
              : 'Not connected: nothing can be read or posted.'
          }
        >
          <BooksChoice books={books} />
        </Row>
        <Row
          title="Process expenses automatically"
          hint={
            queue.enabled
              ? 'Each new receipt is read and waits for your approval.'
              : 'Off: a receipt is read only when you ask.'
          }
        >
          <Switch
            labelHidden
            label="Process expenses automatically"
            checked={queue.enabled && !stop.isPending}
            onCheckedChange={(on) => (on ? setAsking(true) : stop.mutate({ ...key, enabled: false }))}
          />
        </Row>
      </Rows>
      <Problem of={stop.error} />
      {isAsking && <QueueConfirmation pending={queue.pending} onClose={() => setAsking(false)} />}
    </Section>
  );
}

/** Above the cards: why the room's expenses do not move, with the way on. */
export function ExpenseHolds() {
  const room = useExpenseRoom();
  const [isAsking, setAsking] = useState(false);
  // Nothing holds the room when the account is live and the queue is on. Otherwise one warning
  // shows, and a missing connection comes first: with both wrong, the queue is not mentioned until
  // the account works.
  if (!room || (room.books.boundLive && room.queue.enabled)) return null;
  const { books, queue } = room;
  return (
    <div className="p-3 text-ui">
      {books.boundLive ? (
        <Warning
          action={
            <Button size="sm" onClick={() => setAsking(true)}>
              Process expenses
            </Button>
          }
        >
          This room reads a receipt only when you ask.
        </Warning>
      ) : (
        <Warning action={<BooksChoice books={books} />}>
          This room has no working QuickBooks connection.
        </Warning>
      )}
      {isAsking && <QueueConfirmation pending={queue.pending} onClose={() => setAsking(false)} />}
    </div>
  );
}
