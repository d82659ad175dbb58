/*
 * Builds the inputs of a semantic compile for tests and reads its results back in a short form.
 * Operations and requirements pass through their schemas, so a test gets the same parsed shapes as
 * real input and a malformed fixture throws at once. The usual path is operations into a plan,
 * offered tools into a context, both into the compile, and then a look at single steps or at the
 * outline of the whole plan. Wherever a `rest` argument is taken it is spread last, so a test can
 * replace any default.
 */
import { inferToolContract } from '#main/connections/index.ts';
import { builtInTools } from '#main/tools/index.ts';
import {
  AuthoringRequirementsSchema,
  type AuthoringRequirements,
} from '#shared/schemas/authoringRequirements.ts';
import type { PlanArchetype, SemanticOperationType } from '#shared/schemas/planVocabulary.ts';
import type { SemanticCompileResult } from '#shared/schemas/semanticCompileResult.ts';
import {
  SemanticOperationSchema,
  type SemanticOperation,
  type SemanticPlan,
} from '#shared/schemas/semanticPlan.ts';
import type { CompileContext } from './binding/binder.ts';
import { connectionToolEntry, type CatalogTool } from './context/toolCatalog.ts';
import { schemaOf } from './plans.fixture.ts';

/** A connection's tool with the contract that its name earns it. */
export function offered(
  connectionId: string,
  name: string,
  inputs: Record<string, string> = {},
  rest: Partial<CatalogTool> = {},
): CatalogTool {
  // The full name carries the connection, as in `mcp_s_search_messages`, while the contract below
  // is inferred from the bare `search_messages`.
  const tool = { name: `mcp_${connectionId}_${name}`, description: '', inputSchema: schemaOf(inputs) };
  return { ...connectionToolEntry({ ...tool, contract: inferToolContract(name) }, connectionId), ...rest };
}

/** The real built-in tools and these. The owner is ada@example.org. */
export const workspaceWith = (
  tools: CatalogTool[] = [],
  rest: Partial<CompileContext> = {},
): CompileContext => ({
  availableTools: new Map([...builtInTools({}), ...tools].map((tool) => [tool.name, tool])),
  availableMcpToolNames: new Set(),
  selfAddresses: ['ada@example.org'],
  strict: true,
  ...rest,
});

/** It is written as "id", or with its prerequisites as "id<first,second". */
export function op(
  text: string,
  type: SemanticOperationType,
  rest: Partial<SemanticOperation> = {},
): SemanticOperation {
  // "join<a,b" gives the id "join" and the prerequisites ["a", "b"]. Without a "<", `after` is
  // undefined and the schema settles what `dependsOn` becomes.
  const [id, after] = text.split('<');
  return SemanticOperationSchema.parse({
    id,
    type,
    title: id,
    goal: `Do ${id}.`,
    dependsOn: after?.split(','),
    ...rest,
  });
}

export const semanticPlan = (archetype: PlanArchetype, operations: SemanticOperation[]): SemanticPlan => ({
  version: 'semantic-ir/0.1',
  archetype,
  title: 'Weekly Bids!',
  objective: 'Keep up with bids.',
  operations,
});

/** Of a plan that sends nothing. */
export const DOCUMENT = { shape: 'artifact', destination: { kind: 'workspace' } };

/**
 * Members are replaced whole, not merged: passing `output` drops the default email shape together
 * with its destination.
 */
export const requirementsWith = (rest: Record<string, unknown> = {}): AuthoringRequirements =>
  AuthoringRequirementsSchema.parse({
    cadence: { kind: 'manual' },
    entity: { type: 'bid' },
    output: { shape: 'email', destination: { kind: 'email', target: 'ada@example.org' } },
    ...rest,
  });

/** Each step as "id tool source.field>input …". */
export const outline = ({ physicalPlan }: SemanticCompileResult): string[] =>
  (physicalPlan?.steps ?? []).map(({ id, toolName = '-', inputSources = [] }) =>
    [
      id,
      toolName,
      ...inputSources.map((wire) => `${wire.fromStepId}.${wire.fromField}>${wire.toField}`),
    ].join(' '),
  );

/**
 * Undefined both when the compile gave no plan and when no step has the id.
 */
export const stepOf = ({ physicalPlan }: SemanticCompileResult, id: string) =>
  physicalPlan?.steps.find((step) => step.id === id);
