/*
 * Turns a press on a door into one of three outcomes: the room's slot handler takes it, a mutation
 * goes to the main process, or the user is led somewhere on the screen. openDoor tries them in
 * that order, with callOf deciding whether the door has a call and lead taking those without one.
 * One mutation serves the whole moment, so its pending state holds back a second call, and its
 * variables name the door that is at work or has failed.
 */
import { useMutation } from '@tanstack/react-query';
import { useNavigate } from 'react-router';
import { api } from '#renderer/shell/procedures/index.ts';
import { toastError } from '#renderer/ui/toastError.ts';
import type { MomentDoor, RoomMoment } from '#shared/rooms/index.ts';
import type { RoomSlots } from '../programViews.ts';
import { useRoom } from '../screen/roomContext.ts';

/** The card of such a door stays on the screen, so its failure is shown there. */
const SHOWN_IN_CARD = new Set<MomentDoor['kind']>([
  'resume_background',
  'grant_web_access',
  'decline_web_access',
]);

/** Performs the doors of one moment, one at a time. */
export function useDoors(moment: RoomMoment, slots: RoomSlots) {
  const room = useRoom();
  const { key, workspaceId, programId, program } = room;
  const navigate = useNavigate();
  const utils = api.useUtils();
  const { programs, home, rfp, solutionPacks } = utils.client;
  const answerDigest = (outcome: 'answered' | 'skipped') =>
    home.answerSetupCard.mutate({ workspaceId, step: 'digest', outcome });

  /** What the main process is asked to do; nothing for a door that only leads somewhere. */
  function callOf({ kind, firstUseKey, packId, problemKey, stopKey, responsibilityId }: MomentDoor) {
    const ofProgram = { workspaceId, id: programId };
    const answerWeb = (decision: 'grant' | 'decline') =>
      responsibilityId &&
      (() => programs.answerWorkflowWebAccess.mutate({ ...key, responsibilityId, decision }));
    // Building this table sends nothing: an entry is a function to be run later, or a falsy value
    // when the id it depends on is absent. A 'dismiss_status' door without a problemKey therefore
    // yields no call and goes on to lead.
    const calls: Partial<Record<MomentDoor['kind'], '' | undefined | (() => Promise<unknown>)>> = {
      decline_ask: () =>
        firstUseKey
          ? programs.markRoomFirstUse.mutate({ ...key, key: firstUseKey })
          : answerDigest('skipped'),
      enable_schedule:
        packId &&
        (async () => {
          // The schedule must be enabled before the other two are told: if this rejects, neither
          // the first-use mark nor the digest answer is sent.
          await solutionPacks.enablePackSchedule.mutate({ workspaceId, packId });
          await Promise.all([
            programs.markRoomFirstUse.mutate({ ...key, key: 'direvi' }),
            answerDigest('answered'),
          ]);
          // Not awaited, so the door does not stay pending for the schedule to be read again.
          void utils.solutionPacks.packSchedule.invalidate();
        }),
      skip_setup: () => programs.skipRoomSetup.mutate(key),
      dismiss_status:
        problemKey && (() => programs.dismissRoomAppProblem.mutate({ ...ofProgram, problemKey })),
      resume_background: () => programs.configureRoomBackground.mutate({ ...key, enabled: true }),
      dismiss_background:
        stopKey && (() => programs.dismissRoomBackgroundCard.mutate({ ...ofProgram, stopKey })),
      recheck_sources: async () =>
        utils.rfp.sourceHealth.setData(
          { workspaceId },
          await rfp.refreshSourceHealth.mutate({ workspaceId }),
        ),
      dismiss_sources:
        problemKey && (() => programs.dismissRoomSourcesCard.mutate({ ...ofProgram, problemKey })),
      // A run that did not take place but came with a note is turned into a failure, so that
      // onError shows the note as a toast. Without a note it passes as a success.
      review_more: async () => {
        const { ran, note } = await programs.runModuleCycle.mutate({ ...key, reviewMore: true });
        if (!ran && note) throw new Error(note);
      },
      grant_web_access: answerWeb('grant'),
      decline_web_access: answerWeb('decline'),
    };
    return calls[kind];
  }

  const { mutate, isPending, variables, error } = useMutation({
    // The door travels with its call in the variables, which is how onError and the returned
    // fields know whose call it was.
    mutationFn: ({ call }: { door: MomentDoor; call: () => Promise<unknown> }) => call(),
    onError(failure, { door }) {
      if (!SHOWN_IN_CARD.has(door.kind)) toastError(failure);
    },
    // Pending until the moment is gone, so that it cannot be answered twice.
    onSuccess: () => utils.programs.invalidate(),
  });

  function lead({ kind, href, text, panel, runId }: MomentDoor) {
    if (kind === 'navigate' && href) {
      // A link to the program's own route opens the work within the room instead of navigating.
      if (href === program.route) room.openWork();
      else void navigate(href);
    } else if (kind === 'prefill' && text) room.prefill(text);
    else if (kind === 'open_panel' && panel) room.openDetails(panel);
    else if (kind === 'open_sources') room.openSources();
    else if (kind === 'open_activity') {
      if (room.flags.wallTabs) room.wall.openActivity(runId);
      else room.openDetails('direvi');
    }
  }

  return {
    openDoor(door: MomentDoor) {
      // A truthy answer from the slot ends the matter: neither a call nor a lead follows.
      if (slots.handleDoor?.(moment, door)) return;
      const call = callOf(door);
      // Only calls wait for one another; a door that leads somewhere still opens while a call is
      // pending.
      if (!call) lead(door);
      else if (!isPending) mutate({ door, call });
    },
    pendingDoor: isPending ? variables.door : undefined,
    error: variables && SHOWN_IN_CARD.has(variables.door.kind) ? error?.message : undefined,
  };
}
