/** One missing fact each, with the evidence that it is missed. */
import { and, eq } from 'drizzle-orm';
import { getDb, knowledgeGaps, timestamp } from '#main/db/index.ts';
import { generateId } from '#shared/ids.ts';
import type { GapCandidate } from './distillAnswer.ts';
import { signalsOfGap, type GapSignal } from './signals.ts';

export type KnowledgeGap = typeof knowledgeGaps.$inferSelect;

/** The run went on without the fact, or came to nothing. */
const BLOCKING_KINDS: ReadonlySet<GapSignal['kind']> = new Set([
  'ask_unattended',
  'ask_unanswered',
  'run_no_output',
]);

export const listGaps = (workspaceId: string, status: KnowledgeGap['status']): KnowledgeGap[] =>
  getDb()
    .select()
    .from(knowledgeGaps)
    .where(and(eq(knowledgeGaps.workspaceId, workspaceId), eq(knowledgeGaps.status, status)))
    .all();

/**
 * Does not set updatedAt by itself. A caller passes it when the change should make the card count
 * as outdated.
 */
export function updateGap(id: string, changes: Partial<KnowledgeGap>): void {
  getDb().update(knowledgeGaps).set(changes).where(eq(knowledgeGaps.id, id)).run();
}

/** The runs whose trouble an open question already explains. */
export const openGapRunIds = (workspaceId: string): Set<string> =>
  new Set(listGaps(workspaceId, 'open').flatMap(({ evidenceRunIds }) => evidenceRunIds));

/** Null when the question has been answered or dismissed. */
export function upsertGap(
  workspaceId: string,
  { signals, ...candidate }: GapCandidate,
  agentNames: ReadonlyMap<string, string>,
): { id: string; isNew: boolean } | null {
  // Looks for the key in any status, so that an answered or dismissed gap is found and not made a
  // second time.
  const isOfKey = and(
    eq(knowledgeGaps.workspaceId, workspaceId),
    eq(knowledgeGaps.factKey, candidate.factKey),
  );
  const known = getDb().select().from(knowledgeGaps).where(isOfKey).get();
  if (known && known.status !== 'open') return null;

  // Signals without a run and kinds that do not block add to the evidence but not to the blocked
  // runs.
  const blocked = signals.flatMap(({ kind, runId }) => (runId && BLOCKING_KINDS.has(kind) ? runId : []));
  // A run counts once, however many signals or passes name it: runs a and b on record plus b and c
  // now make three.
  const evidenceRunIds = [...new Set([...(known?.evidenceRunIds ?? []), ...blocked])];
  const now = timestamp();
  // The sentence is built anew from the signals already linked to the gap and the new ones. The
  // caller must link the new ones only afterwards, or they would be counted twice in it. An
  // earlier proposed value survives when the candidate has none.
  const evidence = {
    why: describeEvidence([...(known ? signalsOfGap(workspaceId, known.id) : []), ...signals], agentNames),
    evidenceCount: (known?.evidenceCount ?? 0) + signals.length,
    blockedRuns: evidenceRunIds.length,
    evidenceRunIds,
    proposedValue: candidate.proposedValue ?? known?.proposedValue ?? null,
    lastSeenAt: now,
    updatedAt: now,
  };
  const id = known?.id ?? generateId();
  // An open gap keeps its question, label and options, and just its evidence changes. The owner's
  // question therefore does not change its wording from pass to pass.
  if (known) updateGap(id, evidence);
  else {
    getDb()
      .insert(knowledgeGaps)
      .values({ ...candidate, ...evidence, id, workspaceId, createdAt: now })
      .run();
  }
  return { id, isNew: !known };
}

/**
 * The index is one less than the count: 1 gives "once", 2 "twice", and 3 finds nothing and becomes
 * "3 times".
 */
const times = (count: number): string => ['once', 'twice'][count - 1] ?? `${count} times`;

/** Why the owner is asked, in one sentence. */
export function describeEvidence(
  signals: readonly Pick<GapSignal, 'kind' | 'agentId'>[],
  agentNames: ReadonlyMap<string, string>,
): string {
  const count = (...kinds: GapSignal['kind'][]) => signals.filter(({ kind }) => kinds.includes(kind)).length;
  // Agents without a known name are passed over, and a name counts once. If none is left, the
  // general wording stands in.
  const [first = 'Your agents', ...others] = new Set(
    signals.flatMap(({ agentId }) => agentNames.get(agentId ?? '') || []),
  );
  // With three names, the first is given and the others are counted: "Ada and 2 other agents".
  const who =
    others.length === 0
      ? first
      : `${first} and ${others.length} other ${others.length === 1 ? 'agent' : 'agents'}`;
  const unanswered = count('ask_unattended', 'ask_unanswered');
  const [answered, empty, misses] = [count('ask_answered'), count('run_no_output'), count('retrieval_empty')];
  // Clauses without a matching signal are false and get filtered out. Two unanswered asks by Ada
  // and one empty search become "Ada asked twice and went ahead without an answer; searches came
  // up empty once."
  const sentence = [
    unanswered > 0 && `${who} asked ${times(unanswered)} and went ahead without an answer`,
    answered > 0 && `you answered it ${times(answered)} in a chat, but it was never saved`,
    empty > 0 && `${empty === 1 ? 'a run' : `${empty} runs`} finished with nothing to show`,
    misses > 0 && `searches came up empty ${times(misses)}`,
    count('placeholder_doc') > 0 && 'a context file still has template text',
  ]
    .filter(Boolean)
    .join('; ');
  return sentence ? `${sentence.charAt(0).toUpperCase()}${sentence.slice(1)}.` : 'Your agents needed this.';
}
