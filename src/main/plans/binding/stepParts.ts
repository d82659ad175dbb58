import type { PhysicalStep, StepInputSource } from '#shared/schemas/physicalStep.ts';
import type { WesActionType } from '#shared/schemas/planVocabulary.ts';
import type { StepOutput } from './binder.ts';

/** Without slashes a pattern is looked for as plain text. */
export const CRITERIA = {
  anything: '/.*/',
  notEmpty: '/.+/',
  sent: '/sent|delivered/i',
  artifact: 'artifact_created',
};

interface Purpose {
  id: string;
  goal: string;
}

export const toolCallStep = (
  { id, goal }: Purpose,
  actionType: WesActionType,
  toolName: string,
  rest: Partial<PhysicalStep>,
): PhysicalStep => ({
  id,
  goal,
  actionType,
  stepType: 'tool_call',
  toolName,
  riskLevel: 'low',
  approvalRequired: false,
  successCriteria: [],
  ...rest,
});

export const agentStep = (
  { id, goal }: Purpose,
  actionType: WesActionType,
  pattern: string,
  rest: Partial<PhysicalStep>,
): PhysicalStep => ({
  id,
  goal,
  actionType,
  stepType: 'judgment',
  riskLevel: 'low',
  approvalRequired: false,
  successCriteria: [{ pattern }],
  ...rest,
});

/** The key only names the agent's answer, and promises no staged records. */
export const answerNamed = (outputKey: string): Partial<PhysicalStep> => ({
  outputKey,
  outputKeyRequired: false,
});

export const usingTool = (toolName: string | undefined): Partial<PhysicalStep> =>
  toolName ? { toolName, allowedTools: [toolName] } : {};

export const wire = ({ id, field }: StepOutput, toField: string): StepInputSource => ({
  fromStepId: id,
  fromField: field,
  toField,
});

/** No wire without a producer: one from nowhere is an error that no edit could clear. */
export const wiredFrom = (upstream: StepOutput | undefined, toField: string): Partial<PhysicalStep> =>
  upstream ? { inputSources: [wire(upstream, toField)] } : {};

export const withPlannerIntent = (scope: string, goal: string): string =>
  goal.trim() ? `${scope}\n\nPlanner intent: ${goal.trim()}` : scope;
