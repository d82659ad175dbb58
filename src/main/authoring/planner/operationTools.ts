/*
 * Lets the planner add, remove or revise a single operation of the stored plan without proposing
 * it whole. Each tool receives the plan through onStoredPlan, checks the request against it,
 * builds a changed copy and hands that to persistAndRecompile. Checks come before that call, so a
 * refused request stores nothing, and the refusals name existing ids or fields with which the
 * planner can try again.
 */
import { z } from 'zod';
import { defineTool, optionalText, requiredText } from '#main/tools/index.ts';
import { stableJson } from '#shared/canonicalJson.ts';
import { isRecord } from '#shared/isRecord.ts';
import { withoutOperation, type SemanticPlan } from '#shared/schemas/semanticPlan.ts';
import { onStoredPlan, persistAndRecompile } from './patchPlan.ts';
import { endsOnceReady, FOR_THE_PLANNER, refusal, WRITES_THE_DRAFT } from './toolAnswers.ts';
import { ProposedOperationSchema, revisableFields } from './proposalSchemas.ts';
import { normalizeOperation } from './repairProposal.ts';

const MAX_REPORTED_PROBLEMS = 5;

const operationId = requiredText.describe('The id of the operation.');

/** Read by `normalizeOperation`, which also takes JSON in a text. */
const operationFields = (description: string) => z.unknown().meta({ type: 'object', description });

/**
 * Adds the closing full stop, so a fault passed in must come without one.
 */
const refuse = (fault: string) => refusal(`${fault}.`);

/**
 * Each issue becomes its dotted path and message, such as "toolArgs.to: ...", and those after the
 * fifth are left out to keep the refusal short.
 */
const problemsOf = ({ issues }: z.ZodError): string =>
  issues
    .slice(0, MAX_REPORTED_PROBLEMS)
    .map(({ path, message }) => `${path.join('.')}: ${message}`)
    .join('; ');

const existingIds = ({ operations }: SemanticPlan): string =>
  `Existing ids: ${operations.map(({ id }) => id).join(', ')}.`;

/**
 * Returns either the stored operation or a refusal, and callers tell them apart by the "error"
 * key. An operation must therefore never get a field of that name.
 */
const findOperation = (plan: SemanticPlan, id: string) =>
  plan.operations.find((operation) => operation.id === id) ??
  refusal(`No operation with id "${id}" exists. ${existingIds(plan)}`);

const addSemanticOperation = defineTool({
  name: 'add_semantic_operation',
  description:
    'Add one operation to the plan and compile it. For an existing one to use its result, revise the dependsOn of that one afterwards.',
  input: z.object({
    operation: operationFields('With the fields that an operation has in a proposal.'),
    afterOperationId: optionalText.describe('Left out, it comes last.'),
  }),
  ...FOR_THE_PLANNER,
  ...WRITES_THE_DRAFT,
  endsTurn: endsOnceReady,
  refuse,
  run: onStoredPlan((context, input) => {
    const { plan } = context;
    // Normalized before it is parsed, since the input schema lets any value through. After the
    // error check TypeScript knows that added is defined.
    const { data: added, error } = ProposedOperationSchema.safeParse(normalizeOperation(input.operation));
    if (error) return refusal(`The new operation is invalid: ${problemsOf(error)}`);
    const ids = plan.operations.map(({ id }) => id);
    // Ids have to be unique, because dependencies and the lookups in this module refer to an
    // operation by its id alone.
    if (ids.includes(added.id)) {
      return refusal(
        `An operation with id "${added.id}" already exists. Use revise_semantic_operation to change it, or give the new op a distinct id.`,
      );
    }
    const after = input.afterOperationId;
    if (after && !ids.includes(after)) {
      return refusal(`afterOperationId "${after}" does not exist. ${existingIds(plan)}`);
    }
    // Inserts behind the named operation: after "b" in a, b, c the index is 2, which gives a, b,
    // new, c. Without a name the index is the length, so it comes last. toSpliced returns a copy
    // and leaves the stored plan's array alone.
    const operations = plan.operations.toSpliced(after ? ids.indexOf(after) + 1 : ids.length, 0, added);
    return persistAndRecompile({
      context,
      patchedPlan: { ...plan, operations },
      verb: 'Added',
      subject: added.id,
    });
  }),
});

const removeSemanticOperation = defineTool({
  name: 'remove_semantic_operation',
  description:
    'Remove one operation from the plan and compile it. Those that depended on it lose that input.',
  input: z.object({ operationId }),
  ...FOR_THE_PLANNER,
  ...WRITES_THE_DRAFT,
  endsTurn: endsOnceReady,
  refuse,
  run: onStoredPlan((context, input) => {
    const { plan } = context;
    const removed = findOperation(plan, input.operationId);
    if ('error' in removed) return removed;
    // Tested after the lookup, so a wrong id is reported as such even when the plan has a single
    // operation.
    if (plan.operations.length === 1) {
      return refusal(
        'Cannot remove the only operation — a plan needs at least one op. Use revise_semantic_operation to change it, or propose_semantic_plan to rewrite.',
      );
    }
    const patchedPlan = withoutOperation(plan, removed.id);
    return persistAndRecompile({ context, patchedPlan, verb: 'Removed', subject: removed.id });
  }),
});

const reviseSemanticOperation = defineTool({
  name: 'revise_semantic_operation',
  description: 'Change one operation of the plan in place and compile it.',
  input: z.object({
    operationId,
    changes: operationFields(
      'Only the fields that change. Each replaces the stored value whole, also a list.',
    ),
  }),
  ...FOR_THE_PLANNER,
  ...WRITES_THE_DRAFT,
  endsTurn: endsOnceReady,
  refuse,
  run: onStoredPlan((context, input) => {
    const { plan } = context;
    const before = findOperation(plan, input.operationId);
    if ('error' in before) return before;
    // Anything that does not normalize to an object counts as no changes and ends in the refusal
    // below.
    const value = normalizeOperation(input.changes);
    // Models write null for what they leave out, and repeat the id.
    const changes = Object.entries(isRecord(value) ? value : {}).filter(
      ([field, given]) => given !== null && !(field === 'id' && given === before.id),
    );
    const fields = revisableFields();
    // Takes the name of the first field that may not be changed, or undefined if there is none. An
    // id that differs from the stored one has survived the filter above and is judged here like
    // any other field.
    const [unknown] = changes.find(([field]) => !fields.includes(field)) ?? [];
    if (unknown !== undefined || changes.length === 0) {
      const fault = unknown === undefined ? 'changes names no field' : `"${unknown}" cannot be changed`;
      return refusal(`${fault}. The fields are: ${fields.join(', ')}.`);
    }
    // The merge is shallow: given toolArgs replace the stored ones whole instead of being joined
    // with them. The merged operation is parsed again as a whole, because a change can be valid
    // alone and still clash with a field that stays.
    const { data: revised, error } = ProposedOperationSchema.safeParse({
      ...before,
      ...Object.fromEntries(changes),
    });
    if (error) return refusal(`The revised operation is invalid: ${problemsOf(error)}`);

    // Comparing by identity works because findOperation returned an element of this same array.
    // The operation keeps its place in the order.
    const operations = plan.operations.map((operation) => (operation === before ? revised : operation));
    // The old title is put back before the comparison, so a revision that changes only the title
    // compares as equal and passes no cascadeFromStepId. A changed goal makes the texts differ,
    // and the id is passed on.
    const doesTheSame = stableJson({ ...revised, title: before.title }) === stableJson(before);
    return persistAndRecompile({
      context,
      patchedPlan: { ...plan, operations },
      verb: 'Revised',
      subject: before.id,
      ...(!doesTheSame && { cascadeFromStepId: before.id }),
    });
  }),
});

export const operationTools = [reviseSemanticOperation, addSemanticOperation, removeSemanticOperation];
