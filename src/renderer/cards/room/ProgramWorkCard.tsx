/*
 * Draws a room's card as a row that opens into its result panel, with notes below the panel on the
 * planned follow-up and on duplicate cards. The caller owns the selection: the row only reports
 * clicks through `onSelect` and `onClose`. The remaining props pass unchanged to the panel and to
 * `Copies`, which closes the duplicates and then refreshes the cards.
 */
import { useEffect, useRef, type ReactNode } from 'react';
import { toast } from 'sonner';
import { api } from '#renderer/shell/procedures/index.ts';
import { useDraftCache } from '#renderer/shell/unsentWork.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { Pill } from '#renderer/ui/Pill.tsx';
import { toastError } from '#renderer/ui/toastError.ts';
import { cardIsClosed } from '#shared/rooms/index.ts';
import { WorkItemCard } from '../WorkItemCard.tsx';
import { cardPresentation, compactDate } from './cardPresentation.ts';
import { projectRoomExpenseCase } from './expenseCase.ts';
import type { PanelInputs } from './panel/panelInputs.ts';
import { RoomResultPanel } from './panel/RoomResultPanel.tsx';
import { useRefreshCards } from './panel/useCardWork.ts';

/**
 * One shared array, so the default does not create a new one on each render.
 */
const NO_COPIES: readonly string[] = [];
const doNothing = () => {};

/**
 * Whatever is added to `PanelInputs` reaches the panel through the rest props without a change
 * here.
 */
interface ProgramWorkCardProps extends PanelInputs {
  /**
   * Falls back to `alwaysOpen`, so a card that stands open by itself also counts as selected.
   */
  selected?: boolean;
  onSelect?: () => void;
  onClose?: () => void;
  /** Stands open by itself: there is no list in which it is chosen. */
  alwaysOpen?: boolean;
  /** The ids of the cards that are the same problem. */
  copies?: readonly string[];
  /** What the room plans to do about it by itself. */
  followThrough?: { nextStep: string };
  /**
   * Its button sits in the follow-up note, so without `followThrough` it has no effect.
   */
  onOpenActivity?: () => void;
  /** The room works through its expenses by itself, so each is a case. */
  caseQueue?: boolean;
  /** Inside a row that has a head of its own. */
  embedded?: boolean;
}

/** A room's card as a row, which opens into its panel. */
export function ProgramWorkCard({
  alwaysOpen = false,
  selected = alwaysOpen,
  onSelect = doNothing,
  onClose = doNothing,
  copies = NO_COPIES,
  followThrough,
  onOpenActivity,
  caseQueue = false,
  embedded = false,
  ...inputs
}: ProgramWorkCardProps) {
  const { result, leadName } = inputs;
  const { id, record } = result;
  // Any entry under the card's id counts as an edit. The pill that tells of it shows only on a
  // closed row, as the open panel has the edits themselves.
  const hasEdits = useDraftCache((cache) => cache[id] !== undefined);
  const row = useRef<HTMLElement>(null);
  // Closing a card moves it down the list.
  const isClosed = cardIsClosed(record.status);
  // `isClosed` is not read inside, but it must stay a dependency: when the status changes and the
  // row moves, the effect runs again and follows it. `nearest` scrolls no further than needed, and
  // not at all if the row is in view.
  useEffect(() => {
    if (selected && !alwaysOpen) row.current?.scrollIntoView({ block: 'nearest' });
  }, [selected, alwaysOpen, isClosed]);

  // Keyed by the card's id, the panel starts with fresh local state when another card takes its
  // place.
  const content = (
    <div className="space-y-3">
      <RoomResultPanel key={id} {...inputs} />
      {followThrough && (
        <Footnote
          action={
            onOpenActivity && (
              <Button size="sm" variant="quiet" onClick={onOpenActivity}>
                Open Activity
              </Button>
            )
          }
        >
          {leadName} follows up: {followThrough.nextStep}
        </Footnote>
      )}
      {copies.length > 0 && <Copies {...inputs} ids={copies} />}
    </div>
  );
  // Must stay below the hooks, which have to run in both modes. An embedded card attaches no
  // `row`, so the effect finds null and scrolls nothing.
  if (embedded) return content;

  const head = cardPresentation(result, leadName);
  // Both conditions are needed: other work types in a case queue keep their usual status label.
  // The colour comes from `head` either way.
  const isCase = caseQueue && record.workType === 'expense_candidate';
  // An `alwaysOpen` card passes its content as `body`, the others as children. The count of
  // askings includes this card, so two copies read "Asked 3 times".
  return (
    <WorkItemCard
      ref={row}
      data-card-id={id}
      selected={selected}
      onSelect={selected ? onClose : onSelect}
      openLabel={`${selected ? 'Close' : 'Open'} ${result.title}`}
      kind={head.workLabel}
      time={compactDate(head.occurredAt)}
      title={result.title}
      status={{
        label: isCase ? projectRoomExpenseCase(record).label : head.statusLabel,
        variant: head.statusVariant,
      }}
      badges={
        <>
          {record.priority === 'high' && !isClosed && <Pill>Important</Pill>}
          {copies.length > 0 && <Pill>Asked {copies.length + 1} times</Pill>}
          {hasEdits && !selected && <Pill>Unsaved changes</Pill>}
        </>
      }
      detail={record.gmail ? `${head.actor} · ${head.sourceTitle}` : head.actor}
      summary={!selected && record.finding}
      body={alwaysOpen && content}
    >
      {!alwaysOpen && content}
    </WorkItemCard>
  );
}

const Footnote = ({ children, action }: { children: ReactNode; action: ReactNode }) => (
  <div className="flex items-center gap-2 text-small text-ink-2">
    <p className="min-w-0 flex-1">{children}</p>
    {action}
  </div>
);

function Copies({ workspaceId, programId, result, ids }: PanelInputs & { ids: readonly string[] }) {
  const room = { workspaceId, programId };
  // A call that succeeds can still list cards it failed to close, and only the first of those
  // messages is shown. The refresh hangs on `onSettled`, so it also follows an error, when some
  // copies may already be closed.
  const close = api.programs.closeRoomCardCopies.useMutation({
    onSuccess: ({ failed: [first] }) => first && toast.error(first.message),
    onError: toastError,
    onSettled: useRefreshCards(room),
  });
  const isOne = ids.length === 1;
  return (
    <Footnote
      action={
        <Button
          size="sm"
          variant="quiet"
          pending={close.isPending}
          onClick={() => close.mutate({ ...room, keepId: result.id, ids: [...ids] })}
        >
          {isOne ? 'Close the copy' : 'Close the copies'}
        </Button>
      }
    >
      {isOne ? 'One more card asks' : `${ids.length} more cards ask`} the same.
    </Footnote>
  );
}
