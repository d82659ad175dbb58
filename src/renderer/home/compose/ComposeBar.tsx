/*
 * Takes one text and sends it one of two ways: to an agent at once, or to the page that drafts a
 * workflow, along with any schedule found in the words. The text lives in a store shared under the
 * key "home", so it outlasts this component and others can read or set it. A slash opens a menu
 * whose pick either replaces the typed command with text or navigates away. The key hook decides
 * what is picked or sent, and has to be told of each change of text or cursor.
 */
import { CalendarClock, Hammer, MessagesSquare, Play, type LucideIcon } from 'lucide-react';
import { useId, useRef, useState, type SyntheticEvent } from 'react';
import { Link, useNavigate } from 'react-router';
import { SlashCommandDropdown } from '#renderer/chat/composer/SlashCommandDropdown.tsx';
import { optionId } from '#renderer/chat/composer/PickList.tsx';
import { useComposerKeys } from '#renderer/chat/composer/useComposerKeys.ts';
import { useHandToAgent } from '#renderer/chat/keys/useHandToAgent.ts';
import { useRuns } from '#renderer/shell/runs/useRuns.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { cn } from '#renderer/ui/cn.ts';
import { Tooltip } from '#renderer/ui/Tooltip.tsx';
import { parseCadence, type Cadence } from '#shared/schedules/parseCadence.ts';
import { StatusNarrative } from '../StatusNarrative.tsx';
import { useUnsentText } from '#renderer/shell/unsentWork.ts';
import { requiredReviewOf, useSlashItems } from './useSlashItems.ts';

/**
 * Fixed rather than generated, so that focusCompose can find the field from outside. It therefore
 * allows one compose bar on a page.
 */
const FIELD_ID = 'home-compose';

/** For whoever has just made it possible that work begins. */
export const focusCompose = (): void => document.getElementById(FIELD_ID)?.focus();

/** What stands in the bar, for who helps the owner to begin. */
export const useComposeText = () => useUnsentText('home');

/** Where a workflow is drafted, with what its words say of when it runs. */
function buildAddress(goal: string, cadence: Cadence | null): string {
  // URLSearchParams encodes the goal, so an ampersand or a line break in it cannot cut the address
  // short.
  const query = new URLSearchParams({ goal, start: '1' });
  // Without a cadence the address carries only the goal and the start mark. "Every weekday at 8am"
  // adds prefillCron "0 8 * * 1-5" and the two settings that go with a schedule.
  if (cadence) {
    query.set('prefillCron', cadence.cron);
    query.set('prefillDestination', 'feed');
    query.set('prefillApprovalPolicy', 'unattended');
  }
  return `/playbooks/new?${query}`;
}

/**
 * Work begins here: done now by an agent, or set up to be done again and again. `onApproach`: the owner is about to
 * write, or to look at the chats.
 */
export function ComposeBar({ onApproach }: { onApproach?: () => void }) {
  // Undefined until the runs are known; the status line then gets an empty list.
  const runs = useRuns() ?? [];
  const navigate = useNavigate();
  const handToAgent = useHandToAgent();
  const listId = useId();
  const field = useRef<HTMLTextAreaElement>(null);
  const [text, setText] = useComposeText();
  // Unlike the text, the mode is local and begins at "run" with each mount.
  const [mode, setMode] = useState<ComposeMode>('run');
  const message = text.trim();
  // Read only in build mode. In run mode "every day" is just part of the task and shows no
  // schedule.
  const cadence = mode === 'build' ? parseCadence(message) : null;

  function submit(): void {
    // Enter in the field gets here without the button, so its disabled state alone would not hold
    // back an empty text.
    if (!message) return;
    const clear = () => setText('');
    // Clearing is left to the hand-off. If a key is asked for first and the owner cancels, the
    // text must still stand in the field.
    if (mode === 'run') return handToAgent(message, { requiredReview: requiredReviewOf(message) }, clear);
    void navigate(buildAddress(message, cadence));
    clear();
  }

  // The lists behind the menu are fetched only once the text has a slash somewhere.
  const itemsFor = useSlashItems(text.includes('/'));
  const keys = useComposerKeys({
    input: text,
    opens: (character) => character === '/',
    itemsOf: ({ query }) => itemsFor(query),
    onPick: (_trigger, { id }) => pick(id),
    onSend: submit,
  });
  // The slash command being typed: startIndex is the place of its slash, query what follows it.
  // Without one there is no menu.
  const { trigger } = keys;
  const items = trigger ? itemsFor(trigger.query) : [];

  function pick(id: string): void {
    const item = items.find((one) => one.id === id);
    // The list can change between drawing and picking, so an id that is no longer offered does
    // nothing.
    if (!trigger || !item) return;
    // Replaces the slash and its query, keeping what is around them. In "Call /dra now" the slash
    // is at 5 and the query has 3 letters, so "Call " comes before the picked text and the rest
    // begins at 9, with " now". An item that navigates gives no text, which just removes the
    // command.
    const before = text.slice(0, trigger.startIndex) + (item.pick() ?? '');
    const next = before + text.slice(trigger.startIndex + 1 + trigger.query.length);
    setText(next);
    // A text set by code fires no change event, so the key hook is told here of the new text and
    // of the cursor right after the insertion.
    keys.onCursor(before.length, next);
    // The field shows the new text only after React has rendered. A range set now would apply to
    // the old text, so it waits for the next frame.
    requestAnimationFrame(() => field.current?.setSelectionRange(before.length, before.length));
  }

  // Takes the value from the element, because after setText the text of this render is still the
  // old one.
  const readCursor = ({ currentTarget }: SyntheticEvent<HTMLTextAreaElement>) =>
    keys.onCursor(currentTarget.selectionStart, currentTarget.value);
  // Focus events bubble in React, so onApproach also runs for the mode switch and the chats link,
  // and can run many times.
  return (
    <div onFocus={onApproach} onPointerEnter={onApproach}>
      <form
        data-tour="compose"
        onSubmit={(event) => {
          // Keeps the browser from sending the form itself, which would reload the page.
          event.preventDefault();
          submit();
        }}
        className="relative flex items-end gap-2 rounded-3 border border-edge bg-sheet p-2 shadow-1 -outline-offset-1 outline-focus focus-within:outline-2"
      >
        {items.length > 0 && trigger && (
          <SlashCommandDropdown
            id={listId}
            kind="actions"
            query={trigger.query}
            items={items}
            selectedIndex={keys.selectedIndex}
            onSelectedIndexChange={keys.setSelectedIndex}
            onSelect={pick}
          />
        )}
        <ComposeModeToggle mode={mode} onChange={setMode} />
        <textarea
          id={FIELD_ID}
          ref={field}
          rows={1}
          value={text}
          placeholder={mode === 'run' ? 'What should get done?' : 'What should get done again and again?'}
          aria-label="What should get done?"
          aria-controls={items.length > 0 ? listId : undefined}
          aria-activedescendant={items.length > 0 ? optionId(listId, keys.selectedIndex) : undefined}
          onChange={(event) => {
            setText(event.target.value);
            readCursor(event);
          }}
          onSelect={readCursor}
          onFocus={keys.onFocus}
          onKeyDown={(event) => {
            // Without anything to pick a slash is only a slash.
            if (event.key === 'Enter' && !event.shiftKey && trigger && items.length === 0) {
              // Stops the line break even while an input method is composing. That Enter only
              // confirms the composed characters and must not send.
              event.preventDefault();
              if (!event.nativeEvent.isComposing) submit();
            } else keys.onKeyDown(event);
          }}
          className="field-sizing-content max-h-40 min-w-0 flex-1 resize-none self-center bg-transparent px-1 outline-none"
        />
        <Button type="submit" variant="accent" disabled={!message}>
          {mode === 'run' ? 'Start' : 'Set up'}
        </Button>
      </form>
      <div className="flex h-7.5 items-center justify-between gap-4 text-small text-ink-3">
        {cadence ? (
          <p role="status" className="flex min-w-0 items-center gap-1.5">
            <CalendarClock className="size-3.5!" />
            <span className="truncate">Runs by itself: {cadence.humanLabel}</span>
          </p>
        ) : (
          <StatusNarrative runs={runs} />
        )}
        <Link
          to="/?view=chat"
          className="ml-auto flex shrink-0 items-center gap-1.5 rounded-1 hover:text-ink"
        >
          <MessagesSquare className="size-3.5!" />
          All chats
        </Link>
      </div>
    </div>
  );
}

/** Done now by an agent, or set up to be done again and again. */
type ComposeMode = 'run' | 'build';

interface ComposeModeToggleProps {
  mode: ComposeMode;
  onChange: (mode: ComposeMode) => void;
  runLabel?: string;
}

/**
 * Two real radio inputs, hidden from sight only, so arrow keys and screen readers work as usual.
 * The label around each one draws the choice and the focus ring.
 */
function ComposeModeToggle({ mode, onChange, runLabel = 'Run' }: ComposeModeToggleProps) {
  // Radios with one name exclude each other, so each switch on a page needs its own.
  const name = useId();
  const option = (value: ComposeMode, Icon: LucideIcon, label: string, hint: string) => (
    <Tooltip text={hint}>
      <label
        className={cn(
          'flex h-6.5 items-center gap-1.5 rounded-2 px-2.5 text-ui font-medium whitespace-nowrap select-none has-focus-visible:outline-2 has-focus-visible:outline-focus',
          value === mode ? 'bg-sheet shadow-1' : 'text-ink-2 hover:text-ink',
          value === mode && (value === 'run' ? 'text-accent-ink' : 'text-running-ink'),
        )}
      >
        <input
          type="radio"
          name={name}
          checked={value === mode}
          onChange={() => onChange(value)}
          className="sr-only"
        />
        <Icon className="size-3.5!" />
        {label}
      </label>
    </Tooltip>
  );
  return (
    <div role="radiogroup" aria-label="Compose mode" className="flex shrink-0 rounded-2 bg-well p-0.75">
      {option('run', Play, runLabel, 'Do the work now, live')}
      {option('build', Hammer, 'Build', 'Set up a reusable, schedulable process')}
    </div>
  );
}
