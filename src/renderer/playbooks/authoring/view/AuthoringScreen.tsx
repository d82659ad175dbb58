/*
 * Joins the conversation with the planner and the workflow that it produces into one screen. The
 * session hook supplies the read model; the build, planner, decision and step track hooks are each
 * called once here and handed down, so that the chat cards, canvas, step list and footer act on
 * the same state. The open tab, the edit request and the canvas width live here too, because a
 * card in the conversation can change what the other side shows. A hook at the end starts a build
 * by itself when one is due.
 */
import { Tabs } from 'radix-ui';
import { lazy, Suspense, useEffect, useEffectEvent, useRef, useState } from 'react';
import { useNavigate } from 'react-router';
import { ChatInput } from '#renderer/chat/composer/ChatInput.tsx';
import { ChatThread } from '#renderer/chat/thread/ChatThread.tsx';
import { ErrorState } from '#renderer/ui/ErrorState.tsx';
import { LoadingRows } from '#renderer/ui/LoadingRows.tsx';
import { Sheet } from '#renderer/ui/Sheet.tsx';
import type { PlanStepView } from '#shared/schemas/planView.ts';
import { useAuthoringSession, type Authoring, type OpenSession } from '../session/useAuthoringSession.ts';
import { shouldAutoStartGroundedBuild, useMultiStepBuild } from '../session/useMultiStepBuild.ts';
import { StepList } from '../steps/StepList.tsx';
import { AuthoringFooter } from './AuthoringFooter.tsx';
import { AuthoringHeader } from './AuthoringHeader.tsx';
import { DraftSchedule } from './DraftSchedule.tsx';
import { InlineFooter } from './InlineFooter.tsx';
import { usePlannerMessages } from './plannerMessages.ts';
import { ResultTabBody } from './ResultTab.tsx';
import { useBuildDecisions } from './useBuildDecisions.ts';
import { useStepTrack } from './useStepTrack.ts';

/**
 * React's lazy expects a default export, so the named one is wrapped. The canvas code is fetched
 * when it first renders, with LoadingRows shown meanwhile.
 */
const WorkflowFlow = lazy(async () => ({
  default: (await import('../canvas/WorkflowFlow.tsx')).WorkflowFlow,
}));

/**
 * One constant array, so that renders without a plan pass the same reference down and not a new
 * one each time.
 */
const NO_STEPS: PlanStepView[] = [];
const TAB_STYLES =
  'flex h-8.5 items-center gap-1.5 rounded-t-2 px-2.5 font-medium text-ink-2 hover:text-ink data-[state=active]:bg-sheet data-[state=active]:font-semibold data-[state=active]:text-ink';
/** Wider than its sheet, so that flags can stick out. */
const SCROLLING = 'absolute inset-y-0 right-0 -left-3 overflow-y-auto rounded-3 pl-3 -outline-offset-2';

/** The conversation with the planner, beside the workflow that comes of it. */
export function AuthoringScreen({ session }: { session: OpenSession }) {
  const navigate = useNavigate();
  const authoring = useAuthoringSession(session);
  const { ids, chat, planView, planError } = authoring;
  const [tab, setTab] = useState('flow');
  // Holds an object and not the bare key: asking twice for the same step yields a new reference,
  // which the canvas can tell from the first.
  const [editRequest, setEditRequest] = useState<{ stepKey: string } | null>(null);
  // This is the owner's wish and not the outcome. The conversation hides only if the flow tab is
  // open and nothing is pending as well. The wish outlasts a question, so the canvas widens again
  // once that is answered.
  const [isCanvasWide, setCanvasWide] = useState(false);
  const { outputPreview } = authoring;
  const rehearsed = outputPreview?.kind === 'rehearsed' ? outputPreview.runId : undefined;
  const [shownResult, setShownResult] = useState<string>();
  // A new result is what the owner decides about.
  if (rehearsed && rehearsed !== shownResult) {
    // State is set during render, and the comparison with shownResult keeps it from looping. Run
    // r1 opens the tab once; after that the owner may switch away freely, until a run with another
    // id, say r2, opens it again. A result that exists at mount opens it too.
    setShownResult(rehearsed);
    setTab('result');
  }
  const chatPane = useRef<HTMLElement>(null);

  const build = useMultiStepBuild({ ...ids, activeCompileSessionId: authoring.activeCompileSessionId });
  const planner = usePlannerMessages(authoring, chatPane);
  const decisions = useBuildDecisions(authoring);
  // Comes after planner and decisions, since its callbacks hand failures to the one and applied
  // alternatives to the other.
  const { track, focusStep, openAlternatives } = useStepTrack(authoring, {
    onFixStepFailure: planner.handleFixStepFailure,
    onAlternativeApplied: decisions.handleAlternativeApplied,
  });
  // The second argument is wider than its name in the hook: a single step test in flight, or a
  // track that is not testable, holds back the automatic build just as a running build does.
  useGroundedBuild(
    authoring,
    build.isTesting || track.testingInFlight.size > 0 || !track.isTestable,
    build.start,
  );

  function openInPlan(stepId: string): void {
    // The tab is switched first, because the step list is not mounted while another tab is open.
    // The flow tab differs: it is force-mounted.
    setTab('plan');
    focusStep(stepId);
  }
  // Spread into both the canvas and the step list, so that the two show the same steps and the
  // same test state.
  const steps = {
    planSteps: planView?.steps ?? NO_STEPS,
    track,
    onAskAboutStep(step: PlanStepView) {
      // A wide canvas may be hiding the conversation, which has to be in view for the question.
      setCanvasWide(false);
      planner.askAboutStep(step);
    },
  };
  // What waits for the owner is never out of sight.
  const isTalkHidden =
    isCanvasWide && tab === 'flow' && authoring.pendingArbiter.isEmpty && !chat.pendingPanel;
  // Rendered inside the chat thread, so these cards are hidden along with the conversation. That
  // is why a pending decision keeps the pane open.
  const inlineFooterSlot = (
    <InlineFooter
      {...{ authoring, decisions, planner }}
      onOpenResult={() => setTab('result')}
      onLocateStep={openInPlan}
      onEditStep={(stepKey) => {
        // The editor for a step belongs to the canvas, so the flow tab comes forward before the
        // request is set.
        setTab('flow');
        setEditRequest({ stepKey });
      }}
      onOpenAlternatives={(stepId) => {
        openInPlan(stepId);
        openAlternatives(stepId);
      }}
    />
  );

  // The conversation is hidden by attribute and stays mounted, so it keeps its state while the
  // canvas is wide. The error takes the place of the plan only when there is none: if a refresh
  // fails, the plan already shown remains.
  return (
    <main className="flex min-h-0 min-w-0 flex-1 flex-col">
      <AuthoringHeader authoring={authoring} />
      <div className="flex min-h-0 flex-1 gap-4 px-4 pb-4">
        <section
          ref={chatPane}
          aria-label="Planner"
          hidden={isTalkHidden}
          className="flex min-h-0 w-[clamp(19rem,32%,30rem)] shrink-0 flex-col gap-2"
        >
          <ChatThread
            chat={chat}
            greeting="Tell the planner what to change"
            hasLaunchpad={false}
            footer={inlineFooterSlot}
            onOpenSettings={() => void navigate('/settings?section=credentials')}
            onNavigate={(path) => void navigate(path)}
          />
          <ChatInput chat={chat} compact idlePlaceholder="Tell the planner what to change" />
        </section>
        <Tabs.Root value={tab} onValueChange={setTab} className="flex min-h-0 min-w-0 flex-1 flex-col">
          <JobTabBar authoring={authoring} />
          <Sheet className="flex min-h-0 flex-1 flex-col">
            {planError && !planView && (
              <ErrorState text={planError} onRetry={() => void authoring.invalidateReadModel()} />
            )}
            <div className="relative min-h-0 flex-1">
              {/* It stays as the owner left it behind the other tabs. */}
              <Tabs.Content
                value="flow"
                forceMount
                inert={tab !== 'flow'}
                className="absolute inset-0 overflow-hidden rounded-3 data-[state=inactive]:invisible data-[state=inactive]:opacity-0"
              >
                {planView ? (
                  <Suspense fallback={<LoadingRows />}>
                    <WorkflowFlow
                      {...ids}
                      {...steps}
                      revision={authoring.revision}
                      schedule={<DraftSchedule authoring={authoring} />}
                      focus={isTalkHidden}
                      onFocus={() => setCanvasWide(!isTalkHidden)}
                      editRequest={editRequest}
                      onOpenInPlan={openInPlan}
                    />
                  </Suspense>
                ) : (
                  !planError && <LoadingRows />
                )}
              </Tabs.Content>
              <Tabs.Content value="plan" className={SCROLLING}>
                <StepList {...steps} />
              </Tabs.Content>
              <Tabs.Content value="result" className={SCROLLING}>
                <ResultTabBody authoring={authoring} isTesting={build.isTesting} />
              </Tabs.Content>
            </div>
            <AuthoringFooter {...{ authoring, build }} />
          </Sheet>
        </Tabs.Root>
      </div>
    </main>
  );
}

function JobTabBar({ authoring: { readiness, outputPreview, steps } }: { authoring: Authoring }) {
  // A test that an edit has outdated no longer counts.
  const outdated = steps.filter(
    ({ state, staleReason }) => staleReason && (state === 'validated' || state === 'repaired'),
  );
  // With 5 validated steps, 2 of them outdated, out of 6, the tab reads 3/6. The floor at zero
  // covers the case where more steps are outdated than readiness counts as validated. The dot on
  // Result appears for a preview as well as for a rehearsed output.
  return (
    <Tabs.List aria-label="Workflow" className="z-1 flex gap-0.5 pl-2.5 text-ui">
      <Tabs.Trigger value="flow" className={TAB_STYLES}>
        Flow
      </Tabs.Trigger>
      <Tabs.Trigger value="plan" className={TAB_STYLES}>
        Plan{' '}
        {readiness && readiness.totalSteps > 0 && (
          <span className="text-small font-medium text-ink-2">
            {Math.max(0, readiness.validatedSteps - outdated.length)}/{readiness.totalSteps}
          </span>
        )}
      </Tabs.Trigger>
      <Tabs.Trigger value="result" className={TAB_STYLES}>
        Result
        {(outputPreview?.kind === 'preview' || outputPreview?.kind === 'rehearsed') && (
          <span role="img" aria-label="ready" className="size-1.5 rounded-full bg-done" />
        )}
      </Tabs.Trigger>
    </Tabs.List>
  );
}

/**
 * Here isTesting means anything that must hold back an automatic start, as the caller has combined
 * it.
 */
function useGroundedBuild(authoring: Authoring, isTesting: boolean, start: () => void): void {
  const { session, revision, readiness, planView, chat } = authoring;
  // The revision last counted as built. It is a ref because writing it must not cause another
  // render.
  const lastAutoBuiltRevision = useRef<number>(undefined);
  // An effect event reads the values of the latest render, so the check does not work with an old
  // revision or chat state.
  const startIfDue = useEffectEvent(() => {
    const isDue = shouldAutoStartGroundedBuild({
      groundedCompile: session.groundedCompileEnabled,
      sessionId: session.id,
      recommendedNextAction: planView && readiness?.decision.recommendedNextAction,
      pendingInputCount: planView?.pendingInput.length ?? 0,
      hasPendingPanel: chat.pendingPanel !== null,
      chatStreaming: chat.isStreaming,
      isTesting,
      lastAutoBuiltRevision: lastAutoBuiltRevision.current,
      revision,
    });
    // A build that the owner began counts too: else stopping it would start the next.
    if (isDue || isTesting) lastAutoBuiltRevision.current = revision;
    // Comes after the revision is recorded, so that the renders which start brings about already
    // find it counted.
    if (isDue) start();
  });
  // There is no dependency list on purpose: the check runs after each render, as any of its inputs
  // may be the last to fall into place, such as the chat ending its stream.
  useEffect(() => startIfDue());
}
