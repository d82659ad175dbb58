/*
 * Shows other approaches to one step and applies the one that is picked. The request goes out once
 * after the first render, and again on a retry; its answer, a refusal or an error all land in one
 * state, which decides what is drawn. Applying sends the chosen alternative with the revision
 * captured at opening, then refreshes the authoring queries, informs the track and closes.
 */
import { api } from '#renderer/shell/procedures/index.ts';
import { useEffect, useRef, useState } from 'react';
import { Button } from '#renderer/ui/Button.tsx';
import { Dialog } from '#renderer/ui/Dialog.tsx';
import { ErrorState } from '#renderer/ui/ErrorState.tsx';
import { LoadingRows } from '#renderer/ui/LoadingRows.tsx';
import { Pill } from '#renderer/ui/Pill.tsx';
import type { PlanStepView } from '#shared/schemas/planView.ts';
import { bareToolName } from '#shared/toolNames.ts';
import type { JobStepTrack } from '../stepTrack.ts';
import { inputRows, WorkflowValueRows } from './values.tsx';

/**
 * Keyed by the skippedReason of an answer that did not run; a new reason needs its text here.
 */
const NOT_PROPOSED = {
  'no-tools': 'There are no other tools to choose from. Connect one in Settings.',
  budget: 'The budget is used up. Raise it in Settings, then try again.',
  'provider-error': 'The model did not answer. The step is unchanged.',
  timeout: 'The model took too long. The step is unchanged.',
  'parse-failed': "The model's answer could not be read. The step is unchanged.",
};

interface AlternativesDialogProps {
  step: PlanStepView;
  track: JobStepTrack;
  onClose: () => void;
}

/** Other ways to reach a step's goal. Opening it asks a model. */
export function AlternativesDialog({ step, track, onClose }: AlternativesDialogProps) {
  const { client, authoring } = api.useUtils();
  // They were thought up for the step as it was then.
  const [expectedRevision] = useState(track.alternativesRevision);
  // Undefined means still waiting, an Error is a failed request, and anything else is the server's
  // answer, which may still say that nothing ran.
  const [answer, setAnswer] = useState<
    Awaited<ReturnType<typeof client.authoring.proposeAlternatives.mutate>> | Error
  >();
  const apply = api.authoring.applyAlternative.useMutation({ onSuccess: () => void authoring.invalidate() });
  const ofStep = {
    workspaceId: track.alternativesWorkspaceId,
    authoringSessionId: track.alternativesSessionId,
    stepId: step.key,
  };
  const propose = () => {
    setAnswer(undefined);
    // The step's own latest failure goes along, cut to 10,000 characters; without one this stays
    // undefined.
    const failureContext = track.latestFailures
      .find(({ stepId }) => stepId === step.key)
      ?.message.slice(0, 10_000);
    // The same setter takes both outcomes, so a rejection becomes the answer and is not left
    // unhandled.
    client.authoring.proposeAlternatives.mutate({ ...ofStep, failureContext }).then(setAnswer, setAnswer);
  };
  const hasAsked = useRef(false);
  // Without a dependency list the effect runs after every render; the ref keeps it to one request,
  // also when StrictMode runs effects twice.
  useEffect(() => {
    if (!hasAsked.current) propose();
    hasAsked.current = true;
  });

  function content() {
    if (!answer) return <LoadingRows />;
    if (answer instanceof Error || !answer.ran) {
      const text = answer instanceof Error ? answer.message : NOT_PROPOSED[answer.skippedReason];
      return <ErrorState title="No alternatives yet" text={text} onRetry={propose} />;
    }
    if (answer.alternatives.length === 0) {
      return <p className="text-ui">No other approach fits. Tell the planner what to change instead.</p>;
    }
    return answer.alternatives.map((alternative) => {
      const { label, rationale, risk, toolName, proposedStaticInputs } = alternative;
      // Given to this one mutate call, so it runs after the hook's own onSuccess has begun the
      // refresh.
      const onSuccess = () => {
        track.onAlternativeApplied(step.key);
        onClose();
      };
      return (
        <section key={JSON.stringify(alternative)} className="grid gap-1.5 border-t border-line py-3">
          <h3 className="flex items-center gap-2 font-semibold">
            {label}
            <Pill tone={risk === 'low' ? 'neutral' : 'needs'}>{risk} risk</Pill>
          </h3>
          <p className="text-ui text-ink-2">{rationale}</p>
          <WorkflowValueRows
            rows={[
              { label: 'Tool', value: toolName && bareToolName(toolName) },
              ...inputRows({ staticInputs: proposedStaticInputs }, []),
            ]}
          />
          <Button
            size="sm"
            className="w-fit"
            disabled={apply.isPending}
            onClick={() => apply.mutate({ ...ofStep, expectedRevision, alternative }, { onSuccess })}
          >
            Use this approach
          </Button>
        </section>
      );
    });
  }

  // Open for as long as it is mounted: a change of its open state only calls onClose, and the
  // parent has to remove it.
  return (
    <Dialog open onOpenChange={onClose} title="Try a different approach" description={step.label}>
      {content()}
      {apply.error && (
        <p role="alert" className="text-ui text-failed-ink">
          {apply.error.message}
        </p>
      )}
    </Dialog>
  );
}
