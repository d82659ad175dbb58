/*
 * Offers the owner follow-up prompts after a finished reply. A listener on run.completed picks out
 * completed conversation and setup replies and starts the generation without waiting for it; the
 * suggestions are then saved on the request's row. Errors while generating or saving are logged
 * and end in an empty list.
 */
import { and, eq } from 'drizzle-orm';
import {
  getDb,
  programRoomRequests as requests,
  programRoomSetupItems as setupItems,
} from '#main/db/index.ts';
import { eventBus } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import { isPrivateRun, withUsageAttribution } from '#main/models/index.ts';
import { generateFollowupSuggestions } from '#main/runtime/index.ts';
import { roomInputsOf } from '#shared/rooms/index.ts';
import { TAVRIN_PRIVATE } from '#shared/schemas/modelModes.ts';
import { readRequests, requestAndRunOf } from './requestRows.ts';
import { roomRunOutputText } from './servedRequest.ts';

const log = createLogger('room-next-steps');

/** What the owner might ask next; it is stored with the request and shown under the reply. */
export async function suggestRoomNextSteps(input: {
  workspaceId: string;
  runId: string;
  answer: string;
}): Promise<string[]> {
  const { workspaceId, runId, answer } = input;
  // A blank answer skips the lookup and leaves found undefined, which the next check turns into an
  // empty list. Requests of a standing job stop there too.
  const found = answer.trim() ? requestAndRunOf(workspaceId, runId) : undefined;
  if (found?.request.requesterKind !== 'local_user') return [];
  // While an item of this run's interview is open, the owner's next step is to settle that.
  const openQuestion = getDb()
    .select({ id: setupItems.id })
    .from(setupItems)
    .where(and(eq(setupItems.runId, runId), eq(setupItems.state, 'open')))
    .get();
  if (openQuestion) return [];

  const { id: requestId, objective, roomId } = found.request;
  // Suggestions for a private run must use the private model too, since they send its message and
  // answer to a model again.
  const isPrivate = isPrivateRun(runId);
  try {
    // The run has ended, and its cost is settled.
    const steps = await withUsageAttribution({ runId: null, roomId }, () =>
      generateFollowupSuggestions({
        workspaceId,
        userMessage: objective,
        assistantAnswer: answer,
        ...(isPrivate && { modelOverride: TAVRIN_PRIVATE }),
      }),
    );
    // Nothing is written here, so the row keeps the value it had.
    if (steps.length === 0) {
      log.info({ runId, requestId }, 'room next steps: none for this reply');
      return [];
    }
    getDb().update(requests).set({ nextStepsJson: steps }).where(eq(requests.id, requestId)).run();
    log.info({ runId, requestId, count: steps.length }, 'room next steps written');
    return steps;
  } catch (err) {
    log.warn({ err, runId, requestId }, 'room next steps could not be generated');
    return [];
  }
}

/** Only a reply in the conversation shows next steps: tasks, reviews and background checks are asked for none. */
function afterRun({ runId }: { runId: string }): void {
  // Runs that belong to no room request also raise this event; they find no row.
  const [found] = readRequests(eq(requests.runId, runId));
  if (!found) return;
  const { request, run } = found;
  const isReply =
    (request.kind === 'conversation' || request.kind === 'setup') && !roomInputsOf(run).roomBackground;
  // The stored status decides: a run that completed with errors gets no suggestions.
  if (!isReply || run.status !== 'completed') return;
  void suggestRoomNextSteps({
    workspaceId: run.workspaceId,
    runId,
    answer: roomRunOutputText(run.outputs) ?? '',
  });
}

export function watchRepliesForNextSteps(): () => void {
  // The same function must be passed to on and off, or the listener would stay.
  eventBus.on('run.completed', afterRun);
  return () => eventBus.off('run.completed', afterRun);
}
