/** Where a card of Home belongs, from what a model said of it or without one. */
import { anchorToTier, type FeedBand } from '#shared/feed/index.ts';
import type { RankerAnswer } from './askRanker.ts';
import { tierOf, type FeedCard } from './rankedCards.ts';
import type { ReaderProfile } from './readerProfile.ts';

/** The lowest first. */
const TIERS: readonly FeedBand[] = ['low', 'context', 'worth_knowing', 'needs_you'];
const MAX_STEPS = 2;

/** From the one score on a card needs its reader; below the other it is noise. */
const URGENT = 75;
const NOISE_BELOW = 25;
const NUDGE = 10;

/** An alarm may be false, but the owner sees it: further down it would lie behind a year of other news. */
const LOWEST_OF_ALARMS = TIERS.indexOf('worth_knowing');

/**
 * The text of a card may have misled the model. It can then neither bring noise to the top nor bury what is urgent:
 * a tier lies near the importance that the card was written with.
 */
function heldNear({ importance, severity, actedAt }: FeedCard, tier: FeedBand): FeedBand {
  const written = TIERS.indexOf(anchorToTier(importance));
  const isAlarm = severity === 'critical' && !actedAt;
  const lowest = isAlarm ? LOWEST_OF_ALARMS : written - MAX_STEPS;
  const place = Math.min(Math.max(TIERS.indexOf(tier), lowest), written + MAX_STEPS);
  return TIERS[place] ?? tier;
}

/** Goes by what the card was written with, so that one pass after the other gives the same. */
function tierWithoutModel(card: FeedCard, { topics }: ReaderProfile): FeedBand {
  const { topic, importance, severity, feedback, actedAt } = card;
  if (actedAt) return importance < NOISE_BELOW ? 'low' : 'context';
  if (feedback === 'less') return severity === 'critical' ? 'worth_knowing' : 'low';
  // Urgent, whatever the reader likes to read; and what they like is not urgent for that.
  if (importance >= URGENT || severity === 'critical') return 'needs_you';
  const weight = topics.find((habit) => habit.topic === topic)?.weight ?? 1;
  const nudge = severity === 'warning' || feedback === 'more' ? NUDGE : 0;
  return anchorToTier(Math.min(importance * weight + nudge, URGENT - 1));
}

const DAY_MS = 24 * 3_600_000;
/** The highest place of news from so many days on, whoever judges: today's must not stand behind last month's. */
const AGED: readonly (readonly [days: number, highest: FeedBand])[] = [
  [14, 'low'],
  [7, 'context'],
  [3, 'worth_knowing'],
];

function highestByAge({ recordType, createdAt }: FeedCard): FeedBand | undefined {
  const days = (Date.now() - Date.parse(createdAt)) / DAY_MS;
  return recordType ? undefined : AGED.find(([from]) => days >= from)?.[1];
}

/** Its age alone has settled its place, so nobody need be asked. */
export const isPast = (card: FeedCard): boolean => highestByAge(card) === TIERS[0];

function aged(card: FeedCard, tier: FeedBand): FeedBand {
  const highest = highestByAge(card);
  return highest && TIERS.indexOf(tier) > TIERS.indexOf(highest) ? highest : tier;
}

/** It returns one tier for each card of the batch, in its order. */
export const tiersFrom = (
  answer: RankerAnswer,
  batch: readonly FeedCard[],
  profile: ReaderProfile,
): FeedBand[] => batch.map((card, place) => aged(card, tierFrom(answer, card, place, profile)));

function tierFrom(answer: RankerAnswer, card: FeedCard, place: number, profile: ReaderProfile): FeedBand {
  if (answer instanceof Map) {
    const tier = answer.get(place);
    return tier ? heldNear(card, tier) : tierOf(card);
  }
  // When a model has failed for once, what it said before is better than nothing.
  const wasJudged = card.rankScore !== null && card.rankScore !== card.importance;
  return answer === 'no_answer' && wasJudged ? tierOf(card) : tierWithoutModel(card, profile);
}
