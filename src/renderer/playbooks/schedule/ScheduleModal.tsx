import { CalendarClock } from 'lucide-react';
import { toast } from 'sonner';
import { api } from '#renderer/shell/procedures/index.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { Dialog } from '#renderer/ui/Dialog.tsx';
import type { TriggerConfig } from '#shared/schemas/triggerConfig.ts';
import { ScheduleEditorFields, useScheduleEditorState } from './ScheduleEditor.tsx';
import { buildScheduleUpdate, type ScheduleEditorInitial } from './scheduleState.ts';

interface ScheduleModalProps {
  open: boolean;
  onOpenChange: (open: boolean) => void;
  playbookId: string;
  /** What it was saved with: its time zone stays, and so does all of it while the owner leaves it alone. */
  storedTrigger?: TriggerConfig | null;
  initialCadence?: ScheduleEditorInitial['cadence'];
  initialOutputDestination?: ScheduleEditorInitial['outputDestination'];
  initialApprovalPolicy?: ScheduleEditorInitial['approvalPolicy'];
  onDone: () => void;
}

/** Asks for the first schedule of a workflow that has just been made. */
export function ScheduleModal({ open, onOpenChange, playbookId, onDone, ...given }: ScheduleModalProps) {
  const { playbooks } = api.useUtils();
  const { state, setState } = useScheduleEditorState(
    {
      cadence: given.initialCadence,
      outputDestination: given.initialOutputDestination,
      approvalPolicy: given.initialApprovalPolicy,
    },
    open,
  );
  function finish() {
    onOpenChange(false);
    onDone();
  }
  const save = api.playbooks.update.useMutation({
    onSuccess() {
      void playbooks.invalidate();
      finish();
    },
    onError: ({ message }) => void toast.error(`Failed to save: ${message}`),
  });
  return (
    <Dialog
      {...{ open, onOpenChange }}
      title={
        <span className="flex items-center gap-2">
          <CalendarClock />
          Schedule this workflow
        </span>
      }
      description="Set how often this workflow should run. You can change or pause this later from the workflow detail."
      actions={
        <>
          <Button
            variant="accent"
            pending={save.isPending}
            onClick={() =>
              save.mutate({ id: playbookId, ...buildScheduleUpdate(state, given.storedTrigger) })
            }
          >
            {save.isPending ? 'Saving…' : 'Save'}
          </Button>
          <Button variant="quiet" disabled={save.isPending} onClick={finish}>
            Skip for now
          </Button>
        </>
      }
    >
      <ScheduleEditorFields state={state} onChange={(patch) => setState({ ...state, ...patch })} />
    </Dialog>
  );
}
