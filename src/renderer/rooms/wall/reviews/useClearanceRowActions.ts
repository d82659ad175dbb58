/*
 * Gives a digest's view the state and the operations for marking messages read, keeping them
 * unread, turning a correction into a room rule and moving a message to a card. Marking takes two
 * steps: askToMark freezes the ids and the revision, and confirmMark sends exactly those. A
 * keep-unread correction leaves a suggested rule behind, which the owner then accepts or
 * dismisses. Almost everything runs under one shared work key, so a single pending flag and a
 * single error serve the whole digest.
 */
import { useState } from 'react';
import { toast } from 'sonner';
import { useCardWork } from '#renderer/cards/room/panel/useCardWork.ts';
import { KEEP_MESSAGE_UNREAD } from '#renderer/cards/senders/useSenderCardActions.tsx';
import { api } from '#renderer/shell/procedures/index.ts';
import {
  OTHER_SENDERS_LABEL,
  programWorkProviderState,
  type ClearanceRow,
  type ProgramWorkDeliverable,
  type ProgramWorkSourceRef as SourceRef,
  type StoredWorkSession,
} from '#shared/rooms/index.ts';
import type { MarkScope } from './clearanceRules.ts';

const ACTING = 'acting';

/**
 * The label for unnamed senders is not a name that mail could match, so it gets the general
 * wording, as a missing actor does.
 */
const ruleFor = (actor: string | null) =>
  actor && actor !== OTHER_SENDERS_LABEL
    ? `Keep messages from ${actor} unread unless they need my action.`
    : 'Keep similar informational messages unread unless they need my action.';

export type DigestActions = ReturnType<typeof useClearanceRowActions>;

/** What the owner does with the messages of a digest. */
export function useClearanceRowActions(
  workspaceId: string,
  { id, session }: StoredWorkSession,
  deliverable: ProgramWorkDeliverable,
) {
  const { programs } = api.useUtils().client;
  const work = useCardWork({ workspaceId, programId: session.programId });
  const [suggestion, setSuggestion] = useState<{ sourceItemId: string; text: string }>();
  /** What a confirmation shows is what is marked, whatever arrives meanwhile. */
  const [asked, setAsked] = useState<{
    kind: MarkScope['kind'];
    sourceItemIds: string[];
    revision: number;
  }>();
  // Drops the promise, so callers cannot await the result. They follow it through pending and
  // error.
  const run = (operation: () => Promise<unknown>) => void work.run(ACTING, operation);
  const review = { workspaceId, id };
  // Calls that act on the deliverable as a whole carry the revision being shown, beside the
  // session's own address.
  const digest = { ...review, deliverableId: deliverable.id, revision: deliverable.revision };

  const states = programWorkProviderState(session.providerActionReceipts);
  const isRead = ({ sourceMessageId }: SourceRef) => states.get(sourceMessageId ?? '') === 'read';
  const canMark = deliverable.availableActions.includes('mark_members_read');
  // Without the action on offer this list is empty, and so is each scope below. Messages without
  // an id, those to be kept unread and those already read are left out too.
  const markable = deliverable.sourceRefs.filter(
    (ref) => canMark && ref.sourceMessageId && ref.treatment !== 'keep_unread' && !isRead(ref),
  );
  function scoped(scope: MarkScope): SourceRef[] {
    if (scope.kind === 'all') return markable;
    // A row or the fact-backed list only narrows the markable messages: ids that cannot be marked
    // drop out, so a dialog's count can be smaller than its row.
    const ids = new Set(scope.kind === 'row' ? scope.sourceItemIds : deliverable.factBackedSourceItemIds);
    return markable.filter(({ sourceItemId }) => ids.has(sourceItemId));
  }

  const keepUnread = (sourceItemIds: string[], actor: string | null, note: string) =>
    run(async () => {
      // The correction is saved first. If it fails, the lines below do not run and no rule is
      // suggested.
      await programs.recordWorkCorrection.mutate({ ...review, sourceItemIds, kind: 'keep_unread', note });
      // A row may hold several messages, and the first stands for them as the source of the rule.
      const [sourceItemId] = sourceItemIds;
      if (sourceItemId) setSuggestion({ sourceItemId, text: ruleFor(actor) });
    });

  return {
    pending: work.isDoing(ACTING),
    error: work.error,
    isRead,
    scoped,
    asked,
    askToMark(scope: MarkScope) {
      const sourceItemIds = scoped(scope).map(({ sourceItemId }) => sourceItemId);
      setAsked({ kind: scope.kind, sourceItemIds, revision: deliverable.revision });
    },
    cancelMark: () => setAsked(undefined),
    confirmMark() {
      if (!asked) return;
      // Read before the state is cleared. Clearing first closes the dialog at once, and a second
      // confirmation then finds nothing to send after the next render.
      const { sourceItemIds, revision } = asked;
      // Even for 'all' the scope lists the members one by one, so a message that arrived after the
      // question is not marked.
      const scope = { kind: 'members', sourceItemIds } as const;
      setAsked(undefined);
      run(() =>
        programs.applyWorkProviderAction.mutate({
          ...digest,
          revision,
          action: 'mark_members_read',
          confirmed: true,
          scope,
        }),
      );
    },
    keepRowUnread: ({ sourceItemIds, actor }: ClearanceRow) =>
      keepUnread(sourceItemIds, actor, 'Keep this sender unread.'),
    keepMessageUnread: ({ sourceItemId, actor }: SourceRef) =>
      keepUnread([sourceItemId], actor, KEEP_MESSAGE_UNREAD),
    suggestion,
    dismissSuggestion: () => setSuggestion(undefined),
    acceptSuggestion: () =>
      run(async () => {
        if (!suggestion) return;
        // Accepting takes two calls: this one files the proposal, and the one below accepts it by
        // its id.
        const { ruleProposals } = await programs.proposeWorkRule.mutate({ ...review, ...suggestion });
        // Not by its text, which the main process tidies.
        const proposal = ruleProposals.findLast(
          ({ status, sourceItemId }) => status === 'proposed' && sourceItemId === suggestion.sourceItemId,
        );
        // The suggestion stays on screen when no open proposal for this message came back.
        if (!proposal) return;
        await programs.resolveWorkRule.mutate({ ...review, proposalId: proposal.id, accept: true });
        setSuggestion(undefined);
        toast.success('Added to this room’s rules.');
      }),
    moveToWork: ({ sourceItemId }: SourceRef, openCard: (cardId: string) => Promise<void>) =>
      run(async () => {
        const moved = await programs.promoteWorkMember.mutate({
          ...review,
          deliverableId: deliverable.id,
          sourceItemId,
        });
        // The answer may classify other messages as well, so the card is looked up by this
        // message's id. Without a card nothing is opened.
        const cardId = moved.classifications.find((item) => item.sourceItemId === sourceItemId)?.workItemId;
        if (cardId) await openCard(cardId);
      }),
    // Has its own key, so that recording the opening does not show as pending on the digest's
    // buttons.
    noteOpened: () =>
      void work.run('open', () => programs.openWorkDeliverable.mutate({ ...digest, surface: 'room' })),
    // Unlike the other actions this returns the promise, so a caller can wait for the end.
    complete: () => work.run(ACTING, () => programs.completeWorkDeliverable.mutate(digest)),
  };
}
