/*
 * Shows how far the draft is proven in one sentence and offers the buttons that carry it on: test,
 * rehearse, run, accept the risk, save. The sentence comes from footerLine and the main button
 * from deriveFooterCta, both fed by the session's read model and the build that the parent owns.
 * Saving promotes the session first. It then either opens the schedule modal here or goes to the
 * playbook's page. While that runs, isFinalizing holds back the other buttons that would start
 * work on the draft.
 */
import { Check, TriangleAlert } from 'lucide-react';
import { useState, type ReactNode } from 'react';
import { Link, useNavigate } from 'react-router';
import { toast } from 'sonner';
import { fromHere } from '#renderer/shell/fromHere.ts';
import { api } from '#renderer/shell/procedures/index.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { buttonStyles } from '#renderer/ui/buttonStyles.ts';
import { Checkbox } from '#renderer/ui/Checkbox.tsx';
import { cn } from '#renderer/ui/cn.ts';
import { Spinner } from '#renderer/ui/Spinner.tsx';
import { toastError } from '#renderer/ui/toastError.ts';
import { playbookPath } from '../../PlaybooksLayout.tsx';
import { describeTrigger } from '../../schedule/describeTrigger.ts';
import { ScheduleModal } from '../../schedule/ScheduleModal.tsx';
import { deriveCadenceFromTrigger } from '../../schedule/scheduleState.ts';
import { deriveLatestChainRehearsalActivity } from '../session/derivations.ts';
import type { Authoring } from '../session/useAuthoringSession.ts';
import type { useMultiStepBuild } from '../session/useMultiStepBuild.ts';
import { promoteFailure, useDraftRun, usePromote } from '../useDraftRun.tsx';
import { deriveFooterCta, deriveProof, proofLine, type ProofLine } from './footerCta.ts';

/**
 * footerLine returns one of these keys, and the render takes both the colour and the icon from the
 * same entry.
 */
const STYLES = {
  warning: { className: 'font-semibold text-needs-ink', icon: <TriangleAlert /> },
  success: { className: 'font-semibold text-done-ink', icon: <Check /> },
  working: { className: 'text-ink-2', icon: <Spinner /> },
  plain: { className: 'text-ink-2', icon: null },
};

/** "Tested clean" is said only when it is the whole truth. */
function footerLine(authoring: Authoring, isTesting: boolean): ProofLine {
  // The first match wins, so the order is the rule. An ended session comes before everything. A
  // question to the owner comes before a running test: with a review open and isTesting true, the
  // line says that the test waits, not that it is working.
  const { session, readiness, steps, events, currentStepReview, pendingArbiter } = authoring;
  if (session.state === 'promoted') return { style: 'success', text: 'This workflow is saved.' };
  if (session.state === 'abandoned') return { style: 'plain', text: 'This setup was discarded.' };
  if (currentStepReview || pendingArbiter.convergence) {
    return { style: 'plain', text: 'The test waits for your answer in the conversation.' };
  }
  if (isTesting) return { style: 'working', text: 'Testing safely — nothing gets sent or changed.' };
  const proof = deriveProof(readiness);
  // What follows holds for a clean proof alone. With any other proof, a running or failed
  // rehearsal is not mentioned here.
  if (proof.kind !== 'clean') return proofLine(proof);

  if (session.chainRehearsalStatus === 'running') {
    return { style: 'working', text: 'Rehearsing the whole workflow — nothing gets sent or changed.' };
  }
  const rehearsal = deriveLatestChainRehearsalActivity(events);
  if (rehearsal?.status === 'failed') {
    return {
      style: 'warning',
      text: `The steps passed, but the rehearsal failed. ${rehearsal.failureMessage ?? ''}`,
    };
  }
  // Demoted steps are left out, so a step that was skipped and then demoted does not keep the
  // warning alive.
  const live = steps.filter(({ state }) => state !== 'demoted');
  if (live.some(({ lastTestStatus }) => lastTestStatus === 'acknowledged_skip')) {
    return { style: 'warning', text: 'Tested, but for the steps that you chose to skip.' };
  }
  // A skipped step outweighs a live one: with one of each, the check above has already returned
  // the warning.
  if (live.some(({ validationMode }) => validationMode === 'live_side_effect')) {
    return { style: 'success', text: 'Tested clean — only what you ran for real was sent or changed.' };
  }
  return proofLine(proof);
}

interface AuthoringFooterProps {
  authoring: Authoring;
  /**
   * The parent calls the hook and hands its result down, so the start, cancel and isTesting used
   * here belong to the same build that the rest of the screen follows.
   */
  build: ReturnType<typeof useMultiStepBuild>;
}

/** How far the draft is proven, and the one next step. */
export function AuthoringFooter({ authoring, build }: AuthoringFooterProps) {
  const { session, planView, readiness, revision } = authoring;
  const { isTesting } = build;
  const navigate = useNavigate();
  const { client } = api.useUtils();
  const promote = usePromote(session.workspaceId);
  const run = useDraftRun(session.workspaceId);
  const rehearse = api.authoring.startChainRehearsal.useMutation({
    onError: toastError,
    onSettled: authoring.invalidateReadModel,
  });
  // True from the click on save until the promotion and the read after it have ended, whether they
  // succeed or not.
  const [isFinalizing, setFinalizing] = useState(false);
  // The risk that was accepted is that of the draft as it stood.
  const [ackedRevision, setAckedRevision] = useState<number>();
  const [toSchedule, setToSchedule] = useState<Awaited<ReturnType<typeof client.playbooks.getById.query>>>();
  // Accepting at revision 7 stores 7. Once an edit makes it 8, the two differ and the box is clear
  // again, with no effect needed to reset it.
  const riskAcked = ackedRevision === revision;
  const cta = deriveFooterCta({ planView, isTesting, isFinalizing, riskAcked });
  // This return stands below the hooks, because React needs them called in the same order on each
  // render. It also takes the schedule modal and the run dialogs off the screen.
  if (!cta.showFooter) return null;

  const placeOf = (playbookId: string) => playbookPath(playbookId);
  async function handleSaveOrSchedule(): Promise<void> {
    // Called before the first await, while the owner is still on this screen; the function that it
    // returns is used after the promotion.
    const leadOn = fromHere();
    const result = await promote(session.id);
    // A refused promotion comes back as a value and does not throw. It ends here with a toast, and
    // the draft stays on screen.
    if (!result.ok) {
      toast.error(result.reason === 'MISSING_FINAL_OUTPUT' ? result.message : promoteFailure(result));
      return;
    }
    // The read below has three outcomes: false when the label is 'Save playbook' and nothing is
    // read, undefined when the read fails, or else the playbook. The first two both lead past the
    // schedule modal.
    const { playbookId } = result;
    // It is saved whatever comes of this read, and its own page has the schedule too.
    const saved =
      readiness?.ctaLabel !== 'Save playbook' &&
      (await client.playbooks.getById.query({ id: playbookId }).catch(() => undefined));
    // A schedule that was agreed is in force now, and asks for nothing more.
    const isScheduled = saved && saved.trigger?.type === 'schedule' && saved.trigger.enabled;
    const done = isScheduled
      ? `Saved. Runs by itself: ${describeTrigger(saved.trigger).label}.`
      : 'Workflow saved';
    // The modal opens when the callback gets a true value, the playbook was read and no enabled
    // schedule is in force; a schedule trigger that is switched off leads there too. Otherwise the
    // playbook's page opens.
    const isThere = leadOn(done, (stays) => {
      if (stays && saved && !isScheduled) setToSchedule(saved);
      else void navigate(placeOf(playbookId));
    });
    if (isThere && isScheduled) toast.success(done);
  }
  // The catch is for thrown errors, since refusals have had their toast already. The finally frees
  // the buttons after either.
  function finalize(): void {
    setFinalizing(true);
    void handleSaveOrSchedule()
      .catch(({ message }: Error) => toast.error(`Promote failed: ${message}`))
      .finally(() => setFinalizing(false));
  }

  // Rehearsing again needs a clean proof and readiness that recommends it, with neither a test nor
  // a rehearsal under way.
  const mayRehearse =
    !isTesting &&
    session.chainRehearsalStatus !== 'running' &&
    deriveProof(readiness).kind === 'clean' &&
    readiness?.decision.recommendedNextAction === 'run_rehearsal';

  const isRunning = run.busyId !== null;
  // Shared by both branches below. A promoted session skips the checks on finalizing and on the
  // risk, which matter for a draft alone.
  const runNow = (
    <Button
      pending={isRunning}
      disabled={session.state !== 'promoted' && (isFinalizing || (cta.needsRiskAck && !riskAcked))}
      onClick={() => run.handleRunNow(session.id)}
    >
      Run now
    </Button>
  );
  // Stays undefined for an abandoned session, which then shows its status line without buttons.
  let actions: ReactNode;
  if (session.state === 'promoted' && session.promotedPlaybookId) {
    actions = (
      <>
        {runNow}
        <Link to={placeOf(session.promotedPlaybookId)} className={buttonStyles({ variant: 'accent' })}>
          Open workflow
        </Link>
      </>
    );
  } else if (session.state !== 'abandoned') {
    // The main button starts a test when primaryKind is 'test' and saves in every other case. A
    // run that is under way disables it as well.
    actions = (
      <>
        {cta.needsRiskAck && (
          <>
            <Checkbox
              label="I accept the risk"
              className="mr-1"
              checked={riskAcked}
              onCheckedChange={(isOn) => setAckedRevision(isOn ? revision : undefined)}
            />
            <Button disabled={isFinalizing || isRunning} onClick={build.start}>
              Test again
            </Button>
          </>
        )}
        {mayRehearse && (
          <Button pending={rehearse.isPending} onClick={() => rehearse.mutate(authoring.ids)}>
            Rehearse again
          </Button>
        )}
        {isTesting ? <Button onClick={build.cancel}>Stop testing</Button> : runNow}
        <Button
          variant="accent"
          disabled={cta.primaryDisabled || isRunning}
          onClick={cta.primaryKind === 'test' ? build.start : finalize}
        >
          {cta.primaryLabel}
        </Button>
      </>
    );
  }

  const { style, text } = footerLine(authoring, isTesting);
  return (
    <div className="flex flex-wrap items-center justify-end gap-2 border-t border-line-2 py-3 pr-3 pl-4 text-ui">
      <p
        role="status"
        className={cn('flex min-w-0 flex-1 basis-56 items-center gap-2', STYLES[style].className)}
      >
        {STYLES[style].icon}
        <span title={text} className="line-clamp-3">
          {text}
        </span>
      </p>
      <div className="flex flex-wrap items-center justify-end gap-2">{actions}</div>
      {run.dialogs}
      {toSchedule && (
        <ScheduleModal
          open
          onOpenChange={() => setToSchedule(undefined)}
          playbookId={toSchedule.id}
          storedTrigger={toSchedule.trigger}
          initialCadence={deriveCadenceFromTrigger(toSchedule.trigger)}
          initialOutputDestination={toSchedule.outputDestination}
          initialApprovalPolicy={toSchedule.approvalPolicy ?? session.intendedApprovalPolicy}
          onDone={() => void navigate(placeOf(toSchedule.id))}
        />
      )}
    </div>
  );
}
