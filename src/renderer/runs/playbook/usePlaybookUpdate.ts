/*
 * Sends the changed fields of one workflow to be stored, has the queries that show them read
 * again, and runs the caller's callback if the workflow still existed.
 */
import { toast } from 'sonner';
import type { ScheduleUpdate } from '#renderer/playbooks/schedule/scheduleState.ts';
import { api } from '#renderer/shell/procedures/index.ts';
import type { Answers } from '../jobs/runAttention.ts';

export type StoredPlaybook = NonNullable<Answers['playbooks']['getById']>;

/** A save counts as pending until the page shows what is stored. */
export function usePlaybookUpdate(id: string) {
  const { playbooks, hooks, jobs, solutionPacks } = api.useUtils();
  const update = api.playbooks.update.useMutation({
    async onSuccess(stored) {
      if (!stored) toast.error('Failed to save: this workflow no longer exists.');
      for (const query of [playbooks.list, jobs.list, solutionPacks.packSchedule]) void query.invalidate();
      // A mutation stays pending until this promise settles, which is how isSaving also covers the
      // reading again. The queries above are not awaited, so they do not hold it up.
      await Promise.all([playbooks.getById.invalidate({ id }), hooks.list.invalidate()]);
    },
    onError: ({ message }) => void toast.error(`Failed to save: ${message}`),
  });
  return {
    isSaving: update.isPending,
    save: (changes: Partial<ScheduleUpdate> & { name?: string }, onSaved: () => void) =>
      update.mutate({ id, ...changes }, { onSuccess: (stored) => stored && onSaved() }),
  };
}
