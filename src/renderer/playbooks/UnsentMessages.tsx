import { api } from '#renderer/shell/procedures/index.ts';
import { useActiveProjectId } from '#renderer/shell/uiStore.ts';

/** In the question whether a run or a job is to be deleted: whom nobody would answer then. */
export function UnsentMessages({ of }: { of: { runId: string } | { playbookId: string } }) {
  const workspaceId = useActiveProjectId();
  const { data: people = [] } = api.runs.listWaitingPeople.useQuery({ workspaceId, ...of });
  if (people.length === 0) return null;
  return (
    <p className="mt-2 text-ui font-medium">
      What it has written to {new Intl.ListFormat('en').format(people)} still waits for your approval, and is
      deleted unsent.
    </p>
  );
}
