/*
 * Lists what an agent did in the browser, one row per action with an icon, a label and a short
 * note. The parent owns the picked key: a row with a screenshot reports its key when pressed, and
 * undefined when pressed again. While the run is live and nothing is picked, the list keeps its
 * newest row in view.
 */
import {
  AppWindow,
  ArrowLeft,
  Eye,
  Globe,
  Hand,
  Hourglass,
  Keyboard,
  ListChecks,
  MousePointerClick,
  Upload,
  type LucideIcon,
} from 'lucide-react';
import { useEffect, useRef } from 'react';
import { cn } from '#renderer/ui/cn.ts';
import { actionTag } from '../model/activity/browserRow.ts';
import type { BrowserAction } from '../model/activity/browserRuns.ts';

/**
 * Tested in order against the end of the tool's name, so a prefix such as `browser_` makes no
 * difference. `browser_navigate_back` does not match the plain `navigate` pattern, and a tool that
 * fits none gets the window icon.
 */
const ICONS: [RegExp, LucideIcon][] = [
  [/navigate_back$/, ArrowLeft],
  [/navigate$/, Globe],
  [/(click|hover|drag)$/, MousePointerClick],
  [/(type|fill_form|press_key)$/, Keyboard],
  [/select_option$/, ListChecks],
  [/(snapshot|screenshot)$/, Eye],
  [/wait_for$/, Hourglass],
  [/upload$/, Upload],
  [/hand_off$/, Hand],
];

function iconFor({ tool }: BrowserAction) {
  const Icon = ICONS.find(([pattern]) => pattern.test(tool))?.[1] ?? AppWindow;
  return <Icon className="size-3.5!" />;
}

/** An action that never reported its end is not told as done: nobody knows whether "Place order" was pressed. */
export const actionLabel = ({ status, runningLabel, doneLabel }: BrowserAction, live: boolean): string =>
  status !== 'running' ? doneLabel : live ? runningLabel : `${runningLabel} (not finished)`;

interface ActionListProps {
  actions: BrowserAction[];
  live: boolean;
  /**
   * Undefined while no row is picked, which is also what lets the list follow new actions.
   */
  pickedKey: string | undefined;
  /** Absent where no screenshot is shown. */
  onPick: ((key: string | undefined) => void) | undefined;
}

export function ActionList({ actions, ...rest }: ActionListProps) {
  const list = useRef<HTMLOListElement>(null);
  // Zero means "do not follow". A live list going from 5 to 6 actions scrolls down; picking a row
  // makes this 0 and leaves the scroll position alone; unpicking brings the count back and jumps
  // to the end.
  const followedCount = rest.live && rest.pickedKey === undefined ? actions.length : 0;
  useEffect(() => {
    if (followedCount > 0) list.current?.scrollTo({ top: list.current.scrollHeight });
  }, [followedCount]);
  return (
    <ol ref={list} className="-mx-1 max-h-64 overflow-auto">
      {actions.map((action) => (
        <ActionRow key={action.key} action={action} {...rest} />
      ))}
    </ol>
  );
}

function ActionRow({
  action,
  live,
  pickedKey,
  onPick,
}: Omit<ActionListProps, 'actions'> & { action: BrowserAction }) {
  // An action still marked as running in a run that is no longer live gets neither the emphasis
  // nor "Now".
  const isRunning = action.status === 'running' && live;
  const isPicked = action.key === pickedKey;
  const tag = actionTag(action.basis);
  const isBad = action.status === 'error' || tag?.tone === 'destructive';
  // "Now" wins over the tag, and the tag's own label over the general "Failed", so a refusal is
  // told by its reason where there is one.
  const note = isRunning ? 'Now' : (tag?.label ?? (isBad ? 'Failed' : undefined));
  const styles = cn(
    'flex min-h-6 w-full items-center gap-2 rounded-2 px-1 text-left text-ui text-ink-2',
    isBad && 'text-failed-ink',
  );
  const line = (
    <>
      {iconFor(action)}
      <span title={action.error} className={cn('min-w-0 truncate', isRunning && 'font-medium text-ink')}>
        {actionLabel(action, live)}
      </span>
      {note && (
        <span
          className={cn(
            'ml-auto shrink-0 text-small',
            isRunning ? 'text-done-ink' : isBad ? 'text-failed-ink' : 'text-ink-3',
          )}
        >
          {note}
        </span>
      )}
    </>
  );
  // Without a picture to show or a callback to tell, the row is plain text and not a button that
  // does nothing.
  if (!action.screenshot || !onPick) return <li className={styles}>{line}</li>;
  return (
    <li>
      <button
        type="button"
        title="Show the screenshot taken after this"
        aria-pressed={isPicked}
        onClick={() => onPick(isPicked ? undefined : action.key)}
        className={cn(styles, '-outline-offset-2', isPicked ? 'bg-selected' : 'hover:bg-hover')}
      >
        {line}
      </button>
    </li>
  );
}
