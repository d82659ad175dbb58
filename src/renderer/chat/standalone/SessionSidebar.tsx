/*
 * Lists the chats under headings by day, with a menu that begins one and a row for each that can
 * be opened, renamed or deleted. Chats and actions come from the session context, which the rows
 * read too, so the title being edited is shared state. The sidebar itself keeps only how many rows
 * are asked for and which chat awaits the confirmation of its deletion. A row hands opening and
 * deleting up to the sidebar, but renames through the context directly.
 */
import {
  ArrowLeft,
  ChevronDown,
  EllipsisVertical,
  EyeOff,
  MessageSquarePlus,
  PencilLine,
  Trash2,
  Workflow,
} from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import { useNavigate } from 'react-router';
import { useWaitingChats } from '#renderer/shell/useWaitingChats.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { cn } from '#renderer/ui/cn.ts';
import { ConfirmDialog } from '#renderer/ui/ConfirmDialog.tsx';
import { Flag } from '#renderer/ui/Flag.tsx';
import { Menu, MenuItem } from '#renderer/ui/Menu.tsx';
import { ScrollArea } from '#renderer/ui/ScrollArea.tsx';
import { useMinute } from '#renderer/ui/useMinute.ts';
import { WAIT_WORDS, type WaitKind } from '#shared/schemas/chatStream.ts';
import { useChatSessionContext } from '../session/chatSessionContext.ts';
import { bucketSessions, formatRelative, type ListedSession } from './bucketSessions.ts';
import { chatTitle } from './chatTitle.ts';

/** How many chats are drawn, and how many more the owner asks for at a time. */
const DRAWN = 100;

interface SessionSidebarProps {
  /**
   * Decides the header: with it there is a Home button, without it a plain heading.
   */
  onBack?: () => void;
  /**
   * Called for each chat that is chosen here, also for a planner's, which leads to another screen.
   */
  onSessionClick?: (id: string) => void;
  /**
   * Called after a new chat was asked for. For an incognito one that is after the attempt has
   * ended, and also when it failed, because the handler reports the error itself and does not
   * reject.
   */
  onNewChat?: () => void;
}

/** The chats, the last one used first. */
export function SessionSidebar({ onBack, onSessionClick, onNewChat }: SessionSidebarProps) {
  const chat = useChatSessionContext();
  const { sessions, sessionsLoading, activeSessionId, setActiveSessionId } = chat;
  const waiting = useWaitingChats();
  // The value is not used. The hook makes the list render again as time passes, since the day
  // groups and the ages below are worked out from the clock during the render.
  useMinute();
  // The chat whose deletion is being asked about; undefined keeps the dialog closed.
  const [deleted, setDeleted] = useState<ListedSession>();
  const [asked, setAsked] = useState(DRAWN);
  const list = useRef<HTMLDivElement>(null);
  // This is -1 when no chat is open or the open one is not in the list, and `activeAt + 1` then
  // adds nothing to the count below.
  const activeAt = sessions.findIndex(({ id }) => id === activeSessionId);
  // The open chat is drawn wherever it stands: at index 249 with 100 asked for, 250 rows are
  // drawn, and the button below then asks for 350.
  const drawn = Math.max(asked, activeAt + 1);
  const isListed = activeAt >= 0;
  // Whoever comes back to an older chat finds it in the list, too.
  useEffect(() => {
    // The chats may arrive after the id is known, so the effect depends on `isListed` as well and
    // runs again once the row exists. It finds the row by the `aria-current` that `SessionRow`
    // sets; `nearest` leaves the list still if the row is in view already.
    if (isListed) list.current?.querySelector('[aria-current]')?.scrollIntoView({ block: 'nearest' });
  }, [isListed, activeSessionId]);
  const navigate = useNavigate();
  // A planner's chat does not become the active one here; it is only navigated to, by its
  // authoring id.
  const open = ({ id, authoringSessionId }: ListedSession) => {
    // The planner answers beside the workflow that it sets up.
    if (authoringSessionId)
      void navigate(`/playbooks/new?authoringSessionId=${encodeURIComponent(authoringSessionId)}`);
    else setActiveSessionId(id);
    onSessionClick?.(id);
  };
  // The list is cut to `drawn` before it is grouped, so the last heading may show only part of its
  // chats until more are asked for. The grey bars stand only for a first load: chats that are
  // known already stay visible.
  return (
    <aside aria-label="Chats" className="flex h-full min-w-0 flex-col text-ui">
      <header className="flex h-(--bar) shrink-0 items-center justify-between pr-1 pl-4">
        {onBack ? (
          <Button variant="quiet" size="sm" onClick={onBack}>
            <ArrowLeft className="size-4!" />
            Home
          </Button>
        ) : (
          <b className="px-2">Chats</b>
        )}
        <Menu
          align="end"
          trigger={
            <Button size="sm" aria-label="New chat">
              New
              <ChevronDown />
            </Button>
          }
        >
          <MenuItem
            icon={MessageSquarePlus}
            onSelect={() => {
              // This one happens at once, so the callback can follow directly. An incognito chat
              // has to be created first, hence the `then` below.
              chat.handleNewTab();
              onNewChat?.();
            }}
          >
            New chat
          </MenuItem>
          <MenuItem icon={EyeOff} onSelect={() => void chat.handleNewIncognitoTab().then(onNewChat)}>
            New incognito chat
          </MenuItem>
        </Menu>
      </header>
      <ScrollArea className="flex-1" viewportRef={list} viewportClassName="pr-1 pb-4 pl-4">
        {sessionsLoading && sessions.length === 0 && (
          <div role="status" aria-label="Loading chat sessions" className="space-y-2 px-2 pt-4">
            <div className="h-3.5 animate-pulse rounded-1 bg-line" />
            <div className="h-3.5 animate-pulse rounded-1 bg-line" />
            <div className="h-3.5 w-2/3 animate-pulse rounded-1 bg-line" />
          </div>
        )}
        {!sessionsLoading && sessions.length === 0 && (
          <p className="px-2 pt-4 text-ink-3">No chats yet — start typing below.</p>
        )}
        {bucketSessions(sessions.slice(0, drawn)).map(({ label, sessions: members }) => (
          <section key={label} aria-label={label}>
            <h3 className="kind px-2 pt-3.5 pb-1.5">{label}</h3>
            {members.map((session) => (
              <SessionRow
                key={session.id}
                session={session}
                waitsFor={waiting.find(({ sessionId }) => sessionId === session.id)?.kind}
                onOpen={() => open(session)}
                onDelete={() => setDeleted(session)}
              />
            ))}
          </section>
        ))}
        {sessions.length > drawn && (
          <Button variant="quiet" size="sm" className="mt-2" onClick={() => setAsked(drawn + DRAWN)}>
            Show older chats
          </Button>
        )}
      </ScrollArea>
      <ConfirmDialog
        open={deleted !== undefined}
        onOpenChange={() => setDeleted(undefined)}
        title="Delete this chat?"
        description="Its messages are deleted with it. What agents made or sent stays."
        confirmLabel="Delete chat"
        variant="danger"
        onConfirm={() => {
          // The deletion is not awaited: the dialog closes at once, and the handler reports a
          // failure itself.
          if (deleted) void chat.handleDeleteSession(deleted.id);
          setDeleted(undefined);
        }}
      />
    </aside>
  );
}

interface SessionRowProps {
  session: ListedSession;
  /**
   * Undefined when nothing in the chat waits, and the row then has no flag.
   */
  waitsFor: WaitKind | undefined;
  onOpen: () => void;
  onDelete: () => void;
}

/**
 * One row in two shapes: a text field while its id is the one being edited in the context,
 * otherwise a button with an options menu.
 */
function SessionRow({ session, waitsFor, onOpen, onDelete }: SessionRowProps) {
  const chat = useChatSessionContext();
  const { id, updatedAt, incognito, authoringSessionId } = session;
  const isActive = id === chat.activeSessionId;
  // Messages are at hand only for the open chat. Any other chat without a title of its own
  // therefore reads "New chat" or "Incognito chat", not its first message.
  const title = chatTitle(session, isActive ? chat.messages : []);
  if (chat.editingSessionId === id) {
    // Leaving the field saves as Enter does. The commit passes over a title that is blank, or the
    // same as before once trimmed, so such an edit sends nothing.
    return (
      <input
        aria-label="Chat title"
        value={chat.editTitle}
        // The owner has just asked for it.
        // eslint-disable-next-line jsx-a11y/no-autofocus
        autoFocus
        onFocus={({ target }) => target.select()}
        onChange={({ target }) => chat.setEditTitle(target.value)}
        onBlur={() => void chat.handleRenameCommit()}
        onKeyDown={({ key }) => {
          if (key === 'Enter') void chat.handleRenameCommit();
          if (key === 'Escape') chat.handleRenameCancel();
        }}
        className="h-7.5 w-full rounded-2 border border-edge bg-sheet px-2"
      />
    );
  }
  // A double click delivers its single clicks first, so renaming that way opens the chat as well.
  // `aria-current` is more than a label: the sidebar scrolls to the row that has it. The age turns
  // invisible but keeps its space while the options button shows over it, and that button stays
  // visible as long as its menu is open.
  return (
    <div
      className={cn(
        'group relative flex h-7.5 items-center rounded-2 hover:bg-hover',
        isActive && 'bg-selected font-semibold hover:bg-selected',
      )}
    >
      <button
        type="button"
        title={title}
        aria-current={isActive ? 'page' : undefined}
        onClick={onOpen}
        onDoubleClick={() => chat.handleRenameStart(id)}
        className="flex h-full min-w-0 flex-1 items-center gap-2 rounded-2 px-2 text-left"
      >
        {waitsFor && <Flag text={WAIT_WORDS[waitsFor]} size="sm" className="-mr-1 -ml-2 shrink-0" />}
        {incognito && <EyeOff role="img" aria-label="Incognito" className="size-3.5! text-ink-3" />}
        {authoringSessionId && (
          <Workflow role="img" aria-label="Workflow" className="size-3.5! shrink-0 text-ink-3" />
        )}
        <span className="min-w-0 flex-1 truncate">{title}</span>
        <span className="text-small font-normal text-ink-3 group-focus-within:invisible group-hover:invisible">
          {formatRelative(updatedAt)}
        </span>
      </button>
      <Menu
        align="end"
        trigger={
          <button
            type="button"
            aria-label={`${title}: options`}
            className="absolute right-1 grid size-6 place-items-center rounded-1 opacity-0 group-focus-within:opacity-100 group-hover:opacity-100 data-[state=open]:opacity-100"
          >
            <EllipsisVertical className="size-3.5!" />
          </button>
        }
      >
        <MenuItem icon={PencilLine} onSelect={() => chat.handleRenameStart(id)}>
          Rename
        </MenuItem>
        <MenuItem icon={Trash2} destructive onSelect={onDelete}>
          Delete chat
        </MenuItem>
      </Menu>
    </div>
  );
}
