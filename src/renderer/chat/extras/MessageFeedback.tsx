import { Bookmark, BookmarkCheck, Eraser, NotebookPen, Pencil, type LucideIcon } from 'lucide-react';
import { useState, type FormEvent } from 'react';
import { toast } from 'sonner';
import type { z } from 'zod';
import { api } from '#renderer/shell/procedures/index.ts';
import { useUnsentText } from '#renderer/shell/unsentWork.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { ConfirmDialog } from '#renderer/ui/ConfirmDialog.tsx';
import { Field } from '#renderer/ui/Field.tsx';
import { IconButton } from '#renderer/ui/IconButton.tsx';
import { Input } from '#renderer/ui/Input.tsx';
import { Popover } from '#renderer/ui/Popover.tsx';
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

  const [isForgetting, setForgetting] = useState(false);
  const forget = api.memory.forgetByMessage.useMutation({
    onError: toastError,
    async onSuccess({ forgotten }) {
      setForgetting(false);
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
      <IconButton
        icon={isSaved ? BookmarkCheck : Bookmark}
        label={isSaved ? 'Remembered' : 'Remember this'}
        pending={affirm.isPending}
        disabled={isSaved}
        onClick={() => affirm.mutate(roomSource ?? { workspaceId, assistantMessageId: messageId })}
      />
      <FeedbackForm
        icon={Pencil}
        label="Correct this"
        field={`correction:${messageId}`}
        submitLabel="Save correction"
        onSubmit={correct}
      >
        {(props) => (
          <Field label="What is right?">
            <TextArea rows={3} {...props} />
          </Field>
        )}
      </FeedbackForm>
      <FeedbackForm
        icon={NotebookPen}
        label="Save to memory"
        field={`capture:${messageId}`}
        submitLabel="Save"
        onSubmit={capture}
      >
        {(props) => (
          <Field label="Title" hint="You can leave it out.">
            <Input {...props} />
          </Field>
        )}
      </FeedbackForm>
      <IconButton icon={Eraser} label="Forget this" onClick={() => setForgetting(true)} />
      <ConfirmDialog
        open={isForgetting}
        onOpenChange={setForgetting}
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
  icon: LucideIcon;
  label: string;
  field: string;
  submitLabel: string;
  /** Answers whether there was anything to save. */
  onSubmit: (text: string) => Promise<boolean>;
  children: (props: {
    value: string;
    onChange: (event: { target: { value: string } }) => void;
  }) => React.ReactNode;
}

/** A button with one question behind it. What was typed stays when it could not be saved. */
function FeedbackForm({ icon: Icon, label, field, submitLabel, onSubmit, children }: FeedbackFormProps) {
  const [open, setOpen] = useState(false);
  const [text, setText] = useUnsentText(field);
  const [isPending, setPending] = useState(false);

  const submit = async (event: FormEvent) => {
    event.preventDefault();
    setPending(true);
    try {
      if (!(await onSubmit(text))) return;
      setText('');
      setOpen(false);
    } catch (error) {
      toast.error(messageOf(error));
    } finally {
      setPending(false);
    }
  };
  return (
    <Popover
      label={label}
      open={open}
      onOpenChange={setOpen}
      side="top"
      align="end"
      trigger={
        <Button variant="quiet" size="sm" aria-label={label} title={label} className="w-7 px-0">
          <Icon className="size-4!" />
        </Button>
      }
    >
      <form onSubmit={(event) => void submit(event)} className="space-y-3">
        {children({ value: text, onChange: ({ target }) => setText(target.value) })}
        <Button type="submit" variant="accent" size="sm" pending={isPending}>
          {submitLabel}
        </Button>
      </form>
    </Popover>
  );
}
