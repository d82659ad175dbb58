/** The pipeline and what the owner can do to it, for the wall and the pages alike. */
import { useMutation } from '@tanstack/react-query';
import { useEffect, useRef } from 'react';
import { useNavigate, type NavigateFunction } from 'react-router';
import { toast } from 'sonner';
import { api } from '#renderer/shell/procedures/index.ts';
import { useActiveProjectId } from '#renderer/shell/uiStore.ts';
import { offer } from '#renderer/ui/offer.ts';
import { toastError } from '#renderer/ui/toastError.ts';
import { buildTailorRequirements, getPackRecordType } from '#shared/packs/index.ts';
import { resolvePersona, RFP_PROGRAM_ID } from '#shared/rooms/index.ts';
import { IN_PROGRESS_RUN_STATUSES, type RunStatus } from '#shared/schemas/runStatus.ts';
import type { Opportunity } from './opportunityWords.ts';

const POLL_MS = { drafting: 3000, idle: 15_000 };

export interface ProposalState {
  artifactId: string | undefined;
  /** Of its latest draft's run. */
  status: RunStatus | undefined;
  /**
   * True only while the found task's run is in progress; false when there is no task.
   */
  isDrafting: boolean;
}

export function useOpportunityList() {
  const workspaceId = useActiveProjectId();
  // Stale at once, so each mount fetches again, and otherwise every 15 seconds.
  return api.rfp.listOpportunities.useQuery({ workspaceId }, { staleTime: 0, refetchInterval: POLL_MS.idle });
}

/**
 * Gives back a lookup and not a list: one query serves every card that asks for its own state.
 */
export function useProposalStates(): (opportunity: Opportunity) => ProposalState {
  const workspaceId = useActiveProjectId();
  const utils = api.useUtils();
  const { data: tasks } = api.rfp.proposalDraftTasks.useQuery(
    { workspaceId },
    {
      staleTime: 0,
      // Judged anew from the latest answer: every 3 seconds while any run is in progress, every 15
      // once none is.
      refetchInterval: ({ state }) =>
        POLL_MS[state.data?.some(({ status }) => IN_PROGRESS_RUN_STATUSES.has(status)) ? 'drafting' : 'idle'],
    },
  );
  // A draft moves its opportunity's stage.
  const stand = tasks?.map(({ status }) => status).join();
  // Holds the statuses last seen, joined into one string, so that an added task or a changed
  // status shows as a difference.
  const known = useRef(stand);
  useEffect(() => {
    // The first answer only sets the mark, since undefined means that nothing has loaded yet. An
    // empty list joins to an empty string, which is not undefined, so the first draft ever started
    // still refreshes the opportunities.
    if (known.current !== undefined && known.current !== stand) void utils.rfp.listOpportunities.invalidate();
    known.current = stand;
  }, [stand, utils]);

  return ({ id, proposalArtifactId }) => {
    // Takes the first match, so the tasks must arrive newest first for this to be the latest
    // draft.
    const task = tasks?.find(({ opportunityId }) => opportunityId === id);
    return {
      artifactId: proposalArtifactId ?? task?.artifactId ?? undefined,
      status: task?.status,
      isDrafting: task !== undefined && IN_PROGRESS_RUN_STATUSES.has(task.status),
    };
  };
}

/** The face under which drafts are written. */
export function useWriterName(): string {
  const workspaceId = useActiveProjectId();
  const program = api.programs.getById.useQuery({ workspaceId, id: RFP_PROGRAM_ID }).data;
  // "The room" stands in until the program has loaded.
  return program ? resolvePersona('Draft a proposal', program).name : 'The room';
}

function launchTailorForOpportunity(
  navigate: NavigateFunction,
  { id, title, payload }: Opportunity,
  baseArtifactId: string | undefined,
): void {
  const recordType = getPackRecordType('rfp_opportunity');
  if (!recordType) return;
  const requirements = buildTailorRequirements(recordType, title, payload);
  const start = { requirements, baseArtifactId, sourceTitle: title, opportunityId: id };
  // Stored before the navigation, so that it is there when the page opens. Session storage belongs
  // to this tab, and a second start overwrites the first.
  sessionStorage.setItem('startTailor:new', JSON.stringify(start));
  const base = baseArtifactId ? `&tailorBase=${encodeURIComponent(baseArtifactId)}` : '';
  void navigate(`/artifacts/new?startTailor=1&type=document${base}`);
}

interface ActionOptions {
  origin: string;
  /** Where the owner can follow a draft. */
  draftNote?: string;
  /**
   * Called after the draft has been accepted, not when it is finished.
   */
  onDraftStarted?: () => void;
}

/** A move counts as pending until the list shows it, so that it cannot be made twice. */
export function useOpportunityActions({ origin, draftNote, onDraftStarted }: ActionOptions) {
  const workspaceId = useActiveProjectId();
  const navigate = useNavigate();
  const utils = api.useUtils();
  const writer = useWriterName();
  // The input that the stage and bid mutations share.
  const of = (id: string) => ({ workspaceId, id, origin });
  // onSettled returns the promise of the refetch, and the mutation stays pending until it
  // resolves. Dropping the return value would free the buttons while the list still shows the old
  // stage. It runs after a failure too.
  const moved = { onError: toastError, onSettled: () => utils.rfp.listOpportunities.invalidate() };
  const outcome = api.rfp.recordOutcome.useMutation(moved);
  const reopen = api.rfp.reopen.useMutation(moved);
  const bid = api.rfp.setBidDecision.useMutation({
    ...moved,
    // Goes by the stage that the server reports and not by the decision sent, so Undo is offered
    // only for what was really passed.
    onSuccess({ id, title, stage: reached }) {
      if (reached !== 'rejected') return;
      toast('Passed', { description: title, ...offer('Undo', () => reopen.mutate(of(id))) });
    },
  });
  const stage = api.rfp.transitionStage.useMutation(moved);
  const amendment = api.rfp.acknowledgeAmendment.useMutation(moved);
  const draft = useMutation({
    async mutationFn(opportunityId: string) {
      const { programs, rfp } = utils.client;
      // Awaited first: if the session cannot be had, no draft is started and onError shows why.
      await programs.getRoomSession.mutate({ workspaceId, programId: RFP_PROGRAM_ID });
      await rfp.startProposalDraft.mutate({
        workspaceId,
        opportunityId,
        clientRequestId: crypto.randomUUID(),
      });
      // Keeps the draft pending until both lists are fresh. The opportunities are not refreshed
      // here; useProposalStates does that when it sees the task statuses change.
      await Promise.all([
        utils.rfp.proposalDraftTasks.invalidate(),
        utils.programs.roomRequests.invalidate(),
      ]);
    },
    onSuccess() {
      toast.success(`${writer} started`, { description: draftNote });
      onDraftStarted?.();
    },
    onError: ({ message }) => void toast.error(message || `Could not start ${writer}`),
  });
  /** A new proposal is tailored from the latest one. */
  const tailor = useMutation({
    async mutationFn(opportunity: Opportunity) {
      // With no proposal yet, latest is undefined and the new one starts without a base.
      const [latest] = await utils.client.rfp.proposals.query({ workspaceId });
      launchTailorForOpportunity(navigate, opportunity, latest?.artifactId);
    },
    onError: toastError,
  });

  return {
    pending: {
      bid: bid.isPending,
      outcome: outcome.isPending,
      draft: draft.isPending,
      reopen: reopen.isPending,
      stage: stage.isPending,
    },
    // These wrappers return nothing to wait for; callers follow the pending flags, and errors end
    // in a toast.
    decide: (id: string, decision: 'bid' | 'no_bid') => bid.mutate({ ...of(id), decision }),
    recordOutcome: (id: string, result: 'won' | 'lost') => outcome.mutate({ ...of(id), outcome: result }),
    reopen: (id: string) => reopen.mutate(of(id)),
    markSubmitted: (id: string) => stage.mutate({ ...of(id), to: 'submitted' }),
    acknowledgeAmendment: (id: string) => amendment.mutate(of(id)),
    draft: (id: string) => draft.mutate(id),
    tailor: (opportunity: Opportunity) => tailor.mutate(opportunity),
    openProposal: (artifactId: string) => void navigate(`/artifacts/${encodeURIComponent(artifactId)}`),
  };
}

export type OpportunityActions = ReturnType<typeof useOpportunityActions>;
