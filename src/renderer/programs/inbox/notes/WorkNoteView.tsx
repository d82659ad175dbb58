/*
 * Turns the list's current note into the matching note component and wires its buttons to
 * navigation or procedure calls. The note itself belongs to the caller: a button that changes it
 * builds a new one and hands it to onChange. Calls that can fail inside a note run through
 * attempt, which puts either the new phase or the error into that note. The shared pending flag of
 * the line actions disables buttons while a call runs.
 */
import { useNavigate } from 'react-router';
import { api } from '#renderer/shell/procedures/index.ts';
import { roomPath, type InboxLineActions } from '../useInboxLineActions.tsx';
import {
  InboxFailedNote,
  InboxFinishNote,
  InboxRankNote,
  InboxRoomLinkNote,
  InboxSentNote,
  InboxStepNote,
} from './InboxNotes.tsx';
import type { NoteContent, WorkNote } from './workNote.ts';

interface WorkNoteViewProps {
  workspaceId: string;
  note: WorkNote;
  lineActions: InboxLineActions;
  movedTo: string | undefined;
  movesLater: boolean;
  onMoveNow: () => void;
  /** Does nothing once another note has taken this one's place. */
  onChange: (note: WorkNote) => void;
  onClose: () => void;
}

/** Draws the list's note, and does what its buttons say. */
export function WorkNoteView({
  workspaceId,
  note,
  lineActions,
  onChange,
  onClose,
  ...moving
}: WorkNoteViewProps) {
  const navigate = useNavigate();
  const { inbox } = api.useUtils().client;
  const { pending: busy, lineAction } = lineActions.actions;
  // Keeps the id and the place, so the changed note still counts as the same one and stays where
  // it stood.
  const become = (content: NoteContent) => onChange({ ...content, id: note.id, place: note.place });

  /** A failure stays inside the note, which keeps its phase. */
  function attempt<Note extends Extract<NoteContent, { error: unknown }>>(
    from: Note,
    call: () => Promise<unknown>,
    then: Partial<Note>,
  ) {
    // Both outcomes start from the note as it was at the click. Success merges in the new phase
    // and clears an earlier error, while failure changes the error alone.
    void lineActions.run(
      () => call().then(() => become({ ...from, ...then, error: null })),
      (error) => become({ ...from, error }),
    );
  }

  switch (note.kind) {
    case 'sent': {
      const card = `${roomPath(note.programId)}?result=${encodeURIComponent(note.cardId)}`;
      return <InboxSentNote text={note.text} onOpen={() => void navigate(card)} onClose={onClose} />;
    }
    case 'failed':
      return <InboxFailedNote failure={note.failure} onClose={onClose} />;
    case 'step':
      return <InboxStepNote text={note.text} onClose={onClose} />;
    case 'room_link': {
      const { programId, name, line } = note;
      // Sends the same line again, now that the room's link works.
      const onSend = () => lineAction(line, `send_to_room:${programId}`);
      return <InboxRoomLinkNote {...{ workspaceId, programId, name, busy, onSend, onClose }} />;
    }
    case 'finish': {
      const { rowIds, undone, error } = note;
      // Takes back exactly the rows this finish covered. With no rows the button is not offered.
      const onUndo = () =>
        attempt(note, () => inbox.undoFinish.mutate({ workspaceId, rowIds }), { undone: true });
      return <InboxFinishNote canUndo={rowIds.length > 0} {...{ undone, error, busy, onUndo, onClose }} />;
    }
    default: {
      const { click, ids, phase, error } = note;
      const rules = { workspaceId, ids: ids ?? [] };
      return (
        <InboxRankNote
          {...{ click, ids, phase, error, busy, onClose }}
          {...moving}
          onSave={(reason) =>
            attempt(note, () => inbox.noteRules.mutate({ ...rules, note: reason }), { phase: 'saved' })
          }
          onSkip={() => become({ ...note, phase: 'skipped' })}
          onUndo={() => attempt(note, () => inbox.undoRank.mutate(rules), { phase: 'undone' })}
        />
      );
    }
  }
}
