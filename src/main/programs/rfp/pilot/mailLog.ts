/** What became of each mail that the pilot received. */
import { desc, eq, getTableColumns } from 'drizzle-orm';
import {
  getDb,
  rfpEmailConversations as conversations,
  rfpEmailMessages as messages,
  rfpEmailSchemaHealth,
} from '#main/db/index.ts';
import { gmailThreadUrl } from '#shared/sourceLinks.ts';
import { listTasks } from './drafts.ts';
import { emailSummaryLine } from './inbound/materials.ts';
import { getPilot, type Pilot, type ProposalTask, type ReceivedMail } from './pilotRows.ts';
import { plainFailureReason } from './plainWords.ts';
import { listMail, type ListedMail } from './sending/mailRows.ts';

/**
 * This bounds the received mails alone; no such limit is passed when the replies and tasks are
 * fetched.
 */
const LOG_ROWS = 200;
const FIRST_LINE_CHARS = 120;

interface MailStateInput {
  state: ReceivedMail['state'];
  replies: readonly { state: ListedMail['state']; key: string }[];
  tasks: readonly Pick<ProposalTask, 'state'>[];
  actionKind: string | null;
}

/**
 * The first rule that matches wins, so the order of the lines is the priority: the mail's own
 * state comes first, then its replies being paused, then its tasks, then the action. A processed
 * mail with one failed and one ready task therefore reads "Couldn't finish", and one with a task
 * awaiting a reply and another queued reads "Waiting for you".
 */
export function rfpEmailMailState({ state, replies, tasks, actionKind }: MailStateInput) {
  const hasTask = (...states: ProposalTask['state'][]) => tasks.some((task) => states.includes(task.state));
  if (state === 'held') return 'Held for review';
  if (state === 'skipped') return 'Not for Tavrin';
  if (state === 'failed') return "Couldn't finish";
  if (state !== 'processed') return 'Working on it';
  // The length check matters because every() is true for an empty list, and a processed mail
  // without replies would otherwise read as paused. One paused reply beside a sent one does not
  // count as paused either.
  if (replies.length > 0 && replies.every((reply) => reply.state === 'paused')) return 'Paused';
  if (hasTask('failed')) return "Couldn't finish";
  if (hasTask('awaiting_reply')) return 'Waiting for you';
  if (hasTask('queued', 'preparing')) return 'Working on it';
  if (hasTask('ready')) return 'Draft sent';
  // Reached when no task is in a state named above, for instance when there is no task or just
  // superseded ones.
  if (actionKind === 'ask_clarification') return 'Waiting for you';
  // Results come in a mail of their own, known by its key. Any state of that mail will do, so a
  // pending one already ends "Working on it".
  const hasResults = replies.some(({ key }) => key.includes(':search-results:'));
  return actionKind === 'search_opportunities' && !hasResults ? 'Working on it' : 'Answered';
}

/**
 * What the mail was is read from its logical key, and the first match wins. A mail of kind
 * 'proposal' whose key holds ':workflow-question:' is thus labelled as a question, since the kind
 * is looked at later.
 */
function sentLabel({ logicalKey: key, kind }: ListedMail): string {
  if (/:(?:turn|workflow|knowledge)-failed:/.test(key)) return 'Sent a note that it could not finish';
  if (key.includes(':held:')) return 'Sent you a notice instead of acting';
  if (key.includes(':accepted:')) return 'Sent "Got it" and started the proposal';
  if (key.includes(':workflow-question:')) return 'Asked you a question about the proposal';
  if (key.includes(':workflow-package:') || kind === 'proposal') return 'Sent the draft';
  return key.includes(':search-results:') ? 'Sent the search results' : 'Replied';
}

/** The log never says "Sent" of what has not left. */
const UNSENT_LABELS = {
  pending: 'A reply is waiting to be sent',
  sending: 'A reply is being sent',
  unconfirmed: 'Gmail has not confirmed the reply',
  paused: 'A reply is waiting for the pilot to be switched on',
  cancelled: 'A reply was cancelled',
} as const;

/**
 * Trimming first keeps leading blank lines from yielding an empty result. The cut counts UTF-16
 * units and can split a surrogate pair, which toWellFormed then replaces with U+FFFD.
 */
export const emailFirstLine = (text: string): string =>
  (text.trim().split('\n')[0] ?? '').slice(0, FIRST_LINE_CHARS).toWellFormed();

export const threadUrl = ({ account }: Pilot, threadId: string | null): string | null =>
  threadId && gmailThreadUrl(threadId, account);

/** The newest, first. */
export function pilotMailLog(workspaceId: string) {
  // The pilot is not looked up until the schema is ready; until then the log is empty instead of
  // failing.
  const pilot = rfpEmailSchemaHealth().ready ? getPilot(workspaceId) : undefined;
  if (!pilot) return [];
  const sent = listMail(pilot.id);
  const allTasks = listTasks(pilot.id);
  const received = getDb()
    .select({ ...getTableColumns(messages), colleague: conversations.recipient })
    .from(messages)
    .innerJoin(conversations, eq(conversations.id, messages.conversationId))
    .where(eq(messages.pilotId, pilot.id))
    .orderBy(desc(messages.receivedAt))
    .limit(LOG_ROWS)
    .all();

  return received.map((mail) => {
    const { id, state, receivedAt, coordinatorError } = mail;
    // Two kinds of identifier are in play: an ordinary reply refers to the mail's messageId, while
    // a held notice ends its key with the mail's row id.
    const replies = sent.filter(
      (reply) => reply.replyToMessageId === mail.messageId || reply.logicalKey.endsWith(`:held:${id}`),
    );
    // A task counts for the mail that started it and for each mail that follows it. If mail A
    // started a draft and mail B joined as a follower, the task shapes the state of both.
    const tasks = allTasks.filter((task) =>
      [task, ...(task.followers ?? [])].some(({ inputId }) => inputId === id),
    );
    const action = typeof mail.actionJson?.kind === 'string' ? mail.actionJson.kind : null;
    const keyed = replies.map((reply) => ({ state: reply.state, key: reply.logicalKey }));
    const gmailUrl = threadUrl(pilot, mail.threadId);
    // Retry is offered for a failed mail and processing for a held one, so never both. The
    // timeline puts the receipt first and keeps the replies in the order listMail gave them;
    // nothing sorts them here.
    return {
      id,
      firstLine: emailFirstLine(emailSummaryLine(mail)),
      state: rfpEmailMailState({ state, replies: keyed, tasks, actionKind: action }),
      receivedAt,
      person: mail.colleague ?? pilot.config.recipient,
      // In their thread a stranger may have written.
      isFromPerson: state !== 'held' && state !== 'skipped',
      action,
      reason:
        state === 'failed' ? plainFailureReason(coordinatorError ?? '') : mail.decisionJson?.reason || null,
      canRetry: state === 'failed',
      canProcess: state === 'held',
      gmailUrl,
      timeline: [
        { at: receivedAt, label: 'Received', detail: null, gmailUrl },
        ...replies.map((reply) => ({
          at: reply.createdAt,
          label: reply.state === 'sent' ? sentLabel(reply) : UNSENT_LABELS[reply.state],
          detail: reply.error,
          gmailUrl: threadUrl(pilot, reply.threadId),
        })),
      ],
    };
  });
}
