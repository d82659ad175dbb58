/*
 * Takes a document from an intent to a stored outline, in three stages. Planning first yields a
 * brief with questions and workspace context, then a stream makes the spec and the outline, which
 * the owner edits and approves. The reducer's `status` decides which step is drawn and whether the
 * stream runs, so control moves by dispatching actions. A ref remembers which intent the brief
 * belongs to, which lets the owner go back and forth without planning the same thing twice.
 */
import { skipToken } from '@tanstack/react-query';
import { useReducer, useRef } from 'react';
import { toast } from 'sonner';
import { api } from '#renderer/shell/procedures/index.ts';
import { BriefStep, OutlineStep } from './documentSteps.tsx';
import { normalizeOutline, toPersistedSpec } from './plans.ts';
import { FailedStep, IntentStep, WizardFrame, WorkingStep } from './steps.tsx';
import { failureOf, useCreation, useWizardRequest, type WizardProps } from './wizardSession.ts';
import { documentWizardReducer, NEW_DOCUMENT, type DocumentWizardAction } from './wizardState.ts';

const PHASES = {
  context: 'Looking through your workspace',
  spec: 'Settling audience, tone and length',
  outline: 'Outlining the sections',
};
/**
 * Several statuses share a stage: a failed outline stays at 3, where the outline was being made.
 */
const STAGES = { idle: 1, planning: 2, 'brief-ready': 2, generating: 3, error: 3, review: 3 };

export function DocumentWizardInner(props: WizardProps) {
  const { workspaceId, onCancel } = props;
  const { intent, context, change } = useWizardRequest();
  const [state, reduce] = useReducer(documentWizardReducer, {
    ...NEW_DOCUMENT,
    additionalContext: context,
  });
  // The extra context is written to the request as well as to the reducer. The reducer is seeded
  // from the request on mount, so without the first write the text would be lost when the wizard
  // is mounted again.
  function dispatch(action: DocumentWizardAction) {
    if (action.phase === 'set-additional-context') change({ context: action.value });
    reduce(action);
  }
  const { status, spec, outline, answers, excludedContextIds } = state;
  const creation = useCreation('document', props);
  const planning = api.artifacts.planDocument.useMutation();
  /** What the brief that stands was made for. */
  const plannedIntent = useRef<string>(undefined);

  const additionalContext = state.additionalContext.trim();
  // Runs only while the status is `generating`; any other status passes `skipToken`, which is how
  // stopping ends the stream. Events go to the reducer as actions just as they arrive. Optional
  // inputs are left out when empty: a context of only spaces trims to '' and its key is not sent.
  api.artifacts.generateStream.useSubscription(
    status === 'generating'
      ? {
          intent,
          workspaceId,
          ...(Object.keys(answers).length > 0 && { clarifications: answers }),
          ...(additionalContext && { additionalContext }),
          ...(excludedContextIds.size > 0 && { excludedContextIds: [...excludedContextIds] }),
        }
      : skipToken,
    { onData: dispatch, onError: (error) => dispatch(failureOf(error)) },
  );

  const start = () => dispatch({ phase: 'start' });
  const toBrief = () => dispatch({ phase: 'reset-to-brief' });
  const toIntent = () => {
    // A plan that is still on its way must not pull the owner forward again.
    planning.reset();
    dispatch({ phase: 'edit-intent' });
  };
  const plan = () => {
    if (plannedIntent.current === intent) return toBrief();
    // Cleared before the call, so after a failed or stopped plan the same intent is planned again
    // and not taken for done.
    plannedIntent.current = undefined;
    dispatch({ phase: 'plan-start' });
    planning.mutate(
      { intent, workspaceId },
      {
        onSuccess: (brief) => {
          // This is the intent the call was made with, held by the closure.
          plannedIntent.current = intent;
          dispatch({ phase: 'plan-ready', ...brief });
        },
        // A failed plan does not lead to the failed step: the owner gets a warning, and the
        // reducer is told through `plan-error`.
        onError: (error) => {
          // oxlint-disable-next-line no-console -- the window has no other log
          console.warn('The document could not be planned', error);
          toast.warning(
            `Could not retrieve workspace context — proceeding with generation. (${error.message})`,
          );
          dispatch({ phase: 'plan-error' });
        },
      },
    );
  };
  // Skipping keeps a brief made for this very intent, so its answers and exclusions still go
  // along. With a brief for "A" and "B" now typed, the ref differs and `reset` must come before
  // `start`, or what was answered about "A" would be sent with "B".
  const startUnplanned = () => {
    if (plannedIntent.current !== intent) {
      plannedIntent.current = undefined;
      dispatch({ phase: 'reset' });
    }
    start();
  };

  return (
    <WizardFrame stage={STAGES[status]} stages={3} onCancel={onCancel}>
      {status === 'idle' && (
        <IntentStep onContinue={plan} onSkipPlanning={startUnplanned} onCancel={onCancel} />
      )}
      {status === 'planning' && (
        <WorkingStep
          title="Getting ready"
          phases={{ context: PHASES.context }}
          activePhase="context"
          onStop={toIntent}
        />
      )}
      {status === 'brief-ready' && <BriefStep state={state} dispatch={dispatch} onBack={toIntent} />}
      {status === 'generating' && (
        <WorkingStep
          title="Planning your document"
          phases={PHASES}
          activePhase={state.activePhase}
          onStop={toBrief}
        />
      )}
      {status === 'error' && <FailedStep error={state.error} onBack={toBrief} onRetry={start} />}
      {status === 'review' && spec && outline && (
        <OutlineStep
          {...{ spec, outline, dispatch }}
          isCreating={creation.isPending}
          onApprove={() =>
            creation.store({
              name: spec.name,
              content: '',
              lifecycle: 'outline',
              spec: { ...toPersistedSpec(spec), excludedContextIds: [...excludedContextIds] },
              outline: { sections: normalizeOutline(outline.sections) },
            })
          }
        />
      )}
    </WizardFrame>
  );
}
