/** The steps that the three wizards have in common. */
import { Circle, CircleCheck, FileText, Presentation, Sparkles, Table2 } from 'lucide-react';
import { useState, type KeyboardEvent, type ReactNode } from 'react';
import { Button } from '#renderer/ui/Button.tsx';
import { cn } from '#renderer/ui/cn.ts';
import { ConfirmDialog } from '#renderer/ui/ConfirmDialog.tsx';
import { Field } from '#renderer/ui/Field.tsx';
import { Spinner } from '#renderer/ui/Spinner.tsx';
import { choiceStyles, Step, StepProgress } from '#renderer/ui/Step.tsx';
import { TextArea } from '#renderer/ui/TextArea.tsx';
import { useWizardRequest } from './wizardSession.ts';
import type { Phase } from './wizardState.ts';

/**
 * Compared with the trimmed length, so "  abc " counts as 3 and is too short.
 */
const MIN_INTENT_LENGTH = 5;

/**
 * `as const` keeps each `kind` a literal, which `request.change` needs for its type. The example
 * of the chosen kind becomes the placeholder of the text area.
 */
const KINDS = [
  {
    kind: 'document',
    icon: FileText,
    label: 'Document',
    example: 'A proposal for new shop signs for a bakery with three branches',
  },
  {
    kind: 'slides',
    icon: Presentation,
    label: 'Slide deck',
    example: 'A short review of this quarter for the team meeting',
  },
  {
    kind: 'spreadsheet',
    icon: Table2,
    label: 'Spreadsheet',
    example: 'A tracker of open quotes, with customer, amount and due date',
  },
] as const;

interface FrameProps {
  /**
   * Counts from 1. At stage 1 there is no plan to lose, so cancelling does not ask first.
   */
  stage: number;
  stages: number;
  onCancel: () => void;
  children: ReactNode;
}

/**
 * Wraps the current step with the progress display and a cancel button. From stage 2 on,
 * cancelling only opens the dialog, and `onCancel` runs once the owner confirms.
 */
export function WizardFrame({ stage, stages, onCancel, children }: FrameProps) {
  const [isAsking, setIsAsking] = useState(false);
  return (
    <>
      <div className="mb-4 flex items-center gap-2">
        <Sparkles className="text-accent-ink" />
        <span className="font-medium">Draft with AI</span>
        <StepProgress stage={stage} stages={stages} />
      </div>
      {children}
      <Button
        variant="quiet"
        size="sm"
        className="mt-2 self-center"
        onClick={stage === 1 ? onCancel : () => setIsAsking(true)}
      >
        Cancel
      </Button>
      <ConfirmDialog
        open={isAsking}
        onOpenChange={setIsAsking}
        variant="danger"
        title="Discard this plan?"
        description="Nothing has been created yet. Your description is kept; your answers and the plan are not."
        confirmLabel="Discard"
        cancelLabel="Keep working"
        onConfirm={onCancel}
      />
    </>
  );
}

interface IntentStepProps {
  onContinue: () => void;
  /** Starts without planning, where a wizard plans. */
  onSkipPlanning?: () => void;
  onCancel: () => void;
}

/**
 * Kind and description live in `useWizardRequest`, not in this component, so they are still there
 * when the step is mounted again. Both ways forward wait for a long enough description; the one
 * that skips planning is drawn only if its callback is given.
 */
export function IntentStep({ onContinue, onSkipPlanning, onCancel }: IntentStepProps) {
  const request = useWizardRequest();
  const canStart = request.intent.trim().length >= MIN_INTENT_LENGTH;
  // Attached to the text area alone. Plain Enter still starts a new line; Enter with Ctrl or Cmd
  // continues.
  const onKeyDown = ({ key, metaKey, ctrlKey }: KeyboardEvent) => {
    // Escape leaves at once, without a dialog, since the description is kept. The shortcut has to
    // test `canStart` itself, because a disabled button does not stop a key press.
    if (key === 'Escape') onCancel();
    else if (key === 'Enter' && (metaKey || ctrlKey) && canStart) onContinue();
  };
  return (
    <Step
      title="What would you like to make?"
      text="Describe it in your own words. You see the plan and can change it before anything is created."
      actions={
        <>
          {onSkipPlanning && (
            <Button variant="quiet" disabled={!canStart} onClick={onSkipPlanning}>
              Skip the questions
            </Button>
          )}
          <Button variant="accent" disabled={!canStart} onClick={onContinue}>
            Continue
          </Button>
        </>
      }
    >
      <div className="grid grid-cols-3 gap-2">
        {KINDS.map(({ kind, icon: Icon, label }) => (
          <button
            key={kind}
            type="button"
            aria-pressed={kind === request.kind}
            className={cn(
              choiceStyles(kind === request.kind),
              'flex h-10 items-center gap-2 px-3 font-medium',
            )}
            onClick={() => request.change({ kind })}
          >
            <Icon />
            {label}
          </button>
        ))}
      </div>
      <Field label="What is it about, and who is it for?">
        <TextArea
          autoFocus
          rows={4}
          value={request.intent}
          placeholder={KINDS.find(({ kind }) => kind === request.kind)?.example}
          onChange={({ target }) => request.change({ intent: target.value })}
          onKeyDown={onKeyDown}
        />
      </Field>
    </Step>
  );
}

interface WorkingStepProps {
  title: string;
  /** What each phase does, in their order. */
  phases: Partial<Record<Phase, string>>;
  /**
   * Null, or a phase that `phases` does not list, leaves every line waiting.
   */
  activePhase: Phase | null;
  onStop: () => void;
}

/**
 * Shows the phases as a list in which the place of the active one decides the rest: earlier ones
 * are done, later ones wait. The texts also serve as React keys, so they must differ from each
 * other.
 */
export function WorkingStep({ title, phases, activePhase, onStop }: WorkingStepProps) {
  // Object keys keep the order in which they were written, so the caller must list the phases in
  // the order they run. With context, spec and outline, an active "spec" gives 1: context is
  // ticked, spec spins and outline is greyed. No active phase gives -1, which is below every
  // index.
  const reached = Object.keys(phases).indexOf(activePhase ?? '');
  return (
    <Step title={title} actions={<Button onClick={onStop}>Stop</Button>}>
      <ol aria-live="polite" className="grid gap-2.5 text-ui">
        {Object.values(phases).map((text, at) => (
          <li key={text} className={cn('flex items-center gap-2', at > reached && 'text-ink-3')}>
            {at < reached && <CircleCheck role="img" aria-label="Done:" className="text-done-ink" />}
            {at === reached && <Spinner label="Now:" />}
            {at > reached && <Circle />}
            {text}
          </li>
        ))}
      </ol>
    </Step>
  );
}

/**
 * Keeps no state and decides nothing: the parent chooses where going back leads and what is tried
 * again. Its text promises that the input is still there, so the parent must not clear it on
 * failure.
 */
export function FailedStep(props: { error: string | null; onBack: () => void; onRetry: () => void }) {
  return (
    <Step
      title="That didn't work"
      text="Nothing was created, and what you entered is still there."
      error={props.error}
      onBack={props.onBack}
      actions={
        <Button variant="accent" onClick={props.onRetry}>
          Try again
        </Button>
      }
    />
  );
}
