import type { ReactNode } from 'react';
import { api } from '#renderer/shell/procedures/index.ts';
import mark from '#renderer/ui/mark.svg';
import { StepProgress } from '#renderer/ui/Step.tsx';
import type { ApprovedProposal } from '#shared/onboarding/index.ts';

interface WizardPageProps {
  /** Counted from 1. */
  stage: number;
  stages: number;
  /** Leaves the whole set-up. */
  wayOut?: ReactNode;
  children: ReactNode;
}

/** The window without its rail: the mark, how far the owner has come, and one step. */
export function WizardPage({ stage, stages, wayOut, children }: WizardPageProps) {
  return (
    <main className="mx-auto flex h-full w-144 max-w-full flex-col pt-[clamp(16px,calc(50vh-320px),128px)] pb-3">
      <div className="mb-4 flex items-center gap-2">
        <img src={mark} alt="" className="size-6" />
        <span className="font-medium">Tavrin</span>
        <StepProgress stage={stage} stages={stages} />
      </div>
      {children}
      <div className="mt-2 flex h-7 shrink-0 justify-center">{wayOut}</div>
    </main>
  );
}

export interface FlowProps {
  workspaceId: string;
  isFirstLaunch: boolean;
  /** Ends onboarding at this address. */
  onLeave: (address: string) => Promise<void>;
}

/** Makes what the owner approved, which completes onboarding; skipping is a commit of nothing. */
export function useCommit({ workspaceId, isFirstLaunch }: FlowProps) {
  const { mutateAsync, isPending, error } = api.onboarding.commit.useMutation();
  return {
    commit: (proposal: ApprovedProposal) => mutateAsync({ workspaceId, proposal, isFirstLaunch }),
    isPending,
    error: error?.message,
  };
}
