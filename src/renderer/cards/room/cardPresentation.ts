/*
 * Turns a listed card into the texts and the pill colour of its head. cardPresentation takes the
 * names, subject and date from the card's source, and asks two helpers for the status:
 * statusLabelOf tries its rules from the most specific to the general table, and statusVariantOf
 * picks the colour by an order of its own. Whether an expense's answers are applied decides both
 * its label and its main button. compactDate stands apart and only shortens a time.
 */
import type { StatusVariant } from '#renderer/ui/StatusPill.tsx';
import { expenseResultImportable, isUnreviewedDuplicate } from '#shared/expenses/index.ts';
import {
  planProgramWorkAction,
  type ListedCard,
  type ListedRoomResult,
  type RoomResultStatus,
} from '#shared/rooms/index.ts';

/**
 * Keyed by the status type, so a new status does not compile until it has a label. The three
 * tables below take any string: a state they lack gives undefined, and the caller goes on to its
 * next rule.
 */
const ROOM_RESULT_LABELS: Record<RoomResultStatus, string> = {
  needs_input: 'Needs your answer',
  needs_review: 'Needs review',
  ready: 'Ready',
  sending: 'Sending',
  unconfirmed: 'Unconfirmed',
  completed: 'Sent',
  deferred: 'Deferred',
};

const BUTTON_LABELS: Record<string, string> = {
  queued: 'Queued',
  working: 'Working',
  needs_ok: 'Needs your OK',
};
const STOPPED_LABELS: Record<string, string> = {
  paused: 'Paused · continue this card',
  interrupted: 'Needs continuation',
};
const WAITING_LABELS: Record<string, string> = {
  queued: 'Queued',
  awaiting_approval: 'Needs approval',
  awaiting_input: 'Needs your answer',
};

/** The room has taken up an expense's answers, and the next step is not the owner's. */
export const answersApplied = (card: ListedRoomResult): boolean =>
  card.workType === 'expense_candidate' &&
  card.answerProgress?.state === 'applied' &&
  card.missing.length === 0 &&
  !card.expenseCandidate?.action &&
  !isUnreviewedDuplicate(card.expenseCandidate) &&
  !expenseResultImportable(card);

function expenseProgressLabel(card: ListedRoomResult): string | undefined {
  if (card.workType !== 'expense_candidate' || !card.answerProgress) return undefined;
  const { kind, state, runStatus } = card.answerProgress;
  // A stopped run counts only for a case, but whatever the progress state: working and paused
  // gives "Paused · continue this card". The waiting labels count only while the state is working.
  const ofRun =
    (kind === 'case' && STOPPED_LABELS[runStatus]) || (state === 'working' && WAITING_LABELS[runStatus]);
  if (ofRun) return ofRun;
  if (card.expenseCandidate?.action) return undefined;
  if (state === 'applied') return answersApplied(card) ? 'Answers applied' : undefined;
  return state === 'working' ? 'With the room' : 'Needs retry';
}

function statusLabelOf(card: ListedRoomResult): string {
  const { status, workType, cardAction } = card;
  const ofButton = cardAction && BUTTON_LABELS[cardAction.state];
  if (ofButton) return ofButton;
  // Stands before the expense rule, so that old answer progress cannot label a card that is
  // already finished.
  if (status === 'completed' && !card.receipt) return 'Handled';
  const ofExpense = expenseProgressLabel(card);
  if (ofExpense) return ofExpense;
  if (status === 'needs_review') return workType === 'draft' ? 'Reply ready' : 'Action needed';
  if (status === 'ready' && workType !== 'draft' && card.missing.length > 0) return 'Answers ready to send';
  // An expense's receipt is a purchase, not a mail.
  return status === 'completed' && workType === 'expense_candidate' ? 'Done' : ROOM_RESULT_LABELS[status];
}

function statusVariantOf({ status, cardAction, answerProgress }: ListedRoomResult): StatusVariant {
  if (cardAction?.state === 'needs_ok') return 'warning';
  if (status === 'sending' || cardAction?.state === 'queued' || cardAction?.state === 'working')
    return 'running';
  if (status === 'completed') return 'success';
  if (status === 'deferred') return 'neutral';
  // What arrives here still waits for somebody. Blue means the room is at it; a run that awaits an
  // approval or an input is the owner's turn and stays a warning.
  return answerProgress?.state === 'working' && !answerProgress.runStatus.startsWith('awaiting')
    ? 'info'
    : 'warning';
}

/** What the head of a card says, on Home as in its room. */
export function cardPresentation(
  { title, at, record }: Pick<ListedCard, 'title' | 'at' | 'record'>,
  leadName: string,
) {
  const { gmail, source, workType } = record;
  const provided = source.kind === 'provided' ? source : undefined;
  // An empty recipient, subject or date falls through to the next source because of ||, while an
  // empty label or reference of a provided source is kept by ??.
  return {
    actor: gmail?.recipient || (provided?.label ?? leadName),
    sourceTitle: gmail?.subject || (provided?.reference ?? title),
    occurredAt: gmail?.date || at,
    workLabel: workType === 'draft' ? 'Reply' : workType === 'decision' ? 'Decision' : 'Action',
    primaryAction: answersApplied(record) ? 'Resolve' : planProgramWorkAction(record).primary.label,
    statusLabel: statusLabelOf(record),
    statusVariant: statusVariantOf(record),
  };
}

/** The time for today, else the day. */
export function compactDate(value: string): string {
  const date = new Date(value);
  // Text that is no date is shown as it came, instead of "Invalid Date".
  if (Number.isNaN(date.getTime())) return value;
  return date.toDateString() === new Date().toDateString()
    ? date.toLocaleTimeString(undefined, { hour: 'numeric', minute: '2-digit' })
    : date.toLocaleDateString(undefined, { month: 'short', day: 'numeric' });
}
