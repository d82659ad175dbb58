/*
 * Draws one deliverable of a review as a card on the wall, with its messages, its marking actions
 * and a suggested rule. The hook useClearanceRowActions holds the state that the parts share: what
 * is pending, which scope waits for confirmation, the suggestion and the error. With clearance
 * rows, the card is laid out by evidence and the topics move into a fold; without them, the topics
 * stand alone. Marking takes two steps: askToMark names a scope, and the dialog for it confirms or
 * cancels.
 */
import { LineButton, RowMore } from '#renderer/cards/senders/SenderPieces.tsx';
import { WorkItemCard } from '#renderer/cards/WorkItemCard.tsx';
import { ConfirmDialog } from '#renderer/ui/ConfirmDialog.tsx';
import { Disclosure } from '#renderer/ui/Disclosure.tsx';
import { Pill } from '#renderer/ui/Pill.tsx';
import {
  isFactBacked,
  type ProgramWorkDeliverable,
  type ProgramWorkSourceRef as SourceRef,
  type StoredWorkSession,
} from '#shared/rooms/index.ts';
import { useRoom } from '../../screen/roomContext.ts';
import { clearanceScopeDialogCopy } from './clearanceRules.ts';
import { ClearanceRows, ProgramAggregateWorkCard } from './ProgramAggregateWorkCard.tsx';
import { useClearanceRowActions } from './useClearanceRowActions.ts';

export interface DeliverableProps {
  review: StoredWorkSession;
  deliverable: ProgramWorkDeliverable;
  /**
   * Held by the parent. The card only asks for a change through `onToggle`.
   */
  selected: boolean;
  /**
   * Also called after "Done", but only if completing succeeded; after a failure the card stays
   * open with its error.
   */
  onToggle: () => void;
  /** For a message of it that the owner has turned into a card. */
  openWrittenCard: (cardId: string) => Promise<void>;
}

/** What a review has set aside, as a row of the wall. */
export function ReviewDigest({ review, deliverable, selected, onToggle, openWrittenCard }: DeliverableProps) {
  const actions = useClearanceRowActions(useRoom().workspaceId, review, deliverable);
  // While `asked` is set the confirm dialog is mounted, and its words depend on the kind and the
  // number of messages in that scope.
  const { pending, asked, suggestion } = actions;
  const { kind, title, summary, status } = deliverable;
  // Also drops the gist of fact-backed messages in renderSource. Other messages keep theirs, so
  // that the owner can judge them.
  const byEvidence = deliverable.clearanceRows.length > 0;
  // The messages that can still be marked read. It gives the number on the button at the bottom
  // and decides which rows offer "Keep unread".
  const markable = actions.scoped({ kind: 'all' });

  // Passed down to the topics and to the clearance rows, so a message looks and acts the same in
  // both places.
  function renderSource(ref: SourceRef) {
    // Needs a message id as well as the deliverable's leave to promote members.
    const canMove = ref.sourceMessageId && deliverable.availableActions.includes('promote_member');
    // Built anew for each message and possibly empty. `includes` compares by identity, so the
    // lists below have to pass on the deliverable's own reference objects; a copy would lose "Keep
    // unread".
    const items = [
      ...(canMove ? [{ action: 'move', label: 'Move to Work' }] : []),
      ...(markable.includes(ref) ? [{ action: 'keep', label: 'Keep unread' }] : []),
    ];
    // Only the two actions from the list above can arrive here, so whatever is not "move" means
    // keeping the message unread.
    const choose = (action: string) =>
      action === 'move' ? actions.moveToWork(ref, openWrittenCard) : actions.keepMessageUnread(ref);
    return (
      <li key={ref.sourceItemId} className="flex items-start gap-2 py-1 text-ui">
        <div className="min-w-0 flex-1 wrap-anywhere">
          <p>{ref.title ?? '(no subject)'}</p>
          {!(byEvidence && isFactBacked(ref.evidence.class)) && (
            <p className="text-small text-ink-2">{ref.gist}</p>
          )}
        </div>
        {actions.isRead(ref) ? (
          <Pill>Read</Pill>
        ) : (
          ref.treatment === 'keep_unread' && <Pill>Kept unread</Pill>
        )}
        <RowMore items={items} disabled={pending} onChoose={choose} />
      </li>
    );
  }

  // Made once and placed in one of two spots below, either inside the "By topic" fold or directly
  // in the card.
  const topics = <ProgramAggregateWorkCard {...{ deliverable, renderSource }} />;
  return (
    <>
      <WorkItemCard
        selected={selected}
        onSelect={() => {
          // Noted on opening only, and only while no opening time is stored. It has to be checked
          // before the toggle, as long as `selected` still tells the old state.
          if (!selected && !deliverable.openedAt) actions.noteOpened();
          onToggle();
        }}
        openLabel={`${selected ? 'Close' : 'Open'} ${title}`}
        kind={kind === 'briefing' ? 'Briefing' : 'Cleared'}
        title={title}
        summary={summary}
        badges={status !== 'active' && <Pill tone="done">Done</Pill>}
      >
        <div className="space-y-3">
          {byEvidence ? (
            <>
              <Disclosure label="By topic" contentClassName="space-y-3">
                {topics}
              </Disclosure>
              <ClearanceRows {...{ deliverable, renderSource, actions }} />
            </>
          ) : (
            topics
          )}
          {suggestion && (
            <div
              role="status"
              className="sticky bottom-2 space-y-2 rounded-2 bg-well p-3 text-ui wrap-anywhere"
            >
              <p>Make it a rule of this room? “{suggestion.text}”</p>
              <div className="flex gap-2">
                <LineButton busy={pending} onPress={actions.acceptSuggestion}>
                  Add rule
                </LineButton>
                <LineButton variant="quiet" busy={pending} onPress={actions.dismissSuggestion}>
                  Not now
                </LineButton>
              </div>
            </div>
          )}
          {actions.error && (
            <p role="alert" className="sticky bottom-2 rounded-2 bg-failed-tint p-2 text-ui text-failed-ink">
              {actions.error}
            </p>
          )}
          <div className="flex flex-wrap gap-2 empty:hidden">
            {status === 'active' && (
              <LineButton
                variant="accent"
                busy={pending}
                onPress={() => void actions.complete().then((done) => done && onToggle())}
              >
                Done
              </LineButton>
            )}
            {markable.length > 0 && (
              <LineButton busy={pending} onPress={() => actions.askToMark({ kind: 'all' })}>
                Mark {markable.length} read
              </LineButton>
            )}
          </div>
        </div>
      </WorkItemCard>
      {asked && (
        <ConfirmDialog
          open
          onOpenChange={actions.cancelMark}
          {...clearanceScopeDialogCopy(asked.kind, asked.sourceItemIds.length)}
          confirmLabel="Mark read"
          variant="go"
          onConfirm={actions.confirmMark}
        />
      )}
    </>
  );
}
