import { Check, MessageSquare } from 'lucide-react';
import { useEffect, useRef } from 'react';
import { Link } from 'react-router';
import { toast } from 'sonner';
import { MarkdownContent } from '#renderer/chat/markdown/MarkdownContent.tsx';
import { api } from '#renderer/shell/procedures/index.ts';
import { useUnsentText } from '#renderer/shell/unsentWork.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { cn } from '#renderer/ui/cn.ts';
import { Chevron } from '#renderer/ui/Disclosure.tsx';
import { IconButton } from '#renderer/ui/IconButton.tsx';
import { Input } from '#renderer/ui/Input.tsx';
import { Pill } from '#renderer/ui/Pill.tsx';
import { RelativeTime } from '#renderer/ui/RelativeTime.tsx';
import { offer } from '#renderer/ui/offer.ts';
import { toastError } from '#renderer/ui/toastError.ts';
import { useMinute } from '#renderer/ui/useMinute.ts';
import { textOf } from '#shared/isRecord.ts';
import { localDate } from '#shared/localDate.ts';
import { parseRecord } from '#shared/parseJson.ts';
import { LIST_POLL, type Answers } from '../jobs/runAttention.ts';
import { TodoChanges } from './TodoChanges.tsx';
import { useRunTodo } from './useRunTodo.ts';

/**
 * Taken from the answer of the queue query, so the rows follow its shape without a second
 * definition.
 */
type Todo = Answers['todos']['queueItems'][number]['todo'];

/** The open to-dos, and the one that a link has asked for although it is closed or not due yet. */
export function useTodos(workspaceId: string, selected: string | null) {
  const active = api.todos.queueItems.useQuery({ workspaceId, tab: 'active' }, LIST_POLL);
  const inbox = api.todos.queueItems.useQuery({ workspaceId, tab: 'inbox' }, LIST_POLL);
  // The two are read apart, so for a moment a to-do may stand in both.
  const byId = new Map([...(active.data ?? []), ...(inbox.data ?? [])].map(({ todo }) => [todo.id, todo]));
  // Both queues must have answered first. While one is still loading, an open to-do would look
  // absent and the full list would be fetched for nothing.
  const isElsewhere = selected !== null && active.isSuccess && inbox.isSuccess && !byId.has(selected);
  // Runs only for a link that the queues can't satisfy. With staleTime 0 a cached list is read
  // again when it is needed, since the to-do may have been closed since.
  const all = api.todos.list.useQuery(
    { workspaceId, includeSubtasks: true },
    { enabled: isElsewhere, staleTime: 0 },
  );
  // Holds one entry at most as long as ids are unique, and is empty if the id is unknown or the
  // list has not arrived.
  const linked: Todo[] = (isElsewhere && all.data?.filter(({ id }) => id === selected)) || [];
  // A to-do without a date counts as Infinity and goes last. The sort tests for equality first
  // because Infinity - Infinity is NaN, which is no usable order. Dates of 5 January, none and 3
  // January come out as 3 January, 5 January, none.
  const due = ({ dueDate }: { dueDate: string | null }) => (dueDate ? Date.parse(dueDate) : Infinity);
  // What is due first stands first; the rest keep their order.
  const open = [...byId.values()].toSorted((a, b) => (due(a) === due(b) ? 0 : due(a) - due(b)));
  // Reports the active queue until it has succeeded, then the inbox. So a caller sees success only
  // when both have loaded, and an initial failure of either shows.
  return { open, linked, status: active.isSuccess ? inbox : active };
}

interface TodoQuickCaptureProps {
  workspaceId: string;
  compact?: boolean;
  className?: string;
}

export function TodoQuickCapture({ workspaceId, compact = false, className }: TodoQuickCaptureProps) {
  const { todos } = api.useUtils();
  const [text, setText] = useUnsentText('to-do');
  const create = api.todos.create.useMutation({
    onSuccess: () => void todos.invalidate(),
    // The field was emptied on submit and may hold the next title by now, so the failed one goes
    // in front: "Call Ann" fails while "Pay rent" is typed, and the field reads "Call Ann Pay
    // rent". If nothing was typed, the trim removes the trailing space.
    onError(error, { title }) {
      setText((next) => `${title} ${next}`.trim());
      toastError(error);
    },
  });
  return (
    <form
      className={cn('flex gap-2', compact && 'flex-col min-[420px]:flex-row', className)}
      onSubmit={(event) => {
        // Without this the browser would submit the form itself and load the page anew.
        event.preventDefault();
        if (!text.trim()) return;
        create.mutate({ workspaceId, title: text.trim() });
        // The next one may be typed before this one is stored.
        setText('');
      }}
    >
      <Input
        autoFocus={!compact}
        aria-label="Add a to-do"
        placeholder={compact ? 'What do you need to remember?' : 'Add a to-do and press Enter…'}
        value={text}
        onChange={(event) => setText(event.target.value)}
      />
      <Button type="submit">Add to-do</Button>
    </form>
  );
}

/**
 * What the row shows for each status. Pending is the ordinary state and gets no pill.
 */
const STATUSES = {
  pending: null,
  in_progress: <Pill tone="running">In progress</Pill>,
  awaiting_review: <Pill tone="needs">Awaiting review</Pill>,
  done: <Pill tone="done">Done</Pill>,
  cancelled: <Pill>Cancelled</Pill>,
};

/**
 * Whether the row is open is decided by the parent; the row only asks for a change through
 * onToggle.
 */
export function OperationsTodoRow({
  todo,
  isOpen,
  onToggle,
}: {
  todo: Todo;
  isOpen: boolean;
  onToggle: () => void;
}) {
  const { id, title, description, status, dueDate } = todo;
  const card = addressOfCard(todo);
  const runTodo = useRunTodo();
  const { client, todos } = api.useUtils();
  const row = useRef<HTMLDivElement>(null);
  // Brings a row opened by a link into view. With "nearest" the page stays still if the row is
  // already fully visible.
  useEffect(() => {
    if (isOpen) row.current?.scrollIntoView({ block: 'nearest' });
  }, [isOpen]);

  // The row is gone by the time the owner undoes.
  const restore = () => client.todos.update.mutate({ id, status }).then(() => todos.invalidate(), toastError);
  // Undo gives back the status that the row was drawn with, so a to-do closed while in progress
  // returns to in progress and not to pending.
  const close = api.todos.update.useMutation({
    onSuccess() {
      toast.success(
        `Closed "${title}"`,
        offer('Undo', () => void restore()),
      );
      // Folds the row up before the lists are read again, so the parent does not go on holding a
      // closed to-do as the open one.
      if (isOpen) onToggle();
      return todos.invalidate();
    },
    onError: toastError,
  });
  const run = () => runTodo(todo);

  // A to-do that is over can't be closed again, and its due date is no longer shown.
  const isOver = status === 'done' || status === 'cancelled';
  return (
    <div ref={row} data-row className="border-t border-line text-ui first:border-t-0">
      <div className="flex min-h-11 items-center gap-2 py-1.5 pr-3 pl-2.5">
        <IconButton
          icon={Check}
          label={`Close "${title}"`}
          variant="outline"
          className="m-1 size-5 rounded-full border-edge text-transparent hover:text-done-ink focus-visible:text-done-ink aria-busy:text-ink-2 [&_.lucide]:size-3!"
          disabled={isOver}
          pending={close.isPending}
          onClick={() => close.mutate({ id, status: 'done' })}
        />
        <button
          type="button"
          aria-expanded={isOpen}
          className="flex min-h-7 min-w-0 flex-1 items-center gap-1.5 rounded-1 text-left text-body font-medium"
          onClick={onToggle}
        >
          <span className={cn('wrap-anywhere', !isOpen && 'line-clamp-2')}>{title}</span>
          <Chevron open={isOpen} className={cn(!isOpen && 'on-approach')} />
        </button>
        <Button
          size="sm"
          variant="quiet"
          aria-label={`Run in chat: ${title}`}
          className="on-approach"
          onClick={run}
        >
          <MessageSquare />
          Run in chat
        </Button>
        {todo.priority === 'high' && <Pill>High priority</Pill>}
        {STATUSES[status]}
        {dueDate && !isOver && <Due date={dueDate} />}
      </div>
      {isOpen && (
        <div className="max-w-176 pr-4 pb-3 pl-11.5">
          {description && <MarkdownContent content={description} />}
          {card && (
            <Link to={card} className="my-1 inline-block text-accent-ink underline">
              Open its card
            </Link>
          )}
          <p className="text-small text-ink-3">
            Added <RelativeTime iso={todo.createdAt} />
          </p>
          <TodoChanges todo={todo} />
        </div>
      )}
    </div>
  );
}

/** A to-do that was made from a room's card leads back to it. */
function addressOfCard({ suggestionContext }: Todo): string | undefined {
  // Both ids are needed; if either is missing, the result is falsy and no link is drawn. With
  // programId "accounts" and workItemId "rent" it is /programs/accounts?result=rent. Encoding
  // keeps a slash or an ampersand in an id from changing the address.
  const { programId, workItemId } = parseRecord(suggestionContext ?? '');
  const [room, card] = [textOf(programId), textOf(workItemId)];
  return room && card && `/programs/${encodeURIComponent(room)}?result=${encodeURIComponent(card)}`;
}

/**
 * Compares days and not moments: what was due at 09:00 today still reads "Due today" at 17:00, and
 * becomes overdue tomorrow.
 */
function Due({ date }: { date: string }) {
  const today = localDate(new Date(useMinute()));
  // A bare day is the owner's day, not that of Greenwich.
  const due = new Date(/^\d{4}-\d\d-\d\d$/.test(date) ? `${date}T12:00` : date);
  // A date that can't be parsed is shown as it was written, since formatting it would give
  // "Invalid Date".
  if (Number.isNaN(due.getTime())) return <Pill tone="needs">Due {date}</Pill>;
  const day = due.toLocaleDateString('en-US', { month: 'short', day: 'numeric' });
  if (localDate(due) > today) return <span className="text-small text-ink-2">Due {day}</span>;
  return <Pill tone="needs">{localDate(due) < today ? `Overdue since ${day}` : 'Due today'}</Pill>;
}
