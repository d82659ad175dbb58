import { useMutation } from '@tanstack/react-query';
import { api } from '#renderer/shell/procedures/index.ts';
import { useActiveProjectId } from '#renderer/shell/uiStore.ts';
import { toastError } from '#renderer/ui/toastError.ts';
import type { SetupCardStep } from '#shared/feed/index.ts';
import { HOME_ORIGIN } from '#shared/home/index.ts';
import { rfpCompanyFacts, type RoomSetupCompany } from '#shared/rooms/index.ts';

/** What Home is set up for. Null: for none of the ready-made programs. */
type SetupRoute = 'rfp' | 'inbox' | 'stocks' | null;

/** Settles a step, so that its card does not come back. */
export function useAnswer(step: SetupCardStep, onResolved: () => void) {
  const workspaceId = useActiveProjectId();
  const { home } = api.useUtils().client;
  return useMutation({
    mutationFn: (answer: { route?: SetupRoute }) =>
      home.answerSetupCard.mutate({ workspaceId, step, outcome: 'answered', ...answer }),
    onSuccess() {
      const decision = { cardId: `setup:${step}`, cardKind: 'setup', actionId: 'answered' };
      // Only the figures on how the owner decides lack it then.
      home.recordDecision.mutate({ workspaceId, ...decision, origin: HOME_ORIGIN }).catch(() => {});
      onResolved();
    },
    onError: toastError,
  });
}

/** Keeps what the owner says of the company as confirmed facts, then settles the step. */
export function useCompanyAnswer(step: SetupCardStep, onResolved: () => void) {
  const workspaceId = useActiveProjectId();
  const { companyState } = api.useUtils().client;
  const answer = useAnswer(step, onResolved);
  const capture = useMutation({
    async mutationFn(company: RoomSetupCompany) {
      const facts = rfpCompanyFacts(company);
      await companyState.captureMany.mutate({ workspaceId, facts, authority: 'user_confirmed' });
    },
    onSuccess: () => answer.mutate({}),
    onError: toastError,
  });
  return { isSaving: capture.isPending || answer.isPending, save: capture.mutate };
}
