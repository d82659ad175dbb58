import { feedItemBand, type DecisionCard } from '../feed/index.ts';
import { textOf } from '../isRecord.ts';
import { getPackRecordType } from '../packs/records/recordTypes.ts';
import { decisionHomeCandidate } from './decisionScore.ts';
import type { HomeFeedItem } from './feedItem.ts';
import { newestReportsFirst } from './newestReportsFirst.ts';
import {
  DEFAULT_HOME_SURFACE_LIMITS,
  selectHomeSurfaceCandidates,
  UNBOUNDED_HOME_SURFACE_LIMITS,
  type HomeCandidate,
  type HomeSelection,
  type HomeSurfaceLimits,
} from './selection.ts';

/** What Home shows in one order. */
export type HomeEntry = { type: 'decision'; card: DecisionCard } | { type: 'feed'; item: HomeFeedItem };

/** A room as Home names and opens it. */
export interface HomeProgram {
  id: string;
  name: string;
  route: string;
  /** The packs whose records the room shows. */
  contributingPackIds: readonly string[];
}

/** Puts the parts of each program's review in its place. One that shows nothing on Home disappears. */
export const expandProgramWorkItems = (items: readonly HomeFeedItem[]): HomeFeedItem[] =>
  items.flatMap((item) => {
    if (!item.programWork || item.programWorkProjection) return item;
    return item.programWork.map((projection) => ({
      ...item,
      id: `${item.id}::${projection.canonicalCardId}`,
      headline: projection.title,
      teaser: projection.summary,
      importance: projection.homeScore,
      effectiveScore: projection.homeScore,
      band: feedItemBand(projection.homeScore),
      runSiblingCount: item.programWork?.length ?? 0,
      programWorkProjection: projection,
    }));
  });

export function homeFeedItemProgramId(item: HomeFeedItem, programs: readonly HomeProgram[]): string | null {
  if (item.programWorkProjection) return item.programWorkProjection.programId;
  if (item.recordType === 'room_result') return textOf(item.payload?.programId) ?? null;
  const packIds = getPackRecordType(item.recordType ?? '')?.contributingPackIds ?? [];
  return (
    programs.find((program) => program.contributingPackIds.some((id) => packIds.includes(id)))?.id ?? null
  );
}

/** For how long what a run calls critical presses more than all that waits already. */
export const ALARM_MS = 24 * 3_600_000;

/** An accident cannot wait behind questions of last week. What was judged to be less goes by that. */
const isAlarmOfToday = ({ severity, effectiveScore, createdAt }: HomeFeedItem): boolean =>
  severity === 'critical' &&
  feedItemBand(effectiveScore) === 'needs_you' &&
  Date.now() - Date.parse(createdAt) < ALARM_MS;

export function homeFeedCandidate(
  item: HomeFeedItem,
  programs: readonly HomeProgram[],
): HomeCandidate<HomeEntry> {
  const { id, recordType, playbookId, createdAt: occurredAt, programWorkProjection: projection } = item;
  const programId = homeFeedItemProgramId(item, programs);
  const program = programs.find((known) => known.id === programId);
  const common = {
    id,
    value: { type: 'feed' as const, item },
    groupHref: program?.route ?? (programId ? `/programs/${encodeURIComponent(programId)}` : null),
    occurredAt,
  };
  if (projection) {
    return {
      ...common,
      groupKey: `program:${projection.programId}`,
      groupLabel: program?.name ?? projection.sourceLabel,
      kind: projection.kind,
      score: projection.homeScore,
      critical: projection.critical,
      // Keeps the parts of one review in their order.
      stableOrderKey: `${projection.workSessionId}:${String(projection.sourceRank).padStart(6, '0')}`,
    };
  }
  return {
    ...common,
    groupKey: programId
      ? `program:${programId}`
      : recordType === 'knowledge_gap'
        ? 'workspace:knowledge'
        : playbookId
          ? `playbook:${playbookId}`
          : `item:${id}`,
    groupLabel: program?.name ?? null,
    kind: recordType ? 'record' : 'other',
    score: item.effectiveScore,
    critical: item.severity === 'critical',
    // Else what a run once reported could push down the approvals that other work waits for.
    standsByScore: !isAlarmOfToday(item),
  };
}

/** What a card is about, where a card of the other kind may be about the same. */
export function homeEntrySubject(entry: HomeEntry): string | null {
  if (entry.type === 'decision') return entry.card.subjectKey ?? null;
  const { recordType, dedupKey, programWorkProjection } = entry.item;
  if (programWorkProjection || recordType === 'program_work_session') return null;
  return recordType && dedupKey ? `${recordType}:${dedupKey}` : null;
}

/** Of equals the first stays, which is what the owner can decide. */
const beats = (one: HomeCandidate<HomeEntry>, other: HomeCandidate<HomeEntry>): boolean =>
  one.critical === other.critical ? one.score > other.score : one.critical;

/** Keeps one candidate for each subject, and the order. */
export function dedupeHomeSubjects(
  candidates: readonly HomeCandidate<HomeEntry>[],
): HomeCandidate<HomeEntry>[] {
  const winners = new Map<string, HomeCandidate<HomeEntry>>();
  for (const candidate of candidates) {
    const subject = homeEntrySubject(candidate.value);
    const winner = subject && winners.get(subject);
    if (subject && (!winner || beats(candidate, winner))) winners.set(subject, candidate);
  }
  return candidates.filter((candidate) => {
    const subject = homeEntrySubject(candidate.value);
    return !subject || winners.get(subject) === candidate;
  });
}

/** Of a workflow that calls each report critical, only the newest is an alarm: the others are its past. */
function onlyNewestAlarms(candidates: readonly HomeCandidate<HomeEntry>[]): HomeCandidate<HomeEntry>[] {
  const newest = new Map<string, string>();
  for (const { critical, standsByScore, groupKey, occurredAt = '' } of candidates) {
    if (critical && standsByScore && occurredAt > (newest.get(groupKey) ?? ''))
      newest.set(groupKey, occurredAt);
  }
  return candidates.map((candidate) => {
    const { critical, standsByScore, groupKey, occurredAt = '' } = candidate;
    const isPast = critical && standsByScore && occurredAt < (newest.get(groupKey) ?? '');
    return isPast ? { ...candidate, critical: false } : candidate;
  });
}

interface ComposeOptions {
  programs: readonly HomeProgram[];
  limits?: HomeSurfaceLimits;
  /** Few enough to take in at a glance. */
  budgeted?: boolean;
}

/** What waits for the owner and what the feed holds, in one order. `feedItems` are expanded already. */
export function composeHomeSurface(
  decisionCards: readonly DecisionCard[],
  feedItems: readonly HomeFeedItem[],
  { programs, limits, budgeted = false }: ComposeOptions,
): HomeSelection<HomeEntry> {
  const candidates = dedupeHomeSubjects([
    ...decisionCards.map((card) => decisionHomeCandidate(card, programs)),
    ...newestReportsFirst(onlyNewestAlarms(feedItems.map((item) => homeFeedCandidate(item, programs)))),
  ]);
  return selectHomeSurfaceCandidates(
    candidates,
    limits ?? (budgeted ? DEFAULT_HOME_SURFACE_LIMITS : UNBOUNDED_HOME_SURFACE_LIMITS),
  );
}
