/*
 * Places cards under the conversation for the state of the plan check and compile, and for each
 * decision that waits for the owner. What to show is derived on each render from the session, its
 * events and the pending arbiter; the one thing kept here is which stall was dismissed. Answers go
 * out by three ways: the decisions object, the planner's chat, and the mutations in
 * useCompileActions. Whatever needs another tab is passed up through the callbacks.
 */
import { useState } from 'react';
import { toast } from 'sonner';
import { api } from '#renderer/shell/procedures/index.ts';
import { toastError } from '#renderer/ui/toastError.ts';
import { OPEN_STATES } from '#shared/schemas/authoringSession.ts';
import { selectDisplayCompileQuestions, type CompileQuestion } from '#shared/schemas/compileQuestion.ts';
import { AdvisoriesCard } from '../cards/advisories.tsx';
import { CheckPlanStatusCard } from '../cards/CheckPlanStatusCard.tsx';
import { CompileChatInjectionRenderer } from '../cards/compileChat.tsx';
import { CompileConvergenceCard, humanizeStepId } from '../cards/CompileConvergenceCard.tsx';
import { CompileStepReviewCard } from '../cards/CompileStepReviewCard.tsx';
import { AuthoringArtifactChip, CompileQuestionCard, DraftingStallCard } from '../cards/draftCards.tsx';
import {
  collectAdvisories,
  deriveCheckPlanStatus,
  deriveCompileProgress,
} from '../session/compileProgress.ts';
import { deriveLatestDraftingStall } from '../session/derivations.ts';
import type { Authoring } from '../session/useAuthoringSession.ts';
import type { PlannerMessages } from './plannerMessages.ts';
import type { BuildDecisions } from './useBuildDecisions.ts';

interface InlineFooterProps {
  authoring: Authoring;
  decisions: BuildDecisions;
  planner: PlannerMessages;
  onOpenResult: () => void;
  onLocateStep: (stepId: string) => void;
  /**
   * The step ids passed to these callbacks are the same values as the keys of the plan's steps.
   */
  onEditStep: (stepId: string) => void;
  onOpenAlternatives: (stepId: string) => void;
}

/** The planner may be asking the very same thing: one question at a time. */
const shouldShowCompileQuestionCard = (pendingPanelType: string | undefined, questionCount: number) =>
  questionCount > 0 && pendingPanelType === undefined;

/** What stands under the conversation: how the compile is going, and whatever waits for the owner. */
export function InlineFooter({ authoring, decisions, planner, ...on }: InlineFooterProps) {
  const { session, events, chat, singleBus, pendingArbiter, currentStepReview: review } = authoring;
  const { recompile, handleAnswer, handleAddStepManually } = useCompileActions(authoring);
  // Keeps the id of the stall's event and not a flag, so a later stall with another id shows
  // again.
  const [dismissedStall, setDismissedStall] = useState<string>();
  if (!OPEN_STATES.includes(session.state)) return null;

  const stall = deriveLatestDraftingStall(events, session.semanticCompileResult);
  const questions = selectDisplayCompileQuestions(session.semanticCompileResult);
  // No card while the planner has a panel open. With singleBus the arbiter must also say that it
  // is the questions' turn; without it, having questions is enough.
  const showsQuestions =
    shouldShowCompileQuestionCard(chat.pendingPanel?.panelType, questions.length) &&
    (!singleBus || pendingArbiter.compileQuestionPending);
  // Without singleBus there is no halt, and so no convergence card.
  const halt = singleBus ? pendingArbiter.convergence : undefined;

  const progress = deriveCompileProgress(events, authoring.activeCompileSessionId);
  const check = deriveCheckPlanStatus(events, session, recompile.isPending);
  // The check is shown while no compile is active. Once progress has started, it stays only if it
  // carries no critique.
  const showsCheck = check && !authoring.activeCompileSessionId && (!progress.hasStarted || !check.critique);
  // Shared by two cards: the advisories have their own until the compile starts, and the progress
  // renderer gets the same list and handlers.
  const findings = {
    advisories: collectAdvisories(session),
    onAskPlanner: planner.draftIntoChat,
    onLocateStep: on.onLocateStep,
  };

  // Gives the props that the halt and review cards have in common. A label that is missing or
  // blank after trimming falls back to a readable form of the id, which is why this is || and not
  // ??.
  const ofStep = (stepId: string) => ({
    stepLabel:
      authoring.planView?.steps.find(({ key }) => key === stepId)?.label.trim() || humanizeStepId(stepId),
    canSkip: decisions.canSkip,
    isResolving: decisions.isResolving,
  });
  // Both cards come here for an edit. The decisions object is told first, and then the screen
  // opens the editor.
  function edit(stepId: string): void {
    decisions.beginEdit();
    on.onEditStep(stepId);
  }

  // With no card to show, the grid is empty and hides itself, so its padding leaves no gap. The
  // key on the review card joins step and attempt: when attempt 1 of a step gives way to attempt
  // 2, the card is mounted afresh and keeps nothing from the earlier review.
  return (
    <div className="grid grid-cols-1 gap-2.5 px-4 pt-3 text-ui empty:hidden">
      {showsCheck && <CheckPlanStatusCard status={check} />}
      {!progress.hasStarted && <AdvisoriesCard {...findings} />}
      {!review && <CompileChatInjectionRenderer injection={{ state: progress, ...findings }} />}
      {stall && stall.eventId !== dismissedStall && !chat.isStreaming && (
        <DraftingStallCard
          {...stall}
          onRetry={planner.handleRetryDraft}
          onAddStepManually={handleAddStepManually}
          onDismiss={() => setDismissedStall(stall.eventId)}
        />
      )}
      <AuthoringArtifactChip preview={authoring.outputPreview} onOpen={on.onOpenResult} />
      {halt && (
        <CompileConvergenceCard
          {...ofStep(halt.stepId)}
          halt={halt}
          onDecide={(decision) => (decision === 'edit' ? edit(halt.stepId) : decisions.decideHalt(decision))}
        />
      )}
      {showsQuestions && (
        <CompileQuestionCard
          questions={questions}
          isRecompileSemanticPending={recompile.isPending}
          onAnswer={handleAnswer}
          onTellPlanner={planner.draftIntoChat}
          onRecompileSemantic={() => recompile.mutate(authoring.ids)}
        />
      )}
      {review && (
        <CompileStepReviewCard
          key={`${review.stepId} ${review.attemptNumber}`}
          {...ofStep(review.stepId)}
          review={review}
          onDecide={(decision) => {
            // Editing and trying an alternative lead to other parts of the screen. The remaining
            // decisions settle the review directly.
            if (decision === 'edit') edit(review.stepId);
            else if (decision === 'try_alternative') on.onOpenAlternatives(review.stepId);
            else decisions.decideReview(decision);
          }}
        />
      )}
    </div>
  );
}

function useCompileActions({ ids, revision, invalidateReadModel }: Authoring) {
  const recompile = api.authoring.recompileSemantic.useMutation({
    // The refresh is awaited before the toast, so that the message does not run ahead of the
    // questions on screen. A result that is neither compiled nor has questions brings no toast.
    async onSuccess({ status, questionCount }) {
      await invalidateReadModel();
      if (status === 'compiled') toast.success('Plan checked again');
      else if (questionCount > 0) toast('Checked again. Questions remain.');
    },
    onError: toastError,
  });
  const answer = api.authoring.answerCompileQuestion.useMutation({
    onError: toastError,
    onSettled: invalidateReadModel,
  });
  const propose = api.authoring.proposeStep.useMutation({
    onError: ({ message }) => void toast.error(`Could not add step: ${message}`),
  });
  return {
    recompile,
    // The empty default lets a question without a target be taken apart without an error. Nothing
    // is sent unless both the tool and the field are known.
    handleAnswer({ id: questionId, target: { toolName, field } = {} }: CompileQuestion, value: string): void {
      if (toolName && field) answer.mutate({ ...ids, questionId, toolName, field, value });
    },
    // Adds a placeholder for the owner to edit, filled with a low-risk query that needs no
    // approval. The random part of the id keeps two added steps from sharing one.
    handleAddStepManually: () =>
      propose.mutate({
        ...ids,
        expectedRevision: revision,
        proposedBy: 'user_edit',
        step: {
          id: `user_step_${crypto.randomUUID()}`,
          title: 'New step',
          goal: 'New step — describe what this step should do, then edit it or ask the planner to refine.',
          actionType: 'query',
          stepType: 'tool_call',
          toolName: 'list_entities',
          riskLevel: 'low',
          approvalRequired: false,
          optional: false,
          successCriteria: [],
        },
      }),
  };
}
