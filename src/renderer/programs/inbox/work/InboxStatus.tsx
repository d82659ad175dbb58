/** How far the room has read the mailbox, and the menu of its settings. */
import { Ellipsis, X } from 'lucide-react';
import { useState } from 'react';
import { IconButton } from '#renderer/ui/IconButton.tsx';
import { Menu, MenuCheck, MenuItem, MenuLabel, MenuSeparator } from '#renderer/ui/Menu.tsx';
import { Spinner } from '#renderer/ui/Spinner.tsx';
import { useMinute } from '#renderer/ui/useMinute.ts';
import {
  INBOX_FIRST_RUN_LIMIT,
  INBOX_REVIEW_MORE_LABEL,
  type InboxFirstRunState,
} from '#shared/inbox/index.ts';
import { olderLeftText } from './statusWords.ts';

/**
 * 24 × 3,600,000 ms is 86,400,000 ms, one day.
 */
const SHOWN_AFTER_FINISH_MS = 24 * 3_600_000;
/**
 * Holds the finish time of the dismissed run, not a yes or no, so a later run with another finish
 * time shows its banner again.
 */
const DISMISSED_KEY = 'inbox:first-run-dismissed';
const BANNER =
  'flex min-h-9 items-center gap-2 border-b border-line bg-well py-1 pr-2.5 pl-4 text-ui text-ink-2';

interface ReviewMore {
  reviewPending: boolean;
  onReviewMore: () => void;
}

interface FirstRunProps extends ReviewMore {
  firstRun: InboxFirstRunState;
  account: string | null;
}

/**
 * Shows a spinner while the first run goes on, then its result for a day or until it is dismissed,
 * and otherwise nothing. Both hooks stand before the early returns, as React needs the same hooks
 * in each drawing.
 */
export function InboxFirstRun({ firstRun, account, reviewPending, onReviewMore }: FirstRunProps) {
  // The function form reads the storage once, when the component mounts, and not at each drawing.
  const [dismissed, setDismissed] = useState(() => localStorage.getItem(DISMISSED_KEY));
  const now = useMinute();
  const { phase, finishedAt, reviewed, joined } = firstRun;
  // Tested before the dismissal, so an earlier dismissed result cannot hide a run that is under
  // way.
  if (phase === 'running') {
    return (
      <p role="status" className={BANNER}>
        <Spinner className="size-3.5" />
        {firstRun.message}
      </p>
    );
  }
  // A finished phase without a finish time is not shown either: neither its age nor its dismissal
  // could be told.
  if (phase !== 'finished' || !finishedAt || finishedAt === dismissed) return null;
  // At exactly 24 hours the banner is already gone: finished at 09:00, it is last seen just before
  // 09:00 the next day.
  if (now - Date.parse(finishedAt) >= SHOWN_AFTER_FINISH_MS) return null;
  // With 50 reviewed and 8 joined, the text says 50 newest unread in 42 conversations. With none
  // joined the two numbers would be equal, so the second part is left out.
  return (
    <div className={BANNER}>
      <p role="status" className="min-w-0 flex-1 wrap-anywhere">
        Reviewed your {reviewed.toLocaleString('en-US')} newest unread
        {joined > 0 && ` in ${(reviewed - joined).toLocaleString('en-US')} conversations`}
        {account && ` at ${account}`} · {olderLeftText(firstRun)}
        {firstRun.canReviewMore && (
          <>
            {' · '}
            <button
              type="button"
              disabled={reviewPending}
              className="rounded-1 font-medium text-ink underline disabled:opacity-50"
              onClick={onReviewMore}
            >
              Review next {INBOX_FIRST_RUN_LIMIT}
            </button>
          </>
        )}
      </p>
      <IconButton
        icon={X}
        label="Dismiss"
        onClick={() => {
          // The storage remembers the dismissal for the next mount; the state hides the banner
          // now, since writing to storage draws nothing again.
          localStorage.setItem(DISMISSED_KEY, finishedAt);
          setDismissed(finishedAt);
        }}
      />
    </div>
  );
}

interface WorkMenuProps extends ReviewMore {
  ruleCount: number;
  tabsShort: string;
  account: string | null;
  olderText: string;
  canReviewMore: boolean;
  /**
   * When undefined, the menu says that the inbox has not been read yet.
   */
  health: string | undefined;
  /**
   * Undefined leaves the switch out of the menu, while false shows it turned off. The two must not
   * be merged into one falsy test.
   */
  autoImages: boolean | undefined;
  onLearned: () => void;
  onTabs: () => void;
  onAutoImages: (on: boolean) => void;
}

/**
 * The label takes the free width, which pushes the detail to the right edge of the menu.
 */
const Entry = ({ label, detail }: { label: string; detail: string }) => (
  <>
    <span className="flex-1">{label}</span>
    <span className="text-small text-ink-3">{detail}</span>
  </>
);

/**
 * The props that are only passed through stay together in `menu`. Reviewing more appears here
 * under canReviewMore alone, so it can still be reached after the banner was dismissed or its day
 * is over.
 */
export function InboxWorkMenu({ ruleCount, account, health, autoImages, ...menu }: WorkMenuProps) {
  return (
    <Menu align="end" className="w-88" trigger={<IconButton icon={Ellipsis} label="More" />}>
      <MenuItem onSelect={menu.onLearned}>
        <Entry label="What Tavrin learned" detail={`${ruleCount} ${ruleCount === 1 ? 'rule' : 'rules'}`} />
      </MenuItem>
      <MenuItem onSelect={menu.onTabs}>
        <Entry label="Gmail tabs" detail={menu.tabsShort} />
      </MenuItem>
      {menu.canReviewMore && (
        <MenuItem disabled={menu.reviewPending} onSelect={menu.onReviewMore}>
          <Entry label={INBOX_REVIEW_MORE_LABEL} detail={menu.olderText} />
        </MenuItem>
      )}
      {autoImages !== undefined && (
        <MenuCheck checked={autoImages} onCheckedChange={menu.onAutoImages}>
          <Entry label="Show images automatically" detail="Verified senders" />
        </MenuCheck>
      )}
      <MenuSeparator />
      <MenuLabel>
        <span className="block font-medium text-ink-2">About this inbox</span>
        {account && <span className="block wrap-anywhere">Reading {account}</span>}
        {health ?? 'Tavrin hasn’t read this inbox yet.'}
      </MenuLabel>
    </Menu>
  );
}

/**
 * Puts passing status lines above the lasting health text. Only the status lines have the status
 * role, so a change of the health text is not announced.
 */
export function InboxHealthLine({
  health,
  statusLines,
}: {
  health?: string;
  statusLines: readonly string[];
}) {
  // Without this an empty box would still draw its border and padding.
  if (!health && statusLines.length === 0) return null;
  return (
    <div className="space-y-0.5 border-b border-line px-4 py-2 text-ui wrap-anywhere">
      {statusLines.map((line) => (
        <p key={line} role="status">
          {line}
        </p>
      ))}
      {health && <p className="text-small text-ink-3">{health}</p>}
    </div>
  );
}
