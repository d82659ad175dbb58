/*
 * Builds a sender's summary from its stream of events, and words its takeaways for display. The
 * reducer starts from NO_SUMMARY and returns a new object for each event, so React notices the
 * change.
 */
import { dayLabel } from '#renderer/cards/senders/senderDisplay.ts';
import type { InboxSenderSummaryView, InboxSummaryEvent, InboxTakeaway } from '#shared/inbox/index.ts';

export const NO_SUMMARY: InboxSenderSummaryView = {
  sender: '',
  count: 0,
  total: 0,
  takeaways: [],
  rest: null,
  notes: [],
};

export function withSummaryEvent(
  summary: InboxSenderSummaryView,
  event: InboxSummaryEvent,
): InboxSenderSummaryView {
  switch (event.kind) {
    case 'start':
      return { ...summary, sender: event.sender, count: event.count, total: event.total };
    case 'takeaway':
      return { ...summary, takeaways: [...summary.takeaways, event.takeaway] };
    case 'rest':
      return { ...summary, rest: event.rest };
    case 'note':
      // A second note on the same email replaces the first and moves to the end, so each rowId
      // stands once.
      return {
        ...summary,
        notes: [...summary.notes.filter(({ rowId }) => rowId !== event.note.rowId), event.note],
      };
    // The closing event brings the whole summary, which replaces everything gathered so far.
    default:
      return event.summary;
  }
}

// A bare day would be read as midnight in Greenwich, which further west is the day before.
const dayOf = (day: string | null) => day && dayLabel(`${day}T12:00`);

export function inboxTakeawayTag({
  kind,
  date,
  endDate,
}: Pick<InboxTakeaway, 'kind' | 'date' | 'endDate'>): string {
  const first = dayOf(date);
  // An end equal to the start is dropped. An action from Monday to Wednesday gives "Do by" with
  // Wednesday's label.
  const last = first && endDate !== date && dayOf(endDate);
  const when = last ? `${first} to ${last}` : first;
  if (kind === 'action') return first ? `Do by ${last || first}` : 'To do';
  if (kind === 'optional') return when ? `Optional · ${when}` : 'Optional';
  if (!when) return 'Heads up';
  return last ? when : `Starts ${when}`;
}

/**
 * The capture group puts bold text at odd places: "Pay **40** now" splits into "Pay ", "40", "
 * now". Empty parts go last, since removing them earlier would shift the places.
 */
export const inboxDetailParts = (details: string): { text: string; bold: boolean }[] =>
  details
    .split(/\*\*([^*]{1,200})\*\*/)
    .map((text, at) => ({ text, bold: at % 2 === 1 }))
    .filter(({ text }) => text !== '');
