/*
 * Loads a review's sender cards and turns what the owner presses into calls to the main API. Every
 * operation runs under one shared name, so `pending` rests all controls while any of them is under
 * way. A proposal that names a tool waits for the confirmation dialog, and one without a tool goes
 * to `runTask`. Marking a whole sender read leaves an undo record, and undoing it reads the cards
 * afresh to bring the recorded targets up to date before the mail is marked unread.
 */
import { useState } from 'react';
import { api } from '#renderer/shell/procedures/index.ts';
import { ConfirmDialog } from '#renderer/ui/ConfirmDialog.tsx';
import {
  SENDER_PREFERENCE_CLEAR_NOTE,
  SENDER_PREFERENCE_NOTES,
  type MarkReadTarget,
  type ProviderAction,
  type SenderCardView,
  type SenderLine,
  type SenderLineStage,
  type SenderMarkRead,
} from '#shared/rooms/index.ts';
import { ToolCall } from '../room/panel/CardConfirmation.tsx';
import { useCardWork } from '../room/panel/useCardWork.ts';
import type { MarkAllUndo, SenderCardActions } from './senderActions.ts';

const POLL_MS = 3000;
/** One name for every operation: a list does one thing at a time. */
const ACTING = 'acting';
export const KEEP_MESSAGE_UNREAD = 'Keep this message unread.';

type Proposal = Extract<SenderLineStage, { kind: 'proposed' }>;
type RoomKey = { workspaceId: string; programId: string };
/** Carries out a suggestion that is no single call. */
export type RunTask = (line: SenderLine & { workSessionId: string }, proposal: Proposal) => Promise<unknown>;

/**
 * With `enabled` false neither the first load nor the polling happens.
 */
export const useSenderCardView = (room: RoomKey, workSessionId: string | undefined, enabled = true) =>
  api.programs.roomSenderCards.useQuery({ ...room, workSessionId }, { refetchInterval: POLL_MS, enabled });

/** The same mail at its digest's present revision, less what has been moved to Work since. */
function targetsAsOf(view: SenderCardView, targets: readonly MarkReadTarget[]): MarkReadTarget[] {
  const lines = view.cards.flatMap((card) => card.lines);
  return targets.flatMap((target) => {
    // A line without a session of its own belongs to the session of the whole view.
    const ofReview = lines.filter(
      (line) => (line.workSessionId ?? view.workSessionId) === target.workSessionId,
    );
    // A line without a deliverable counts as moved to Work. Mail that has no line in the cards any
    // more is not in this set and so stays in the target.
    const left = new Set(ofReview.filter((line) => !line.deliverableId).map((line) => line.sourceItemId));
    const sourceItemIds = target.sourceItemIds.filter((id) => !left.has(id));
    const member = ofReview.find(({ deliverableId }) => deliverableId === target.deliverableId);
    // Any line of the same digest tells its present revision. Marked at revision 4 with the digest
    // now at 6, the target goes out with 6; with no such line it keeps 4.
    const revision = member?.deliverableRevision ?? target.revision;
    // A target whose mail has all been moved is dropped, as `flatMap` flattens the empty array
    // away.
    return sourceItemIds.length > 0 ? { ...target, revision, sourceItemIds } : [];
  });
}

/** A review's sender cards and what the owner does on them. The surface draws `confirmation`. */
export function useSenderCardActions(room: RoomKey, workSessionId: string | undefined, runTask: RunTask) {
  const { workspaceId } = room;
  const { programs } = api.useUtils().client;
  const query = useSenderCardView(room, workSessionId);
  const work = useCardWork(room);
  const [undo, setUndo] = useState<MarkAllUndo | null>(null);
  // Set while the dialog is open. `id` holds the session id already checked to be present, which
  // the line's own type does not promise.
  const [asked, setAsked] = useState<{ id: string; line: SenderLine; proposal: Proposal }>();
  // Not awaited by the controls: they learn of progress from `pending`, and the surface reads
  // failures from `error`.
  const run = (operation: () => Promise<unknown>, fallback?: string) =>
    void work.run(ACTING, operation, fallback);

  // Targets go one after another. The first failure throws and stops the rest, but those before it
  // have already been applied.
  async function mark(action: ProviderAction, targets: readonly MarkReadTarget[]) {
    for (const { workSessionId: id, deliverableId, revision, sourceItemIds } of targets) {
      const scope = { kind: 'members', sourceItemIds } as const;
      await programs.applyWorkProviderAction.mutate({
        workspaceId,
        id,
        deliverableId,
        revision,
        action,
        confirmed: true,
        scope,
      });
    }
  }

  const actions: SenderCardActions = {
    pending: work.isDoing(ACTING),
    markRead({ workSessionId: id, deliverableId, deliverableRevision: revision, sourceItemId }) {
      // Compared with null on purpose of the check: a revision of 0 still passes, while a missing
      // id ends the press without a call.
      if (!id || !deliverableId || revision === null) return;
      run(() =>
        mark('mark_members_read', [
          { workSessionId: id, deliverableId, revision, sourceItemIds: [sourceItemId] },
        ]),
      );
    },
    moveToWork({ workSessionId: id, deliverableId, sourceItemId }) {
      if (id && deliverableId)
        run(() => programs.promoteWorkMember.mutate({ workspaceId, id, deliverableId, sourceItemId }));
    },
    keepUnread({ workSessionId: id, sourceItemId }) {
      const correction = {
        workspaceId,
        sourceItemId,
        kind: 'keep_unread',
        note: KEEP_MESSAGE_UNREAD,
      } as const;
      // Needs only the session, so it also works for a line that has no deliverable.
      if (id) run(() => programs.recordWorkCorrection.mutate({ ...correction, id }));
    },
    runProposal(line) {
      const { workSessionId: id, stage } = line;
      if (!id || stage.kind !== 'proposed') return;
      // Nothing runs yet; the call is made from the dialog's `onConfirm`.
      if (stage.tool) setAsked({ id, line, proposal: stage });
      else
        run(
          () => runTask({ ...line, workSessionId: id }, stage),
          'Could not send this to the room. Try again.',
        );
    },
    rankSender({ preferenceTarget }, rank) {
      if (!preferenceTarget) return;
      const { workSessionId: id, sourceItemIds } = preferenceTarget;
      // A null rank is recorded as a correction too, with the clearing note, rather than by
      // deleting the earlier one.
      const note = rank ? SENDER_PREFERENCE_NOTES[rank] : SENDER_PREFERENCE_CLEAR_NOTE;
      run(() =>
        programs.recordWorkCorrection.mutate({
          workspaceId,
          id,
          sourceItemIds,
          kind: 'sender_treatment',
          note,
        }),
      );
    },
  };

  const confirmation = asked && (
    <ConfirmDialog
      open
      onOpenChange={() => setAsked(undefined)}
      title="Run this action?"
      description={`“${asked.proposal.label}” makes exactly this call, once, for “${asked.line.title}”.`}
      confirmLabel="Run action"
      variant="go"
      onConfirm={() => {
        // The dialog closes before the call starts, so a failure shows in `error` and not in the
        // dialog. The request names only the line; the tool and input are there for the owner to
        // read.
        const { id, line } = asked;
        setAsked(undefined);
        run(() =>
          programs.runWorkLineAction.mutate({
            workspaceId,
            id,
            sourceItemId: line.sourceItemId,
            confirmed: true,
          }),
        );
      }}
    >
      <div className="mt-3">
        <ToolCall tool={asked.proposal.tool} input={asked.proposal.input} />
      </div>
    </ConfirmDialog>
  );

  return {
    query,
    actions,
    confirmation,
    error: work.error,
    undo,
    markSender: (senderKey: string, { count, targets }: SenderMarkRead) =>
      run(async () => {
        // The undo record is set only once all targets have gone through, and it replaces the one
        // before. If marking fails, the earlier record stays.
        await mark('mark_members_read', targets);
        setUndo({ senderKey, count, targets });
      }),
    /** One that fails stays on offer. */
    undoMark: () =>
      run(async () => {
        // Asked for anew, since the polled cards may be some seconds old and carry a revision that
        // has passed.
        const view = await programs.roomSenderCards.query({ ...room, workSessionId });
        await mark('mark_members_unread', targetsAsOf(view, undo?.targets ?? []));
        // Reached only when every target went through; a throw above skips it and keeps the
        // record.
        setUndo(null);
      }),
  };
}
