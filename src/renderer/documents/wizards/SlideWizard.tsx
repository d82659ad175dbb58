/*
 * Takes a slide deck from an intent to a stored presentation. A stream first makes the spec and
 * the outline, the owner edits them, and a separate mutation then writes the slides as markdown
 * for a preview. The reducer's `status` picks the step and switches the stream on and off, while
 * the mutation is started by hand from `write`. Only the deck handed back by the preview step is
 * stored, as JSON.
 */
import { skipToken } from '@tanstack/react-query';
import { useReducer } from 'react';
import { api } from '#renderer/shell/procedures/index.ts';
import { normalizeOutline } from './plans.ts';
import { DeckPreviewStep, SlidePlanStep } from './slideSteps.tsx';
import { FailedStep, IntentStep, WizardFrame, WorkingStep } from './steps.tsx';
import { failureOf, useCreation, useWizardRequest, type WizardProps } from './wizardSession.ts';
import { NO_PLAN, slideWizardReducer } from './wizardState.ts';

const PHASES = {
  context: 'Looking through your workspace',
  spec: 'Settling audience, tone and look',
  outline: 'Outlining the slides',
};
/**
 * A failure counts as stage 2 even when it came from the writing, and going back from it leads to
 * the plan, which is stage 2 as well.
 */
const STAGES = { idle: 1, generating: 2, error: 2, review: 2, previewing: 3, 'preview-ready': 3 };

export function SlideWizardInner(props: WizardProps) {
  const { workspaceId, onCancel } = props;
  const { intent } = useWizardRequest();
  const [state, dispatch] = useReducer(slideWizardReducer, NO_PLAN);
  const { status, spec, outline, generatedContent } = state;
  const creation = useCreation('slides', props);
  const writing = api.artifacts.generateSlideContent.useMutation();

  // Subscribed only while `generating`, so `reset` from the working step also ends the stream.
  api.artifacts.generateSlidesStream.useSubscription(
    status === 'generating' ? { intent, workspaceId } : skipToken,
    { onData: dispatch, onError: (error) => dispatch(failureOf(error)) },
  );

  const start = () => dispatch({ phase: 'start' });
  const reset = () => dispatch({ phase: 'reset' });
  /** To the plan as the owner left it, when there is one. A deck that is still being written is given up. */
  const goBack = () => {
    // Drops this call's callbacks, so a deck that arrives late cannot dispatch `preview-ready`
    // over the plan. It has to come before the way back is dispatched only in reading order; both
    // happen in one handler.
    writing.reset();
    dispatch(outline ? { phase: 'outline-ready', outline } : { phase: 'reset' });
  };
  // Serves both the first writing and the retry: the failed step calls it when an outline is
  // there, and plans from the start when there is none.
  const write = () => {
    if (!spec || !outline) return;
    dispatch({ phase: 'previewing' });
    // The slides are sent as a tidied copy, while the state keeps what was typed. A title " Costs
    // " in second place goes out as "Costs" with order 1, and going back still shows it with its
    // spaces.
    writing.mutate(
      { spec, outline: { slides: normalizeOutline(outline.slides) }, workspaceId },
      {
        onSuccess: ({ content }) => dispatch({ phase: 'preview-ready', content }),
        onError: (error) => dispatch(failureOf(error, 'Content generation failed')),
      },
    );
  };

  return (
    <WizardFrame stage={STAGES[status]} stages={3} onCancel={onCancel}>
      {status === 'idle' && <IntentStep onContinue={start} onCancel={onCancel} />}
      {status === 'generating' && (
        <WorkingStep
          title="Planning your deck"
          phases={PHASES}
          activePhase={state.activePhase}
          onStop={reset}
        />
      )}
      {status === 'error' && (
        <FailedStep error={state.error} onBack={goBack} onRetry={outline ? write : start} />
      )}
      {status === 'review' && spec && outline && (
        <SlidePlanStep
          spec={spec}
          slides={outline.slides}
          onSpecChange={(changes) => dispatch({ phase: 'edit-spec', spec: { ...spec, ...changes } })}
          onSlidesChange={(slides) => dispatch({ phase: 'edit-outline', outline: { slides } })}
          onDiscard={reset}
          onWrite={write}
        />
      )}
      {status === 'previewing' && (
        <WorkingStep
          title="Writing your deck"
          phases={{ outline: 'Writing the slides' }}
          activePhase="outline"
          onStop={goBack}
        />
      )}
      {status === 'preview-ready' && spec && generatedContent && (
        <DeckPreviewStep
          spec={spec}
          markdown={generatedContent}
          isCreating={creation.isPending}
          onBack={goBack}
          onCreate={(deck) => creation.store({ name: spec.name, content: JSON.stringify(deck) })}
        />
      )}
    </WizardFrame>
  );
}
