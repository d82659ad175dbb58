/*
 * Saves a compiled draft as a playbook, with a history row, the session's new state and its
 * events, in one transaction. `commitPromote` first checks that the session is still the one it
 * started from, then that the drafted playbook is fit to be saved, and writes after that. The
 * trigger is not put in force there: the history row carries a note, and `syncPendingTriggers`
 * works through the rows that have it after the commit. Refusals are returned and not thrown, and
 * what was written before one stays written.
 */
import { and, eq, max } from 'drizzle-orm';
import { playbookTriggers } from '#main/contracts/playbookTriggers.ts';
import {
  authoringSessions,
  getDb,
  playbookPromotionHistory as history,
  playbooks,
  timestamp,
} from '#main/db/index.ts';
import {
  MIN_SCHEDULE_INTERVAL_MINUTES,
  minCronIntervalMinutes,
  scheduleFault,
  ScheduleTooFrequentError,
} from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import {
  projectPhysicalPlanToPlaybookSteps,
  redirectResult,
  resolveSelfAddresses,
} from '#main/plans/index.ts';
import { markDraftedWorkflow } from '#main/runtime/index.ts';
import { generateId } from '#shared/ids.ts';
import type { AuthoringSession } from '#shared/schemas/authoringSession.ts';
import { PhysicalPlanSchema, type PhysicalPlan } from '#shared/schemas/physicalPlan.ts';
import type { PromoteReadiness, PromoteResult } from '#shared/schemas/promoteReadiness.ts';
import type { TaskConfig } from '#shared/schemas/taskConfig.ts';
import { isUnattendedTrigger, type TriggerConfig } from '#shared/schemas/triggerConfig.ts';
import { recordInTxAndQueueEmit, writeAndPublish, type Tx } from '../events/eventLog.ts';
import { draftedPlaybook, hasResult, plannedDestination } from '../rehearsal/draftedPlaybook.ts';
import { updateSessionRow } from '../sessions/sessionRows.ts';
import { withSavedChanges } from './editedPlaybook.ts';
import { isLeasedBy, NO_LEASE } from './lease.ts';
import { checkPlaybookShape, severityForShapeIssue } from './playbookShape.ts';

const log = createLogger('authoring-promote');

/** Stands in a promotion's notes until its trigger is in force, so that a crash in between is made up for. */
const SYNC_PENDING = 'trigger sync pending';

export interface PromoteInput {
  authoringSessionId: string;
  workspaceId: string;
  promotedBy: string;
  /**
   * Undefined keeps what the saved playbook has; a new one is then listed.
   */
  listed?: boolean | undefined;
  /**
   * Undefined keeps the program of the saved playbook, or stores null for a new one.
   */
  programId?: string | undefined;
}

interface Promotion {
  session: AuthoringSession;
  /**
   * Compared with the row at commit, so an edit made since then stops the promotion.
   */
  revisionAtStart: number;
  /**
   * Must still hold the lease when the transaction runs.
   */
  leaseOwner: string;
  compiledPlan: PhysicalPlan;
  readinessSnapshot: PromoteReadiness | undefined;
  input: PromoteInput;
}

type Drafted = ReturnType<typeof draftedPlaybook>;
type Refusal = Extract<PromoteResult, { ok: false }>;

export const refuse = (reason: Refusal['reason'], message: string): Refusal => ({
  ok: false,
  reason,
  message,
});

function shapeRefusal({ columns }: Drafted, { steps }: PhysicalPlan): Refusal | undefined {
  // The same issue can weigh differently for a playbook that runs unattended and for one that is
  // merely saved.
  const transition = isUnattendedTrigger(columns.trigger) ? 'schedule' : 'save';
  const saysResult = hasResult(columns, steps);
  const issues = checkPlaybookShape({
    ...columns,
    stepCount: 0,
    compiledStepCount: steps.length,
    params: columns.inputs,
    hasFinalOutputFormat: saysResult,
    hasSampleOutput: Boolean(columns.sampleOutput),
  });
  // A playbook that runs unattended has to say what it produces; for others this counts only when
  // the shape check complains about it.
  const isOutputNeeded =
    transition === 'schedule' || issues.some(({ code }) => code === 'missing-final-output');
  if (isOutputNeeded && !saysResult) {
    return refuse(
      'MISSING_FINAL_OUTPUT',
      'This workflow does not say yet what it produces. Tell the planner what the result should look like and where it should go, then save again.',
    );
  }
  // The first error is enough for a refusal. Issues that weigh less in this transition do not hold
  // up the promotion.
  const error = issues.find(({ code }) => severityForShapeIssue(code, transition) === 'error');
  return error && refuse('PROMOTE_PREPARE_FAILED', error.message);
}

/** A schedule that could not run as the owner expects is saved switched off, and the owner is told why. */
function withScheduleGate({ columns, openQuestions }: Drafted) {
  const { trigger } = columns;
  // Without a trigger, or with one that somebody sets off, there is nothing to gate and no
  // warning.
  if (!trigger || !isUnattendedTrigger(trigger)) return { trigger };
  // The trigger is copied with its schedule intact, so the owner can switch it on later without
  // entering it again.
  const off = (why: string) => ({
    trigger: { ...trigger, enabled: false },
    scheduleWarning: `Saved with its schedule switched off. ${why}`,
  });
  // The reasons are tried in turn and the first one found is the one told: open questions, then a
  // faulty schedule, then one that runs too often.
  if (openQuestions.length > 0) {
    log.warn(
      { params: openQuestions.map(({ name }) => name) },
      'promoting with the schedule disabled — parameters have no value source',
    );
    return off(openQuestions.map(({ question }) => question).join(' '));
  }
  const fault = scheduleFault({ cron: trigger.schedule ?? '', timezone: trigger.timezone });
  if (fault) return off(fault);
  // Comes after the fault check, so that an interval is worked out only for a schedule that passed
  // it.
  const minutes = minCronIntervalMinutes(trigger.schedule ?? '');
  // A schedule exactly at the minimum passes. The error is built for its wording and is not
  // thrown.
  return minutes < MIN_SCHEDULE_INTERVAL_MINUTES
    ? off(new ScheduleTooFrequentError(minutes).message)
    : { trigger };
}

/**
 * Applies when the plan has outcome evidence and the trigger runs it unattended on a schedule.
 * Existing settings are spread last and win: a stored threshold of 5 stays 5, while a retry policy
 * that was not set becomes `retry_once`. Undefined leaves the existing configuration to the
 * caller.
 */
const recurringOutcomeFailurePolicy = (
  plan: PhysicalPlan,
  trigger: TriggerConfig | null,
  existing: TaskConfig | null | undefined,
): TaskConfig | undefined =>
  plan.outcomeEvidence && isUnattendedTrigger(trigger) && trigger?.schedule
    ? { kind: 'playbook', retryPolicy: 'retry_once', failurePauseThreshold: 3, ...existing }
    : undefined;

/** Undefined where the steps would write to somebody else than the owner has chosen. */
function writePlaybook(
  tx: Tx,
  promotion: Promotion,
  drafted: Drafted,
  trigger: TriggerConfig | null,
): string | undefined {
  const { session, compiledPlan, input } = promotion;
  const { existing, columns } = drafted;
  const now = timestamp();
  // A new playbook, or a stored plan that no longer parses, gives undefined; the plan's version
  // then starts at 1 and nothing is carried over.
  const before = PhysicalPlanSchema.safeParse(existing?.planData).data;
  // The plan counts its versions separately from the playbook, whose own number is raised below.
  const planData: PhysicalPlan = {
    ...compiledPlan,
    // The step rows do not say how an edited playbook is run.
    archetype: before?.archetype,
    executionPolicy: before?.executionPolicy,
    version: (before?.version ?? 0) + 1,
    approvedAt: now,
    approvedBy: input.promotedBy,
  };
  const existingSteps = existing?.steps ?? [];
  // `trigger` follows `...columns` so that the gated one replaces the drafted one, which may still
  // be switched on. The approval policy of the session counts only for a new playbook; an existing
  // one keeps its own.
  const fields = {
    ...columns,
    trigger,
    planData,
    steps: projectPhysicalPlanToPlaybookSteps({ physicalPlan: planData, existingSteps }).steps,
    semanticPlanSnapshotJson: session.semanticPlan ?? null,
    taskConfig:
      recurringOutcomeFailurePolicy(planData, trigger, existing?.taskConfig) ?? existing?.taskConfig ?? null,
    approvalPolicy: existing ? existing.approvalPolicy : session.intendedApprovalPolicy,
    listed: input.listed ?? existing?.listed ?? true,
    programId: input.programId ?? existing?.programId ?? null,
    sourceAuthoringSessionId: session.id,
    version: (existing?.version ?? 0) + 1,
    lastModified: now,
  };
  // Gets the planned destination and the one about to be stored. The success criteria of the saved
  // playbook are a fallback: if `fields` brings its own, those win.
  const told = redirectResult(
    { successCriteria: existing?.successCriteria ?? null, ...fields },
    plannedDestination(session),
    fields.outputDestination ?? { kind: 'none' },
    resolveSelfAddresses(session.workspaceId),
  );
  // Leaves before the first write of this function, so the caller can refuse with the playbook
  // unchanged.
  if (!told) return undefined;
  // Has to come before the update or insert below, which store `fields` as it then stands.
  Object.assign(fields, told);
  // Saving an edit keeps the id, so references to the playbook still hold. The workspace and the
  // creation time are written on insert only.
  const id = existing?.id ?? generateId();
  if (existing) tx.update(playbooks).set(fields).where(eq(playbooks.id, id)).run();
  else
    tx.insert(playbooks)
      .values({ ...fields, id, workspaceId: session.workspaceId, createdAt: now })
      .run();
  return id;
}

function writeHistory(tx: Tx, playbookId: string, { session, compiledPlan, input }: Promotion): number {
  const last = max(history.promotionVersion);
  const earlier = tx.select({ last }).from(history).where(eq(history.playbookId, playbookId)).get();
  // `max` gives null when the playbook has no history, so the first promotion is 1; after a last
  // number of 3 the next is 4.
  const promotionVersion = (earlier?.last ?? 0) + 1;
  // The pending note is stored in the same transaction as the playbook, so a saved playbook cannot
  // lack the mark that its trigger still has to be put in force.
  tx.insert(history)
    .values({
      id: generateId(),
      playbookId,
      authoringSessionId: session.id,
      promotionVersion,
      compiledFromHash: compiledPlan.compiledFromHash,
      wesVersion: compiledPlan.wesVersion,
      promotedAt: timestamp(),
      promotedBy: input.promotedBy,
      notes: SYNC_PENDING,
    })
    .run();
  return promotionVersion;
}

/** Told once: whoever saves again has chosen. */
function refuseContested(
  tx: Tx,
  { id, intent }: AuthoringSession,
  contested: Record<string, string>,
): Refusal {
  // Takes the contested values over as the new starting point of the edit, so that the next save
  // no longer finds them in conflict. The refusal must be returned and not thrown: a throw would
  // roll this update back, and the owner would be told the same again.
  updateSessionRow(tx, id, {
    intentJson: { ...intent, editedFrom: { ...intent.editedFrom, ...contested } },
  });
  // Three names read as `a, b, and c`, two as `a and b`.
  const fields = new Intl.ListFormat('en-US').format(Object.keys(contested));
  return refuse(
    'PROMOTE_PREPARE_FAILED',
    `after this edit began, the saved workflow was changed as well (${fields}). Saving again replaces that: copy what you want to keep of it first.`,
  );
}

/** One transaction: there is a whole playbook, or none. A refusal leaves the lease to the caller. */
export function commitPromote(promotion: Promotion): PromoteResult {
  const { revisionAtStart, leaseOwner, compiledPlan, readinessSnapshot } = promotion;
  return writeAndPublish((tx, queue) => {
    // Uses the session with the saved playbook's changes worked in. The steps below go on with
    // this one and not with `promotion.session`.
    const { session, contested } = withSavedChanges(promotion.session);
    // Holds only while the lease is ours and the revision has not moved. It is used twice, for the
    // check below and for the final update.
    const isMine = and(isLeasedBy(session.id, leaseOwner), eq(authoringSessions.revision, revisionAtStart));
    // Comes ahead of all writes: whoever lost the lease, or has an outdated draft, must change
    // nothing.
    if (!tx.select({ id: authoringSessions.id }).from(authoringSessions).where(isMine).get()) {
      return refuse('PROMOTE_PREPARE_FAILED', 'the draft changed while it was being saved; save it again');
    }
    if (Object.keys(contested).length > 0) return refuseContested(tx, session, contested);
    const drafted = draftedPlaybook(session);
    const refusal = shapeRefusal(drafted, compiledPlan);
    if (refusal) return refusal;

    // `warning` is empty or holds `scheduleWarning`, so spreading it adds that field to the event
    // and the result only when there is one.
    const { trigger, ...warning } = withScheduleGate(drafted);
    // The merged session replaces the one in `promotion`; otherwise the playbook would be written
    // from the session without the saved changes.
    const playbookId = writePlaybook(tx, { ...promotion, session }, drafted, trigger);
    if (!playbookId) {
      return refuse(
        'PROMOTE_PREPARE_FAILED',
        'its steps write to somebody else than the result should go to. Tell the planner where it should go, and save again.',
      );
    }
    const { workspaceId, id: authoringSessionId } = session;
    markDraftedWorkflow({ workspaceId, authoringSessionId, playbookId }, compiledPlan.steps);
    const promotionVersion = writeHistory(tx, playbookId, promotion);
    const now = timestamp();
    // Ends the lease together with the change of state. The refusals above return before this
    // point, which is why the caller has to give the lease back after them.
    tx.update(authoringSessions)
      .set({
        state: 'promoted',
        promotedPlaybookId: playbookId,
        promotedAt: now,
        lastActivityAt: now,
        ...NO_LEASE,
      })
      .where(isMine)
      .run();
    recordInTxAndQueueEmit(tx, queue, session.id, 'session_state_changed', {
      prevState: 'promoting',
      nextState: 'promoted',
      reason: 'promote.commit',
    });
    recordInTxAndQueueEmit(tx, queue, session.id, 'promoted', {
      playbookId,
      promotionVersion,
      boundSettings: drafted.boundSettings,
      readinessSnapshot,
      ...warning,
    });
    return { ok: true, playbookId, ...warning };
  });
}

/** Puts the triggers of saved playbooks in force. False when one has to wait for the next start. */
export function syncPendingTriggers(): boolean {
  let isComplete = true;
  const { id, name, trigger, workspaceId } = playbooks;
  // The trigger comes from the playbook row as it is now. A playbook saved twice before a sync
  // shows up twice here, and both passes put the same current trigger in force.
  const pending = getDb()
    .select({ id, name, trigger, workspaceId, promotionId: history.id })
    .from(history)
    .innerJoin(playbooks, eq(id, history.playbookId))
    .where(eq(history.notes, SYNC_PENDING))
    .all();
  for (const playbook of pending) {
    // Caught for each playbook by itself, so that one bad trigger does not keep the rest waiting.
    try {
      playbookTriggers.syncPlaybookTrigger(
        playbook.id,
        playbook.name,
        playbook.trigger,
        playbook.workspaceId,
      );
      // Cleared after the sync and not before: a crash between the two repeats the sync, whereas
      // the other order could lose it. Syncing the same trigger twice must therefore do no harm.
      getDb().update(history).set({ notes: null }).where(eq(history.id, playbook.promotionId)).run();
    } catch (err) {
      log.error({ err, playbookId: playbook.id }, 'trigger sync failed; it is repeated at the next start');
      // The note stays on the row, which is what makes a later call pick it up again.
      isComplete = false;
    }
  }
  // Also true when nothing was pending.
  return isComplete;
}
