/*
 * Guards replies to a room's card and describes the card to whoever works on the request.
 * Validation compares the revision the owner saw with the stored one, then refuses a card that is
 * locked or has an import action, and returns a target with the card's title. The snapshot is a
 * separate read: it loads the card afresh, without checking the revision, and turns its filled
 * parts into one text of limited length.
 */
import { ServiceError } from '#main/lib/index.ts';
import type { ExpenseAction } from '#shared/expenses/index.ts';
import { isEmptyValue } from '#shared/isEmptyValue.ts';
import {
  programCardIsLocked,
  unansweredQuestions,
  type RoomRecordTarget,
  type RoomResult,
} from '#shared/rooms/index.ts';
import { getRoomRecord } from '../cards/store/records.ts';

/**
 * The mail body has a smaller limit of its own, so that a long message can't crowd the rest of the
 * card out of the snapshot.
 */
const MAX_SNAPSHOT_CHARS = 10_000;
const MAX_MAIL_CHARS = 4000;
const LOCKED = 'This card is locked for an action. Open its saved result before replying.';

/** What the owner can do about an import instead. */
const IMPORT_STEPS: Readonly<Record<ExpenseAction['state'], string>> = {
  pending_approval: 'To change the entry, choose “Change or close” there first.',
  failed_before_submission: 'To change the entry, choose “Change or close” there first.',
  submitting: '“Check status” there shows whether it has reached QuickBooks.',
  outcome_unknown: '“Check status” there shows whether it has reached QuickBooks.',
  confirmed: 'The purchase is in QuickBooks, and can be changed only there.',
};

/**
 * Any import action blocks replies, whatever its state, even one that failed before it was
 * submitted.
 */
export const takesNoReplies = (card: RoomResult): boolean =>
  programCardIsLocked(card.status) || Boolean(card.expenseCandidate?.action);

/** The card must still be what the owner saw, and open. */
export function validateRoomRecordTarget(
  workspaceId: string,
  programId: string,
  target: { id: string; revision: number },
): RoomRecordTarget {
  const { result: card } = getRoomRecord(workspaceId, programId, target.id);
  // The revision is tested first: an owner with an outdated view should reload before being told
  // about a lock not visible there.
  if (card.revision !== target.revision) {
    throw new ServiceError('CONFLICT', 'This card changed. Reload it before replying.');
  }
  if (takesNoReplies(card)) {
    // The lock may come from the status alone, with no action to advise on; the message then stops
    // at the general sentence.
    const action = card.expenseCandidate?.action;
    throw new ServiceError('CONFLICT', action ? `${LOCKED} ${IMPORT_STEPS[action.state]}` : LOCKED);
  }
  return { kind: 'record', id: target.id, revision: card.revision, title: card.title };
}

/**
 * A card without mail gives a falsy value here, which the snapshot then leaves out as empty.
 */
const mailOf = ({ gmail }: RoomResult) =>
  gmail && {
    from: gmail.facts.fromAddress ?? gmail.recipient,
    subject: gmail.subject,
    date: gmail.date,
    attachments: gmail.attachments.map(({ filename }) => filename),
    text: gmail.body.slice(0, MAX_MAIL_CHARS),
  };

function answersOf({ missing, values }: RoomResult): Record<string, string> {
  // Answers are stored by key but read better under the question's label. A key with no matching
  // question keeps its own name; if two questions share a label, the later answer replaces the
  // earlier one.
  const labelOf = (key: string) => missing.find((question) => question.key === key)?.label ?? key;
  return Object.fromEntries(Object.entries(values).map(([key, answer]) => [labelOf(key), answer]));
}

/** The card as it now stands, with the mail that it is about: whoever works on it need not read that again. */
export function roomTargetSnapshot(workspaceId: string, programId: string, target: { id: string }): string {
  const { result: card } = getRoomRecord(workspaceId, programId, target.id);
  const parts = {
    Finding: card.finding,
    Source: card.source,
    'Source email': mailOf(card),
    'Saved owner answers': answersOf(card),
    'Questions still open': unansweredQuestions(card),
    'Current typed proposal': card.expenseCandidate,
    'Current work draft': card.draft,
    Blocker: card.resolutionBlocker?.explanation,
  };
  // Empty parts get no line at all. The cut comes after joining, so it takes from the end: the
  // order of the parts decides which survive on a very full card.
  return [
    `Current room card ${target.id} (revision ${card.revision}): ${card.title}`,
    ...Object.entries(parts).flatMap(([name, part]) =>
      isEmptyValue(part) ? [] : `${name}: ${JSON.stringify(part)}`,
    ),
    `Current card state overrides any older conversation claim.${card.expenseCandidate ? ' Recheck mutable external references with tools.' : ''}`,
  ]
    .join('\n')
    .slice(0, MAX_SNAPSHOT_CHARS);
}
