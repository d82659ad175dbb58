import { createHash } from 'node:crypto';
import type { PhysicalStep } from '#shared/schemas/physicalStep.ts';
import type { SemanticOperationType, WesActionType } from '#shared/schemas/planVocabulary.ts';
import type { SemanticOperation } from '#shared/schemas/semanticPlan.ts';
import type { Binder } from './binder.ts';
import { agentStep, CRITERIA, wire } from './stepParts.ts';

/** Any other stage transforms what the one before it made. */
const ACTION_TYPES: Partial<Record<SemanticOperationType, WesActionType>> = {
  read_artifact: 'read',
  aggregate: 'analyze',
  draft_artifact: 'draft',
  draft_message: 'draft',
  verify: 'verify',
  edit_artifact: 'update',
  write_artifact: 'create',
};

/** A stage's id ends in its version, and a stage that changes gets a new one. */
const stageContractHash = (stageDefinitionId: string): string =>
  createHash('sha1').update(stageDefinitionId).digest('hex').slice(0, 16);

function buildStageStep(op: SemanticOperation): PhysicalStep {
  const { id, type, title, goal, dependsOn, stageDefinitionId: definitionId } = op;
  if (!definitionId) throw new Error(`Evidence-document operation ${id} is missing stageDefinitionId`);
  return agentStep(op, ACTION_TYPES[type] ?? 'transform', CRITERIA.notEmpty, {
    title,
    optional: false,
    dependsOn: [...dependsOn],
    inputSources: dependsOn.map((prior) => wire({ id: prior, field: 'result' }, 'prior')),
    definitionRef: { definitionId, version: '1.0.0', contractHash: stageContractHash(definitionId) },
    judgmentScope: goal,
    // Only for the shape that every judgment step has: the serial executor offers a stage no tools.
    allowedTools: ['search_workspace', 'output'],
    successCriteria: [{ pattern: CRITERIA.notEmpty, label: `${title} produced a typed stage result` }],
  });
}

/** Managed stages that run one after another. Throws on an operation that names no stage. */
export const evidenceDocumentBinder: Binder = {
  bind: ({ operations }) => ({ steps: operations.map(buildStageStep), decisions: [], questions: [] }),
};
