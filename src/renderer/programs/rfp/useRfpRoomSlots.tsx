/*
 * Supplies three hooks that a room calls: one adds buttons to timeline moments, one carries out a
 * click on them, and one links a document to its bids. The added buttons carry a kind and an id,
 * and the click handler reads those same fields back, so both must change together. All three
 * close over the current opportunity list and mutations.
 */
import { Link } from 'react-router';
import type { RoomSlots } from '#renderer/rooms/programViews.ts';
import { api } from '#renderer/shell/procedures/index.ts';
import { useActiveProjectId } from '#renderer/shell/uiStore.ts';
import { toastError } from '#renderer/ui/toastError.ts';
import { rfpBucketOf } from '#shared/rfp/index.ts';
import { opportunityPath } from './opportunities/opportunityWords.ts';
import { useOpportunityActions, useOpportunityList } from './opportunities/useOpportunities.ts';

/** What the room for bids adds to its timeline and to its documents. */
export function useRfpRoomSlots(): RoomSlots {
  const workspaceId = useActiveProjectId();
  const utils = api.useUtils();
  // Until the list has loaded it is empty, so scan results show only their own doors and documents
  // get no links.
  const opportunities = useOpportunityList().data ?? [];
  const { decide, pending } = useOpportunityActions({ origin: 'room' });
  // Room moments are refetched after success, since the undone rule may still be on show there.
  const deprecate = api.companyState.deprecate.useMutation({
    onSuccess: () => utils.programs.roomMoments.invalidate(),
    onError: toastError,
  });
  const record = api.home.recordDecision.useMutation();

  return {
    decorateDoors({ type, payload: { top, eventKind, entityId }, doors }) {
      if (type === 'receipt' && eventKind === 'rule_confirmed' && entityId)
        return [
          ...doors,
          { id: 'undo', label: 'Not what I meant', kind: 'deprecate', tone: 'link', entityId },
        ];
      // The moment's top find is matched by dedupKey, because the buttons need the id of the
      // stored opportunity.
      const found =
        type === 'scan_result' && opportunities.find(({ dedupKey }) => dedupKey === top?.dedupKey);
      // Pursue and Pass are offered only while the bid counts as new; in any other bucket the
      // doors stay as they came.
      if (!found || rfpBucketOf(found.stage) !== 'new') return doors;
      return [
        { id: 'bid', label: 'Pursue', kind: 'bid', tone: 'primary', opportunityId: found.id },
        { id: 'pass', label: 'Pass', kind: 'pass', tone: 'ghost', opportunityId: found.id },
        ...doors,
      ];
    },

    handleDoor(moment, { id: actionId, kind, opportunityId, entityId }) {
      // The owner has decided, whatever comes of it. A record that fails costs only a figure.
      record.mutate({
        workspaceId,
        cardId: moment.id,
        cardKind: `moment_${moment.type}`,
        actionId,
        origin: 'room',
      });
      // False means that the kind is not handled here. A click ignored because an earlier one is
      // pending still returns true.
      if ((kind === 'bid' || kind === 'pass') && opportunityId) {
        if (!pending.bid) decide(opportunityId, kind === 'bid' ? 'bid' : 'no_bid');
      } else if (kind === 'deprecate' && entityId) {
        if (!deprecate.isPending)
          deprecate.mutate({ workspaceId, entityId, reason: 'Room: not what I meant' });
      } else return false;
      return true;
    },

    artifactAnnotation: (artifactId) =>
      opportunities
        .filter(({ proposalArtifactId }) => proposalArtifactId === artifactId)
        .map(({ id, title }) => (
          <Link key={id} to={opportunityPath(id)} className="mt-3 block text-ui text-accent-ink underline">
            For {title}
          </Link>
        )),
  };
}
