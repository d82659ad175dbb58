/*
 * Lets the owner answer a run that has stopped at one of its steps: one card approves, rejects or
 * adds an instruction, the other goes on after a finished step or stops. Both get the run and its
 * pending approval as props and send their requests through one shared mutation hook, so a card's
 * buttons are locked and freed together. A card does not remove itself after an answer; that
 * happens when the parent no longer renders it. The callbacks of a test run are the exception,
 * since they go straight to the caller and bypass the hook.
 */
import { useMutation } from '@tanstack/react-query';
import { useState } from 'react';
import { AnswerButton } from '#renderer/chat/panels/AnswerButton.tsx';
import { PanelCard } from '#renderer/chat/panels/PanelCard.tsx';
import { api } from '#renderer/shell/procedures/index.ts';
import { useUnsentText } from '#renderer/shell/unsentWork.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { TextArea } from '#renderer/ui/TextArea.tsx';
import { toastError } from '#renderer/ui/toastError.ts';
import type { RunState } from '#shared/schemas/runMonitor.ts';
import type { PendingApproval } from './monitorState.ts';

/** Tells the main process where the owner has answered. */
export const GATE_ORIGIN = 'run_monitor';
/**
 * Used by the advance card alone; the approval card shows the whole result. A result of 620
 * characters appears as its first 500 and "...", one of exactly 500 is left as it is.
 */
const OUTPUT_PREVIEW_CHARS = 500;

/**
 * Passing these turns the advance card into its test form: other labels, an extra retry button,
 * and a stop that is left to the caller.
 */
export interface TestRunControls {
  onEditAndRetry: (stepId: string) => void;
  onStopTest: () => void;
}

/**
 * Both must come from the same state of the run, because approval.stepIndex is used to look up a
 * step in run.steps.
 */
interface GateProps {
  run: RunState;
  approval: PendingApproval;
}

/** One decision for a card: its buttons stay unusable from the click until the card goes, unless it fails. */
function useDecision({ run, approval: { stepId } }: GateProps) {
  // The variable of the mutation is the request itself, so approving, steering, advancing and
  // cancelling share one pending and one success flag. After a failure both flags are false and
  // the buttons work again.
  const { mutate, isPending, isSuccess } = useMutation({
    mutationFn: (send: () => Promise<unknown>) => send(),
    onError: toastError,
  });
  // The success flag lasts as long as the card is mounted, so a card that is to serve a following
  // step needs a new key to be usable again.
  return {
    runs: api.useUtils().client.runs,
    command: { runId: run.id, stepId, origin: GATE_ORIGIN },
    decide: mutate,
    disabled: isPending || isSuccess,
  };
}

/**
 * Switches between two sets of buttons: the direct answers, and Submit with Cancel while an
 * instruction is being written. With 3 steps, "Edit & Approve" is missing when the step at index 2
 * waits after its work, but present when that step waits before it.
 */
export function ApprovalCard(gate: GateProps) {
  const { stepName, approvalMode, stepIndex, totalSteps } = gate.approval;
  const { runs, command, decide, disabled } = useDecision(gate);
  const [isInstructing, setInstructing] = useState(false);
  const [instruction, setInstruction, forgetSent] = useUnsentText(
    `instruction:${command.runId}:${command.stepId}`,
  );
  // The result is shown only in "after" mode. Otherwise output is false or undefined, and the card
  // renders no output block.
  const isAfter = approvalMode === 'after';
  const output = isAfter && gate.run.steps[stepIndex]?.result;
  const answer = (approved: boolean) => runs.approve.mutate({ ...command, approved });

  // Runs as one decision, so the buttons stay locked across both requests. If steering fails, the
  // approval is not sent. The draft is forgotten only once both have gone through, so a failure
  // leaves the text in the field.
  const submit = () =>
    decide(async () => {
      // The other way round, the step would begin without it.
      if (instruction.trim()) {
        // Trimming only tests whether there is anything to send; the text itself goes out as
        // typed. An instruction of mere spaces becomes a plain approval.
        await runs.steer.mutate({ runId: command.runId, message: instruction, origin: GATE_ORIGIN });
      }
      await answer(true);
      forgetSent(instruction);
    });

  return (
    <PanelCard
      flag="Approval"
      title="Approval required"
      actions={
        !isInstructing ? (
          <>
            <AnswerButton variant="go" disabled={disabled} onClick={() => decide(() => answer(true))}>
              Approve
            </AnswerButton>
            <AnswerButton disabled={disabled} onClick={() => decide(() => runs.approveAll.mutate(command))}>
              Approve All
            </AnswerButton>
            <AnswerButton disabled={disabled} onClick={() => decide(() => answer(false))}>
              Reject
            </AnswerButton>
            {/* After the last step no agent is left to read an instruction. */}
            {!(isAfter && stepIndex === totalSteps - 1) && (
              <Button disabled={disabled} onClick={() => setInstructing(true)}>
                Edit &amp; Approve
              </Button>
            )}
          </>
        ) : (
          <>
            <AnswerButton variant="go" disabled={disabled} onClick={submit}>
              Submit
            </AnswerButton>
            <Button variant="quiet" disabled={disabled} onClick={() => setInstructing(false)}>
              Cancel
            </Button>
          </>
        )
      }
    >
      <p className="text-ink-2">
        Step {stepIndex + 1}/{totalSteps}: {stepName} —{' '}
        {isAfter ? 'completed — review output before proceeding' : 'requires your approval to proceed'}.
      </p>
      {output && <Output title="Step output" text={output} />}
      {isInstructing && (
        <TextArea
          ref={takeFocus}
          rows={3}
          aria-label="Instructions for this step"
          placeholder="Add instructions or modifications..."
          value={instruction}
          onChange={(event) => setInstruction(event.target.value)}
        />
      )}
    </PanelCard>
  );
}

/**
 * It stands outside the component so that the ref keeps its identity. An inline function would be
 * called again on every render and would pull the focus back with each key typed. React passes
 * null when the field goes, hence the optional call.
 */
const takeFocus = (element: HTMLElement | null) => element?.focus();

/**
 * Shown between two steps. Continuing and cancelling go through the shared decision, so either one
 * locks the whole card.
 */
export function AdvanceCard({
  testRunControls: test,
  ...gate
}: GateProps & { testRunControls?: TestRunControls }) {
  const { stepId, stepName, stepIndex, totalSteps } = gate.approval;
  const { runs, command, decide, disabled } = useDecision(gate);
  const output = gate.run.steps[stepIndex]?.result;
  // In a test the caller's callback ends it and no request is sent from here. Otherwise the run is
  // cancelled, which needs only its id and not the step.
  const stop = test?.onStopTest ?? (() => decide(() => runs.cancel.mutate({ runId: command.runId })));
  return (
    <PanelCard
      flag="Approval"
      title={`Step ${stepIndex + 1} of ${totalSteps} completed: ${stepName}`}
      actions={
        <>
          <AnswerButton
            variant="accent"
            disabled={disabled}
            onClick={() => decide(() => runs.advanceStep.mutate(command))}
          >
            {test ? 'Looks good' : 'Continue to next step'}
          </AnswerButton>
          {test && (
            <Button disabled={disabled} onClick={() => test.onEditAndRetry(stepId)}>
              Edit &amp; Retry
            </Button>
          )}
          <AnswerButton disabled={disabled} onClick={stop}>
            {test ? 'Stop test' : 'Stop run'}
          </AnswerButton>
        </>
      }
    >
      {output && (
        <Output
          title="Output"
          text={output.length > OUTPUT_PREVIEW_CHARS ? `${output.slice(0, OUTPUT_PREVIEW_CHARS)}...` : output}
        />
      )}
    </PanelCard>
  );
}

/**
 * Wraps long lines and keeps line breaks, so that only the height has to scroll.
 */
const Output = ({ title, text }: { title: string; text: string }) => (
  <div>
    <p className="kind">{title}</p>
    <pre
      role="group"
      aria-label={title}
      // It scrolls, also by keyboard.
      // eslint-disable-next-line jsx-a11y/no-noninteractive-tabindex
      tabIndex={0}
      className="mt-1 max-h-64 overflow-auto rounded-2 bg-sheet p-3 font-mono text-small wrap-anywhere whitespace-pre-wrap"
    >
      {text}
    </pre>
  </div>
);
