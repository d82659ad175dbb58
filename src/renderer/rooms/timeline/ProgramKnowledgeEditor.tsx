import { useState } from 'react';
import { api } from '#renderer/shell/procedures/index.ts';
import { useUnsentText } from '#renderer/shell/unsentWork.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { Dialog } from '#renderer/ui/Dialog.tsx';
import { Disclosure } from '#renderer/ui/Disclosure.tsx';
import { Field } from '#renderer/ui/Field.tsx';
import { TextArea } from '#renderer/ui/TextArea.tsx';
import {
  KNOWLEDGE_EXCERPT_MAX,
  KNOWLEDGE_SUMMARY_MAX,
  type ProgramKnowledge,
  type RoomSourceRef,
} from '#shared/rooms/index.ts';

interface ProgramKnowledgeEditorProps {
  target: {
    result: RoomSourceRef & { title: string; summary: string; content: string };
    saved?: ProgramKnowledge | undefined;
  };
  programId: string;
  workspaceId: string;
  programName: string;
  onClose: () => void;
  onSaved: (saved: ProgramKnowledge) => void;
}

/** Keeps a summary of a card, a reply or a document for the room's later turns. */
export function ProgramKnowledgeEditor({
  target,
  programId,
  workspaceId,
  programName,
  onClose,
  onSaved,
}: ProgramKnowledgeEditorProps) {
  // As it was at the opening: a later revision is one that the owner has not seen.
  const [{ result, saved }] = useState(target);
  const [summary, setSummary, forgetSent] = useUnsentText(
    `knowledge summary:${programId}:${result.id}`,
    saved?.summary ?? result.summary.slice(0, KNOWLEDGE_SUMMARY_MAX),
  );
  const { roomKnowledge } = api.useUtils().programs;
  const save = api.programs.saveRoomKnowledge.useMutation({
    onSuccess(item) {
      forgetSent(summary);
      onSaved(item);
    },
    onSettled: () => void roomKnowledge.invalidate(),
  });
  const submit = () =>
    save.mutate({
      programId,
      workspaceId,
      source: { kind: result.kind, id: result.id },
      summary,
      ...(saved && { expectedRevision: saved.revision }),
    });
  return (
    <Dialog
      open
      onOpenChange={() => {
        if (!save.isPending) onClose();
      }}
      title={saved ? 'Edit saved knowledge' : 'Save to Knowledge'}
      description={`Keep reusable context for ${programName}. Saving a summary does not verify its claims.`}
      actions={
        <>
          <Button variant="accent" disabled={!summary.trim()} pending={save.isPending} onClick={submit}>
            {save.isPending ? 'Saving…' : 'Save knowledge'}
          </Button>
          <Button variant="quiet" disabled={save.isPending} onClick={onClose}>
            Cancel
          </Button>
        </>
      }
    >
      <div className="space-y-3">
        <Field label="Knowledge summary">
          <TextArea
            rows={5}
            maxLength={KNOWLEDGE_SUMMARY_MAX}
            disabled={save.isPending}
            value={summary}
            onChange={(event) => setSummary(event.target.value)}
          />
        </Field>
        <Disclosure label={`Source: ${result.title}`}>
          <p className="text-ui wrap-anywhere whitespace-pre-wrap text-ink-2">
            {saved?.source.excerpt ?? result.content.slice(0, KNOWLEDGE_EXCERPT_MAX)}
          </p>
        </Disclosure>
        <p className="text-small text-ink-3">
          Used by this program on subsequent room turns. Up to 20 summaries; recent items take priority within
          the context budget.
        </p>
        {save.error && (
          <p role="alert" className="text-ui text-failed-ink">
            {save.error.message}
          </p>
        )}
      </div>
    </Dialog>
  );
}
