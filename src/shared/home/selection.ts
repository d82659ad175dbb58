/** One card that competes for a place on Home. */
export interface HomeCandidate<Value> {
  id: string;
  value: Value;
  /** Cards of one group share its places. */
  groupKey: string;
  groupLabel: string | null;
  groupHref: string | null;
  kind: 'action' | 'briefing' | 'clearance' | 'review' | 'record' | 'other';
  /** The highest comes first. */
  score: number;
  /** Shown whatever the limits say, and before all others. */
  critical: boolean;
  /** Only its writer calls it critical: it always shows, but its score decides where. */
  standsByScore?: boolean;
  /** Gets its place before the others do, wherever it then stands: no number of news may take it. */
  placedFirst?: boolean;
  occurredAt?: string;
  stableOrderKey?: string;
}

export interface HomeSurfaceLimits {
  ordinaryTotal: number;
  ordinaryPerGroup: number;
  /** Shown elsewhere already. */
  ordinaryAlreadySelected?: number;
  ordinaryByGroupAlreadySelected?: ReadonlyMap<string, number>;
}

export const DEFAULT_HOME_SURFACE_LIMITS: HomeSurfaceLimits = { ordinaryTotal: 7, ordinaryPerGroup: 3 };
export const UNBOUNDED_HOME_SURFACE_LIMITS: HomeSurfaceLimits = {
  ordinaryTotal: Infinity,
  ordinaryPerGroup: Infinity,
};

export interface HomeSelection<Value> {
  selected: HomeCandidate<Value>[];
  /** What was left out, by group. */
  overflow: { groupKey: string; groupLabel: string; groupHref: string; count: number }[];
}

const { compare } = new Intl.Collator(undefined, { numeric: true });
const leads = ({ critical, standsByScore }: HomeCandidate<unknown>): number =>
  Number(critical && !standsByScore);
const timeOf = ({ occurredAt }: HomeCandidate<unknown>): number => Date.parse(occurredAt ?? '') || 0;

/** What Home shows, in its order, and how much of each group it left out. */
export function selectHomeSurfaceCandidates<Value>(
  candidates: readonly HomeCandidate<Value>[],
  limits: HomeSurfaceLimits = DEFAULT_HOME_SURFACE_LIMITS,
): HomeSelection<Value> {
  const ordered = candidates
    .filter(({ kind }) => kind !== 'clearance')
    .toSorted(
      (one, other) =>
        leads(other) - leads(one) ||
        other.score - one.score ||
        timeOf(other) - timeOf(one) ||
        compare(one.stableOrderKey ?? one.id, other.stableOrderKey ?? other.id),
    );

  let total = limits.ordinaryAlreadySelected ?? 0;
  const byGroup = new Map(limits.ordinaryByGroupAlreadySelected);
  const briefed = new Set<string>();
  const selected = new Set<HomeCandidate<Value>>();
  const overflow = new Map<string, HomeSelection<Value>['overflow'][number]>();

  const inTurn = ordered.toSorted(
    (one, other) => Number(other.placedFirst ?? 0) - Number(one.placedFirst ?? 0),
  );
  for (const candidate of inTurn) {
    const { groupKey, groupLabel, groupHref, kind, critical } = candidate;
    const ofGroup = byGroup.get(groupKey) ?? 0;
    const hasPlace = critical || (total < limits.ordinaryTotal && ofGroup < limits.ordinaryPerGroup);
    if (hasPlace && !(kind === 'briefing' && briefed.has(groupKey))) {
      selected.add(candidate);
      if (kind === 'briefing') briefed.add(groupKey);
      if (critical) continue;
      total++;
      byGroup.set(groupKey, ofGroup + 1);
    } else if (groupLabel && groupHref) {
      const count = (overflow.get(groupKey)?.count ?? 0) + 1;
      overflow.set(groupKey, { groupKey, groupLabel, groupHref, count });
    }
  }
  return {
    selected: ordered.filter((candidate) => selected.has(candidate)),
    overflow: [...overflow.values()].toSorted(
      (one, other) => other.count - one.count || compare(one.groupLabel, other.groupLabel),
    ),
  };
}
