/*
 * Leads the owner through the concierge set-up, from the first questions to a first run. The
 * reducer holds the current step and the answers; this component draws that step and turns its
 * callbacks into actions. Research sends the answers to propose, and its result comes back as an
 * action, while progress events arrive separately through a subscription. A reviewed proposal is
 * then committed. The connect draft and the event list live here beside the reducer, so they
 * outlast the steps that show them.
 */
import { useReducer, useState } from 'react';
import { api } from '#renderer/shell/procedures/index.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { Spinner } from '#renderer/ui/Spinner.tsx';
import { toastError } from '#renderer/ui/toastError.ts';
import {
  ApprovedProposalSchema,
  type ApprovedProposal,
  type ConciergeProgress,
  type ConnectedSources,
} from '#shared/onboarding/index.ts';
import { Step } from '#renderer/ui/Step.tsx';
import { MinimumSetupStep } from '../ApiKeyStep.tsx';
import { useCommit, WizardPage, type FlowProps } from '../WizardPage.tsx';
import { ConciergeActivityLog } from './ConciergeActivityLog.tsx';
import { ConnectStep, type ConnectDraft } from './ConnectStep.tsx';
import { FirstRunStep } from './FirstRunStep.tsx';
import { initialState, reducer, type FlowAction, type FlowStep } from './flow.ts';
import { GoalsStep, MissionPromptStep, PrioritiesStep, ProfileStep, RoleStep } from './questionSteps.tsx';
import { ReviewStep } from './ReviewStep.tsx';
import { VaultRevealStep } from './VaultRevealStep.tsx';

/** The steps that share a mark of the progress bar. */
const STAGES: FlowStep[][] = [
  ['role'],
  ['goals'],
  ['priorities'],
  ['setup'],
  ['connect', 'vaultReveal'],
  ['researching', 'profile', 'review', 'committing'],
  ['firstRun'],
];
/**
 * The shorter path shares its last two marks with the long one. "review" is therefore mark 6 of 7
 * there and 3 of 4 here.
 */
const MISSION_STAGES: FlowStep[][] = [['mission'], ['setup'], ...STAGES.slice(-2)];

/** From who the owner is to a first workflow that has run. */
export function ConciergeOnboarding(flow: FlowProps) {
  const { workspaceId, onLeave } = flow;
  // The desktop flag picks the path once, at the first render. Where the flag or the whole API is
  // absent, the longer path is taken.
  const [state, dispatch] = useReducer(reducer, window.desktopApi?.onboardingV2 ?? true, initialState);
  const { step, v2, role, priorities, missionIntent, proposal } = state;
  // Made once and kept for the life of the component. The subscription and the propose request
  // must carry the same id for the progress to reach this log.
  const [correlationId] = useState(() => crypto.randomUUID());
  const [events, setEvents] = useState<ConciergeProgress[]>([]);
  const [draft, setDraft] = useState<ConnectDraft>({ about: '', mayReadMail: false });
  // From the start, since what is told while nobody listens is lost.
  api.onboarding.onConciergeProgress.useSubscription(
    { correlationId },
    { onData: (event) => setEvents((earlier) => [...earlier, event]) },
  );
  const propose = api.onboarding.propose.useMutation({
    onSuccess: (answer) => dispatch({ type: 'propose_succeeded', ...answer }),
    onError: ({ message }) => dispatch({ type: 'propose_failed', error: message }),
  });
  // The flow moves on only after the profile was saved. A failure shows a toast and leaves the
  // owner on the step.
  const saveProfile = api.onboarding.profile.upsert.useMutation({
    onSuccess: () => dispatch({ type: 'profile_confirmed' }),
    onError: toastError,
  });
  // Two separate mutations, so that a failed or pending skip does not show up as the state of the
  // reviewed kit, and the other way round.
  const kit = useCommit(flow);
  const skip = useCommit(flow);
  const on = (action: FlowAction) => () => dispatch(action);

  // The sources and the text come in as arguments because state still has this render's values: an
  // action dispatched just before is not visible in it yet. Blank text falls back to the context
  // already in state, and then to undefined. Empty priorities and sources are left out of the
  // request.
  function startResearch(about = '', sources: ConnectedSources = {}) {
    // A second attempt starts with an empty log.
    setEvents([]);
    dispatch({ type: 'propose_started' });
    const contextInput = about.trim() || state.contextInput || undefined;
    propose.mutate({
      workspaceId,
      correlationId,
      missionIntent,
      contextInput,
      role,
      ...(priorities.length > 0 && { priorities }),
      ...(Object.keys(sources).length > 0 && { connectedSources: sources }),
    });
  }

  /** The one way on from the connect side: the concierge hears of a mailbox only with the owner's consent. */
  function runResearch(connectedSources: ConnectedSources) {
    dispatch({ type: 'connect_committed', connectedSources, about: draft.about });
    // Only the two mail keys are dropped. With gmail, gcal and notes connected and no consent, the
    // request names gcal and notes, while the action above carries all three.
    const { gmail: _gmail, outlook: _outlook, ...withoutMail } = connectedSources;
    startResearch(draft.about, draft.mayReadMail ? connectedSources : withoutMail);
  }

  function submitReview(approved: ApprovedProposal) {
    // Checked before the step changes, so an incomplete card leaves the owner in the review with
    // everything still editable.
    if (!ApprovedProposalSchema.safeParse(approved).success)
      return toastError('A card has an empty field. Fill it in, or skip that card.');
    dispatch({ type: 'review_submitted', approved });
    // Success and failure are the two arguments of one then. The failure action carries no text,
    // since the review step reads the message from kit.error.
    kit
      .commit(approved)
      .then((made) => dispatch({ type: 'commit_succeeded', ...made }), on({ type: 'commit_failed' }));
  }

  function currentStep() {
    const { about, vault } = draft;
    // On the shorter path there is no connect step, so research starts from here. The arrow
    // function matters: this is also used as a click handler, and the event must not be taken for
    // the "about" text.
    const afterSetup = v2 ? on({ type: 'setup_to_connect' }) : () => startResearch();
    switch (step) {
      case 'role':
        return (
          <RoleStep
            role={role}
            onSelect={(id) => dispatch({ type: 'role_selected', role: id })}
            onContinue={on({ type: 'role_continue' })}
            onSkip={on({ type: 'role_continue' })}
          />
        );
      case 'goals':
        return (
          <GoalsStep
            role={role}
            goals={state.goals}
            onToggle={(id) => dispatch({ type: 'goals_toggled', id })}
            onContinue={on({ type: 'goals_continue' })}
            onBack={on({ type: 'goals_back' })}
          />
        );
      case 'priorities':
        return (
          <PrioritiesStep
            priorities={priorities}
            onChange={(ranked) => dispatch({ type: 'priorities_changed', priorities: ranked })}
            onContinue={on({ type: 'priorities_continue' })}
            onBack={on({ type: 'priorities_back' })}
          />
        );
      case 'mission':
        return (
          <MissionPromptStep
            initialContextInput={state.contextInput}
            initialMissionIntent={missionIntent}
            onContinue={(answer) => dispatch({ type: 'mission_submitted', ...answer })}
          />
        );
      case 'setup':
        return (
          <MinimumSetupStep
            error={state.proposeError}
            onContinue={afterSetup}
            // What has just been refused would only be refused again.
            onSkip={state.proposeError ? undefined : afterSetup}
            onBack={on({ type: 'setup_back' })}
          />
        );
      // A connected notes folder adds the reveal step before research; without one, research
      // starts directly.
      case 'connect':
        return (
          <ConnectStep
            {...{ workspaceId, priorities, draft }}
            onChange={(changes) => setDraft((before) => ({ ...before, ...changes }))}
            onBack={on({ type: 'connect_back' })}
            onContinue={(connectedSources) =>
              vault
                ? dispatch({ type: 'vault_review', connectedSources, about, vault })
                : runResearch(connectedSources)
            }
          />
        );
      // Research waits for this step's Continue and then uses the sources kept in state, not a
      // fresh reading of the connections.
      case 'vaultReveal':
        return (
          state.vault && (
            <VaultRevealStep
              workspaceId={workspaceId}
              vaultId={state.vault.vaultId}
              onContinue={() => runResearch(state.connectedSources)}
              onBack={on({ type: 'vault_reveal_back' })}
            />
          )
        );
      case 'researching':
        return (
          <Step
            title={
              <>
                Getting to know your work <Spinner className="ml-1 inline size-5 text-ink-2" />
              </>
            }
            text="This usually takes less than a minute. Nothing is set up until you have seen it."
          >
            <ConciergeActivityLog events={events} />
          </Step>
        );
      case 'profile':
        return (
          <ProfileStep
            initialText={proposal?.profileText ?? ''}
            isSaving={saveProfile.isPending}
            onConfirm={(profileText) =>
              saveProfile.mutate({
                workspaceId,
                role,
                priorities,
                profileText,
                connectedSources: state.connectedSources,
                company: proposal?.inferred?.company ?? undefined,
              })
            }
          />
        );
      case 'review':
      // Sharing one branch with the review keeps ReviewStep mounted while the commit runs, so its
      // own state survives a failed commit.
      case 'committing':
        return (
          proposal && (
            <ReviewStep
              {...{ workspaceId, proposal }}
              isCommitting={step === 'committing'}
              error={kit.error}
              onSubmit={submitReview}
              onBack={on({ type: 'review_back' })}
            />
          )
        );
      case 'firstRun':
        return <FirstRunStep {...flow} state={state} />;
    }
  }

  const stages = v2 ? STAGES : MISSION_STAGES;
  // Skipping is a commit too, so it is not offered while the reviewed kit is being made, nor after
  // that in the first run.
  const maySkip = step !== 'committing' && step !== 'firstRun';
  // findIndex counts from 0 and the page from 1, hence the added one.
  return (
    <WizardPage
      stage={stages.findIndex((steps) => steps.includes(step)) + 1}
      stages={stages.length}
      wayOut={
        maySkip && (
          <Button
            variant="quiet"
            size="sm"
            pending={skip.isPending}
            onClick={() => void skip.commit({}).then(() => onLeave('/'), toastError)}
          >
            Skip setup
          </Button>
        )
      }
    >
      {currentStep()}
    </WizardPage>
  );
}
