/*
 * Turns the evidence behind a digest's messages into words and groups for the screen. The
 * functions are pure: sourcesNamed picks references by id, and the others group them, label a row,
 * explain a row or word the dialog that asks before marking. The chip and the reason both branch
 * on the same evidence class, so a new class has to be considered in both. MarkScope describes a
 * choice of messages without resolving it to ids.
 */
import { countOf } from '#shared/countOf.ts';
import {
  isFactBacked,
  OTHER_SENDERS_LABEL,
  type ClearanceRow,
  type EvidenceClass,
  type ProgramWorkDeliverable,
  type ProgramWorkSourceRef as SourceRef,
} from '#shared/rooms/index.ts';

/** The references that the ids name, in the order of the ids. */
export function sourcesNamed({ sourceRefs }: ProgramWorkDeliverable, ids: readonly string[]): SourceRef[] {
  // If two references share an id, the Map keeps the later one.
  const byId = new Map(sourceRefs.map((ref) => [ref.sourceItemId, ref]));
  // An id without a reference drops out, because flatMap flattens the empty array away.
  return ids.flatMap((id) => byId.get(id) ?? []);
}

export function groupSourcesByActor(refs: readonly SourceRef[]): { actor: string; items: SourceRef[] }[] {
  // Trimming puts 'Ann ' and 'Ann' in one group, and || also sends null and blank names to the
  // shared label.
  return [...Map.groupBy(refs, ({ actor }) => actor?.trim() || OTHER_SENDERS_LABEL)]
    .map(([actor, items]) => ({ actor, items }))
    .toSorted((a, b) => b.items.length - a.items.length || a.actor.localeCompare(b.actor));
}

export function clearanceRowChip(
  { evidenceClass, sourceItemIds }: ClearanceRow,
  refs: readonly SourceRef[],
): { kind: 'fact' | 'judgment'; label: string } {
  if (isFactBacked(evidenceClass)) {
    const first = refs.find(({ sourceItemId }) => sourceItemId === sourceItemIds[0]);
    // Joining no facts gives an empty string, so || is needed here: ?? would leave the chip blank.
    return { kind: 'fact', label: first?.evidence.facts.slice(0, 2).join(' · ') || 'Fact' };
  }
  const label = evidenceClass === 'conflict' ? 'Signals disagree' : 'Agent judgment';
  const confidences = refs.flatMap(({ confidence }) => confidence ?? []);
  // Math.min of nothing is Infinity, hence the length check. With 0.9 and 0.734 the weakest
  // counts, giving 73%.
  const lowest = confidences.length > 0 ? ` · ${Math.round(Math.min(...confidences) * 100)}%` : '';
  return { kind: 'judgment', label: label + lowest };
}

export function clearanceRowReason(evidenceClass: EvidenceClass, refs: readonly SourceRef[]): string {
  // The Set drops facts that several messages share and keeps the order in which they first
  // appear.
  const facts = [...new Set(refs.flatMap(({ evidence }) => evidence.facts))];
  if (evidenceClass === 'fact_answered')
    return facts.includes('You replied') ? 'Your reply is the last message here.' : 'A fact backs this call.';
  if (evidenceClass === 'fact_routine') return facts.join(' · ') || 'A routine-mail fact backs this call.';
  return evidenceClass === 'conflict'
    ? 'Classified routine, but a signal suggests it may need you — ranked first so you can decide.'
    : 'No fact backs this one — the agent’s own read of the message.';
}

export type MarkScope =
  | { kind: 'all' }
  | { kind: 'fact_backed' }
  | { kind: 'row'; sourceItemIds: readonly string[] };

export function clearanceScopeDialogCopy(kind: MarkScope['kind'], count: number) {
  if (kind === 'fact_backed') {
    return {
      title: `Mark ${countOf(count, 'fact-backed message')} read?`,
      description:
        'Removes Gmail’s Unread label from every message below the trust line — each one backed by a fact. Nothing above the line is touched.',
    };
  }
  const which =
    kind === 'row'
      ? 'exactly the messages in this row'
      : 'the messages of this card, except those you keep unread';
  return {
    title: `Mark ${countOf(count, 'message')} read?`,
    description: `Removes Gmail’s Unread label from ${which}. Nothing is archived, deleted, or sent.`,
  };
}
