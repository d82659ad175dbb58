/** The rules that the room has learned, with how much of Work each one decides. */
import { compareText } from '#main/rooms/index.ts';
import type { InboxLearnedRule, InboxLearnedRules } from '#shared/inbox/index.ts';
import { activeMailbox } from '../ledger/mailboxes.ts';
import { inboxPreferences, type InboxRule } from '../triage/ownerRanking.ts';
import { inboxRowRank } from './rankWork.ts';
import { readWorkRows } from './workRows.ts';

const inboxRuleSourceWords: Record<InboxRule['source'], string> = {
  you: 'Set by you',
  earlier: 'From an earlier review',
  unsubscribed: 'You unsubscribed',
};

/**
 * Without an active mailbox the rules are still listed, each with 0 mails on Work.
 */
export function inboxLearned(workspaceId: string): InboxLearnedRules {
  const mailbox = activeMailbox(workspaceId);
  const ranking = inboxPreferences(workspaceId);
  // The keys are the rule objects themselves, and a Map compares objects by identity. Ranking and
  // listing must therefore share this one `ranking`: loading the preferences again, or copying a
  // rule before the lookup, would turn its count into 0.
  const decided = Map.groupBy(
    mailbox ? readWorkRows(mailbox).rows : [],
    (row) => inboxRowRank(row, ranking).rule,
  );
  // Newest rule first, with the key settling ties so that the order is stable. Both lists below
  // keep this order, since filtering does not reorder.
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
