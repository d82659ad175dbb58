/*
 * Walks the owner through six stages, holding the position and the picked role preset in state.
 * The role stage stores the preset, the connections stage commits it, and the closing stage
 * appears once that commit has succeeded. Until then nothing from the preset is saved, so the
 * owner can go back and pick another role. A gate in front decides by a setting whether the wizard
 * is shown at all.
 */
import { Check, Circle } from 'lucide-react';
import { useState, type ReactNode } from 'react';
import { Navigate } from 'react-router';
import { MarketplaceView } from '#renderer/connections/MarketplaceView.tsx';
import { api } from '#renderer/shell/procedures/index.ts';
import { Button } from '#renderer/ui/Button.tsx';
import { cn } from '#renderer/ui/cn.ts';
import { Pill } from '#renderer/ui/Pill.tsx';
import { toastError } from '#renderer/ui/toastError.ts';
import { choiceStyles, Step } from '#renderer/ui/Step.tsx';
import { ApiKeyStep } from '../ApiKeyStep.tsx';
import { IconTile, OnboardingIcon } from '../OnboardingIcon.tsx';
import { useCommit, WizardPage, type FlowProps } from '../WizardPage.tsx';
import { ConceptsStep, RoleSelectStep, WelcomeStep } from './introSteps.tsx';
import { ROLE_PRESETS, type RolePreset } from './rolePresets.ts';

export function AdvancedWizardGate(flow: FlowProps) {
  const { data: isEnabled } = api.settings.getAdvancedWizardEnabled.useQuery();
  // Renders nothing until the setting has arrived, because treating undefined as off would
  // redirect to /settings before the answer is known.
  if (isEnabled === undefined) return null;
  return isEnabled ? <OnboardingWizard {...flow} /> : <Navigate to="/settings" replace />;
}

/** The set-up for an owner who would rather choose from presets than be proposed to. */
function OnboardingWizard(flow: FlowProps) {
  const [at, setAt] = useState(0);
  const [preset, setPreset] = useState<RolePreset>();
  const { commit, isPending } = useCommit(flow);
  const advance = () => setAt(at + 1);
  // The first stage gets no onBack and the last no way forward, which keeps at between 0 and 5
  // without a check here.
  const onBack = () => setAt(at - 1);
  // Commits the first agent and the first playbook of the preset together with its whole guideline
  // list. The custom preset has empty lists, so its agent and playbook are undefined. The stage
  // moves on after success; on failure toastError runs and the owner stays on the connections
  // stage, free to press again.
  const finish = ({ agents: [agent], playbooks: [playbook], guidelines }: RolePreset) =>
    void commit({ agent, playbook, guidelines }).then(advance, toastError);
  // The array order is the order of the stages, with at as the index. Before a role is picked the
  // connections slot holds undefined but still counts, so steps.length stays 6 and the role stage
  // is 3 of 6 from the start.
  const steps = [
    <WelcomeStep key="welcome" onNext={advance} />,
    <ConceptsStep key="concepts" onNext={advance} onBack={onBack} />,
    <RoleSelectStep
      key="role"
      presets={ROLE_PRESETS}
      onBack={onBack}
      onSelect={(chosen) => {
        setPreset(chosen);
        advance();
      }}
    />,
    <ApiKeyStep key="key" onContinue={advance} onSkip={advance} onBack={onBack} />,
    preset && (
      <ConnectionsStep
        key="connections"
        {...{ preset, isPending, onBack }}
        onContinue={() => finish(preset)}
        onSkip={() => finish(preset)}
      />
    ),
    <ClosingStep key="closing" {...flow} />,
  ];
  return (
    <WizardPage
      stage={at + 1}
      stages={steps.length}
      wayOut={
        <Button variant="quiet" size="sm" onClick={() => void flow.onLeave('/settings')}>
          Back to Settings
        </Button>
      }
    >
      {steps[at]}
    </WizardPage>
  );
}

type ConnectionsStepProps = Record<'onContinue' | 'onSkip' | 'onBack', () => void> & {
  preset: RolePreset;
  isPending: boolean;
};

/**
 * The wizard gives Continue and Skip the same finish: skipping passes over connecting, not over
 * the preset. Back is withheld while the commit runs, so that the stage cannot change under the
 * pending advance, which was built with the old position.
 */
const ConnectionsStep = ({ preset, isPending, onContinue, onSkip, onBack }: ConnectionsStepProps) => (
  <Step
    title="Connect your data sources"
    text="These integrations are recommended for your role. Connect what you need now — you can add more later."
    onBack={isPending ? undefined : onBack}
    actions={
      <>
        <Button variant="quiet" disabled={isPending} onClick={onSkip}>
          Skip for now
        </Button>
        <Button variant="accent" pending={isPending} onClick={onContinue}>
          Continue
        </Button>
      </>
    }
  >
    <MarketplaceView filterIds={preset.recommendedConnections} />
  </Step>
);

const FIRST_STEPS = [
  ['api-key', 'Add an API key'],
  ['connection', 'Connect a source'],
  ['guideline', 'Set a guideline'],
  ['context', 'Add knowledge'],
  ['chat', 'Talk to an agent'],
  ['playbook-run', 'Run a workflow'],
  ['memory', 'Have something remembered'],
] as const;

function ClosingStep({ workspaceId, onLeave }: FlowProps) {
  // A staleTime of 0 makes a checklist cached before the commit count as stale, so it is fetched
  // again when this stage mounts. Until data arrives done is undefined, and the section shows 0/7
  // with open circles.
  const { data: done } = api.onboarding.getChecklist.useQuery({ workspaceId }, { staleTime: 0 });
  return (
    <Step title="Your workspace is ready" text="Here is where you stand, and where you can go on.">
      <Section
        title="First steps"
        icon="checklist"
        count={FIRST_STEPS.filter(([key]) => done?.[key]).length}
        total={FIRST_STEPS.length}
      >
        <ul className="grid grid-cols-2 gap-2 text-ui">
          {FIRST_STEPS.map(([key, label]) => (
            <li key={key} className="flex items-center gap-2">
              {done?.[key] ? (
                <Check role="img" aria-label="Done" className="text-done-ink" />
              ) : (
                <Circle className="text-ink-3" />
              )}
              {label}
            </li>
          ))}
        </ul>
      </Section>
      <div className="grid grid-cols-2 gap-2">
        <NextStepCard
          icon="chat"
          title="Ask for something"
          description="Give an agent its first task"
          onClick={() => void onLeave('/')}
        />
        <NextStepCard
          icon="workflow"
          title="See your workflows"
          description="Run one, or put it on a schedule"
          onClick={() => void onLeave('/playbooks')}
        />
      </div>
    </Step>
  );
}

const Section = ({
  title,
  icon,
  count,
  total,
  children,
}: {
  title: string;
  icon: string;
  count: number;
  total: number;
  children: ReactNode;
}) => (
  <section className="grid gap-3">
    <h2 className="flex items-center gap-2 text-title">
      <OnboardingIcon name={icon} />
      {title}
      <Pill>
        {count}/{total}
      </Pill>
    </h2>
    {children}
  </section>
);

const NextStepCard = ({
  icon,
  title,
  description,
  onClick,
}: Record<'icon' | 'title' | 'description', string> & { onClick: () => void }) => (
  <button
    type="button"
    onClick={onClick}
    className={cn(choiceStyles(), 'grid justify-items-center gap-1 p-4')}
  >
    <IconTile name={icon} />
    <span className="font-medium">{title}</span>
    <span className="text-small text-ink-2">{description}</span>
  </button>
);
