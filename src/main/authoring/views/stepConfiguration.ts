/*
 * Lets a user view and edit the settings of one operation in the semantic plan. Viewing and saving
 * build the same configuration from a freshly read draft, so a save is held to the fields and the
 * read-only rules that the form was built with. A save first compares revision and fingerprint,
 * then checks the patch, writes the revised plan, compiles it and cascades to later steps if more
 * than the name changed. The compile runs after the plan is stored, so an edit can be saved even
 * though it does not compile.
 */
import { ServiceError } from '#main/lib/index.ts';
import { buildAvailableToolCatalog } from '#main/plans/index.ts';
import { stableJson } from '#shared/canonicalJson.ts';
import type { AuthoringStepStateRecord } from '#shared/schemas/authoringStepState.ts';
import type { PhysicalStep } from '#shared/schemas/physicalStep.ts';
import { OnEmptyBehaviorSchema } from '#shared/schemas/planVocabulary.ts';
import { compilerRequirementsOf } from '#shared/schemas/requirementMapping.ts';
import type { SemanticOperation } from '#shared/schemas/semanticPlan.ts';
import {
  withoutBlankLines,
  type ConfigurationField,
  type StepConfiguration,
  type StepConfigurationPatch,
  type StepConfigurationResult,
} from '#shared/schemas/stepConfiguration.ts';
import { runSemanticCompileAndMaterialize } from '../pipeline/semanticCompile.ts';
import { semanticPlanFingerprint, setSemanticPlan } from '../sessions/plannerWrites.ts';
import { getById } from '../sessions/sessionRows.ts';
import { cascadeDownstreamOfOp } from '../steps/stepEdits.ts';
import { hashOutput } from '../stepTests/outputs.ts';
import { readEditedDraft, type EditedDraft } from './editedDraft.ts';
import {
  assertLiteral,
  assertToolArgsChange,
  describeLiteralFields,
  patchedToolArgs,
  valueAt,
} from './toolLiterals.ts';

const STEP_CHANGED_MESSAGE =
  'The draft changed while you were editing. Your changes have been kept. Reload this step to review its current configuration.';

/**
 * Each key is also the name of a member of the operation: the same key reads the current value for
 * the form and writes the patched one back.
 */
const OPERATION_FIELDS: readonly ConfigurationField[] = [
  { key: 'title', label: 'Step name', type: 'string', required: true },
  { key: 'query', label: 'Search query', type: 'string', required: false },
  { key: 'goal', label: 'Goal / instructions', type: 'string', required: true, multiline: true },
  { key: 'completionGuidance', label: 'Success guidance', type: 'string_list', required: false },
  {
    key: 'onEmpty',
    label: 'If it finds nothing',
    type: 'enum',
    required: true,
    options: OnEmptyBehaviorSchema.options,
  },
];

/** The search phrase is edited through the operation's own query. */
const QUERY_KEYS: ReadonlySet<string> = new Set(['query', 'q', 'search', 'keywords']);

/**
 * Hashes the whole operation, so a change to a member that the form does not show also makes an
 * open form outdated.
 */
const semanticOperationFingerprint = (operation: SemanticOperation): string => hashOutput(operation);

/**
 * The first reason that applies is the one shown, and undefined means that the step can be edited.
 */
function readOnlyReason(
  { session, isClosed, isBusy, askedStepId }: EditedDraft,
  operation: SemanticOperation | undefined,
  row: AuthoringStepStateRecord | undefined,
): string | undefined {
  if (!operation || session.authoringMode !== 'semantic_ir') {
    return 'This generated or legacy step is configured through the Plan or conversation.';
  }
  if (!session.requirements)
    return 'Tavrin needs to finish the task requirements before configuration can be saved.';
  if (row?.userEdited)
    return 'This step has protected manual changes. Ask Tavrin to help review its configuration.';
  if (isClosed) return 'Edit the saved task as a draft to change its configuration.';
  // A busy draft locks its steps except the one that askedStepId names.
  return isBusy && askedStepId !== operation.id
    ? 'Finish or cancel the active test before editing.'
    : undefined;
}

const literalFieldsOf = ({ toolName }: PhysicalStep): ConfigurationField[] =>
  describeLiteralFields(toolName && buildAvailableToolCatalog().availableTools.get(toolName)?.inputSchema);

/**
 * Offers only arguments that are literals of this step. A wired argument gets its value from
 * another step, and a wire to a parent covers its parts too: if "filter" is wired, "filter.status"
 * is left out. The search keys are left out because the query field stands for them.
 */
function toolFieldsOf(step: PhysicalStep | undefined): ConfigurationField[] {
  if (!step?.toolName) return [];
  const wired = new Set(step.inputSources?.map(({ toField }) => toField));
  return literalFieldsOf(step).filter(
    ({ key }) => !QUERY_KEYS.has(key) && !wired.has(key) && !wired.has(key.split('.')[0] ?? key),
  );
}

/** A step whose tool reads a page or a list by its address has nothing to search for. */
function takesQuery({ query }: SemanticOperation, step: PhysicalStep | undefined): boolean {
  // If no literal fields are known, for want of a step or a described schema, the query stays on
  // offer. It goes away only when there are known fields, none of them is a search key and the
  // operation has no query yet.
  const fields = step ? literalFieldsOf(step) : [];
  return Boolean(query) || fields.length === 0 || fields.some(({ key }) => QUERY_KEYS.has(key));
}

/**
 * Also answers for an operation that does not exist: the result then has no fields and carries a
 * read-only reason, so callers have to look at editable before they use it.
 */
function configurationOf(draft: EditedDraft, operationId: string): StepConfiguration {
  const operation = draft.session.semanticPlan?.operations.find(({ id }) => id === operationId);
  const row = draft.steps.find(({ stepId }) => stepId === operationId);
  const reason = readOnlyReason(draft, operation, row);
  const searches = operation?.type === 'search_records' || operation?.type === 'fetch_records';
  const hasQuery = operation && searches && takesQuery(operation, row?.physicalStepSnapshot);
  const fields = operation ? OPERATION_FIELDS.filter(({ key }) => hasQuery || key !== 'query') : [];
  const toolFields = searches ? toolFieldsOf(row?.physicalStepSnapshot) : [];
  const toolArgs = operation?.toolArgs ?? {};
  // The defaults come first, so that an operation without a query or guidance still gives the form
  // an empty value to show.
  const members: Record<string, unknown> = { query: '', completionGuidance: [], ...operation };
  return {
    revision: draft.session.revision,
    operationId: operation?.id,
    operation,
    fingerprint: operation && semanticOperationFingerprint(operation),
    editable: reason === undefined,
    reason,
    fields,
    toolFields,
    toolArgs,
    values: Object.fromEntries(fields.map(({ key }) => [key, members[key]])),
    toolValues: Object.fromEntries(toolFields.map(({ key }) => [key, valueAt(toolArgs, key)])),
  };
}

export const stepConfiguration = (sessionId: string, workspaceId: string, operationId: string) =>
  configurationOf(readEditedDraft(sessionId, workspaceId), operationId);

/** Answers the members of the operation that the patch replaces. */
function validateConfigurationPatch(
  view: StepConfiguration,
  { toolArgs, unsetToolArgs = [], ...given }: StepConfigurationPatch,
): Partial<SemanticOperation> {
  // Refused out loud, because the loop below walks the view's own fields and would drop the query
  // without a word.
  if (given.query !== undefined && !view.fields.some(({ key }) => key === 'query')) {
    throw new ServiceError('BAD_REQUEST', 'This step has no editable search query');
  }
  const members: Record<string, unknown> = {};
  for (const field of view.fields) {
    const value = given[field.key as keyof typeof given];
    // Undefined means that the patch leaves the field alone. An empty string is a value and goes
    // on to the check.
    if (value === undefined) continue;
    // Tidied before the check, so that a title of three blanks is judged as an empty one.
    members[field.key] = typeof value === 'string' ? value.trim() : withoutBlankLines(value);
    assertLiteral(members[field.key], field);
  }
  // Leaves toolArgs out altogether, so that it is not listed among the changed fields of the saved
  // plan.
  if (!toolArgs && unsetToolArgs.length === 0) return members;
  const patched = patchedToolArgs(view.toolArgs, view.toolFields, toolArgs ?? {}, unsetToolArgs);
  assertToolArgsChange(view.toolArgs, patched, view.toolFields);
  return { ...members, toolArgs: patched };
}

export function updateStepConfiguration(edit: {
  workspaceId: string;
  authoringSessionId: string;
  operationId: string;
  expectedRevision: number;
  expectedOperationFingerprint: string;
  patch: StepConfigurationPatch;
}): StepConfigurationResult {
  const { workspaceId, authoringSessionId: sessionId, operationId, expectedRevision } = edit;
  const draft = readEditedDraft(sessionId, workspaceId);
  const { semanticPlan, requirements, revision } = draft.session;
  const view = configurationOf(draft, operationId);
  const { operation } = view;
  if (!view.editable || !operation || !semanticPlan || !requirements) {
    throw new ServiceError('PRECONDITION_FAILED', view.reason ?? 'Step is read-only');
  }
  // Before the patch is looked at: it was made for the fields of another form.
  if (revision !== expectedRevision || view.fingerprint !== edit.expectedOperationFingerprint) {
    // Returned and not thrown, so that the form can keep the user's input and learn the current
    // revision.
    return { saved: false, error: STEP_CHANGED_MESSAGE, revision };
  }
  const members = validateConfigurationPatch(view, edit.patch);
  const revised = { ...operation, ...members };
  // The operation to replace is found by identity. That works because the view carries the very
  // object from this plan's list; with a copy in the view, no entry would match and the edit would
  // be lost. The revision and the plan's fingerprint go along as the state that this write
  // expects.
  const plan = setSemanticPlan(
    sessionId,
    {
      ...semanticPlan,
      operations: semanticPlan.operations.map((each) => (each === operation ? revised : each)),
    },
    {
      expectedRevision,
      expectedPlanFingerprint: semanticPlanFingerprint(semanticPlan),
      affected: [operationId],
      fields: { [operationId]: Object.keys(members) },
    },
  );
  // Pacing is not overridden here, unlike in a recompile that the owner asks for, so the compile
  // may be held back.
  const { status, materializationError, pacedBlocked } = runSemanticCompileAndMaterialize({
    sessionId,
    workspaceId,
    plan,
    requirements: compilerRequirementsOf(requirements),
  });
  // Puts the old title back and compares the rest. A change from "Find" to "Look up" alone leaves
  // both sides equal, so later steps are not disturbed. A new query makes them differ.
  const isOnlyRenamed = stableJson({ ...revised, title: operation.title }) === stableJson(operation);
  if (!isOnlyRenamed && !pacedBlocked) cascadeDownstreamOfOp(sessionId, operationId);
  // Saved and ok are separate answers: a plan that was stored but did not compile gives true and
  // false. The revision is read again because the one in the draft dates from before the write.
  return {
    saved: true,
    ok: status === 'compiled' && !materializationError,
    compileStatus: status,
    revision: getById(sessionId).revision,
  };
}
