/** Topics are a model's words or the owner's. Written in one way, they can be compared. */
import { INBOX_RULE_LIMITS } from './limits.ts';

const { topicWords, topicChars, topicsPerEmail } = INBOX_RULE_LIMITS;
const OPENING_WORD = /^(?:the|my|your) /;

export function normalizeInboxTopic(raw: unknown): string | null {
  if (typeof raw !== 'string') return null;
  const words = raw
    .normalize('NFKC')
    .toLowerCase()
    .replaceAll('&', ' and ')
    // Marks belong to their letters: some scripts write every vowel with one.
    .replace(/[^\p{L}\p{M}\p{N}]+/gu, ' ')
    .trim()
    .replace(OPENING_WORD, '')
    .split(' ');
  return words.slice(0, topicWords).join(' ').slice(0, topicChars).trim() || null;
}

const singular = (word: string): string =>
  word.length <= 3 || word === 'news'
    ? word
    : word.replace(/ies$/, 'y').replace(/(?<=ss|x|ch|sh)es$|(?<!s)s$/, '');

/** The same for a topic in the singular and in the plural. */
const topicKey = (topic: string): string => topic.split(' ').map(singular).join(' ');

/** The known topic that means the same, or else the topic itself. */
export function matchInboxTopic(topic: string, vocabulary: readonly string[]): string {
  if (vocabulary.includes(topic)) return topic;
  const key = topicKey(topic);
  return vocabulary.find((known) => topicKey(known) === key) ?? topic;
}

/** Of those that mean the same, the first. */
export const distinctInboxTopics = (topics: readonly string[]): string[] =>
  [...Map.groupBy(topics, topicKey).values()].flatMap((same) => same.slice(0, 1));

/** The topics that count of those that a model gave for one mail. */
export function inboxTopicsFrom(raw: unknown, vocabulary: readonly string[]): string[] {
  if (!Array.isArray(raw)) return [];
  const topics = raw.flatMap((item) => normalizeInboxTopic(item) ?? []);
  return distinctInboxTopics(topics.map((topic) => matchInboxTopic(topic, vocabulary))).slice(
    0,
    topicsPerEmail,
  );
}
