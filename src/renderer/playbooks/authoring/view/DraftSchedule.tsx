/*
 * Shows when the draft will run as a small button, and opens a dialog to change the schedule, the
 * destination of the result and whether runs appear on Home. The cadence is settled once in
 * DraftSchedule, from the draft's trigger or else from the requirements, and the dialog starts
 * from that. Saving writes the requirements back against the current revision and refreshes the
 * read model.
 */
import { Clock } from 'lucide-react';
import { useState } from 'react';
import { api } from '#renderer/shell/procedures/index.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { Checkbox } from '#renderer/ui/Checkbox.tsx';
import { Dialog } from '#renderer/ui/Dialog.tsx';
import { toastError } from '#renderer/ui/toastError.ts';
import { OPEN_STATES } from '#shared/schemas/authoringSession.ts';
import type { SessionCadence, SessionRequirements } from '#shared/schemas/sessionRequirements.ts';
import { cronInWords, describeCadenceLabel } from '../../schedule/describeTrigger.ts';
import { ScheduleEditorFields, useScheduleEditorState } from '../../schedule/ScheduleEditor.tsx';
import {
  buildCronExpression,
  buildScheduleUpdate,
  deriveCadenceFromTrigger,
} from '../../schedule/scheduleState.ts';
import type { Authoring } from '../session/useAuthoringSession.ts';

/** When the draft will run and where its result goes, and the way to change both. */
export function DraftSchedule({ authoring }: { authoring: Authoring }) {
  const { requirements, session } = authoring;
  const [isOpen, setOpen] = useState(false);
  // Nothing is shown until there are requirements, because the dialog saves a changed copy of
  // them.
  if (!requirements) return null;
  // The draft's own trigger is the later word, and the one that is saved.
  const trigger = session.playbookDraft?.trigger;
  const cadence = trigger ? deriveCadenceFromTrigger(trigger) : requirements.cadence;
  // The trigger's own expression comes first, then that of a cron cadence. A manual cadence
  // without a trigger gives false, and the label then comes from describeCadenceLabel.
  const expression = trigger?.schedule ?? (cadence.kind === 'cron' && cadence.expression);
  const scheduleLabel = expression ? cronInWords(expression) : describeCadenceLabel(cadence);
  // The dialog is mounted only while open, so each opening starts from the current values and
  // drops edits that were cancelled.
  return (
    <>
      <Button
        variant="quiet"
        size="sm"
        className="min-w-0 shrink"
        aria-label={`Edit trigger: ${scheduleLabel}`}
        title={`Runs · ${scheduleLabel} · Edit trigger`}
        disabled={!OPEN_STATES.includes(session.state)}
        onClick={() => setOpen(true)}
      >
        <Clock />
        <span className="truncate leading-normal">{scheduleLabel}</span>
      </Button>
      {isOpen && (
        <ScheduleDialog
          authoring={authoring}
          requirements={{ ...requirements, cadence }}
          onClose={() => setOpen(false)}
        />
      )}
    </>
  );
}

interface ScheduleDialogProps {
  authoring: Authoring;
  /**
   * Its cadence is the settled one, which may differ from the cadence in authoring.requirements.
   */
  requirements: SessionRequirements;
  onClose: () => void;
}

function ScheduleDialog({ authoring, requirements, onClose }: ScheduleDialogProps) {
  const { cadence, outputDestination } = requirements;
  // The editor does not take a raw expression, so a cron cadence goes through the form of a
  // trigger to become one that it can show. The enabled flag is there to complete that form and
  // switches nothing on.
  const { state, setState, isDirty } = useScheduleEditorState({
    outputDestination,
    cadence:
      cadence.kind === 'cron'
        ? deriveCadenceFromTrigger({ type: 'schedule', enabled: true, schedule: cadence.expression })
        : cadence,
  });
  // Kept beside the editor's state, which does not cover it. That is why the Save button compares
  // it separately from isDirty.
  const [surfaceToPulse, setSurfaceToPulse] = useState(requirements.surfaceToPulse);
  // Only success closes the dialog. After a failure it stays open with the edits in place, so the
  // owner can try again.
  const save = api.authoring.setRequirements.useMutation({
    onSuccess: onClose,
    onError: toastError,
    onSettled: authoring.invalidateReadModel,
  });
  function handleSaveSchedule(): void {
    // As an expression, it fires at the very hour that the editor has shown.
    const expression = buildCronExpression(state);
    // When the editor yields no expression, the draft is saved as one that is started by hand.
    const chosen: SessionCadence = expression ? { kind: 'cron', expression } : { kind: 'manual' };
    // Of the schedule update, only the destination is used; the cadence comes from the expression
    // above.
    const changes = { cadence: chosen, outputDestination: buildScheduleUpdate(state).outputDestination };
    // The requirements are sent whole, with these three fields replaced, so that the rest keep
    // their values.
    save.mutate({
      ...authoring.ids,
      expectedRevision: authoring.revision,
      requirements: { ...requirements, ...changes, surfaceToPulse },
    });
  }
  return (
    <Dialog
      open
      onOpenChange={onClose}
      title="Schedule and result"
      description="Nothing runs before you save the workflow. If the result goes elsewhere, its steps need another test."
      actions={
        <>
          <Button
            variant="accent"
            pending={save.isPending}
            disabled={!isDirty && surfaceToPulse === requirements.surfaceToPulse}
            onClick={handleSaveSchedule}
          >
            Save
          </Button>
          <Button variant="quiet" onClick={onClose}>
            Cancel
          </Button>
        </>
      }
    >
      <ScheduleEditorFields
        state={state}
        hasPolicy={false}
        onChange={(patch) => setState({ ...state, ...patch })}
      />
      <Checkbox
        className="mt-4"
        label="Also show each run on Home"
        checked={surfaceToPulse}
        onCheckedChange={setSurfaceToPulse}
      />
    </Dialog>
  );
}
