/*
 * Stores what the planner and the compiler produce for a session: plan, compile result,
 * requirements, draft plan and stage gate. Input with a schema here is parsed before the
 * transaction opens, and the row and its event are then written together. A new semantic plan
 * raises the revision, whereas requirements and compile results leave it alone. Several functions
 * pass an `outer` queue on to `writeAndPublish`, for callers that bring one of their own.
 */
import { createHash } from 'node:crypto';
import { and, eq } from 'drizzle-orm';
import { authoringSessions } from '#main/db/index.ts';
import { ServiceError } from '#main/lib/index.ts';
import { stableJson } from '#shared/canonicalJson.ts';
import type { AuthoringRequirements } from '#shared/schemas/authoringRequirements.ts';
import {
  AUTHORING_PLAYBOOK_DISPLAY_TITLE_MAX_LEN,
  type AuthoringSession,
  type StageGate,
} from '#shared/schemas/authoringSession.ts';
import { DraftPlanSchema, type DraftPlan } from '#shared/schemas/draftPlan.ts';
import { inferShortPlaybookTitle } from '#shared/schemas/playbookTitle.ts';
import { irRequirementsToSession } from '#shared/schemas/requirementMapping.ts';
import {
  SemanticCompileResultSchema,
  type SemanticCompileResult,
} from '#shared/schemas/semanticCompileResult.ts';
import { SemanticPlanSchema, type SemanticPlan } from '#shared/schemas/semanticPlan.ts';
import { recordInTxAndQueueEmit, writeAndPublish, type EmitQueue } from '../events/eventLog.ts';
import { assertOpen, raiseRevision } from '../steps/stepRows.ts';
import { dropDraftTrigger, storeRequirements } from './ownerEdits.ts';
import { getById, sessionNotFound, updateSessionRow } from './sessionRows.ts';

export const PLAN_CHANGED_MESSAGE =
  'The plan changed while you were editing. Your changes have been kept. Close and reopen this editor to review the current plan.';

/** An edit by the owner: what they saw, and what they changed. */
export interface PlanEdit {
  expectedRevision: number;
  expectedPlanFingerprint: string;
  /** Ids of operations. */
  affected: readonly string[];
  /** By operation, the names of the changed members. */
  fields: Readonly<Record<string, readonly string[]>>;
}

/**
 * `stableJson` gives a form that does not depend on the order of keys, so equal plans yield the
 * same digest even after a round trip through storage.
 */
export const semanticPlanFingerprint = (plan: SemanticPlan): string =>
  createHash('sha256').update(stableJson(plan)).digest('hex');

/** The plan as it is stored after the edit: the compiler honours what is marked as the owner's. */
export function withEditedFields(
  plan: SemanticPlan,
  { affected, fields }: Pick<PlanEdit, 'affected' | 'fields'>,
): SemanticPlan {
  const operations = plan.operations.map((operation) => {
    const { id, userEditedFields = [] } = operation;
    // `Object.hasOwn` keeps an operation whose id is, say, `constructor` from picking up an
    // inherited member of `fields`. An id must be in both `affected` and `fields` to be marked.
    const edited = affected.includes(id) && Object.hasOwn(fields, id) ? fields[id] : undefined;
    return edited?.length
      ? { ...operation, userEditedFields: [...new Set([...userEditedFields, ...edited])] }
      : operation;
  });
  return { ...plan, operations };
}

/** A workflow bears the name of its plan, unless the owner has given it one. */
function namedAfter({ title }: SemanticPlan, session: AuthoringSession) {
  const { intent, semanticPlan: former, playbookDraft: draft } = session;
  const { playbookDisplayTitle: name } = intent;
  // A name is the owner's if it is neither the former plan's title nor inferred from the goal.
  // With the former title "Find bids", the name "Find bids" gives way to a new title, while
  // "Weekly bids" stays.
  const isOwn = name && name !== former?.title && name !== inferShortPlaybookTitle(intent.raw);
  const playbookDisplayTitle = title.trim().slice(0, AUTHORING_PLAYBOOK_DISPLAY_TITLE_MAX_LEN);
  if (isOwn || !playbookDisplayTitle) return {};
  // The draft is renamed along with the session only if it bore the same name, so a name given to
  // the draft separately is kept.
  return {
    intentJson: { ...intent, playbookDisplayTitle },
    ...(draft?.name === name && { playbookDraftJson: { ...draft, name: playbookDisplayTitle } }),
  };
}

/** Raises the revision, so that a test or a rehearsal of the earlier plan no longer counts. */
export function setSemanticPlan(
  id: string,
  given: SemanticPlan,
  edit?: PlanEdit,
  outer?: EmitQueue,
): SemanticPlan {
  // The marks are added before parsing, so the stored plan has been validated with them.
  const plan = SemanticPlanSchema.parse(edit ? withEditedFields(given, edit) : given);
  writeAndPublish((tx, queue) => {
    const session = getById(id);
    if (edit) {
      const { revision, semanticPlan } = session;
      // Without a stored plan this is undefined, which equals no expected fingerprint, so an edit
      // is then refused as a conflict.
      const fingerprint = semanticPlan && semanticPlanFingerprint(semanticPlan);
      if (revision !== edit.expectedRevision || fingerprint !== edit.expectedPlanFingerprint) {
        throw new ServiceError('CONFLICT', PLAN_CHANGED_MESSAGE);
      }
    }
    // `namedAfter` needs the former plan's title, so it works on the session read before this
    // update replaces the plan.
    updateSessionRow(tx, id, { semanticPlanJson: plan, ...namedAfter(plan, session) });
    // Throws if the session is no longer open, which also undoes the update above.
    assertOpen(tx, id);
    recordInTxAndQueueEmit(tx, queue, id, 'semantic_plan_changed', { revision: raiseRevision(tx, id) });
  }, outer);
  return plan;
}

export function setSemanticCompileResult(id: string, given: SemanticCompileResult, outer?: EmitQueue): void {
  const result = SemanticCompileResultSchema.parse(given);
  const { status, errors, questions } = result;
  writeAndPublish((tx, queue) => {
    updateSessionRow(tx, id, { semanticCompileResultJson: result });
    // A result that needs input is reported with `ok` false even if `errors` is empty, since `ok`
    // holds for the status `compiled` alone.
    const summary = { ok: status === 'compiled', errors, advisories: [], outdated: false };
    recordInTxAndQueueEmit(tx, queue, id, 'compile_complete', summary);
    if (questions.length > 0) {
      recordInTxAndQueueEmit(tx, queue, id, 'compile_question_raised', { questionCount: questions.length });
    }
  }, outer);
}

export function setRequirementsFromIR(id: string, given: AuthoringRequirements, outer?: EmitQueue): void {
  const requirements = irRequirementsToSession(given);
  writeAndPublish((tx, queue) => {
    const before = getById(id).requirements;
    // The draft's trigger goes only if the cadence really changes. If the planner repeats Monday
    // after the draft was set to Tuesday, Tuesday stays. Without earlier requirements there is
    // nothing to compare and the trigger is kept.
    if (before && stableJson(before.cadence) !== stableJson(requirements.cadence)) dropDraftTrigger(tx, id);
    storeRequirements(tx, queue, id, requirements);
  }, outer);
}

/** The others no longer hold. */
export function keepConstraints(id: string, kept: readonly string[]): void {
  const { requirements } = getById(id);
  if (!requirements) return;
  const { semanticContext: context } = requirements;
  const constraints = requirements.constraints.filter((rule) => kept.includes(rule));
  // The constraints are held twice, in the requirements and in their semantic context, so both
  // copies get the same filtered list.
  const semanticContext = context && { ...context, constraints };
  writeAndPublish((tx, queue) =>
    storeRequirements(tx, queue, id, { ...requirements, constraints, semanticContext }),
  );
}

/**
 * Replaces the draft plan and announces it with its whole content. The revision is not raised
 * here.
 */
export function setDraftPlan(id: string, given: DraftPlan): void {
  const draftPlan = DraftPlanSchema.parse(given);
  writeAndPublish((tx, queue) => {
    updateSessionRow(tx, id, { draftPlanJson: draftPlan });
    recordInTxAndQueueEmit(tx, queue, id, 'draft_plan_changed', { draftPlan });
  });
}

/**
 * Returns whether a row matched. With `onlyFrom` the gate changes only if that gate is still
 * pending; without it, `and` ignores the undefined condition and the id alone decides.
 */
function writeStageGate(
  id: string,
  gate: StageGate | null,
  onlyFrom?: StageGate,
  outer?: EmitQueue,
): boolean {
  return writeAndPublish((tx, queue) => {
    const { changes } = tx
      .update(authoringSessions)
      .set({ pendingStageGate: gate })
      .where(and(eq(authoringSessions.id, id), onlyFrom && eq(authoringSessions.pendingStageGate, onlyFrom)))
      .run();
    if (changes > 0) recordInTxAndQueueEmit(tx, queue, id, 'stage_gate_changed', { gate });
    return changes > 0;
  }, outer);
}

export function setPendingStageGate(id: string, gate: StageGate | null, outer?: EmitQueue): void {
  // No expected gate is given, so a write without effect can only mean that the session does not
  // exist.
  if (!writeStageGate(id, gate, undefined, outer)) throw sessionNotFound(id);
}

/** A late confirmation of the draft must not clear the gate that follows it. */
export function clearPendingStageGateIf(id: string, expected: StageGate): void {
  // The result is ignored on purpose: finding another gate pending is an ordinary outcome here and
  // no error.
  writeStageGate(id, null, expected);
}
