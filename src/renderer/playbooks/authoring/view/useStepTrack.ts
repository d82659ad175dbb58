/*
 * Builds the track object that a list of steps is drawn from, with the data of the session and a
 * handler for each action on a step. Tests and accepted repairs pass through whileTesting, which
 * marks the step as busy, reports a failure and reloads the read model. Plain changes go through
 * edit, which reloads as well but marks nothing. A test that would write stops and asks: its
 * inputs are held and the step joins the confirming set, until a further test or a cancel clears
 * both.
 */
import { useRef, useState } from 'react';
import { toast } from 'sonner';
import { api } from '#renderer/shell/procedures/index.ts';
import { toastError } from '#renderer/ui/toastError.ts';
import { OPEN_STATES } from '#shared/schemas/authoringSession.ts';
import { deriveLatestFailures } from '../session/derivations.ts';
import type { Authoring } from '../session/useAuthoringSession.ts';
import { buildFailureMessage } from '../session/useMultiStepBuild.ts';
import type { JobStepTrack, StepTestOptions } from '../stepTrack.ts';

function useIdSet() {
  const [ids, setIds] = useState<ReadonlySet<string>>(new Set());
  return {
    ids,
    // A new set is made because React compares state by identity, and it is built from the latest
    // one so that overlapping tests of two steps do not lose each other's ids.
    add: (id: string) => setIds((known) => new Set(known).add(id)),
    remove: (id: string) => setIds((known) => new Set([...known].filter((other) => other !== id))),
  };
}

type Given = Pick<JobStepTrack, 'onFixStepFailure' | 'onAlternativeApplied'>;

/** The handlers behind the buttons of a step. */
export function useStepTrack(authoring: Authoring, given: Given) {
  const { ids, session, revision: expectedRevision, invalidateReadModel } = authoring;
  const procedures = api.useUtils().client.authoring;
  const testing = useIdSet();
  const confirming = useIdSet();
  /** Of a test that stopped to ask whether it may write. */
  const heldInputs = useRef(new Map<string, StepTestOptions['sampleInputs']>());
  // This id and the next are requests made from outside through the returned setters. Each stays
  // until the track's matching clear handler sets it back to null.
  const [pendingAlternativesStepId, openAlternatives] = useState<string | null>(null);
  const [pendingFocusedStepId, focusStep] = useState<string | null>(null);
  // The catch comes before the reload, so a refused change also brings back the current state, and
  // with it the revision that the next change has to send.
  const edit = (sent: Promise<unknown>) => void sent.catch(toastError).then(invalidateReadModel);
  const repair = api.authoring.requestCompileRepair.useMutation({
    // The count is what ends the offer after three tries.
    onSuccess(_result, { stepId }) {
      if (stepId) edit(procedures.recordFixAttempt.mutate({ ...ids, stepId }));
    },
    onError: toastError,
  });

  async function whileTesting(stepId: string, test: () => Promise<unknown>, lead = ''): Promise<void> {
    testing.add(stepId);
    // The error ends here as a toast. The lines below therefore run after a failed test too, and
    // the step does not stay marked as busy.
    await test().catch(({ message }: Error) => toast.error(lead + message));
    testing.remove(stepId);
    await invalidateReadModel();
  }

  // The question and the inputs held for it belong together, so both are dropped in one place.
  function closeConfirm(stepId: string): void {
    confirming.remove(stepId);
    heldInputs.current.delete(stepId);
  }

  async function handleTestStep(stepId: string, mode: 'real' | 'mock', options: StepTestOptions = {}) {
    // The held inputs have to be read before closeConfirm deletes them. A confirmation that brings
    // only confirmWrite thus repeats the test with the inputs of the first attempt.
    const { confirmWrite, sampleInputs = heldInputs.current.get(stepId) } = options;
    closeConfirm(stepId);
    // A mock run, or a real one with neither inputs nor confirmation, goes through the build. For
    // example, mode real with sampleInputs skips this branch and calls testStep; if that answers
    // requires_confirm_write, the second call with confirmWrite skips it too.
    if (mode === 'mock' || !(confirmWrite || sampleInputs)) {
      const result = await procedures.runBuildStep.mutate({
        ...ids,
        stepId,
        ...(mode === 'mock' && { mock: true }),
      });
      // A build that never began has left nothing on the step to say why.
      if (!result.ok && !result.compileSessionId) toast.error(buildFailureMessage(result));
      return;
    }
    const result = await procedures.testStep.mutate({
      ...ids,
      stepId,
      sampleInputs,
      confirmWrite,
      expectedRevision,
    });
    // Any other outcome needs no question, and closeConfirm has already cleared the old one.
    if (result.skippedReason !== 'requires_confirm_write') return;
    heldInputs.current.set(stepId, sampleInputs);
    confirming.add(stepId);
  }

  async function handleAcceptRepair(stepId: string, repairEventId: string) {
    const result = await procedures.applyRepair.mutate({ ...ids, stepId, repairEventId });
    // The repair has been applied here, but its retry was skipped, so the step asks for
    // confirmation as a held test does.
    if (result.retryStatus === 'skipped') confirming.add(stepId);
  }

  const track: JobStepTrack = {
    ...given,
    mode: 'test',
    steps: authoring.steps.filter(({ state }) => state !== 'demoted'),
    testingInFlight: testing.ids,
    needsConfirmFor: confirming.ids,
    sampleInputs: session.requirements?.inputs ?? [],
    compilationErrors: session.compileDiagnostics?.compilationErrors ?? [],
    latestFailures: deriveLatestFailures(authoring.events),
    isTestable: OPEN_STATES.includes(session.state),
    // An options object without inputs falls back on the held ones in handleTestStep. The lead
    // goes before the error text in the toast.
    onTestStep: (stepId, mode, options) =>
      void whileTesting(stepId, () => handleTestStep(stepId, mode, options), 'Retry failed: '),
    onTestGraphPrefix: (stepId) =>
      void whileTesting(stepId, () =>
        procedures.testGraphPrefix.mutate({ ...ids, throughStepId: stepId, mode: 'fixture' }),
      ),
    onAcceptRepair: (stepId, repairEventId) =>
      void whileTesting(stepId, () => handleAcceptRepair(stepId, repairEventId)),
    onDeclineRepair: (stepId, repairEventId) =>
      edit(procedures.rejectRepair.mutate({ ...ids, stepId, repairEventId, expectedRevision })),
    // The question closes only once the skip is accepted; after a failure it stays open, so the
    // owner can answer again.
    onAcknowledgeSkip: (stepId) =>
      edit(
        procedures.acknowledgeSkip
          .mutate({ ...ids, stepId, expectedRevision })
          .then(() => closeConfirm(stepId)),
      ),
    onRemoveStep: (stepId) => edit(procedures.removeStep.mutate({ ...ids, stepId, expectedRevision })),
    // This asks for a compile repair and writes nothing into the chat. With no error ids there is
    // nothing to repair and no request is sent.
    onFixInChat(stepId, errors) {
      const errorIds = errors.map(({ errorId }) => errorId);
      if (errorIds.length > 0) repair.mutate({ ...ids, scope: 'step', stepId, errorIds });
    },
    onRequestConfirm: confirming.add,
    onCancelConfirm: closeConfirm,
    isRepairPending: repair.isPending,
    repairTargetStepId: repair.variables?.stepId ?? null,
    alternativesSessionId: session.id,
    alternativesWorkspaceId: session.workspaceId,
    alternativesRevision: expectedRevision,
    pendingAlternativesStepId,
    onClearPendingAlternatives: () => openAlternatives(null),
    compileAgentManaged: session.compileAgentV1Enabled,
    sessionPromoted: session.state === 'promoted',
    pendingFocusedStepId,
    onClearPendingFocusedStepId: () => focusStep(null),
  };
  return { track, openAlternatives, focusStep };
}
