/** The buttons of a line. Two of them put a mail off without touching Gmail: a to-do, and a reminder. */
import { eq } from 'drizzle-orm';
import { getDb, todos } from '#main/db/index.ts';
import { createTodo } from '#main/engine/index.ts';
import { deferRoomRecord } from '#main/rooms/cards/index.ts';
import {
  INBOX_ACTION_HORIZON_DAYS,
  inboxTodoId,
  isLiveGmailState,
  readTriageAnswer,
} from '#shared/inbox/index.ts';
import { INBOX_PROGRAM_ID } from '#shared/rooms/index.ts';
import { gmailThreadUrl } from '#shared/sourceLinks.ts';
import { syncInboxCard } from '../cards/cardSync.ts';
import { inboxCard } from '../cards/roomCards.ts';
import { InboxActionRefused } from '../common.ts';
import { setRemindAt } from '../ledger/placement.ts';
import { storedGmail, type InboxMailbox, type InboxRow } from '../ledger/rows.ts';
import { daysOut, isRealDay } from '../triage/days.ts';
import { senderText } from '../views/words.ts';
import { gmailWrite, type GmailAction } from './gmailWrites.ts';
import { findOnWork, GONE, refuseInFlight } from './refusals.ts';

const ACTION_TIMEZONE_DAY_START_HOUR = 8;
const TODO_TITLE_CHARS = 200;

/** Null for what is no day that a reminder can be set for. */
function daysAhead(when: string, now: Date): number | null {
  if (when === 'tomorrow') return 1;
  // The coming Monday, and never today: Sunday (0) gives 1, Wednesday (3) gives 5, and Monday (1)
  // gives 0, which becomes 7.
  if (when === 'next_week') return (8 - now.getDay()) % 7 || 7;
  // A text that is no real day becomes -1 and fails the range check below. Today, 0 days ahead,
  // passes.
  const days = isRealDay(when) ? daysOut(when, now) : -1;
  return days >= 0 && days <= INBOX_ACTION_HORIZON_DAYS ? days : null;
}

export function reminderTime(when: string, now = new Date()): string {
  const days = daysAhead(when, now);
  if (days === null)
    throw new InboxActionRefused(`Choose a day within the next ${INBOX_ACTION_HORIZON_DAYS} days.`);
  // Built from local date parts, so a day past the end of the month rolls over (30 January plus 5
  // is 4 February) and the hour stays at 8 across a clock change. The result is written in UTC.
  return new Date(
    now.getFullYear(),
    now.getMonth(),
    now.getDate() + days,
    ACTION_TIMEZONE_DAY_START_HOUR,
  ).toISOString();
}

/** The day that was suggested when the mail was sorted may have passed since. */
function suggestedDay(row: InboxRow): string {
  // Falls back to tomorrow also when the mail has no stored answer or no reminder was suggested.
  const when = readTriageAnswer(row.triageJson)?.actions.find((action) => action.kind === 'remind_me')?.when;
  return when && daysAhead(when, new Date()) !== null ? when : 'tomorrow';
}

function remind(row: InboxRow, when: string | undefined): void {
  const { workspaceId, resultId: cardId } = row;
  // Whatever can refuse does so before the card is deferred: it would be gone, with nothing to bring it back.
  refuseInFlight(row);
  // A day the owner chose is never replaced: if it can't be used, the action is refused. The
  // fallback to tomorrow applies to suggested days.
  const remindAt = reminderTime(when ?? suggestedDay(row));
  if (row.state !== 'on_work' || row.claimLabel || !isLiveGmailState(storedGmail(row))) {
    throw new InboxActionRefused('This email can’t be put off right now.');
  }
  if (row.display === 'card' && cardId) {
    try {
      // The revision just read goes along with the request; a card that can't be found is sent as
      // 0.
      deferRoomRecord(workspaceId, INBOX_PROGRAM_ID, cardId, inboxCard(workspaceId, cardId)?.revision ?? 0);
    } catch (cause) {
      throw new InboxActionRefused('This email’s card is busy right now. Try again in a moment.', { cause });
    }
    syncInboxCard(workspaceId, cardId);
  }
  // Comes last, as the step that puts the line itself off; false means that the row could not be
  // updated.
  if (!setRemindAt(row.id, remindAt)) throw new InboxActionRefused(GONE);
}

function addTodo({ workspaceId, account }: InboxMailbox, row: InboxRow): void {
  // The id is derived from the row, so a second click finds the first to-do and adds nothing.
  const id = inboxTodoId(row.id);
  if (getDb().select({ id: todos.id }).from(todos).where(eq(todos.id, id)).get()) return;
  const answer = readTriageAnswer(row.triageJson);
  // The suggested next step wins over the list of actions, where the first to-do counts.
  const suggestion =
    answer?.next?.kind === 'todo' ? answer.next : answer?.actions.find((it) => it.kind === 'todo');
  const from = `From ${senderText(row) ?? 'an email'}: ${row.subject ?? ''}`;
  // An empty title or subject falls through to the next choice, and the title is cut to 200
  // characters. The description keeps the full subject and a link to the conversation.
  const todo = {
    workspaceId,
    title: (suggestion?.title || row.subject || 'Follow up on an email').slice(0, TODO_TITLE_CHARS),
    description: `${from}\n${gmailThreadUrl(row.threadId, account)}`,
    dueDate: suggestion?.due,
    source: 'inbox_ledger',
    tags: ['email'],
  };
  createTodo(todo, id);
}

export async function runInboxLineAction(
  workspaceId: string,
  { rowId, action, when }: { rowId: string; action: GmailAction | 'todo' | 'remind_me'; when?: string },
): Promise<{ notice: string | null }> {
  // The row is looked up once for all actions, so none of them starts on a row that findOnWork
  // refuses.
  const { mailbox, row } = findOnWork(workspaceId, rowId);
  if (action === 'todo') addTodo(mailbox, row);
  else if (action === 'remind_me') remind(row, when);
  else return gmailWrite(mailbox, row, action);
  return { notice: null };
}
