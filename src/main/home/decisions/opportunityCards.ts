/** What the owner has to decide about bids. */
import { and, eq, inArray, sql, type SQL } from 'drizzle-orm';
import { getDb, rfpOpportunities as opportunities } from '#main/db/index.ts';
import { keptUntilWrite } from '#main/lib/index.ts';
import {
  chipForDeadline,
  hoursUntil,
  rankFor,
  todoDeadline,
  type DecisionAction,
  type DecisionCard,
} from '#shared/feed/index.ts';
import { textOf } from '#shared/isRecord.ts';
import { isConfirmedPastDeadline } from '#shared/packs/index.ts';
import {
  AMENDMENT_SILENT_STAGES,
  opportunityDeadline,
  opportunityFit,
  presentRfpOpportunity,
  unseenAmendment,
  type RfpStage,
} from '#shared/rfp/index.ts';
import { RFP_PROGRAM_ID } from '#shared/rooms/index.ts';

/**
 * The stages in which the owner has still to choose between bidding and passing.
 */
export const RFP_BID_STAGES: readonly RfpStage[] = ['discovered', 'evaluating'];
const RFP_PROGRESS_STAGES: readonly RfpStage[] = ['qualified', 'pursuing', 'drafting', 'review'];
const RFP_BID_MIN_FIT = 75;
const RFP_BID_CARD_CAP = 3;
/**
 * A week, in hours, to compare with what `hoursUntil` gives.
 */
const RFP_DEADLINE_WINDOW_HOURS = 7 * 24;
const SUMMARY_CHARS = 400;
const DAY_MS = 86_400_000;

type Opportunity = ReturnType<typeof readOpportunities>[number];

/** Anything but a finite number from 0 to 100 is no score. */
const scoreOf = (value: unknown): number | null =>
  typeof value === 'number' && value >= 0 && value <= 100 ? value : null;

/** `isHidden`: a bid that the owner has removed from Home leaves its place to the next one. */
export function opportunityCards(
  workspaceId: string,
  now: number,
  isHidden: (card: DecisionCard) => boolean,
): DecisionCard[] {
  // Work under way and amended bids are read whole and have no cap. Bids still to decide on follow
  // further down, three at most.
  const underWay = inArray(opportunities.stage, [...RFP_PROGRESS_STAGES, 'submitted']);
  const rows = [underWay, isAmended()].flatMap((condition) => readOpportunities(workspaceId, condition));
  // A bid that is both under way and amended comes out of both queries. The map leaves it one row
  // and so one card.
  const cards = [...new Map(rows.map((row) => [row.id, row])).values()].flatMap(
    (row) => cardOf(row, now) ?? [],
  );
  // An undecided bid whose deadline has moved already has its amendment card, and must not be
  // asked about a second time below.
  const shown = new Set(cards.map(({ source }) => source.id));

  let places = RFP_BID_CARD_CAP;
  // Rows are read one at a time, until the places are filled. With a, b, c, d, e in order and b
  // hidden, the cards are a, c and d, and e is not read at all.
  for (const id of bidsByRank(workspaceId, now)) {
    if (places === 0) break;
    if (shown.has(id)) continue;
    const [card] = readOpportunities(workspaceId, eq(opportunities.id, id)).flatMap(
      (row) => cardOf(row, now) ?? [],
    );
    // The list is picked on a few columns. `cardOf` judges the whole row and may still find
    // nothing to ask; such a bid takes no place either.
    if (!card || isHidden(card)) continue;
    cards.push(card);
    places -= 1;
  }
  return cards;
}

/**
 * Kept by workspace and day. Whatever depends on the exact time must stay out of it, which is why
 * `bidsByRank` works out the ranks anew on each call.
 */
const undecided = keptUntilWrite<ReturnType<typeof readUndecided>>();

/** A workspace collects thousands of opportunities. Of those to decide on only the first few are read whole. */
function bidsByRank(workspaceId: string, now: number): string[] {
  // Two days back, cut to the date: on 10 March this is 8 March. The query may drop only what is
  // over beyond doubt, and a deadline of 8 or 9 March is left to the exact test below.
  const dayBefore = new Date(now - 2 * DAY_MS).toISOString().slice(0, 10);
  return undecided([workspaceId, dayBefore], () => readUndecided(workspaceId, dayBefore))
    .map((row) => {
      const { date } = opportunityDeadline({
        responseDeadline: row.responseDeadline,
        payload: { reportedResponseDeadline: row.reported },
      });
      const ageMs = now - Date.parse(row.createdAt);
      const isOver = isConfirmedPastDeadline(date, now);
      // Infinity marks a bid whose deadline has passed, for the filter to take out. The rest are
      // sorted with the lowest rank first.
      return {
        id: row.id,
        rank: isOver ? Infinity : rankFor({ deadline: todoDeadline(date, now), ageMs }, now),
      };
    })
    .filter(({ rank }) => rank < Infinity)
    .toSorted((one, other) => one.rank - other.rank)
    .map((row) => row.id);
}

function readUndecided(workspaceId: string, dayBefore: string) {
  const { id, stage, bidDecision, groundedFit, matchScore, responseDeadline, createdAt, payload } =
    opportunities;
  // The payload is opened only where the column has no deadline, and yields NULL if it is not
  // valid JSON.
  const reported = sql<string | null>`CASE WHEN ${responseDeadline} IS NULL AND json_valid(${payload})
    THEN ${payload} ->> '$.reportedResponseDeadline' END`;
  // `matchScore` goes before `groundedFit`, even when it is lower: 60 and 90 count as 60, and the
  // row is left out. Without either score BETWEEN gives NULL, which leaves it out too. A missing
  // deadline also makes the last condition NULL, and `IS NOT 1` keeps that row where a plain NOT
  // would lose it.
  return getDb()
    .select({ id, responseDeadline, reported, createdAt })
    .from(opportunities)
    .where(
      and(
        eq(opportunities.workspaceId, workspaceId),
        inArray(stage, [...RFP_BID_STAGES]),
        eq(bidDecision, 'undecided'),
        sql`coalesce(${matchScore}, ${groundedFit}) BETWEEN ${RFP_BID_MIN_FIT} AND 100`,
        // Most have long closed. A time that reads otherwise is looked at below.
        sql`(${responseDeadline} GLOB '[12][0-9][0-9][0-9]-[0-9][0-9]-[0-9][0-9]*' AND ${responseDeadline} < ${dayBefore}) IS NOT 1`,
      ),
    )
    .all();
}

/** Spelled like its index: the payloads of thousands of rows stay closed. */
const isAmended = () => sql`CASE WHEN json_valid(payload) THEN payload ->> '$.__amendedAt' END IS NOT NULL`;

const readOpportunities = (workspaceId: string, condition: SQL | undefined) =>
  getDb()
    .select()
    .from(opportunities)
    .where(and(eq(opportunities.workspaceId, workspaceId), condition))
    .all();

function cardOf(row: Opportunity, now: number): DecisionCard | undefined {
  const question = questionOf(row, now);
  if (!question) return undefined;
  const { id, dedupKey, feedItemId, createdAt } = row;
  const { title, agency, payload } = presentRfpOpportunity(row);
  const { titled, actions, moment, ...asked } = question;
  // The moment is left out where there is none: `rfp_bid_decision:7`, but `rfp_deadline:7:over`.
  // As this is also the decision key, a new moment makes a new card.
  const key = [asked.kind, id, moment].filter(Boolean).join(':');
  const deadline = todoDeadline(opportunityDeadline(row).date, now);
  const fit = scoreOf(opportunityFit(row));
  const ageMs = Math.max(now - Date.parse(createdAt), 0);
  const href = `/programs/rfp/opportunities/${encodeURIComponent(id)}`;
  // The summary stands before the spread, so that a question with a `what` of its own, such as an
  // amendment, replaces it. The cut at 400 may split a character in two, and `toWellFormed`
  // replaces the broken half. “Open” is the main button where the question brings no other.
  return {
    what:
      (textOf(payload.rationale) ?? textOf(payload.summary))?.slice(0, SUMMARY_CHARS).toWellFormed() ?? null,
    ...asked,
    id: key,
    decisionKey: key,
    subjectKey: `rfp_opportunity:${dedupKey}`,
    source: { type: 'rfp_opportunity', id },
    lifecycle: 'awaiting_review',
    title: titled(title),
    statusChip: asked.kind === 'rfp_outcome' ? null : chipForDeadline(deadline, now),
    meta: [agency, fit !== null && `${fit}/100 fit`].filter(Boolean).join(' · ') || null,
    agentName: null,
    agentAvatar: null,
    actions: [
      ...actions,
      {
        id: 'open',
        label: 'Open',
        tone: actions.some(({ tone }) => tone === 'primary') ? 'ghost' : 'primary',
        resolves: { via: 'navigate', href },
      },
    ],
    priority: null,
    href,
    rank: rankFor({ deadline: asked.kind === 'rfp_outcome' ? null : deadline, ageMs }, now),
    ageMs,
    programId: RFP_PROGRAM_ID,
    relatedFeedItemId: feedItemId,
    teammate: null,
  };
}

type Question = Pick<DecisionCard, 'kind' | 'actions'> & {
  titled: (opportunity: string) => string;
  /** Tells it from an earlier one of its kind, which the owner may have removed from Home. */
  moment?: string | undefined;
  what?: string;
  recommendedActionId?: string;
};

const action = (
  id: string,
  label: string,
  tone: DecisionAction['tone'],
  resolves: DecisionAction['resolves'],
): DecisionAction => ({ id, label, tone, resolves });

/** What moved comes first: it may change the answer to the rest. */
function questionOf(row: Opportunity, now: number): Question | undefined {
  const { id: opportunityId, stage, bidDecision, payload } = row;
  const { date } = opportunityDeadline(row);
  const isOver = isConfirmedPastDeadline(date, now);
  const decide = (decision: 'bid' | 'no_bid', label: string, tone: DecisionAction['tone']) =>
    action(decision, label, tone, { via: 'rfp.setBidDecision', opportunityId, decision });

  // An amendment that the owner has not seen goes before the question of the stage, which comes
  // back once this gives nothing any more.
  const amendment = AMENDMENT_SILENT_STAGES.includes(stage) ? undefined : unseenAmendment(payload);
  if (amendment) {
    const seen = action('acknowledge', 'Got it', 'primary', {
      via: 'rfp.acknowledgeAmendment',
      opportunityId,
    });
    return {
      kind: 'rfp_amendment',
      titled: (title) => `The deadline of ${title} has moved`,
      what: amendment,
      moment: textOf(payload?.__amendedAt),
      actions: [seen],
    };
  }
  if (RFP_BID_STAGES.includes(stage)) {
    const fit = scoreOf(opportunityFit(row));
    // A fit of exactly 75 is enough. This has to agree with the conditions in `readUndecided`,
    // which picks the candidates.
    if (bidDecision !== 'undecided' || isOver || fit === null || fit < RFP_BID_MIN_FIT) return undefined;
    const actions = [decide('bid', 'Pursue', 'primary'), decide('no_bid', 'Pass', 'ghost')];
    return {
      kind: 'rfp_bid_decision',
      titled: (title) => `Bid on ${title}?`,
      recommendedActionId: 'bid',
      actions,
    };
  }
  if (RFP_PROGRESS_STAGES.includes(stage)) {
    const hours = hoursUntil(todoDeadline(date, now), now);
    // Without a known deadline there is nothing to hurry for. Ten days ahead are 240 hours, more
    // than the 168 of the window, so no card yet.
    if (hours === null || hours > RFP_DEADLINE_WINDOW_HOURS) return undefined;
    const titled = (title: string) =>
      isOver ? `Was the bid for ${title} sent?` : `Finish the bid for ${title}`;
    const actions = [decide('no_bid', 'Pass', 'ghost')];
    // Once the deadline is confirmed as past, the key changes. A card that the owner removed
    // before then does not keep the new question away.
    return { kind: 'rfp_deadline', titled, moment: isOver ? 'over' : undefined, actions };
  }
  // Nobody has won before the bids are in.
  if (stage !== 'submitted' || (date && !isOver)) return undefined;
  // Reached for a submitted bid whose deadline is past or unknown; later stages have already left
  // with no question.
  const outcome = (result: 'won' | 'lost', label: string, tone: DecisionAction['tone']) =>
    action(result, label, tone, { via: 'rfp.recordOutcome', opportunityId, outcome: result });
  return {
    kind: 'rfp_outcome',
    titled: (title) => `Did you win ${title}?`,
    actions: [outcome('won', 'Won', 'primary'), outcome('lost', 'Lost', 'ghost')],
  };
}
