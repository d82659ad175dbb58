/*
 * Shows the schedule that a workflow has, with a switch to pause it or turn it on, and a form to
 * change it. The switch sends the stored trigger with another enabled; the form sends what
 * buildScheduleUpdate makes of the edited state. Both save through the same usePlaybookUpdate.
 * Whether the schedule counts as active is worked out from the trigger, the pause after failed
 * runs and the workflow's hook together.
 */
import { toast } from 'sonner';
import { isOver } from '#shared/workflowSchedule.ts';
import { cronInWords } from '#renderer/playbooks/schedule/describeTrigger.ts';
import {
  ScheduleEditorFields,
  useScheduleEditorState,
} from '#renderer/playbooks/schedule/ScheduleEditor.tsx';
import {
  buildCronExpression,
  buildScheduleUpdate,
  deriveCadenceFromTrigger,
  type ScheduleUpdate,
} from '#renderer/playbooks/schedule/scheduleState.ts';
import { api } from '#renderer/shell/procedures/index.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { PageGroup } from '#renderer/ui/Page.tsx';
import { Sheet } from '#renderer/ui/Sheet.tsx';
import { StatusPill } from '#renderer/ui/StatusPill.tsx';
import { useSetupQuestions } from './SetupQuestions.tsx';
import { usePlaybookUpdate, type StoredPlaybook } from './usePlaybookUpdate.ts';

export function ScheduleTab({ playbook }: { playbook: StoredPlaybook }) {
  const { trigger, outputDestination, approvalPolicy, recurrencePausedAt } = playbook;
  const { state, setState, reset, isDirty } = useScheduleEditorState(
    {
      cadence: deriveCadenceFromTrigger(trigger),
      // Where nothing is stored, the form starts from what the runs do today: saving another field must not change that.
      outputDestination: outputDestination ?? { kind: 'none' },
      approvalPolicy: approvalPolicy ?? (trigger?.type === 'schedule' ? 'unattended' : 'interactive'),
    },
    playbook.lastModified,
  );
  const { save, isSaving } = usePlaybookUpdate(playbook.id);
  const { data: hooks } = api.hooks.list.useQuery({ workspaceId: playbook.workspaceId }, { staleTime: 0 });
  const hook = hooks?.find(
    ({ source, playbookId }) => source === 'playbook_trigger' && playbookId === playbook.id,
  );
  // Only null counts as unanswered, so an empty text that was saved passes.
  const unanswered = useSetupQuestions(playbook).filter(({ value }) => value === null);
  const isScheduled = state.kind !== 'manual';
  // The cron text of a schedule, or something falsy for a webhook, a manual trigger or none. The
  // tests on it below also narrow the type of trigger.
  const stored = trigger?.type === 'schedule' && trigger.schedule;
  // Without what it needs a schedule is switched off by itself, and the workflow does not hear of it.
  const isHeld = Boolean(trigger?.enabled && hook?.active === false);
  // All three must agree. A trigger with enabled true and a recurrencePausedAt is not active, so
  // the button reads "Turn on" and sends enabled true once more. A hook that is absent or still
  // loading does not count as held.
  const isActive = Boolean(trigger?.enabled && !recurrencePausedAt && !isHeld);
  // This outranks isActive: a schedule that is over shows "Over", even if enabled, and has no
  // switch.
  const isPast = Boolean(stored && isOver(stored));
  const other = trigger?.type === 'webhook' ? 'Started by a webhook' : 'Manual (no schedule)';

  // Only an update that leaves the trigger enabled is held back by open questions. Pausing, or a
  // change without a trigger, goes through. Two open labels A and B read "Add your A and B first."
  function send(update: Partial<ScheduleUpdate>) {
    if (update.trigger?.enabled && unanswered.length > 0) {
      toast.error(`Add your ${unanswered.map(({ label }) => label).join(' and ')} first.`, {
        description: 'The Overview tab asks for them.',
      });
    } else save(update, () => toast.success('Schedule saved'));
  }
  /** Another time does not turn on what was paused. */
  function saveEdited() {
    const update = buildScheduleUpdate(state, trigger);
    // A first schedule, an edit to an active one and an update that enables nothing go out as they
    // are. What is left is a paused schedule whose update would enable it. Moving a paused "30 14
    // * * 2" to another time thus stores the new time with enabled false, also where only
    // recurrencePausedAt had stopped it. This saves directly, since nothing is turned on and open
    // questions need not block it.
    if (!stored || isActive || !update.trigger?.enabled) return send(update);
    save({ ...update, trigger: { ...update.trigger, enabled: false } }, () =>
      toast.success('Schedule saved', { description: 'It stays paused until you turn it on.' }),
    );
  }

  // Both buttons share isSaving, and isDirty tells which of them is at work: the switch is
  // disabled while there are edits, and the save button while there are none.
  return (
    <>
      <PageGroup title="Current schedule">
        <Sheet className="flex min-h-14 items-center gap-3 px-4 py-2.5">
          {trigger && trigger.type !== 'manual' && (
            <StatusPill
              variant={isActive && !isPast ? 'success' : 'neutral'}
              label={isPast ? 'Over' : isActive ? 'Active' : 'Paused'}
            />
          )}
          <p className="flex-1">
            {stored ? cronInWords(stored, trigger.timezone) : other}
            {stored && (recurrencePausedAt || isHeld) && (
              <span className="block text-ui text-ink-2">
                {recurrencePausedAt
                  ? 'It was paused because several runs in a row failed.'
                  : 'It was paused because something that it needs is missing. Run it once to see what.'}
              </span>
            )}
          </p>
          {stored && !isPast && (
            <Button
              size="sm"
              // Saving would drop what is being edited below.
              disabled={isDirty}
              pending={isSaving && !isDirty}
              onClick={() => send({ trigger: { ...trigger, enabled: !isActive } })}
            >
              {isActive ? 'Pause' : 'Turn on'}
            </Button>
          )}
        </Sheet>
      </PageGroup>
      <PageGroup title="Edit schedule">
        <Sheet className="grid gap-4 p-4">
          <ScheduleEditorFields state={state} onChange={(patch) => setState({ ...state, ...patch })} />
          <div className="flex flex-wrap items-center gap-2">
            <Button variant="accent" disabled={!isDirty} pending={isSaving && isDirty} onClick={saveEdited}>
              {isSaving && isDirty ? 'Saving…' : isScheduled ? 'Save schedule' : 'Save (manual only)'}
            </Button>
            <Button variant="quiet" disabled={!isDirty || isSaving} onClick={reset}>
              Discard changes
            </Button>
            {isDirty && isScheduled && (
              <p role="status" className="text-ui text-ink-2">
                Will save as:{' '}
                <span className="text-ink">{cronInWords(buildCronExpression(state) ?? '')}</span>
                {trigger?.timezone && ` (${trigger.timezone})`}
              </p>
            )}
          </div>
        </Sheet>
      </PageGroup>
    </>
  );
}
