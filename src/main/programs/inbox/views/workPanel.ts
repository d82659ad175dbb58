/*
 * Reads the whole state of the Work tab for one workspace, and serves narrower views of the same
 * state. The panel starts from listInboxWork, which gives null when there is no active mailbox,
 * and fills the gaps with empty values so that its shape stays the same. The first-run state
 * passes through one helper that the panel and the timeline share, so both build it from the same
 * inputs. The timeline's view reads lazily through getters, and the learned rules are read apart
 * from the panel.
 */
import { compareText } from '#main/rooms/reviews/index.ts';
/** All that the Work tab shows, read at one moment. */
import type { GmailTab } from '#shared/email/gmailTabs.ts';
import {
  INBOX_GMAIL_TAB_NAMES,
  INBOX_REVIEW_MORE_LABEL,
  type InboxHealth,
  type InboxLearnedRule,
  type InboxLearnedRules,
  type InboxWorkCounts,
  type InboxWorkPanelView,
} from '#shared/inbox/index.ts';
import { isInboxKickRunning } from '../common.ts';
import { activeMailbox } from '../ledger/mailboxes.ts';
import type { InboxMailbox } from '../ledger/rows.ts';
import { inboxReadTabs, inboxTabsShown } from '../sync/readTabs.ts';
import { inboxPreferences, type InboxRule } from '../triage/ownerRanking.ts';
import { inboxConnection, NOT_CONNECTED, verifiedConnectionId } from './connection.ts';
import { inboxFirstRun, mailboxIsBusy } from './firstRun.ts';
import { inboxLedgerHealth, liveHeld } from './health.ts';
import { inboxRowRank, type InboxWorkEntry } from './rankWork.ts';
import { count, counted, list, needYouPhrase } from './words.ts';
import { countNeedYou, readWorkRows } from './workRows.ts';
import { listInboxWork } from './workView.ts';

/**
 * With needYou 2, more 5 and senders 3 this reads "2 need you · 5 more from 3 senders". With
 * needYou 0 it starts with "Nothing needs you", and the second half is dropped when more is 0.
 */
function inboxWorkCountsLine({ needYou, more, senders }: InboxWorkCounts): string {
  if (needYou + more === 0) return 'No unread email on Work';
  const needs = needYou > 0 ? needYouPhrase(needYou) : 'Nothing needs you';
  return more > 0 ? `${needs} · ${count(more)} more from ${counted(senders, 'sender')}` : needs;
}

function tabsOf(read: readonly GmailTab[], shown: readonly GmailTab[] | null): InboxWorkPanelView['tabs'] {
  const chosen = [...read];
  // An empty list and null differ here: an empty list means the whole inbox, while null falls
  // through to the names of the tabs that are read.
  if (shown?.length === 0) return { chosen, label: 'Reading your whole inbox', short: 'Whole inbox' };
  const names = read.map((tab) => INBOX_GMAIL_TAB_NAMES[tab]);
  // Two names are joined as they are, but three become "3 tabs" to keep the short form short.
  const short = names.length > 2 ? `${names.length} tabs` : names.join(' + ');
  return { chosen, label: `Reading ${list(names)}`, short };
}

function firstRunOf(
  mailbox: InboxMailbox | undefined,
  needYou: number,
  health: InboxHealth | null,
  tabs: readonly GmailTab[],
) {
  // No health report counts as zero unread failures, just as no mailbox counts as zero held mail
  // below.
  const couldNotRead = health?.couldNotRead ?? 0;
  return inboxFirstRun(mailbox, {
    needYou,
    couldNotRead,
    liveHeld: mailbox ? liveHeld(mailbox, tabs) : 0,
    tabs,
  });
}

/** Of a room whose inbox is chosen, but has not been read yet. */
function chosenConnection(workspaceId: string) {
  const connectionId = verifiedConnectionId(workspaceId);
  return connectionId ? inboxConnection({ connectionId }) : NOT_CONNECTED;
}

export function inboxWorkPanel(workspaceId: string): InboxWorkPanelView & { order: InboxWorkEntry[] } {
  // Null without an active mailbox, so each use of work below needs its fallback.
  const work = listInboxWork(workspaceId);
  const mailbox = work?.mailbox;
  const health = inboxLedgerHealth(workspaceId);
  const tabs = inboxReadTabs(workspaceId);
  const counts = work?.counts ?? { needYou: 0, more: 0, senders: 0 };
  return {
    view: work?.view ?? { workSessionId: null, cards: [], otherCardIds: [] },
    order: work?.order ?? [],
    counts,
    countsLine: inboxWorkCountsLine(counts),
    health,
    firstRun: firstRunOf(mailbox, counts.needYou, health, tabs),
    statusLines: [mailbox?.pausedReason, mailbox?.notice].flatMap((line) => line || []),
    running: isInboxKickRunning(workspaceId) || (mailbox !== undefined && mailboxIsBusy(mailbox)),
    connection: work?.connection ?? chosenConnection(workspaceId),
    tabs: tabsOf(tabs, inboxTabsShown(workspaceId)),
    account: mailbox?.account ?? null,
  };
}

/** For the room's timeline, which knows no program by name. It asks often, and only for the first run. */
export function inboxProgramWorkView(workspaceId: string) {
  // Getters, so a caller that asks for the first run alone does not pay for building every sender
  // card. Each access reads the ledger again, so two accesses can differ.
  return {
    get senderCards() {
      return inboxWorkPanel(workspaceId).view;
    },
    get statusLines() {
      const { statusLines, health, countsLine } = inboxWorkPanel(workspaceId);
      return [...statusLines, ...(health ? [health.line] : []), countsLine];
    },
    get firstRun() {
      // Takes the lighter route of countNeedYou instead of inboxWorkPanel, as it needs the number
      // and not the cards.
      const mailbox = activeMailbox(workspaceId);
      const needYou = mailbox ? countNeedYou(mailbox) : 0;
      const health = inboxLedgerHealth(workspaceId);
      const firstRun = firstRunOf(mailbox, needYou, health, inboxReadTabs(workspaceId));
      const timeline = { ...firstRun, reviewMoreLabel: INBOX_REVIEW_MORE_LABEL };
      // Until the first run has a finishing time, the computed state is returned as it is. After
      // that, the fields spread last in the return below replace the computed phase and messages,
      // so their place after the spread matters.
      if (!mailbox?.firstRunDoneAt) return timeline;
      // What was said stays, though its numbers change with the mail, and new mail is sorted like the first.
      const said = (about: 'start' | 'first_run') =>
        mailbox.told.find((report) => report.about === about)?.text ?? null;
      const { firstRunDoneAt: finishedAt } = mailbox;
      const phase = 'finished' as const;
      return { ...timeline, phase, finishedAt, startMessage: said('start'), message: said('first_run') };
    },
    get news() {
      return activeMailbox(workspaceId)?.told.filter(({ about }) => about === 'news') ?? [];
    },
  };
}

/** The rules that the room has learned, with how much of Work each one decides. */
const inboxRuleSourceWords: Record<InboxRule['source'], string> = {
  you: 'Set by you',
  earlier: 'From an earlier review',
  unsubscribed: 'You unsubscribed',
};

export function inboxLearned(workspaceId: string): InboxLearnedRules {
  const mailbox = activeMailbox(workspaceId);
  // Must be read once and used for both steps below. The rows are grouped under the rule object
  // itself, and the Map finds it again by identity, so a second copy of the rules could leave
  // onWork at 0.
  const ranking = inboxPreferences(workspaceId);
  const decided = Map.groupBy(
    mailbox ? readWorkRows(mailbox).rows : [],
    (row) => inboxRowRank(row, ranking).rule,
  );
  // Swapping the arguments for the time puts the latest rule first, and rules of the same time are
  // ordered by key. Both lists returned at the end keep this order.
  const rules = [...ranking.senders.values(), ...ranking.topics.values()]
    .toSorted((a, b) => compareText(b.at, a.at) || compareText(a.key, b.key))
    .map((rule): InboxLearnedRule => {
      const { scope, key, rank, source, note } = rule;
      return {
        scope,
        key,
        name: rule.name ?? key,
        address: scope === 'sender' ? key : null,
        rank,
        source: inboxRuleSourceWords[source],
        onWork: decided.get(rule)?.length ?? 0,
        learned: source === 'unsubscribed',
        note,
      };
    });
  return {
    higher: rules.filter(({ rank }) => rank === 'raise'),
    lower: rules.filter(({ rank }) => rank === 'lower'),
  };
}
