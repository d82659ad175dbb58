/*
 * Ties the expense code into the rest of the program in three phases: what the engine, the mail
 * channels and the cards may call, then the repair of stuck submissions, then the work that goes
 * on in the background. The first and the last phase return one function that undoes what they set
 * up. Mail for a channel passes through replies, intake and projection in that order. No state is
 * kept here; the workspaces are read from the rooms table.
 */
import { getDb, programRoomInstances as rooms } from '#main/db/index.ts';
import { registerChannelPurpose, requireEmailChannel } from '#main/email/index.ts';
import { registerPurchaseCheck, registerRunExecutor } from '#main/engine/index.ts';
import { registerCardModule } from '#main/rooms/cards/index.ts';
import { selectedRoomQuickBooksBinding, isApprovedExpenseCommit } from '#main/rooms/requests/index.ts';
import { expenseChoicesFor } from './books/questionChoices.ts';
import { startQuestionChoicesRefresh } from './cases/questionRefresh.ts';
import { recoverRoomCaseAdmissions, registerRoomCaseRefill } from './cases/refill.ts';
import { startRoomQuickBooksHealer } from './cases/roomQuickBooks.ts';
import { admitExpenseIntakes } from './mail/intake.ts';
import { projectExpenseIntakes } from './mail/projection.ts';
import { processExpenseEmailReplies } from './mail/replies.ts';
import { checkPurchase } from './posting/agentPurchase.ts';
import { executeApprovedExpenseCommit } from './posting/executeApprovedExpenseCommit.ts';
import { reconcileStuckExpenseSubmissions } from './posting/stoppedCommits.ts';
import { executeExpenseResolution } from './resolver/executeExpenseResolution.ts';
import { isExpenseResolution } from './resolver/runExpenseResolution.ts';

type Stop = () => void;

/**
 * Undone in reverse, so that a later part goes before the earlier ones it may lean on: a, b, c
 * stop as c, b, a. The list itself keeps its order, since toReversed makes a copy.
 */
const stopAll = (stops: readonly Stop[]) => () => {
  for (const stop of stops.toReversed()) stop();
};

/**
 * A workspace with several rooms comes back once, and one without a room not at all.
 */
const workspacesWithRooms = (): string[] =>
  getDb()
    .selectDistinct({ id: rooms.workspaceId })
    .from(rooms)
    .all()
    .map(({ id }) => id);

/** Mail comes last, so that it tells how things stand after this pass. */
async function handleExpenseMail(channelId: string): Promise<void> {
  await processExpenseEmailReplies(requireEmailChannel(channelId));
  // Read a second time, because the channel may have changed while the replies were handled.
  // Switched off, it still gets its replies processed but takes in no new mail.
  const channel = requireEmailChannel(channelId);
  if (!channel.enabled) return;
  await admitExpenseIntakes(channel);
  await projectExpenseIntakes(channel);
}

/** Before the engine takes up queued runs, which may read or post an expense. */
export function provideExpenses(): Stop {
  return stopAll([
    registerCardModule({ workType: 'expense_candidate', questionsOf: expenseChoicesFor }),
    registerChannelPurpose('expense_intake', {
      handle: handleExpenseMail,
      servesRoom: (workspaceId, programId) => Boolean(selectedRoomQuickBooksBinding(workspaceId, programId)),
    }),
    registerPurchaseCheck(checkPurchase),
    registerRunExecutor({
      isFor: ({ id }) => isApprovedExpenseCommit(id),
      execute: executeApprovedExpenseCommit,
      // Its purchase may have reached the books.
      standsAlone: isApprovedExpenseCommit,
    }),
    registerRunExecutor({ isFor: ({ id }) => isExpenseResolution(id), execute: executeExpenseResolution }),
  ]);
}

/** After the engine has marked the interrupted runs. */
export function recoverExpenses(): void {
  for (const workspaceId of workspacesWithRooms()) reconcileStuckExpenseSubmissions(workspaceId);
}

/** What keeps the accounting rooms going by themselves. */
export function startExpenseWork(): Stop {
  // Read once, so that the refresh and the recovery below cover the same workspaces.
  const workspaces = workspacesWithRooms();
  const stop = stopAll([
    registerRoomCaseRefill(),
    startRoomQuickBooksHealer(),
    ...workspaces.map((workspaceId) => startQuestionChoicesRefresh(workspaceId)),
  ]);
  for (const workspaceId of workspaces) recoverRoomCaseAdmissions(workspaceId);
  return stop;
}
