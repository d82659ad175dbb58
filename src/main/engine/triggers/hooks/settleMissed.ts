import { listHeldWork } from '#main/lib/index.ts';
import { skipMissed } from '../holds/missedSchedules.ts';
import { hookExecutor } from './HookExecutor.ts';
import { readHook } from './hookRows.ts';

interface MissedChoice {
  workspaceId: string;
  /** What was missed later the owner has not seen yet. */
  until: string;
  run: boolean;
}

/** Runs what schedules have missed as if they were due now, or lets it be. */
export async function settleMissed({ workspaceId, until, run }: MissedChoice): Promise<void> {
  const missed = listHeldWork(workspaceId).filter(({ cause, since }) => cause === 'missed' && since <= until);
  const settled = await Promise.allSettled(
    missed.map(async ({ workId: hookId }) => {
      const hook = run ? readHook(hookId) : undefined;
      const event = { type: 'schedule.triggered', hookId, isMadeUp: true, isAskedFor: true } as const;
      if (hook) await hookExecutor.triggerHook(hook, event);
      else skipMissed(hookId);
    }),
  );
  const failed = settled.find((outcome) => outcome.status === 'rejected');
  if (failed) throw failed.reason;
}
