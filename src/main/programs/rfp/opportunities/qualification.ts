/** Weighs opportunities against the company's facts, and again whenever one of those changes. */
import { setImmediate as nextTurn } from 'node:timers/promises';
import { and, eq, notInArray, sql } from 'drizzle-orm';
import {
  getDb,
  rfpOpportunities as opportunities,
  rfpRequirements as requirements,
  timestamp,
} from '#main/db/index.ts';
import {
  computeContextCoverage,
  confirmedByCategory,
  onStateChange,
  recordStateImpact,
  type StateChange,
} from '#main/knowledge/index.ts';
import { getProgramFlag } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import { opportunityDeadline, TERMINAL_STAGES } from '#shared/rfp/index.ts';
import {
  composeGroundedFit,
  contractValueComponent,
  productFitComponent,
  runwayComponent,
  setAsideComponent,
} from './groundedFit.ts';
import { requireOpportunity, type OpportunityRow } from './opportunityRows.ts';
import { loadFactMatcher, resolveRequirement } from './requirementMatching.ts';

const log = createLogger('rfp-qualification');

/**
 * Longest run, in milliseconds, that recompute means to hold the thread before it gives other work
 * a turn. The clock is read after an opportunity is done, so a slice can overrun by the one in
 * hand.
 */
const SLICE_MS = 8;

/**
 * Asked anew for each change, so switching the flag takes effect with the next change and needs no
 * restart. resolveQualification does not ask it.
 */
const isOn = (workspaceId: string) => getProgramFlag(workspaceId, 'programs.stateFirstQualification');

/**
 * One snapshot of the facts, read once and then used for a whole pass, so that all opportunities
 * in it are measured against the same company and the matcher is built a single time.
 */
function loadCompany(workspaceId: string) {
  const { items, criticalGaps } = computeContextCoverage(workspaceId);
  // Only what qualification needs is counted: with 5 such categories of which 3 are known, the
  // components get 3 of 5, whatever else the coverage lists.
  const categories = items.filter(({ requiredFor }) => requiredFor.includes('qualification'));
  const confirmed = confirmedByCategory(workspaceId, ['bid_preferences', 'certifications']);
  return {
    knownQualCategories: categories.filter(({ status }) => status === 'known').length,
    totalQualCategories: categories.length,
    criticalGaps,
    policies: (confirmed.get('bid_preferences') ?? []).map(({ name }) => name),
    certifications: confirmed.get('certifications') ?? [],
    matcher: loadFactMatcher(workspaceId),
  };
}
type Company = ReturnType<typeof loadCompany>;

/**
 * Reads and computes but stores nothing, which lets resolveQualification use it for a mere look
 * and recompute hand the result on to persist.
 */
function weigh(opportunity: OpportunityRow, company: Company) {
  const { id, text, mandatory, status, evidenceIds } = requirements;
  const weighed = getDb()
    .select({ id, text, mandatory, status, evidenceIds })
    .from(requirements)
    .where(eq(requirements.opportunityId, opportunity.id))
    .orderBy(requirements.orderIdx)
    .all()
    .map((row) => ({ row, resolution: resolveRequirement(row, company.matcher) }));
  // Requirements that match no fact are not counted by name but stay in the total: of 5 with 2
  // satisfied and 1 partial, the other 2 are unknown.
  const count = (wanted: string) => weighed.filter(({ resolution }) => resolution.derived === wanted).length;
  const counts = {
    assessedRequirements: weighed.length,
    satisfied: count('satisfied'),
    partial: count('partial'),
  };
  // The runway is measured from the present moment, so the score can differ between two calls
  // although neither the facts nor the opportunity changed.
  const components = [
    productFitComponent({ ...company, ...counts }),
    contractValueComponent(opportunity.estimatedValue, company.policies),
    runwayComponent(opportunityDeadline(opportunity).date, Date.now()),
    setAsideComponent(opportunity.setAside, company.certifications),
  ];
  return { fit: composeGroundedFit(components, company.criticalGaps), weighed };
}

/** Nothing for a closed opportunity, nor before anything is known of the company: the stored fit replaces the scan's. */
function persist(opportunity: OpportunityRow, company: Company, { fit, weighed }: ReturnType<typeof weigh>) {
  const { id, stage, groundedFit: fitBefore } = opportunity;
  // A fit that was stored once keeps being updated even if the known categories fall to 0; only a
  // fit that is still null waits for the first one.
  if (TERMINAL_STAGES.includes(stage) || (fitBefore === null && company.knownQualCategories === 0))
    return undefined;
  const now = timestamp();
  // Requirement rows and score are written together, so a failure halfway cannot leave statuses
  // that belong to another score.
  return getDb().transaction((db) => {
    // Prepared once and run for each changed row. The values go in as raw SQL placeholders, past
    // the column's own encoding, which is why evidenceIds is turned into JSON by hand below.
    const write = db
      .update(requirements)
      .set({
        status: sql`${sql.placeholder('status')}`,
        evidenceIds: sql`${sql.placeholder('evidenceIds')}`,
        updatedAt: now,
      })
      .where(eq(requirements.id, sql.placeholder('id')))
      .prepare();
    const requirementChanges = weighed.flatMap(({ row, resolution: { derived, matches } }) => {
      const before = row.evidenceIds ?? [];
      const evidenceIds = [...new Set(matches.map(({ entityId }) => entityId))];
      // The comparison heeds order. If the facts were a,b and are now b,a because b gained
      // authority, the row is written again, though no status change is reported for it.
      if (derived === row.status && before.join() === evidenceIds.join()) return [];
      write.run({ id: row.id, status: derived, evidenceIds: JSON.stringify(evidenceIds) });
      // With the facts that decided it before: one that was retired matches nothing now.
      const entityIds = [...new Set([...evidenceIds, ...before])];
      return derived === row.status ? [] : { text: row.text, from: row.status, to: derived, entityIds };
    });
    // Because of this test groundedFitAt tells when the score last changed, not when it was last
    // computed.
    if (fit.score !== fitBefore)
      db.update(opportunities)
        .set({ groundedFit: fit.score, groundedFitAt: now })
        .where(eq(opportunities.id, id))
        .run();
    return { fitBefore, fitAfter: fit.score, requirementChanges };
  });
}

/** Looking changes nothing: what is stored follows the company's facts, for all opportunities at the same time. */
export function resolveQualification(workspaceId: string, opportunityId: string) {
  const opportunity = requireOpportunity(opportunityId, workspaceId);
  const company = loadCompany(workspaceId);
  const result = weigh(opportunity, company);
  return {
    fit: result.fit,
    requirements: result.weighed.map(({ resolution }) => resolution),
  };
}

async function recompute(
  { workspaceId, entityId, kind }: StateChange,
  company: Company,
  signal: AbortSignal,
) {
  const isOpen = and(
    eq(opportunities.workspaceId, workspaceId),
    notInArray(opportunities.stage, [...TERMINAL_STAGES]),
  );
  // Only the ids are collected in advance. The rows are read one by one in look, since other code
  // can change them between two slices.
  const waiting = getDb().select({ id: opportunities.id }).from(opportunities).where(isOpen).all();
  const affected: object[] = [];
  const look = (opportunityId: string) => {
    const row = getDb().select().from(opportunities).where(eq(opportunities.id, opportunityId)).get();
    const persisted = row && persist(row, company, weigh(row, company));
    if (!row || !persisted) return;
    const { fitBefore: before, fitAfter: after } = persisted;
    // All changes are stored by persist, but the report keeps only those in which the changed
    // entity was or is evidence. Catching up on something older is not credited to this entity.
    const requirementChanges = persisted.requirementChanges
      .filter(({ entityIds }) => entityIds.includes(entityId))
      .map(({ text, from, to }) => ({ text, from, to }));
    // A first fit is no impact by itself: from null to 62 is reported only with a requirement
    // change beside it, from 60 to 62 also without one.
    if (requirementChanges.length > 0 || (before !== null && before !== after))
      affected.push({ opportunityId, title: row.title, fit: { before, after }, requirementChanges });
  };
  while (waiting.length > 0) {
    // Comes before the first slice as well, so the code that announced the change is not held up
    // by the computing.
    await nextTurn();
    // What earlier slices stored stays, but no impact is recorded for a pass that was cut short.
    if (signal.aborted) return;
    const end = performance.now() + SLICE_MS;
    // One transaction for the slice spares a commit per opportunity. Everything inside is
    // synchronous, so no other code on this thread runs while it is open.
    getDb().transaction(() => {
      // The work comes before the test, so a slice gets at least one opportunity done however slow
      // it is. At 3 ms each, a slice takes three: 6 is still under 8, 9 is not.
      do for (const { id } of waiting.splice(0, 1)) look(id);
      while (waiting.length > 0 && performance.now() < end);
    });
  }
  if (affected.length === 0) return;
  recordStateImpact(workspaceId, entityId, { opportunities: affected }, 'rfp');
  log.info({ entityId, kind, affected: affected.length }, 'state change recomputed RFP impact');
}

/** Each change is weighed in its turn, with the facts as it left them, so that none is credited with the next one's effect. */
export function startQualification(): () => void {
  const stopped = new AbortController();
  // Tail of the queue. Each new pass is chained to it, so two passes do not run interleaved.
  let passes: Promise<unknown> = Promise.resolve();
  async function handleStateChange(change: StateChange): Promise<void> {
    if (!isOn(change.workspaceId)) return;
    // Read before queueing and without an await ahead of it. Inside the then below, it would see
    // the facts as they are when the earlier passes have finished, with later changes mixed in.
    const company = loadCompany(change.workspaceId);
    const pass = passes.then(() =>
      stopped.signal.aborted ? undefined : recompute(change, company, stopped.signal),
    );
    // The queue goes on from a promise that cannot reject, so one failed pass does not block the
    // next. The failure itself still reaches the caller through the await of pass.
    passes = Promise.allSettled([pass]);
    await pass;
  }
  const stopListening = onStateChange(handleStateChange);
  // Passes still in the queue end without doing anything, and the running one ends before its next
  // slice.
  return () => {
    stopListening();
    stopped.abort();
  };
}
