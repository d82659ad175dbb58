/** The short notes that stand where the owner acted: what was done, and the one next step. */
import { useState, type ReactNode } from 'react';
import { useNavigate } from 'react-router';
import { CONNECTIONS_ADDRESS } from '#renderer/cards/room/panel/rowActions.ts';
import { RANK_WORD } from '#renderer/cards/senders/SenderPieces.tsx';
import { api } from '#renderer/shell/procedures/index.ts';
import { Button, type ButtonProps } from '#renderer/ui/Button.tsx';
import { cn } from '#renderer/ui/cn.ts';
import { Input } from '#renderer/ui/Input.tsx';
import { roomEmailSettingsPath, type InboxFailure, type RankClick } from '../useInboxLineActions.tsx';

const INBOX_NO_REPLY_NOTE = 'No reply will be sent. This email is off Work.';
const MOVES_LATER = 'The list stays as it is for now.';
/**
 * Applied through the input's maxLength, so typing simply stops there.
 */
const REASON_CHARS = 300;

/**
 * The caller's props are spread last, so a note can still change the size or variant.
 */
export const NoteButton = (props: ButtonProps) => <Button size="sm" variant="quiet" {...props} />;

interface Closable {
  onClose: () => void;
}

interface FrameProps extends Closable {
  text: string;
  warns?: boolean;
  buttons?: ReactNode;
  error?: string | null;
  children?: ReactNode;
}

/**
 * The shared shape of the notes here. A warning is announced as an alert, which interrupts a
 * screen reader, and other text as a status, which waits. The error has an alert of its own below
 * the text, so a failed button press is told without replacing what the note says. A null or empty
 * error draws nothing.
 */
function Frame({ text, warns = false, buttons, error, onClose, children }: FrameProps) {
  return (
    <div
      className={cn('my-2 space-y-1 rounded-2 py-1 pr-1 pl-3 text-ui', warns ? 'bg-needs-tint' : 'bg-well')}
    >
      <div className="flex flex-wrap items-center justify-end">
        <p
          role={warns ? 'alert' : 'status'}
          className={cn('min-w-0 flex-1 basis-48 py-1 wrap-anywhere', warns && 'text-needs-ink')}
        >
          {text}
        </p>
        {buttons}
        <NoteButton onClick={onClose}>Close</NoteButton>
      </div>
      {error && (
        <p role="alert" className="pb-1 wrap-anywhere text-failed-ink">
          {error}
        </p>
      )}
      {children}
    </div>
  );
}

/**
 * A topic is spoken of in the plural and anything else in the singular. Without a rank the click
 * has taken a ranking away, so the topic “Offers” gives "Got it. Emails about “Offers” are back to
 * their usual rank."
 */
function inboxRankNoteText({ scope, label, rank }: RankClick): string {
  const who = scope === 'topic' ? `Emails about “${label}”` : label;
  if (rank) return `Got it. ${who} will rank ${RANK_WORD[rank]} from now on.`;
  return `Got it. ${who} ${scope === 'topic' ? 'are back to their' : 'is back to its'} usual rank.`;
}

/**
 * The reason form is drawn in asking alone. Both saved and skipped hide it but keep Undo, while
 * undone replaces the whole note.
 */
export type RankPhase = 'asking' | 'saved' | 'skipped' | 'undone';

interface RankNoteProps extends Closable {
  click: RankClick;
  /** Of the stored rules, once the main process has answered. */
  ids: readonly string[] | null;
  phase: RankPhase;
  movedTo?: string;
  /**
   * Adds the sentence that the list stays as it is, and the "Move now" button along with it.
   */
  movesLater: boolean;
  busy: boolean;
  error: string | null;
  onSave: (reason: string) => void;
  onSkip: () => void;
  onUndo: () => void;
  onMoveNow: () => void;
}

export function InboxRankNote({ click, ids, phase, movedTo, movesLater, busy, error, ...on }: RankNoteProps) {
  // Lives in this component, so the typed reason survives a failed save as long as the note stays
  // mounted. The hook must stay above the early return, because React needs the same hooks in each
  // render.
  const [reason, setReason] = useState('');
  if (phase === 'undone') return <Frame text="Undone." onClose={on.onClose} />;
  // Parts that do not apply are undefined or false and are filtered out before joining, so no
  // stray spaces remain.
  const sentences = [
    inboxRankNoteText(click),
    movedTo,
    movesLater && MOVES_LATER,
    phase === 'saved' && 'Reason saved.',
  ];
  // Until the ids arrive there are no stored rules to attach a reason to, so Save waits for them
  // as well as for a running call. A reason of spaces alone does not count, though the text is
  // passed on as typed.
  const canSave = reason.trim() !== '' && ids !== null && !busy;
  return (
    <Frame
      text={sentences.filter(Boolean).join(' ')}
      error={error}
      onClose={on.onClose}
      buttons={
        <>
          {movesLater && (
            <NoteButton className="text-ink underline" onClick={on.onMoveNow}>
              Move now
            </NoteButton>
          )}
          {ids && (
            <NoteButton disabled={busy} onClick={on.onUndo}>
              Undo
            </NoteButton>
          )}
        </>
      }
    >
      {phase === 'asking' && click.rank && (
        <form
          className="flex gap-1.5 pb-1.5"
          onSubmit={(event) => {
            // Without this the browser would submit the form itself and load the page anew.
            event.preventDefault();
            if (canSave) on.onSave(reason);
          }}
        >
          <Input
            size="sm"
            aria-label="Why? (optional)"
            placeholder="Why? (optional)"
            maxLength={REASON_CHARS}
            value={reason}
            onChange={({ target }) => setReason(target.value)}
          />
          <Button type="submit" size="sm" disabled={!canSave}>
            Save
          </Button>
          <NoteButton onClick={on.onSkip}>Skip</NoteButton>
        </form>
      )}
    </Frame>
  );
}

export const InboxSentNote = ({ onOpen, ...note }: Closable & { text: string; onOpen: () => void }) => (
  <Frame {...note} buttons={<NoteButton onClick={onOpen}>Open card</NoteButton>} />
);

export const InboxStepNote = (note: Closable & { text: string }) => <Frame {...note} />;

interface FinishNoteProps extends Closable {
  undone: boolean;
  canUndo: boolean;
  busy: boolean;
  error: string | null;
  onUndo: () => void;
}

/**
 * Undo is offered only while the finish still stands and there is something to take back. The
 * error and the close handler pass through to the frame untouched.
 */
export function InboxFinishNote({ undone, canUndo, busy, onUndo, ...note }: FinishNoteProps) {
  const undo = (
    <NoteButton disabled={busy} onClick={onUndo}>
      Undo
    </NoteButton>
  );
  return (
    <Frame {...note} text={undone ? 'Undone.' : INBOX_NO_REPLY_NOTE} buttons={!undone && canUndo && undo} />
  );
}

/**
 * The next step is optional. Without one the note shows the failure and Close alone.
 */
export function InboxFailedNote({ failure: { text, next }, onClose }: Closable & { failure: InboxFailure }) {
  const navigate = useNavigate();
  const step = next && <NoteButton onClick={() => void navigate(next.to)}>{next.label}</NoteButton>;
  return <Frame warns text={text} buttons={step} onClose={onClose} />;
}

interface RoomLinkNoteProps extends Closable {
  workspaceId: string;
  programId: string;
  name: string;
  busy: boolean;
  onSend: () => void;
}

/** For a room whose Gmail link needs mending before mail can go to it. */
export function InboxRoomLinkNote({
  workspaceId,
  programId,
  name,
  busy,
  onSend,
  onClose,
}: RoomLinkNoteProps) {
  const room = { workspaceId, programId };
  const navigate = useNavigate();
  // A stale time of zero makes the note ask again each time it is mounted, even if a link state is
  // cached, since the link may have changed in the meantime.
  const { data, error, refetch } = api.programs.emailIntakeLink.useQuery(room, { staleTime: 0 });
  // Runs after success and failure alike. Because the refetch is returned, the mutation stays
  // pending until the fresh link state is in, and so does the button.
  const relink = api.programs.relinkEmailIntake.useMutation({ onSettled: () => refetch() });
  const link = data?.link;
  // A successful re-link counts at once, whatever the query last said. The buttons then change
  // from mending the link to sending the email.
  const works = relink.isSuccess || link?.state === 'ok';
  // Holds the kind of repair only for a broken link, otherwise false. A kind other than relink or
  // connections draws no repair button, and opening the room remains.
  const fix = !works && link?.state === 'broken' && link.fix.kind;

  function textOf() {
    if (relink.isSuccess) return `Re-linked. ${name} reads its email again.`;
    if (link?.state === 'broken') return `${name} can’t take email right now. ${link.text}`;
    if (link) return `${name}’s Gmail link works again.`;
    // Reached without a link. An answer that has none and a failed query read the same here, and
    // only while neither has come does the note say that it is checking.
    return data !== undefined || error
      ? `${name} doesn’t take email right now.`
      : `Checking ${name}’s email…`;
  }
  const buttons = works ? (
    <NoteButton disabled={busy} onClick={onSend}>
      Send to {name}
    </NoteButton>
  ) : (
    <>
      {fix === 'relink' && (
        <NoteButton pending={relink.isPending} onClick={() => relink.mutate(room)}>
          Re-link Gmail
        </NoteButton>
      )}
      {fix === 'connections' && (
        <NoteButton onClick={() => void navigate(CONNECTIONS_ADDRESS)}>Open Connections</NoteButton>
      )}
      <NoteButton onClick={() => void navigate(roomEmailSettingsPath(programId))}>Open {name}</NoteButton>
    </>
  );
  // An error from re-linking goes before one from reading the link, as it answers the button just
  // pressed.
  return (
    <Frame text={textOf()} buttons={buttons} error={(relink.error ?? error)?.message} onClose={onClose} />
  );
}
