import { Bookmark, BookmarkCheck, Brain, Eraser, NotebookPen, Pencil } from 'lucide-react';
import { useState, type ReactNode } from 'react';
import { toast } from 'sonner';
import type { z } from 'zod';
import { api } from '#renderer/shell/procedures/index.ts';
import { useUnsentText } from '#renderer/shell/unsentWork.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { ConfirmDialog } from '#renderer/ui/ConfirmDialog.tsx';
import { Field } from '#renderer/ui/Field.tsx';
import { FormDialog } from '#renderer/ui/FormDialog.tsx';
import { Input } from '#renderer/ui/Input.tsx';
import { Menu, MenuItem } from '#renderer/ui/Menu.tsx';
import { TextArea } from '#renderer/ui/TextArea.tsx';
import { toastError } from '#renderer/ui/toastError.ts';
import type { roomReplySchema } from '#shared/rooms/index.ts';

/** What a reply in a room belongs to. */
export type RoomSource = z.infer<typeof roomReplySchema>;

interface MessageFeedbackProps {
  workspaceId: string;
  sessionId?: string;
  messageId: string;
  /** The reply's own text. */
  content: string;
  precedingUserMessage?: string;
  /** Memories that the reply drew on. */
  memoryIds?: readonly string[];
  /** In a room, in place of the chat. */
  roomSource?: RoomSource;
}

const noMemories: readonly string[] = [];
const MAX_CAPTURED_CHARS = 500;

const messageOf = (error: unknown): string => (error instanceof Error ? error.message : String(error));

/** Teaches the workspace from a reply: what it established, what was wrong with it, what is worth keeping. */
export function MessageFeedback({
  workspaceId,
  sessionId,
  messageId,
  content,
  precedingUserMessage,
  memoryIds = noMemories,
  roomSource,
}: MessageFeedbackProps) {
  const utils = api.useUtils();
  const [isSaved, setSaved] = useState(false);
  const affirm = api.knowledge.affirmFromAnswer.useMutation({
    onError: (error) => toast.error(error.message),
    async onSuccess({ affirmed }) {
      setSaved(true);
      if (affirmed > 0) {
        toast.success(`Remembered — ${affirmed} item${affirmed === 1 ? '' : 's'} marked as affirmed`);
      } else {
        toast.info('Nothing to remember from this answer yet — try again after the next graph rebuild');
      }
      // Everything that shows knowledge: its entities, projections and graph.
      await utils.knowledge.invalidate();
    },
  });

  const [open, setOpen] = useState<'correct' | 'capture' | 'forget'>();
  const close = () => setOpen(undefined);
  const forget = api.memory.forgetByMessage.useMutation({
    onError: toastError,
    async onSuccess({ forgotten }) {
      close();
      setSaved(false);
      if (forgotten > 0) toast.success('Forgotten', { description: 'The conversation itself stays.' });
      else toast.info('Nothing is remembered from this answer');
      await Promise.all([utils.memory.invalidate(), utils.knowledge.invalidate()]);
    },
  });

  const inChat = sessionId ? { sessionId, assistantMessageId: messageId } : undefined;

  async function correct(text: string): Promise<boolean> {
    const correction = text.trim();
    const about =
      roomSource ??
      (inChat && { ...inChat, ...(memoryIds.length > 0 && { contradictedMemoryIds: [...memoryIds] }) });
    if (correction === '' || !about) return false;
    await utils.client.memory.recordCorrection.mutate({ ...about, content: correction });
    toast.success('Correction noted');
    return true;
  }

  async function capture(text: string): Promise<boolean> {
    const about =
      roomSource ??
      (inChat && {
        ...inChat,
        userMessage: precedingUserMessage ?? '',
        assistantMessage: content.slice(0, MAX_CAPTURED_CHARS),
      });
    if (!about) return false;
    const title = text.trim();
    await utils.client.memory.quickCapture.mutate({ ...about, ...(title && { title }) });
    toast.success('Saved to memory');
    return true;
  }

  return (
    <>
      <Menu
        side="top"
        trigger={
          <Button variant="quiet" size="sm" pending={affirm.isPending}>
            <Brain />
            Memory
          </Button>
        }
      >
        <MenuItem
          icon={isSaved ? BookmarkCheck : Bookmark}
          disabled={isSaved}
          onSelect={() => affirm.mutate(roomSource ?? { workspaceId, assistantMessageId: messageId })}
        >
          {isSaved ? 'Remembered' : 'Remember this'}
        </MenuItem>
        <MenuItem icon={Pencil} onSelect={() => setOpen('correct')}>
          Correct this…
        </MenuItem>
        <MenuItem icon={NotebookPen} onSelect={() => setOpen('capture')}>
          Save to memory…
        </MenuItem>
        <MenuItem icon={Eraser} onSelect={() => setOpen('forget')}>
          Forget this…
        </MenuItem>
      </Menu>
      {open === 'correct' && (
        <FeedbackForm
          title="Correct this"
          field={`correction:${messageId}`}
          submitLabel="Save correction"
          onSubmit={correct}
          onClose={close}
        >
          {(props) => (
            <Field label="What is right?">
              <TextArea rows={3} {...props} />
            </Field>
          )}
        </FeedbackForm>
      )}
      {open === 'capture' && (
        <FeedbackForm
          title="Save to memory"
          field={`capture:${messageId}`}
          submitLabel="Save"
          onSubmit={capture}
          onClose={close}
        >
          {(props) => (
            <Field label="Title" hint="You can leave it out.">
              <Input {...props} />
            </Field>
          )}
        </FeedbackForm>
      )}
      <ConfirmDialog
        open={open === 'forget'}
        onOpenChange={close}
        title="Forget what was learnt here?"
        description="What Tavrin remembers from this answer and your question is deleted for good. The conversation itself stays."
        confirmLabel="Forget it"
        variant="danger"
        pending={forget.isPending}
        onConfirm={() => forget.mutate(roomSource ?? { assistantMessageId: messageId })}
      />
    </>
  );
}

interface FeedbackFormProps {
  title: string;
  field: string;
  submitLabel: string;
  /** Answers whether there was anything to save. */
  onSubmit: (text: string) => Promise<boolean>;
  onClose: () => void;
  children: (props: { value: string; onChange: (event: { target: { value: string } }) => void }) => ReactNode;
}

/** One question. What was typed stays when it could not be saved. */
function FeedbackForm({ title, field, submitLabel, onSubmit, onClose, children }: FeedbackFormProps) {
  const [text, setText] = useUnsentText(field);
  const [isPending, setPending] = useState(false);

  async function submit() {
    setPending(true);
    try {
      if (!(await onSubmit(text))) return;
      setText('');
      onClose();
    } catch (error) {
      toast.error(messageOf(error));
    } finally {
      setPending(false);
    }
  }
  return (
    <FormDialog
      title={title}
      submitLabel={submitLabel}
      pending={isPending}
      onSubmit={() => void submit()}
      onClose={onClose}
    >
      {children({ value: text, onChange: ({ target }) => setText(target.value) })}
    </FormDialog>
  );
}
