/*
 * Brings the rooms up in three stages and hands back the means to take them down. The providers
 * come first, so that other areas can call into the rooms; then recovery settles interrupted work;
 * last come the listeners and timers. The first and last stage each return one stop function that
 * covers all they started, while recovery returns nothing to stop. The caller has to keep the
 * order of the stages.
 */
import { setImmediate as nextTurn } from 'node:timers/promises';
import { provide } from '#main/contracts/service.ts';
import { roomReplyUpkeep } from '#main/contracts/startupWork.ts';
import { provideAnsweredReplies } from './cards/answers/answeredReply.ts';
import { checkUnconfirmedRoomReplies, recoverInterruptedRoomSends } from './cards/replies/unconfirmed.ts';
import { roomBudgets } from '#main/contracts/models.ts';
import { roomBindings } from '#main/contracts/roomBindings.ts';
import { roomUsageSource } from '#main/contracts/usageSources.ts';
import { recoverResponsibilityClaims } from './jobs/claims.ts';
import { keepRoomsGoing } from './jobs/keepRoomsGoing.ts';
import { showPausedJobs, unblockJobsOfEarlierVersions } from './jobs/jobHooks.ts';
import { listReportedRooms } from './jobs/budget/roomBudget.ts';
import { reserveForCall } from './jobs/budget/reservations.ts';
import { invalidateProgramRoomSetupBindingsForConnection } from './setup/bindings.ts';
import { provideRoomRequests, recoverRoomRequests } from './requests/engineJoin.ts';
import { watchRepliesForNextSteps } from './requests/nextSteps.ts';
import { watchBudgetPauses } from './requests/stoppedRequests.ts';
import { recoverInterruptedFastActions } from './reviews/fastActions.ts';
import { forgetConnectionInRooms, startProgramModules } from './definitions/programModules.ts';
import { providePrograms } from './directory/directory.ts';
import { recoverInterruptedVerifications } from './learned/verification.ts';
import { recoverRoomBackgrounds, resumeWaitingChecks } from './jobs/background/schedule.ts';

type Stop = () => void;

/**
 * Stops in reverse order of starting, so what was started later ends before the things it may rest
 * on. The copy made by toReversed leaves the given list unchanged.
 */
const stopAll = (stops: readonly Stop[]) => () => {
  for (const stop of stops.toReversed()) stop();
};

/** Before the engine takes up interrupted runs, which may be a room's: answers the calls from lower areas. */
export function provideRooms(): Stop {
  // The array is evaluated from top to bottom before stopAll is called, so every provider is
  // registered when this function returns.
  return stopAll([
    providePrograms(),
    provideRoomRequests(),
    provideAnsweredReplies(),
    provide(roomReplyUpkeep, { checkUnconfirmedRoomReplies }),
    provide(roomBindings, { invalidateProgramRoomSetupBindingsForConnection, forgetConnectionInRooms }),
    provide(roomBudgets, { reserveForCall }),
    provide(roomUsageSource, { listRooms: listReportedRooms }),
  ]);
}

/** After the engine has marked the interrupted runs: settles what they left in the rooms. */
export function recoverRooms(): void {
  recoverInterruptedRoomSends();
  recoverInterruptedFastActions();
  recoverRoomRequests();
  unblockJobsOfEarlierVersions();
  showPausedJobs();
  recoverResponsibilityClaims();
  recoverRoomBackgrounds();
}

/** Once the window shows and the connections are back: the listeners and timers. */
export async function startRoomWork(): Promise<Stop> {
  recoverInterruptedVerifications();
  // Gives the event loop a turn between the recovery and the start of the listeners, so that
  // waiting events are handled first. The caller gets the stop function only once the promise
  // resolves.
  await nextTurn();
  return stopAll([
    watchBudgetPauses(),
    watchRepliesForNextSteps(),
    resumeWaitingChecks(),
    keepRoomsGoing(),
    startProgramModules(),
  ]);
}
