/** What the room says in its conversation. It is kept in the words of that moment, whatever becomes of the mail. */
import { timestamp } from '#main/db/index.ts';
import { activeMailbox, updateMailbox } from '../ledger/mailboxes.ts';
import type { InboxMailbox } from '../ledger/rows.ts';
import { isSuspicious } from '../triage/nextSteps.ts';
import { counted } from './words.ts';
import { inboxWorkPanel } from './workPanel.ts';

type InboxReport = InboxMailbox['told'][number];

const NEWS_KEPT = 20;
const NAMED = 5;

function keep({ id, told }: InboxMailbox, ...reports: Omit<InboxReport, 'at'>[]): void {
  const at = timestamp();
  const all = [...told, ...reports.map((report) => ({ ...report, at }))];
  const old = new Set(all.filter(({ about }) => about === 'news').slice(0, -NEWS_KEPT));
  updateMailbox(id, { told: all.filter((report) => !old.has(report)) });
}

/**
 * What a check that began at `since` has put on Work. A mail that was there before `toldAt` and comes back is no news,
 * and one that may be a fraud is not announced.
 */
function newsSince(workspaceId: string, since: string, toldAt = ''): string | undefined {
  const fresh = inboxWorkPanel(workspaceId).order.filter(
    ({ kind, row }) =>
      kind === 'card' &&
      row.stateReason === 'placed' &&
      row.stateChangedAt >= since &&
      (row.triagedAt ?? '') > toldAt &&
      !(row.triage && isSuspicious(row.triage)),
  );
  if (fresh.length === 0) return undefined;
  const titles = fresh.slice(0, NAMED).map(({ card, row }) => card?.result.title || row.subject);
  const more = fresh.length - titles.length;
  return [
    `${counted(fresh.length, 'new email')} ${fresh.length === 1 ? 'needs' : 'need'} you:`,
    ...titles.map((title) => `• ${title}`),
    ...(more > 0 ? [`and ${more} more`] : []),
  ].join('\n');
}

/** At the end of a check that has sorted mail and began at `since`. */
export function reportInboxCheck(
  workspaceId: string,
  { since, isReview }: { since: string; isReview: boolean },
): void {
  const mailbox = activeMailbox(workspaceId);
  if (!mailbox?.firstRunDoneAt) return;
  const isFirstRun = mailbox.firstRunDoneAt >= since;
  if (!isFirstRun && !isReview) {
    const text = newsSince(workspaceId, since, mailbox.told.at(-1)?.at);
    if (text) keep(mailbox, { about: 'news', text });
    return;
  }
  const { startMessage, message } = inboxWorkPanel(workspaceId).firstRun;
  if (!isFirstRun) return keep(mailbox, { about: 'news', text: message });
  keep(mailbox, { about: 'start', text: startMessage ?? '' }, { about: 'first_run', text: message });
}
