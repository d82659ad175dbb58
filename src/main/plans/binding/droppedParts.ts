/*
 * Compares what the planner asked for with the steps that were bound, and returns a question for
 * each part that got lost. Every operation is checked for its tools and then for its arguments; a
 * last check asks whether a result meant for email or Slack is sent at all. It only reads, but it
 * needs the finished list of steps, since a tool counts as taken when any step uses it.
 */
import { TODO_FIELDS } from '#main/tools/index.ts';
import type { AuthoringRequirements } from '#shared/schemas/authoringRequirements.ts';
import type { CompileQuestion } from '#shared/schemas/compileQuestion.ts';
import type { PhysicalStep } from '#shared/schemas/physicalStep.ts';
import type { SemanticOperation } from '#shared/schemas/semanticPlan.ts';
import type { ToolCatalog } from '../context/toolCatalog.ts';
import { isRecipientField } from '../rules/fieldRules.ts';
import { readFields } from '../toolSchemas.ts';
import { toolsNamed } from './selectTool.ts';

/**
 * Without an operation to point at, the question targets the plan's operations as a whole.
 */
const forPlanner = (id: string, operationId: string | undefined, prompt: string): CompileQuestion => ({
  id,
  prompt,
  target: operationId ? { operationId } : { field: 'operations' },
  audience: 'planner',
});

/** Money moves only where the owner sees each entry before it is made. */
const BOOKS = (tool: string) =>
  `A workflow cannot enter anything in the owner's books or pay, and "${tool}" does. Leave it out, and tell the owner which road there is: a room with their accounting service reads receipts, and enters each one after their yes.`;

function lostTools(
  { id, type, inferredTools }: SemanticOperation,
  steps: readonly PhysicalStep[],
  catalog: ToolCatalog,
): CompileQuestion[] {
  // The empty array stands in for a missing `toolName` and vanishes in `flat`, so no undefined
  // enters the set.
  const used = new Set(
    steps.flatMap(({ toolName, allowedTools = [] }) => [toolName ?? [], ...allowedTools].flat()),
  );
  return inferredTools.flatMap((name) => {
    const tools = toolsNamed(name, catalog);
    // Comes before the test for use, so a financial tool is asked about even if a step has taken
    // it.
    if (tools.some((tool) => tool.sideEffects === 'financial')) return forPlanner('books', id, BOOKS(name));
    // A name can stand for several tools, and one of them in use is enough. A name that matches
    // none is passed over here.
    if (tools.length === 0 || tools.some((tool) => used.has(tool.name))) return [];
    return forPlanner(
      'tool_not_taken',
      id,
      `Op "${id}" (${type}) insists on "${name}", which no step of this type calls. Take it out of inferredTools, or give that work an operation of its own whose type fits it.`,
    );
  });
}

function lostArguments(
  { id, type, toolArgs = {} }: SemanticOperation,
  steps: readonly PhysicalStep[],
  catalog: ToolCatalog,
): CompileQuestion[] {
  // Arguments are looked for only in the step that has the operation's own id. Without such a
  // step, every argument except the recipient fields counts as lost.
  const { toolName = '', staticInputs = {} } = steps.find((step) => step.id === id) ?? {};
  // Compares names, not values: toolArgs `subject` and `colour` against staticInputs `to` and
  // `subject` leave `colour`.
  const lost = Object.keys(toolArgs).filter((name) => !isRecipientField(name) && !(name in staticInputs));
  // A pack's own records are published under names of their own.
  if (lost.length === 0 || type === 'emit_records') return [];
  const taken =
    type === 'create_todo' ? TODO_FIELDS : [...readFields(catalog.get(toolName)?.inputSchema).keys()];
  // Fields are listed only where some are known and the step calls a real tool; otherwise the goal
  // is the place for the wish.
  const advice =
    taken.length > 0 && toolName !== 'llm_judgment'
      ? `${type === 'create_todo' ? 'A to-do' : toolName} takes ${taken.join(', ')}`
      : 'Say it in its goal instead';
  return [
    forPlanner(
      'arguments_not_taken',
      id,
      `Op "${id}" cannot use ${lost.join(', ')} of its toolArgs. ${advice}.`,
    ),
  ];
}

/** What the planner has asked for and the bound steps do not have. Nothing is left out without a word. */
export function findDroppedParts(
  operations: readonly SemanticOperation[],
  { output }: AuthoringRequirements,
  steps: readonly PhysicalStep[],
  catalog: ToolCatalog,
): CompileQuestion[] {
  const { kind, target } = output.destination;
  const isUnsent =
    (kind === 'email' || kind === 'slack') && !operations.some(({ type }) => type === 'send_message');
  return [
    ...operations.flatMap((op) => [...lostTools(op, steps, catalog), ...lostArguments(op, steps, catalog)]),
    ...(isUnsent
      ? [
          forPlanner(
            'delivery_missing',
            undefined,
            `The result is to go to ${target ?? `somebody by ${kind}`}, but no operation sends it. Add one of the type send_message at the end.`,
          ),
        ]
      : []),
  ];
}
