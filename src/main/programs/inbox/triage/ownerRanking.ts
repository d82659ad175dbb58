/** Which senders and topics the owner ranks higher or lower. It is worked out from what they said: the latest word wins. */
import { and, asc, eq, sql } from 'drizzle-orm';
import { getDb, inboxFeedback as feedback, inboxMessages as messages, timestamp } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import { compareText, listProgramWorkSessions, ownerSenderPreferences } from '#main/rooms/reviews/index.ts';
import { distinctInboxTopics, INBOX_RULE_LIMITS, matchInboxTopic } from '#shared/inbox/index.ts';
import type { OwnerRank } from '#shared/rooms/reviews/rankingSignals.ts';
import { activeMailbox } from '../ledger/mailboxes.ts';
import { ofMailbox, type InboxMailbox } from '../ledger/rows.ts';
import { DAY_MS } from './days.ts';

const log = createLogger('inbox');

/**
 * How long a worked-out ranking may be reused, in milliseconds.
 */
const TTL_MS = 30_000;
/**
 * Sorts before the time of any present-day entry, so a word in the ledger about the same sender
 * replaces one from earlier reviews.
 */
const EARLIER_AT = '1970-01-01T00:00:00.000Z';
/** Anybody can write about a topic that the owner cares for. */
const NEVER_LIFTED_BY_A_TOPIC = new Set(['untrusted_instruction', 'promotional']);

export type FeedbackFact = Pick<
  typeof feedback.$inferSelect,
  'scope' | 'senderKey' | 'senderName' | 'topic' | 'kind' | 'origin' | 'note' | 'createdAt'
>;

/**
 * `source` tells a rule the owner stated from one inferred from an unsubscribe. `at` is the time
 * of the fact behind the rule.
 */
export interface InboxRule {
  scope: 'sender' | 'topic';
  key: string;
  rank: OwnerRank;
  source: 'earlier' | 'you' | 'unsubscribed';
  at: string;
  name: string | null;
  note: string | null;
}

export interface InboxRanking {
  senders: Map<string, InboxRule>;
  topics: Map<string, InboxRule>;
}

/**
 * Works in two passes. The first finds the newest name and the newest word for each key, and the
 * second lets unsubscribes lower senders who have no stated rule. Times are compared as text, so
 * they must share one ISO form.
 */
export function resolveInboxRanking(facts: readonly FeedbackFact[]): InboxRanking {
  const named = new Map<string, FeedbackFact>();
  const words = { sender: new Map<string, FeedbackFact>(), topic: new Map<string, FeedbackFact>() };
  for (const fact of facts) {
    const { scope, senderKey, createdAt } = fact;
    // Names are gathered before message facts are skipped, so the name on an unsubscribe can serve
    // a rule stated elsewhere.
    if (senderKey && fact.senderName && createdAt > (named.get(senderKey)?.createdAt ?? '')) {
      named.set(senderKey, fact);
    }
    const key = scope === 'topic' ? fact.topic : senderKey;
    if (scope === 'message' || !key) continue;
    // At equal times the later fact in the list wins, which is why `factsOf` settles ties by
    // `rowid`.
    if (createdAt >= (words[scope].get(key)?.createdAt ?? '')) words[scope].set(key, fact);
  }

  const nameOf = (key: string) => named.get(key)?.senderName ?? null;
  const rulesOf = (scope: InboxRule['scope']) => {
    const rules = new Map<string, InboxRule>();
    for (const [key, { kind: rank, origin, createdAt: at, note }] of words[scope]) {
      // A clear makes no rule, but it stays in `words`, where its time still counts against
      // unsubscribes below.
      if (rank !== 'raise' && rank !== 'lower') continue;
      const source = origin === 'earlier' ? 'earlier' : 'you';
      const name = scope === 'sender' ? nameOf(key) : null;
      rules.set(key, { scope, key, rank, source, at, name, note: note?.trim() || null });
    }
    return rules;
  };

  const senders = rulesOf('sender');
  for (const { scope, kind, senderKey: key, createdAt: at } of facts) {
    if (scope !== 'message' || kind !== 'unsubscribed' || !key || senders.has(key)) continue;
    // An unsubscribe at 09:00 followed by a clear at 09:01 leaves the sender unranked. Another at
    // 09:02 is newer than the clear and lowers the sender.
    if (at <= (words.sender.get(key)?.createdAt ?? '')) continue;
    const learned = { scope: 'sender', rank: 'lower', source: 'unsubscribed', note: null } as const;
    senders.set(key, { ...learned, key, at, name: nameOf(key) });
  }
  return { senders, topics: rulesOf('topic') };
}

/**
 * An exact key goes first. The looser match is tried when there is none.
 */
export const inboxTopicRule = (topic: string, { topics }: InboxRanking): InboxRule | undefined =>
  topics.get(topic) ?? topics.get(matchInboxTopic(topic, [...topics.keys()]));

interface RankedMail {
  senderKey: string | null;
  noteToSelf?: boolean;
  claimed?: boolean;
  category?: string | null;
  suspicious?: boolean;
  topics?: readonly string[];
}

/**
 * A claimed mail gets no rule. A sender's rule goes before those of topics, and it holds for a
 * suspicious mail too, since the check on raises comes after it.
 */
function decidingRule(mail: RankedMail, ranking: InboxRanking): InboxRule | null {
  if (mail.claimed) return null;
  const ofSender = !mail.noteToSelf && mail.senderKey && ranking.senders.get(mail.senderKey);
  if (ofSender) return ofSender;
  // Topics without a rule drop out here, so they neither decide nor disagree. Two rules of
  // opposite rank give no rank at all, and of several that agree the first is reported.
  const [first, ...others] = (mail.topics ?? []).flatMap((topic) => inboxTopicRule(topic, ranking) ?? []);
  if (!first || others.some(({ rank }) => rank !== first.rank)) return null;
  const staysDown = mail.suspicious || NEVER_LIFTED_BY_A_TOPIC.has(mail.category ?? '');
  // Blocks a raise alone: a topic can still lower a suspicious or promotional mail.
  return first.rank === 'raise' && staysDown ? null : first;
}

export function inboxOwnerRank(mail: RankedMail, ranking: InboxRanking) {
  const rule = decidingRule(mail, ranking);
  return { rank: rule?.rank ?? null, rule };
}

/**
 * The owner's own address is refused. The comparison is exact, so `key` must be spelled as the
 * account is.
 */
export const isRankable = (key: string, { account }: InboxMailbox): boolean =>
  key.includes('@') && key !== account;

/** What the owner said of senders in reviews, before the room kept a ledger. */
function earlierFacts(mailbox: InboxMailbox): FeedbackFact[] {
  // A failure here costs the preferences from reviews, while the ledger's own facts still count.
  try {
    const sessions = listProgramWorkSessions(mailbox.workspaceId, mailbox.programId);
    const earlier = {
      scope: 'sender',
      topic: null,
      origin: 'earlier',
      note: null,
      createdAt: EARLIER_AT,
    } as const;
    return ownerSenderPreferences(sessions.map(({ session }) => session))
      .filter(({ senderKey }) => isRankable(senderKey, mailbox))
      .map(({ senderKey, name, preference }) => ({
        ...earlier,
        senderKey,
        senderName: name,
        kind: preference,
      }));
  } catch (err) {
    log.warn({ err }, 'Sender preferences of earlier reviews could not be read');
    return [];
  }
}

/**
 * Facts belong to one account within a program, so connecting another account does not inherit
 * them. Oldest come first, and `rowid` orders those with equal times.
 */
const factsOf = ({ workspaceId, programId, account }: InboxMailbox): FeedbackFact[] =>
  getDb()
    .select()
    .from(feedback)
    .where(
      and(
        eq(feedback.workspaceId, workspaceId),
        eq(feedback.programId, programId),
        eq(feedback.account, account),
      ),
    )
    .orderBy(asc(feedback.createdAt), sql`rowid`)
    .all();

const cache = new Map<string, { ranking: InboxRanking; at: number }>();

/**
 * Until this is called, a changed fact may stay unseen for up to `TTL_MS`.
 */
export const forgetInboxPreferenceCache = (): void => cache.clear();

export function inboxPreferences(workspaceId: string): InboxRanking {
  const mailbox = activeMailbox(workspaceId);
  if (!mailbox) return resolveInboxRanking([]);
  const cached = cache.get(mailbox.id);
  // `Math.abs` covers a clock that was set back. The age would then be negative, and the entry
  // would pass for fresh until the clock caught up.
  if (cached && Math.abs(Date.now() - cached.at) < TTL_MS) return cached.ranking;
  // Both sources go through the same rules, the earlier facts first, so that a ledger fact would
  // win even at an equal time.
  const ranking = resolveInboxRanking([...earlierFacts(mailbox), ...factsOf(mailbox)]);
  cache.set(mailbox.id, { ranking, at: Date.now() });
  return ranking;
}

/**
 * Newest first, with the key settling equal times so that the order is stable.
 */
export const newestTopicRules = ({ topics }: InboxRanking): InboxRule[] =>
  [...topics.values()].toSorted((a, b) => compareText(b.at, a.at) || compareText(a.key, b.key));

/** The topics to keep to: those that the owner ranked, then those in most use. */
export function inboxTopicVocabulary(workspaceId: string): string[] {
  const mailbox = activeMailbox(workspaceId);
  if (!mailbox) return [];
  const { vocabularyDays, promptVocabulary } = INBOX_RULE_LIMITS;
  const since = timestamp(Date.now() - vocabularyDays * DAY_MS);
  // Counts the topics of recently sorted mail. `json_each` gives a row for each entry of the list,
  // and the type test skips entries that are not text. Equal counts go by name.
  const used = getDb().all<{ topic: string }>(sql`
    SELECT topic.value AS topic FROM ${messages}, json_each(${messages.triageJson}, '$.topics') AS topic
    WHERE ${ofMailbox(mailbox.id)} AND ${messages.triagedAt} >= ${since} AND topic.type = 'text'
    GROUP BY topic.value ORDER BY count(*) DESC, topic.value LIMIT ${promptVocabulary}`);
  const ranked = newestTopicRules(inboxPreferences(workspaceId)).map(({ key }) => key);
  // Ranked topics stand first, so the cut at the end falls on the used ones before it reaches
  // them.
  return distinctInboxTopics([...ranked, ...used.map(({ topic }) => topic)]).slice(0, promptVocabulary);
}
