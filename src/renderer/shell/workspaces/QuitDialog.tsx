/*
 * Holds the two questions that can stand between the owner and quitting: runs still at work, and
 * text that could not be stored. Both are mounted already open, so the parent shows or hides them
 * by rendering them.
 */
import { ConfirmDialog } from '#renderer/ui/ConfirmDialog.tsx';

interface QuitDialogProps {
  workingRuns: number;
  onConfirm: () => void;
  onClose: () => void;
}

/**
 * The count picks the wording: 1 gives the singular sentence, 2 gives "2 runs are still working…".
 */
export function QuitDialog({ workingRuns, onConfirm, onClose }: QuitDialogProps) {
  return (
    <ConfirmDialog
      open
      onOpenChange={(open) => !open && onClose()}
      title="Quit Tavrin?"
      description={
        workingRuns === 1
          ? '1 run is still working. It continues at the next start.'
          : `${workingRuns} runs are still working. They stop now and go on at the next start where that is safe.`
      }
      confirmLabel="Quit Tavrin"
      onConfirm={onConfirm}
    />
  );
}

export function LoseTextDialog({ onConfirm, onClose }: Omit<QuitDialogProps, 'workingRuns'>) {
  return (
    <ConfirmDialog
      open
      onOpenChange={(open) => !open && onClose()}
      title="Quit and lose your changes?"
      description="Your latest changes to a document could not be stored and are only in this window. Save or copy them first."
      confirmLabel="Quit anyway"
      onConfirm={onConfirm}
    />
  );
}
