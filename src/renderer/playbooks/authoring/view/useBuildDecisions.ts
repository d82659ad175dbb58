/*
 * Sends the owner's decision on the step where a build has stopped, either for a review or for a
 * halt in convergence. Both kinds are reduced to one address made of workspace, compile session,
 * step and expected revision, which goes along with each decision. An edit is followed from
 * beginEdit until the step's snapshot changes; if the build is still halted at that step, it is
 * then told to keep trying. After each mutation, failed or not, the read model is loaded anew.
 */
import { useEffect, useEffectEvent, useRef } from 'react';
import { toast } from 'sonner';
import { api } from '#renderer/shell/procedures/index.ts';
import { toastError } from '#renderer/ui/toastError.ts';
import type { Authoring } from '../session/useAuthoringSession.ts';

export type BuildDecisions = ReturnType<typeof useBuildDecisions>;

/** The owner's word on the step at which a build waits. */
export function useBuildDecisions(authoring: Authoring) {
  const { ids, steps, currentStepReview: review, revision: expectedRevision } = authoring;
  const halt = authoring.pendingArbiter.convergence;
  const outcome = { onError: toastError, onSettled: authoring.invalidateReadModel };
  const resolveStepReview = api.authoring.resolveStepReview.useMutation(outcome);
  const resolveConvergence = api.authoring.resolveConvergence.useMutation(outcome);

  // A review comes before a halt when both are present, so the address below then belongs to the
  // review.
  const waiting = review ?? halt;
  const at = waiting && {
    workspaceId: ids.workspaceId,
    compileSessionId: waiting.compileSessionId,
    stepId: waiting.stepId,
    expectedRevision,
  };

  // A review withdraws itself when its step changes. A halt has to be told that the change is saved.
  function goOnAfterChange(stepId: string | undefined): void {
    if (at && !review && at.stepId === stepId) resolveConvergence.mutate({ ...at, decision: 'keep_trying' });
  }
  // Kept as a string so that the effect below compares by content: a reload that brings equal data
  // does not count as a change.
  const stepText = JSON.stringify(steps.find(({ stepId }) => stepId === at?.stepId)?.physicalStepSnapshot);
  const editing = useRef<{ stepId: string; before: string }>(undefined);
  const finishEdit = useEffectEvent((text: string) => {
    const begun = editing.current;
    // The same text as at the start means that the change has not arrived, so the edit stays open.
    if (begun?.before === text) return;
    editing.current = undefined;
    // Without an edit the id is undefined and matches no waiting step. If the build has moved from
    // s2 to s3 meanwhile, the ids differ and nothing is sent.
    goOnAfterChange(begun?.stepId);
  });
  useEffect(() => finishEdit(stepText), [stepText]);

  return {
    isResolving: resolveStepReview.isPending || resolveConvergence.isPending,
    canSkip: authoring.planView?.steps.find(({ key }) => key === at?.stepId)?.detail?.writes === true,
    beginEdit(): void {
      editing.current = at && { stepId: at.stepId, before: stepText };
    },
    decideReview(decision: 'accept' | 'reject' | 'skip' | 'rethink'): void {
      if (!review || !at) return;
      const { workflowRunId: runId, outputHash } = review;
      // Only an acceptance has to name the run and the hash of its output; the other decisions
      // need just the step.
      if (decision !== 'accept') resolveStepReview.mutate({ ...at, decision });
      else if (runId && outputHash) resolveStepReview.mutate({ ...at, decision, runId, outputHash });
      else
        toast.error('Cannot accept — this candidate has no workflow run attached. Edit or Try alternative.');
    },
    decideHalt(decision: 'keep_trying' | 'skip' | 'cancel'): void {
      if (halt && at) resolveConvergence.mutate({ ...at, decision });
    },
    handleAlternativeApplied(stepId: string): void {
      // Ends an open edit first, or the changed snapshot would send keep_trying a second time.
      editing.current = undefined;
      goOnAfterChange(stepId);
    },
  };
}
