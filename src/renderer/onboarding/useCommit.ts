import { api } from '#renderer/shell/procedures/index.ts';
import type { ApprovedProposal } from '#shared/onboarding/index.ts';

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
