import type { AuthoringRequirements } from '#shared/schemas/authoringRequirements.ts';
import type { CompileDecision } from '#shared/schemas/compileDecision.ts';
import type { CompileQuestion } from '#shared/schemas/compileQuestion.ts';
import type { PhysicalStep } from '#shared/schemas/physicalStep.ts';
import type { SemanticOperation, SemanticPlan } from '#shared/schemas/semanticPlan.ts';
import type { ConnectionHealthSnapshot } from '../context/connectionHealth.ts';
import type { AvailableTools, CatalogTool } from '../context/toolCatalog.ts';
import type { Observations } from '../validation/invariantContext.ts';
import { inDependencyOrder } from '../workflowGraph.ts';
import type { ToolSelection } from './selectTool.ts';

/** All that a compile knows of the workspace, read once before it begins. */
export interface CompileContext extends AvailableTools {
  selfAddresses: readonly string[];
  /** Ask the planner rather than merge sources or pass over an operation. */
  strict: boolean;
  health?: ConnectionHealthSnapshot | undefined;
  observations?: Observations | undefined;
}

/** With a question, the steps are not the whole plan. */
export interface Binding {
  steps: PhysicalStep[];
  decisions: CompileDecision[];
  questions: CompileQuestion[];
}

export interface Binder {
  bind(plan: SemanticPlan, requirements: AuthoringRequirements, context: CompileContext): Binding;
}

/** Where a step finds what an earlier one made. */
export interface StepOutput {
  id: string;
  field: string;
}

export const isRetrieval = ({ type }: SemanticOperation): boolean =>
  type === 'search_records' || type === 'fetch_records';

/** Records how a tool was chosen, and gives the tool. Only strict binding asks about a missing one. */
export function note(
  { tool, decision, question }: ToolSelection,
  { decisions, questions }: Binding,
  { strict }: Pick<CompileContext, 'strict'>,
): CatalogTool | undefined {
  if (decision) decisions.push(decision);
  if (question && strict) questions.push(question);
  return tool;
}

/** By the id of each operation, all that it waits for, directly or through others. */
export function ancestorsById(operations: readonly SemanticOperation[]): (id: string) => ReadonlySet<string> {
  const direct = new Map(operations.map(({ id, dependsOn }) => [id, dependsOn]));
  const all = new Map(
    operations.map(({ id, dependsOn }) => {
      const found = new Set(dependsOn);
      // The set grows while it is walked.
      for (const ancestor of found) for (const next of direct.get(ancestor) ?? []) found.add(next);
      return [id, found];
    }),
  );
  return (id) => all.get(id) ?? new Set();
}

/** Keeps the plan's order wherever it can. With a cycle all stays as it is, for the validation to report. */
export function inBindingOrder(
  operations: readonly SemanticOperation[],
  prerequisitesOf = ({ dependsOn }: SemanticOperation): readonly string[] => dependsOn,
): readonly SemanticOperation[] {
  const ids = new Set(operations.map(({ id }) => id));
  return inDependencyOrder(operations, (op) => prerequisitesOf(op).filter((id) => ids.has(id))) ?? operations;
}
