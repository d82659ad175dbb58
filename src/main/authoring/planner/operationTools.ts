import type { z } from 'zod';
import type { ToolDefinition } from '#main/tools/index.ts';
import { stableJson } from '#shared/canonicalJson.ts';
import { isRecord, textOf } from '#shared/isRecord.ts';
import { withoutOperation, type SemanticPlan } from '#shared/schemas/semanticPlan.ts';
import { onStoredPlan, persistAndRecompile } from './patchPlan.ts';
import { FOR_THE_PLANNER, refusal, WRITES_THE_DRAFT } from './toolAnswers.ts';
import { ProposedOperationSchema, revisableFields } from './proposalSchemas.ts';
import { normalizeOperation } from './repairProposal.ts';

const MAX_REPORTED_PROBLEMS = 5;

const operationId = { type: 'string', description: 'The id of the operation.' };

const problemsOf = ({ issues }: z.ZodError): string =>
  issues
    .slice(0, MAX_REPORTED_PROBLEMS)
    .map(({ path, message }) => `${path.join('.')}: ${message}`)
    .join('; ');

const existingIds = ({ operations }: SemanticPlan): string =>
  `Existing ids: ${operations.map(({ id }) => id).join(', ')}.`;

function findOperation(plan: SemanticPlan, id: unknown) {
  if (typeof id !== 'string' || !id) return refusal('operationId is required.');
  const found = plan.operations.find((operation) => operation.id === id);
  return found ?? refusal(`No operation with id "${id}" exists. ${existingIds(plan)}`);
}

const addSemanticOperation: ToolDefinition = {
  name: 'add_semantic_operation',
  description:
    'Add one operation to the plan and compile it. For an existing one to use its result, revise the dependsOn of that one afterwards.',
  inputSchema: {
    type: 'object',
    properties: {
      operation: { type: 'object', description: 'With the fields that an operation has in a proposal.' },
      afterOperationId: { type: 'string', description: 'Left out, it comes last.' },
    },
    required: ['operation'],
  },
  ...FOR_THE_PLANNER,
  ...WRITES_THE_DRAFT,
  execute: onStoredPlan((context, input) => {
    const { plan } = context;
    const { data: added, error } = ProposedOperationSchema.safeParse(normalizeOperation(input.operation));
    if (error) return refusal(`The new operation is invalid: ${problemsOf(error)}`);
    const ids = plan.operations.map(({ id }) => id);
    if (ids.includes(added.id)) {
      return refusal(
        `An operation with id "${added.id}" already exists. Use revise_semantic_operation to change it, or give the new op a distinct id.`,
      );
    }
    const after = textOf(input.afterOperationId);
    if (after && !ids.includes(after)) {
      return refusal(`afterOperationId "${after}" does not exist. ${existingIds(plan)}`);
    }
    const operations = plan.operations.toSpliced(after ? ids.indexOf(after) + 1 : ids.length, 0, added);
    return persistAndRecompile({
      context,
      patchedPlan: { ...plan, operations },
      verb: 'Added',
      subject: added.id,
    });
  }),
};

const removeSemanticOperation: ToolDefinition = {
  name: 'remove_semantic_operation',
  description:
    'Remove one operation from the plan and compile it. Those that depended on it lose that input.',
  inputSchema: { type: 'object', properties: { operationId }, required: ['operationId'] },
  ...FOR_THE_PLANNER,
  ...WRITES_THE_DRAFT,
  execute: onStoredPlan((context, input) => {
    const { plan } = context;
    const removed = findOperation(plan, input.operationId);
    if ('error' in removed) return removed;
    if (plan.operations.length === 1) {
      return refusal(
        'Cannot remove the only operation — a plan needs at least one op. Use revise_semantic_operation to change it, or propose_semantic_plan to rewrite.',
      );
    }
    const patchedPlan = withoutOperation(plan, removed.id);
    return persistAndRecompile({ context, patchedPlan, verb: 'Removed', subject: removed.id });
  }),
};

const reviseSemanticOperation: ToolDefinition = {
  name: 'revise_semantic_operation',
  description: 'Change one operation of the plan in place and compile it.',
  inputSchema: {
    type: 'object',
    properties: {
      operationId,
      changes: {
        type: 'object',
        description: 'Only the fields that change. Each replaces the stored value whole, also a list.',
      },
    },
    required: ['operationId', 'changes'],
  },
  ...FOR_THE_PLANNER,
  ...WRITES_THE_DRAFT,
  execute: onStoredPlan((context, input) => {
    const { plan } = context;
    const before = findOperation(plan, input.operationId);
    if ('error' in before) return before;
    const value = normalizeOperation(input.changes);
    // Models write null for what they leave out, and repeat the id.
    const changes = Object.entries(isRecord(value) ? value : {}).filter(
      ([field, given]) => given !== null && !(field === 'id' && given === before.id),
    );
    const fields = revisableFields();
    const [unknown] = changes.find(([field]) => !fields.includes(field)) ?? [];
    if (unknown !== undefined || changes.length === 0) {
      const fault = unknown === undefined ? 'changes names no field' : `"${unknown}" cannot be changed`;
      return refusal(`${fault}. The fields are: ${fields.join(', ')}.`);
    }
    const { data: revised, error } = ProposedOperationSchema.safeParse({
      ...before,
      ...Object.fromEntries(changes),
    });
    if (error) return refusal(`The revised operation is invalid: ${problemsOf(error)}`);

    const operations = plan.operations.map((operation) => (operation === before ? revised : operation));
    const doesTheSame = stableJson({ ...revised, title: before.title }) === stableJson(before);
    return persistAndRecompile({
      context,
      patchedPlan: { ...plan, operations },
      verb: 'Revised',
      subject: before.id,
      ...(!doesTheSame && { cascadeFromStepId: before.id }),
    });
  }),
};

export const operationTools = [reviseSemanticOperation, addSemanticOperation, removeSemanticOperation];
