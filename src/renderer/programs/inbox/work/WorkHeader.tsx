/** All that stands above the list: the lookup, the menu, the chips with their strip, and how the reading goes. */
import { X } from 'lucide-react';
import { useState, type ReactNode } from 'react';
import { dayLabel } from '#renderer/cards/senders/senderDisplay.ts';
import { WATCHED } from '#renderer/rooms/details/paneParts.tsx';
import { useRoom } from '#renderer/rooms/screen/roomContext.ts';
import { api } from '#renderer/shell/procedures/index.ts';
import { IconButton } from '#renderer/ui/IconButton.tsx';
import { SearchField } from '#renderer/ui/SearchField.tsx';
import { toastError } from '#renderer/ui/toastError.ts';
import { inboxLookupWhere, type InboxWorkPanelView } from '#shared/inbox/index.ts';
import { NoteButton } from '../notes/InboxNotes.tsx';
import type { InboxLineActions } from '../useInboxLineActions.tsx';
import { InboxLearnedPanel } from './InboxLearnedPanel.tsx';
import { InboxFirstRun, InboxHealthLine, InboxWorkMenu } from './InboxStatus.tsx';
import { olderLeftText } from './statusWords.ts';
import type { OrderedWork } from './workOrder.ts';

interface StripProps {
  lineActions: InboxLineActions;
  held: OrderedWork['held'];
  /**
   * Called by the Show button, which is offered only while neither an undo nor a notice is up.
   */
  onShow: () => void;
}

/** It stays within the height of the chips, so that the list under it does not move. */
export function WorkStrip({ lineActions, held, onShow }: StripProps) {
  const { undo, notice, actions } = lineActions;
  // With an undo of 3 emails from Ann this reads “Marked 3 emails from Ann read”; a count of 1
  // says “email”.
  const marked =
    undo && `Marked ${undo.count} ${undo.count === 1 ? 'email' : 'emails'} from ${undo.name} read`;
  // The verb follows the number: 5 held emails with 2 in needYou give “5 new, 2 need you”, and 1
  // gives “1 needs you”. At 0 nothing is added.
  const needYou = held.needYou > 0 ? `, ${held.needYou} ${held.needYou === 1 ? 'needs' : 'need'} you` : '';
  // A mark-read that can be undone comes first, then a notice, then the held mail, which thus
  // waits until both are closed. With none of them the text is undefined, and no button is drawn.
  const text = marked ?? notice ?? (held.emails > 0 ? `${held.emails} new${needYou}` : undefined);
  // The status paragraph stays mounted without a text, because screen readers announce a change
  // reliably only in a live region that was there before.
  return (
    <div className="-mr-1.5 flex min-w-0 items-center">
      <p role="status" title={text} className="line-clamp-2 min-w-0 pr-1 text-right text-small text-ink-2">
        {text}
      </p>
      {undo && (
        <NoteButton disabled={actions.pending} onClick={lineActions.undoSender}>
          Undo
        </NoteButton>
      )}
      {undo || notice ? (
        <NoteButton onClick={undo ? lineActions.dismissUndo : lineActions.dismissNotice}>Close</NoteButton>
      ) : (
        text && <NoteButton onClick={onShow}>Show</NoteButton>
      )}
    </div>
  );
}

interface WorkHeaderProps {
  work: InboxWorkPanelView;
  /** The row of chips. */
  children: ReactNode;
  /** A note that belongs to no card. */
  note: ReactNode;
}

/**
 * Joins the work view it is given with its own queries for learned ranks, the image setting and
 * the background state. The first block is sticky, so the lookup, the chips and the note stay on
 * top while the list scrolls; what comes after it scrolls away.
 */
export function WorkHeader({ work, children, note }: WorkHeaderProps) {
  const { key, workspaceId, openDetails } = useRoom();
  const { inbox } = api.useUtils();
  const [showsLearned, setShowsLearned] = useState(false);
  // Read even while the learned panel is closed, since the menu shows the number of rules. Until
  // the answer comes that number is 0.
  const learned = api.inbox.learned.useQuery({ workspaceId }).data;
  const autoImages = api.inbox.autoImages.useQuery({ workspaceId }).data;
  // The first look at a mailbox switches its checks on.
  const background = api.programs.roomBackground.useQuery(key, WATCHED).data;
  const reviewNext = api.inbox.reviewNext.useMutation({
    onError: toastError,
    // Runs after success and failure alike. The returned promise is awaited, so `isPending` stays
    // true until the work has been read again, and the review button does not come free over old
    // numbers.
    onSettled: () => inbox.work.invalidate(),
  });
  const setAutoImages = api.inbox.setAutoImages.useMutation({
    onError: toastError,
    // Original emails already loaded were fetched under the former setting, so they are read again
    // along with the setting itself.
    onSettled: () => Promise.all([inbox.autoImages.invalidate(), inbox.original.invalidate()]),
  });
  const { firstRun, account, health, statusLines } = work;
  // Spread into both the menu and the first-run block, so that the two share one request and one
  // pending state.
  const review = {
    account,
    reviewPending: reviewNext.isPending,
    onReviewMore: () => reviewNext.mutate({ workspaceId }),
  };
  // Stays falsy until the background query has answered, so the line about checks being off does
  // not flash while the room loads. It also needs a connected account and a room that supports
  // such checks.
  const checksAreOff = account !== null && background?.supported && !background.enabled;

  // Built here, where its data is, and handed to the lookup box, which sets it beside the search
  // field.
  const menu = (
    <InboxWorkMenu
      {...review}
      ruleCount={learned ? learned.higher.length + learned.lower.length : 0}
      tabsShort={work.tabs.short || 'Primary + Updates'}
      olderText={olderLeftText(firstRun)}
      canReviewMore={firstRun.canReviewMore}
      health={health?.line}
      autoImages={autoImages}
      onLearned={() => {
        // The panel opens at once with the ranks read earlier, and the fresh ones replace them
        // when they arrive.
        void inbox.learned.invalidate();
        setShowsLearned(true);
      }}
      onTabs={() => openDetails('direvi')}
      onAutoImages={(on) => setAutoImages.mutate({ workspaceId, on })}
    />
  );
  // The menu gets the health line whenever there is one. The line under the sticky block gets it
  // only together with status lines, so health alone does not take up room above the list.
  return (
    <>
      <div className="sticky top-0 z-10 space-y-1.5 border-b border-line bg-sheet px-4 pt-3 pb-1.5">
        <InboxLookupBox workspaceId={workspaceId} beside={menu} />
        {children}
        {note}
        {showsLearned && (
          <div className="-mx-4 -mb-1.75 max-h-[45vh] overflow-y-auto border-t border-line">
            <InboxLearnedPanel
              workspaceId={workspaceId}
              learned={learned}
              onClose={() => setShowsLearned(false)}
            />
          </div>
        )}
      </div>
      <InboxFirstRun firstRun={firstRun} {...review} />
      <InboxHealthLine statusLines={statusLines} health={statusLines.length > 0 ? health?.line : undefined} />
      {checksAreOff && (
        <div className="flex items-center gap-2 border-b border-line py-1 pr-2.5 pl-4 text-ui text-ink-2">
          <p className="flex-1">Background checks are off. New mail is read when you open this room.</p>
          <NoteButton onClick={() => openDetails('direvi')}>Open Schedule</NoteButton>
        </div>
      )}
    </>
  );
}

/**
 * Counted after trimming: “a” with a space behind it is one character and starts no lookup.
 */
const LEAST_CHARS = 2;

/** Tells where a mail went. `beside` stands at the end of the field's row. */
function InboxLookupBox({ workspaceId, beside }: { workspaceId: string; beside?: ReactNode }) {
  // The field keeps the spaces as typed, and only the trimmed text is sent. A trailing space
  // therefore changes neither the query nor its result.
  const [text, setText] = useState('');
  const query = text.trim();
  const enabled = query.length >= LEAST_CHARS;
  // The trimmed text is part of the query's key, so an answer belongs to the text it was asked
  // for. With a `staleTime` of 0, a text typed a second time is asked again, as its mail may have
  // moved since.
  const { data } = api.inbox.lookup.useQuery({ workspaceId, query }, { enabled, staleTime: 0 });
  // The server's message is shown only for an answer without rows. While the answer is still on
  // its way, nothing is said about the search.
  return (
    <div>
      <div className="flex gap-1.5">
        <div className="relative flex-1 [&_input]:pr-8">
          <SearchField
            size="sm"
            label="Find an email"
            placeholder="Find an email by sender or subject"
            value={text}
            onChange={setText}
          />
          {text && (
            <IconButton
              icon={X}
              label="Clear"
              className="absolute top-0 right-0"
              onClick={() => setText('')}
            />
          )}
        </div>
        {beside}
      </div>
      <p role="status" className="py-2 text-ui text-ink-2 empty:hidden">
        {enabled && data?.rows.length === 0 && data.message}
      </p>
      {enabled && data && data.rows.length > 0 && (
        // oxlint-disable-next-line jsx-a11y/no-noninteractive-tabindex -- the keyboard scrolls it
        <ul
          tabIndex={0}
          aria-label="Emails found"
          className="mt-1 max-h-[36vh] divide-y divide-line overflow-y-auto border-b border-line"
        >
          {data.rows.map((row) => (
            <li key={row.rowId} className="py-2 text-ui">
              <p title={row.subject ?? undefined} className="truncate font-medium">
                {row.subject || '(no subject)'}
              </p>
              <p className="text-small wrap-anywhere text-ink-3">
                {[row.sender, dayLabel(row.receivedAt)].filter(Boolean).join(' · ')}
              </p>
              <p className="text-ink-2">{inboxLookupWhere(row)}</p>
            </li>
          ))}
        </ul>
      )}
    </div>
  );
}
