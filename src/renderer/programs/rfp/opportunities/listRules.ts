/*
 * Chooses which opportunities a list shows and in what order. A chosen bucket decides which stages
 * stay. Without one, closed stages are dropped unless the chip asks for them. The chip's own test
 * then narrows what is left, and one of two comparators sorts it. Both read fit and days left
 * through helpers that turn a missing value into a number, so filters and sorting treat it alike.
 */
import { daysLeft } from '#renderer/cards/formatFieldValue.ts';
import { rfpBucketOf, TERMINAL_STAGES } from '#shared/rfp/index.ts';
import { fitOf, type Opportunity } from './opportunityWords.ts';

export const STRONG_FIT = 80;
const SOON_DAYS = 14;

/**
 * No deadline counts as Infinity, so it fails the "Due soon" test. An overdue one is below 14 and
 * passes it.
 */
const daysOf = ({ responseDeadline }: Opportunity) => daysLeft(responseDeadline) ?? Infinity;

export const CHIPS = [
  {
    id: 'new-today',
    label: 'New today',
    keeps: ({ createdAt }: Opportunity) => Date.parse(createdAt) >= new Date().setHours(0, 0, 0, 0),
  },
  { id: 'deadline', label: 'Due soon', keeps: (one: Opportunity) => daysOf(one) <= SOON_DAYS },
  { id: 'strong', label: 'Strong fit', keeps: (one: Opportunity) => fitOf(one) >= STRONG_FIT },
  {
    id: 'passed',
    label: 'Passed',
    keeps: ({ stage, bidDecision }: Opportunity) => stage === 'rejected' || bidDecision === 'no_bid',
  },
  {
    id: 'decided',
    label: 'Won or lost',
    keeps: ({ stage }: Opportunity) => stage === 'won' || stage === 'lost',
  },
] as const;

type ListChoices = Partial<Record<'bucket' | 'chip' | 'sort', string | null>>;

export const showsClosed = (chip: ListChoices['chip']): boolean => chip === 'passed' || chip === 'decided';

const dayFound = ({ createdAt }: Opportunity) => new Date(createdAt).setHours(0, 0, 0, 0);

/** What a search has brought stands in the order of its fit, below what came on a later day. */
export const newestBestFirst = (a: Opportunity, b: Opportunity): number =>
  dayFound(b) - dayFound(a) || fitOf(b) - fitOf(a);

export function listedOpportunities(all: readonly Opportunity[], { bucket, chip, sort }: ListChoices) {
  // An absent or unknown chip keeps everything.
  const keeps = CHIPS.find(({ id }) => id === chip)?.keeps ?? (() => true);
  const byFit = (a: Opportunity, b: Opportunity) => fitOf(b) - fitOf(a);
  const byDeadline = (a: Opportunity, b: Opportunity) => {
    // One missing deadline gives minus or plus Infinity, which puts the dated one first. Two give
    // Infinity - Infinity, which is NaN and no order at all.
    const apart = daysOf(a) - daysOf(b);
    // Neither has a deadline.
    return Number.isNaN(apart) ? byFit(a, b) : apart;
  };
  return all
    .filter(({ stage }) =>
      bucket ? rfpBucketOf(stage) === bucket : showsClosed(chip) || !TERMINAL_STAGES.includes(stage),
    )
    .filter((one) => keeps(one))
    .toSorted(sort === 'deadline' ? byDeadline : byFit);
}
