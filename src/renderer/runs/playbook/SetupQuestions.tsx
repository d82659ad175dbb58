/*
 * Asks the owner for what a workflow needs to know, with one form per question, each saved by
 * itself. ScheduleTab reads the same questions through useSetupQuestions before it turns a
 * schedule on, so a saved answer has to refresh the queries that both draw from.
 */
import { useState } from 'react';
import { toast } from 'sonner';
import { api } from '#renderer/shell/procedures/index.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { Field } from '#renderer/ui/Field.tsx';
import { Input } from '#renderer/ui/Input.tsx';
import { Sheet } from '#renderer/ui/Sheet.tsx';
import type { StoredPlaybook } from './usePlaybookUpdate.ts';

/** What the pack that has brought a workflow needs to know. None for the owner's own. */
export const useSetupQuestions = ({ workspaceId, id: playbookId }: StoredPlaybook) =>
  api.solutionPacks.setupInputsOfPlaybook.useQuery({ workspaceId, playbookId }, { staleTime: 0 }).data ?? [];

export function SetupQuestions({ playbook }: { playbook: StoredPlaybook }) {
  return useSetupQuestions(playbook).map((asked) => (
    <Sheet key={asked.inputName} className="mt-5 p-4">
      <SetupQuestion {...asked} workspaceId={playbook.workspaceId} />
    </Sheet>
  ));
}

type QuestionProps = ReturnType<typeof useSetupQuestions>[number] & { workspaceId: string };

export function SetupQuestion({
  workspaceId,
  packId,
  inputName,
  label,
  question,
  placeholder,
  value,
}: QuestionProps) {
  const { playbooks, solutionPacks } = api.useUtils();
  // Undefined until the owner types, so the stored answer shows and the button is disabled. An
  // empty string is an edit too, and can be saved.
  const [typed, setTyped] = useState<string>();
  const save = api.solutionPacks.saveSetupInput.useMutation({
    async onSuccess() {
      // The refetch is awaited before the typed text is cleared; otherwise the field would fall
      // back to the old answer for a moment.
      await Promise.all([playbooks.invalidate(), solutionPacks.invalidate()]);
      setTyped(undefined);
      toast.success(`Saved your ${label}`);
    },
  });
  return (
    <form
      onSubmit={(event) => {
        event.preventDefault();
        // Nothing is sent for an untouched field, nor a second time while a save is under way.
        if (typed !== undefined && !save.isPending)
          save.mutate({ workspaceId, packId, inputName, value: typed });
      }}
    >
      <Field
        label={question}
        hint="Every run starts from this answer, also a scheduled one."
        error={save.error?.message}
      >
        <div className="flex gap-2">
          <Input
            placeholder={placeholder}
            readOnly={save.isPending}
            value={typed ?? value ?? ''}
            onChange={(event) => setTyped(event.target.value)}
          />
          <Button type="submit" disabled={typed === undefined} pending={save.isPending}>
            Save {label}
          </Button>
        </div>
      </Field>
    </form>
  );
}
