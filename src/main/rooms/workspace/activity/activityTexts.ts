/*
 * Turns the raw status, output and inputs of a run into the short texts of the activity feed. A
 * table gives each known status a label and a fallback line; the summary prefers the run's own
 * output or error where the status allows it. Background runs get their own titles and quiet
 * lines, chosen by the action read from the run's inputs.
 */
import {
  ROOM_BACKGROUND_ACTIONS,
  type RoomActivityItem,
  type RoomBackgroundAction,
  type RoomRunInputs,
} from '#shared/rooms/index.ts';

type RawStatus = RoomActivityItem['rawStatus'];

const MAX_SUMMARY = 180;
const UNKNOWN = ['Status unavailable', 'Status unavailable.'] as const;
/**
 * More than wording: the summary compares against this constant to tell which statuses may show an
 * error text.
 */
const UNFINISHED = 'This attempt did not finish cleanly.';
const REVIEW = ['Needs you', 'Waiting for your review in chat.'] as const;

/** The label, and the line when the run itself says nothing. */
const WORDS: Partial<Record<string, readonly [string, string]>> = {
  claimed: ['Queued', 'Waiting to start.'],
  queued: ['Queued', 'Waiting to start.'],
  running: ['Working', 'Agent is working.'],
  step_running: ['Working', 'Agent is working.'],
  awaiting_input: ['Needs you', 'Waiting for your answer in chat.'],
  awaiting_approval: REVIEW,
  awaiting_step_advance: REVIEW,
  completed: ['Done', 'Completed.'],
  completed_with_errors: ['Done with issues', UNFINISHED],
  paused: ['Paused', 'Paused.'],
  interrupted: ['Interrupted', UNFINISHED],
  cancelled: ['Stopped', 'Stopped.'],
  failed: ['Failed', UNFINISHED],
} satisfies Record<RawStatus, readonly [string, string]>;

export const BACKGROUND_WORDS: Record<RoomBackgroundAction, { title: string; quiet: string }> = {
  review_source: { title: 'Background check', quiet: 'Reviewed new mail — no findings to share.' },
  continue_draft: {
    title: 'Follow-up on saved work',
    quiet: 'Continued saved work — no new update to share.',
  },
  review_priorities: {
    title: 'Review of the room’s priorities',
    quiet: 'Reviewed room priorities — no new task was needed.',
  },
  prepare_document: {
    title: 'Document for the room’s goal',
    quiet: 'The document attempt finished; see its artifact or Activity details.',
  },
};

/**
 * A background run that completed with errors is labelled as failed. A status outside the table
 * gets the unknown label instead of throwing.
 */
export const status = (rawStatus: RawStatus, background: boolean): string =>
  background && rawStatus === 'completed_with_errors' ? 'Failed' : (WORDS[rawStatus] ?? UNKNOWN)[0];

/** What is cut says so, or it would read as a sentence that was never finished. */
const cut = (text: string): string =>
  text.length > MAX_SUMMARY ? `${text.slice(0, MAX_SUMMARY - 1).trimEnd()}…` : text;

/**
 * Runs of whitespace, line breaks included, become one space before the length is measured. A text
 * of 180 characters stays whole; one of 181 is cut to 179 and an ellipsis.
 */
export const oneLine = (text: string): string => cut(text.replaceAll(/\s+/g, ' ').trim());

export function summary(
  rawStatus: RawStatus,
  background: boolean,
  output: string | null,
  error: string | null,
  action: RoomBackgroundAction | null,
): string {
  const [, line] = WORDS[rawStatus] ?? UNKNOWN;
  // A null or empty error falls back to the fixed line. An error is shortened but keeps its line
  // breaks.
  if (line === UNFINISHED) return (error && cut(error)) || line;
  // Output counts only for completed runs, so a waiting or stopped run does not show partial text
  // as its result.
  if (rawStatus !== 'completed') return line;
  if (output) return oneLine(output);
  // A background run without a recognised action gets the quiet line of the source review.
  return background ? BACKGROUND_WORDS[action ?? 'review_source'].quiet : line;
}

export function backgroundAction({ roomBackground }: RoomRunInputs): RoomBackgroundAction | null {
  // An action named in the inputs wins if it is a known one. Otherwise the goal phase decides,
  // then the presence of a next action; null means nothing matched.
  const named = ROOM_BACKGROUND_ACTIONS.find((action) => action === roomBackground?.action);
  if (named) return named;
  if (roomBackground?.goalPhase === 'plan') return 'review_priorities';
  if (roomBackground?.goalPhase === 'work') return 'prepare_document';
  return roomBackground?.nextActionId ? 'continue_draft' : null;
}
