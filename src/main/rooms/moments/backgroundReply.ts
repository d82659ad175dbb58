/** What a background check says when it has found nothing for the owner. */
import { isRecord } from '#shared/isRecord.ts';
import { ROOM_BACKGROUND_QUIET, roomInputsOf, type RoomBackgroundAdmission } from '#shared/rooms/index.ts';
import type { AgentEvent } from '#shared/schemas/agentEvent.ts';
import { isQuiet } from '../requests/servedRequest.ts';

/**
 * Picks only the admission fields that choose the wording; the default of an empty object
 * therefore means a check that nobody asked for by hand.
 */
type Admission = Pick<RoomBackgroundAdmission, 'manualCheck' | 'goalPhase' | 'nextActionId'>;

const resultsOf = (trace: readonly AgentEvent[], ...tools: string[]) =>
  trace.flatMap((event) => (event.type === 'tool_result' && tools.includes(event.tool) ? event : []));

/**
 * Stricter than the filter in reviewFoundNothing: a result without an outcome does not count as a
 * success here.
 */
const succeeded = (trace: readonly AgentEvent[], ...tools: string[]) =>
  resultsOf(trace, ...tools).some(({ outcome }) => outcome === 'ok');

const reachedOwner = (trace: readonly AgentEvent[]) =>
  succeeded(trace, 'publish_room_result', 'ask_user', 'request_review');

function reviewFoundNothing(trace: readonly AgentEvent[]): boolean {
  // The last report that was not refused decides, so a failed attempt after a good one changes
  // nothing. A missing outcome is read as ok.
  const output = resultsOf(trace, 'complete_program_work_session').findLast(
    ({ outcome }) => !['error', 'denied', 'rejected'].includes(outcome ?? 'ok'),
  )?.output;
  // A review with needsUser 0 still counts as news if a result was published or a question was
  // asked in the same run; the answer is then kept.
  return isRecord(output) && (output.quiet === true || output.needsUser === 0) && !reachedOwner(trace);
}

export function backgroundCompletionText(
  content: string,
  trace: readonly AgentEvent[],
  admission: Admission = {},
): string {
  const answer = content.trim();
  // An ordinary answer leaves untrimmed, exactly as it came.
  if (!isQuiet(answer) && !reviewFoundNothing(trace)) return content;
  if (!admission.manualCheck) return ROOM_BACKGROUND_QUIET;
  // An owner who started the check by hand must get words: what stands beside the quiet mark if
  // there is any, else a fixed sentence for the phase.
  const explanation = answer.replaceAll(ROOM_BACKGROUND_QUIET, '').trim();
  if (explanation) return explanation;
  if (admission.goalPhase === 'plan') {
    return succeeded(trace, 'propose_room_goal_task')
      ? 'I saved a new task in Activity for a later check.'
      : 'I reviewed the room’s saved information and found no useful new document to prepare. No new task was added.';
  }
  return admission.goalPhase === 'work' || admission.nextActionId
    ? 'This work attempt has finished. Activity shows whether the saved task completed or needs attention.'
    : 'I finished reviewing the new mail for this check. There are no new findings to share.';
}

/** The answer under which a room's run is stored. */
export function roomReplyText(
  run: { inputs: object },
  content: string,
  trace: readonly AgentEvent[],
): string {
  const { roomBackground } = roomInputsOf(run);
  return roomBackground ? backgroundCompletionText(content, trace, roomBackground) : content;
}
