/** What is known of the reader: who they are, and which topics they read or skip. */
import { and, eq, gte } from 'drizzle-orm';
import { feedItems, getDb, timestamp } from '#main/db/index.ts';
import { feedRankConfig } from '#main/feed/index.ts';
import { getMemoryProfile, getUserProfile } from '#main/knowledge/index.ts';
import { getProgramCharter, listRoomRows } from '#main/rooms/definitions/index.ts';
import { textOf } from '#shared/isRecord.ts';
import { priorityLabel } from '#shared/onboarding/catalog.ts';

const DAY_MS = 86_400_000;
/**
 * The time after which a signal counts 1/e, about 0.37, not half; it is down to half after some
 * ten days.
 */
const DECAY_DAYS = 14;
/**
 * The first two bound a weight. The other two decide which topics the blurb names, and those
 * between them go unmentioned.
 */
const WEIGHTS = { min: 0.35, max: 1.5, liked: 1.1, ignored: 0.75 };
const NAMED_TOPICS = 4;
/**
 * Also limits how many room goals are quoted.
 */
const NAMED_PRIORITIES = 6;
const MAX_ABOUT_CHARS = 1500;
const MAX_GOAL_CHARS = 200;

export interface TopicHabit {
  topic: string;
  /** Above 1 for what the reader engages with. */
  weight: number;
  /**
   * This and the next three are sums of faded signals, not whole counts: two openings 14 days ago
   * add up to about 0.74.
   */
  more: number;
  less: number;
  opens: number;
  dismisses: number;
  /**
   * Null when the habits are too faint to explain anything; whyForTopic then goes by importance.
   */
  reasonHint: string | null;
}

export interface ReaderProfile {
  workspaceId: string;
  /** The best liked first. */
  topics: TopicHabit[];
  promptBlurb: string;
}

/** By whole days, so that what happened today counts in full. */
function decayOf(time: string, now: number): number {
  // A time in the future counts as today, so no signal weighs more than 1.
  const days = Math.max(Math.floor((now - Date.parse(time)) / DAY_MS), 0);
  // A time that cannot be parsed gives NaN, which becomes 0 here; otherwise it would spoil the
  // sums and the sorting.
  return Math.exp(-days / DECAY_DAYS) || 0;
}

/**
 * Liking is tested first and wins over skipping. The limits apply to faded sums: a single "more"
 * on yesterday's card counts 0.93 and no longer reaches 1.
 */
function reasonHintOf({ topic, more, less, opens, dismisses }: Omit<TopicHabit, 'weight' | 'reasonHint'>) {
  if (more >= 1 && opens >= 1) return `You engage with "${topic}" briefings often.`;
  if (less >= 1 || dismisses >= 2)
    return `You've usually skipped "${topic}" — keeping this low unless urgent.`;
  return opens >= 2 ? `You've opened "${topic}" briefings before.` : null;
}

/**
 * Reads the cards of the profile window once and sums their signals by topic in memory. A topic
 * without any signal still gets an entry, with weight 1.
 */
export function buildReaderProfile(workspaceId: string): ReaderProfile {
  const now = Date.now();
  const { topic, feedback, openedAt, dismissedAt, createdAt, state } = feedItems;
  const cards = getDb()
    .select({ topic, feedback, openedAt, dismissedAt, createdAt, state })
    .from(feedItems)
    .where(
      and(
        eq(feedItems.workspaceId, workspaceId),
        gte(createdAt, timestamp(now - feedRankConfig().profileWindowDays * DAY_MS)),
      ),
    )
    .all();

  const habits = new Map<string, Omit<TopicHabit, 'weight' | 'reasonHint'>>();
  for (const card of cards) {
    const habit = habits.get(card.topic) ?? { topic: card.topic, more: 0, less: 0, opens: 0, dismisses: 0 };
    habits.set(card.topic, habit);
    // The feedback value is itself the name of the field to raise. It fades from the creation of
    // the card, as no time of the feedback is read.
    if (card.feedback) habit[card.feedback] += decayOf(card.createdAt, now);
    if (card.openedAt) habit.opens += decayOf(card.openedAt, now);
    // A card that has a dismissal time counts even if its state is no longer dismissed; one
    // without a time fades from its creation.
    if (card.state === 'dismissed' || card.dismissedAt)
      habit.dismisses += decayOf(card.dismissedAt ?? card.createdAt, now);
  }

  const topics = [...habits.values()]
    .map((habit) => {
      // Explicit feedback outweighs openings and dismissals, and each negative signal outweighs
      // its positive counterpart.
      const net = 1.2 * habit.more + 0.4 * habit.opens - (1.4 * habit.less + 0.8 * habit.dismisses);
      // A net of 0 leaves 1. The bounds are reached at a net of about 2.8 and -3.6, so no habit
      // can silence a topic entirely or lift it without limit.
      const weight = Math.min(Math.max(1 + 0.18 * net, WEIGHTS.min), WEIGHTS.max);
      return { ...habit, weight, reasonHint: reasonHintOf(habit) };
    })
    .toSorted((one, other) => other.weight - one.weight);
  return { workspaceId, topics, promptBlurb: blurbOf(topics) };
}

/**
 * Both limits are strict, and a group without topics leaves no text. If both are empty, a fixed
 * sentence stands in, so the prompt never lacks its reading habits.
 */
function blurbOf(topics: readonly TopicHabit[]): string {
  const naming = (opening: string, named: readonly TopicHabit[]) =>
    named.length > 0
      ? // A stranger may have worded the topic: it must not begin a line of the prompt.
        `${opening}: ${named
          .slice(0, NAMED_TOPICS)
          .map(({ topic }) => topic.replace(/\s+/g, ' '))
          .join(', ')}.`
      : '';
  return (
    [
      naming(
        'Engages with',
        topics.filter(({ weight }) => weight > WEIGHTS.liked),
      ),
      naming(
        'Usually ignores',
        topics.filter(({ weight }) => weight < WEIGHTS.ignored),
      ),
    ]
      .filter(Boolean)
      .join(' ') || 'No strong preferences yet — rank by business urgency.'
  );
}

/** Why a card of that topic is shown. */
export function whyForTopic({ topics }: ReaderProfile, topic: string, importance: number): string {
  // A habit explains the card before its importance does, even at importance 90.
  const hint = topics.find((habit) => habit.topic === topic)?.reasonHint;
  if (hint) return hint;
  if (importance >= 75) return 'High urgency based on the run outcome.';
  if (importance >= 50) return 'Worth knowing given your recent work.';
  return importance < 25
    ? 'Parked as low signal so it stays out of the way.'
    : "Ranked from this run's outcome and your reading habits.";
}

export interface ReaderContext {
  profile: ReaderProfile;
  hasProfileText: boolean;
  /** Describes the reader to the ranking model. */
  promptBlock: string;
}

export function buildReaderContext(workspaceId: string): ReaderContext {
  const profile = buildReaderProfile(workspaceId);
  const user = getUserProfile(workspaceId);
  // The profile from memory goes before the text in the user's own record.
  const about = textOf(getMemoryProfile(workspaceId).profile) ?? textOf(user?.profileText);
  const role = [textOf(user?.role), textOf(user?.company)].filter(Boolean).join(' @ ');
  // Ids without a label drop out before the limit, so they use up none of the six places.
  const priorities = (user?.priorities ?? [])
    .flatMap((id) => textOf(priorityLabel(id)) ?? [])
    .slice(0, NAMED_PRIORITIES)
    .join('; ');
  // Each goal is cut to length, repaired if the cut split a surrogate pair, and put on one line so
  // that it cannot start a line of the prompt.
  const wishes = listRoomRows(workspaceId)
    .flatMap(({ programId }) => textOf(getProgramCharter(workspaceId, programId).goalText) ?? [])
    .slice(0, NAMED_PRIORITIES)
    .map((goal) => goal.slice(0, MAX_GOAL_CHARS).toWellFormed().replace(/\s+/g, ' '));
  // What is unknown leaves no empty line; the reading habits are always there.
  const promptBlock = [
    about && `About the reader: ${about.slice(0, MAX_ABOUT_CHARS).toWellFormed()}`,
    role && `Role: ${role}`,
    priorities && `Stated priorities: ${priorities}`,
    wishes.length > 0 && `What they want of their rooms: ${wishes.join(' / ')}`,
    `Reading habits: ${profile.promptBlurb}`,
  ]
    .filter(Boolean)
    .join('\n');
  return { profile, hasProfileText: about !== undefined, promptBlock };
}
