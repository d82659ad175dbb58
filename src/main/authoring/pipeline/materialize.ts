/*
 * Reconciles a session's step rows with a newly compiled physical plan inside one write. Each
 * planned step is matched to a row by id and is inserted, kept or replaced; rows left unmatched
 * are moved behind the plan and mostly demoted. Changes then cascade to the steps downstream, and
 * both plans are saved on the session. The caller gets the ids by outcome, or `stale` with nothing
 * written.
 */
import { stableJson } from '#shared/canonicalJson.ts';
import type { LogicalPlan } from '#shared/schemas/logicalPlan.ts';
import type { PhysicalPlan } from '#shared/schemas/physicalPlan.ts';
import { PhysicalStepSchema, type PhysicalStep } from '#shared/schemas/physicalStep.ts';
import { writeAndPublish, type EmitQueue } from '../events/eventLog.ts';
import { updateSessionRow } from '../sessions/sessionRows.ts';
import { cascadeDownstreamOfOp, replaceSnapshot } from '../steps/stepEdits.ts';
import {
  assertOpen,
  insertStepRow,
  readStepRows,
  recordStepEvent,
  updateStepRow,
  type StepRow,
} from '../steps/stepRows.ts';
import { behavioralFingerprint } from '../subgraph/stepIdentity.ts';

interface Materialization {
  sessionId: string;
  physicalPlan: PhysicalPlan;
  logicalPlan: LogicalPlan;
  /**
   * The session revision the compile was based on. If it has moved on since, the plan is out of
   * date and no row is touched.
   */
  expectedRevisionAtStart: number;
  /** The steps of the compile before. Where the compiler says the same again, the owner's edit of a row stays. */
  previousSteps?: readonly PhysicalStep[] | undefined;
  queue?: EmitQueue | undefined;
}

interface Materialized {
  stale: boolean;
  inserted: string[];
  /** Those that have to be tested again. */
  updated: string[];
  demoted: string[];
}

/**
 * Two steps with equal strings can share a test result. Absent input sources count as an empty
 * list, so the two forms do not differ.
 */
function whatATestProves(step: PhysicalStep): string {
  const { goal, connectionId, inputSources = [], definitionRef } = step;
  return stableJson({ ...behavioralFingerprint(step), goal, connectionId, inputSources, definitionRef });
}

/**
 * A snapshot that is missing or does not parse matches nothing, so its step is treated as changed.
 */
function behavesAlike(known: unknown, step: PhysicalStep): boolean {
  const { data } = PhysicalStepSchema.safeParse(known);
  return data !== undefined && whatATestProves(data) === whatATestProves(step);
}

/** Brings the step rows in line with a compiled plan. A step that behaves as before keeps its test. */
export function materializeSemanticPhysicalPlan({
  sessionId,
  physicalPlan,
  logicalPlan,
  expectedRevisionAtStart,
  previousSteps = [],
  queue: outer,
}: Materialization): Materialized {
  return writeAndPublish((tx, queue) => {
    const stale = assertOpen(tx, sessionId).revision !== expectedRevisionAtStart;
    const done: Materialized = { stale, inserted: [], updated: [], demoted: [] };
    if (stale) return done;

    const announce = (row: StepRow, nextState: StepRow['state'], what: string) =>
      recordStepEvent(tx, queue, row, {
        nextState,
        cascadeReason: 'semantic_compile',
        reason: `step ${row.stepId} ${what}`,
      });
    // Starts with every row of the session. Each planned step takes its own out, and what remains
    // at the end is not in the plan.
    const unplanned = new Map(readStepRows(tx, sessionId).map((row) => [row.stepId, row]));
    const previous = new Map(previousSteps.map((step) => [step.id, step]));

    physicalPlan.steps.forEach((step, ordinal) => {
      const row = unplanned.get(step.id);
      unplanned.delete(step.id);
      if (!row) {
        const added = insertStepRow(tx, sessionId, step, { proposedBy: 'planner_agent', ordinal });
        announce(added, 'proposed', 'added to the plan');
        done.inserted.push(step.id);
        return;
      }
      // A demoted row that returns to the plan takes the last branch even if it is unchanged, and
      // so is listed as updated.
      const isLive = row.state !== 'demoted';
      if (isLive && behavesAlike(row.physicalStepSnapshotJson, step)) {
        // The state stays, but the snapshot is still written, since the step may differ in parts
        // that the comparison leaves out.
        updateStepRow(tx, row, { ordinal, physicalStepSnapshotJson: step });
      } else if (isLive && row.userEdited && behavesAlike(previous.get(step.id), step)) {
        // Say the compiler gave A and the owner made it B. If it gives A again, only the position
        // is written and B stays; if it now gives C, the branch below replaces B.
        updateStepRow(tx, row, { ordinal });
      } else {
        updateStepRow(tx, row, { ordinal });
        announce(row, replaceSnapshot(tx, row, step), 'changed with the plan');
        done.updated.push(step.id);
      }
    });

    // A step that the owner added by hand was never in the plan, and so cannot have left it.
    [...unplanned.values()].forEach((row, at) => {
      // Leftover rows are numbered after the plan: with three planned steps they get 3, 4 and so
      // on, so no ordinal is shared with a planned step.
      updateStepRow(tx, row, { ordinal: physicalPlan.steps.length + at });
      if (row.state === 'demoted' || (row.proposedBy === 'user_edit' && row.userEdited)) return;
      updateStepRow(tx, row, { state: 'demoted', blockingErrorIdsJson: [] });
      announce(row, 'demoted', 'left the plan');
      done.demoted.push(row.stepId);
    });
    // Runs after every row has been written, so the cascade meets the new plan and not a
    // half-updated one. Inserted steps start none.
    for (const stepId of [...done.updated, ...done.demoted]) cascadeDownstreamOfOp(sessionId, stepId, queue);
    updateSessionRow(tx, sessionId, { physicalPlanSnapshotJson: physicalPlan, logicalPlanJson: logicalPlan });
    return done;
  }, outer);
}
