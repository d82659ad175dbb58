/*
 * Checks the operations of a semantic plan against a table of structural rules and returns
 * suggestions. Each rule is a pure function from the operations to its faults.
 * proposeSemanticPlanLint drops the rules that the workspace has not set to 'live', runs the
 * others in the order of the table, and stamps each fault with the name of its rule. Rules do not
 * depend on each other, so one operation can turn up in several findings.
 */
import { getSetting } from '#main/db/index.ts';
import { isRecipientField } from '#main/plans/index.ts';
import type { SemanticOperationType } from '#shared/schemas/planVocabulary.ts';
import type { SemanticOperation, SemanticPlan } from '#shared/schemas/semanticPlan.ts';

const PRODUCER_TYPES = new Set<SemanticOperationType>(['search_records']);
const DELIVERY_TYPES = new Set<SemanticOperationType>(['send_message']);

type Operations = readonly SemanticOperation[];
type Fault = { message: string; target?: { operationId: string } };

/**
 * For faults that belong to one operation. Rules about the plan as a whole give a message without
 * a target.
 */
const about = (operationId: string, message: string): Fault => ({ message, target: { operationId } });
const producersOf = (ops: Operations) => ops.filter(({ type }) => PRODUCER_TYPES.has(type));

/**
 * A key is also the rule name in the findings and the end of its setting name, so renaming one
 * cuts it off from stored settings. Using satisfies keeps the literal keys, from which Rule is
 * made.
 */
const RULES = {
  // One finding per repeated id, not per copy: the ids a, b, a give a single finding for a, with a
  // count of 2.
  dup_op_id: (ops) =>
    [...Map.groupBy(ops, ({ id }) => id)]
      .filter(([, same]) => same.length > 1)
      .map(([id, same]) =>
        about(
          id,
          `Operation id "${id}" appears ${same.length} times. Each operation needs a unique id so the compiler can wire dependsOn unambiguously.`,
        ),
      ),

  dangling_dependsOn(ops) {
    const ids = new Set(ops.map(({ id }) => id));
    return ops.flatMap(({ id, dependsOn }) =>
      dependsOn
        .filter((entry) => !ids.has(entry))
        .map((entry) =>
          about(
            id,
            `Operation "${id}" depends on "${entry}", but no operation with that id exists in the plan. Remove the dependency or add the missing upstream operation.`,
          ),
        ),
    );
  },

  // A plan with one operation has nothing to be wired to, so it is exempt. An operation whose only
  // dependency does not exist is not an orphan here, and dangling_dependsOn reports it instead.
  orphan_op(ops) {
    const needed = new Set(ops.flatMap(({ dependsOn }) => dependsOn));
    return ops
      .filter(({ id, dependsOn }) => ops.length > 1 && dependsOn.length === 0 && !needed.has(id))
      .map(({ id, type }) =>
        about(
          id,
          `Operation "${id}" (${type}) has no dependsOn and is not referenced by any other operation's dependsOn. Either wire it into the pipeline or remove it.`,
        ),
      );
  },

  // Two chains a–b and c–d count as 2 and give one finding. An empty plan counts 0 and gives none.
  unreachable_subgraph(ops) {
    const count = countWeaklyConnectedComponents(ops);
    const message = `The plan contains ${count} disconnected operation subgraphs. A record_pipeline should be a single connected chain — link the subgraphs via dependsOn or split into separate plans.`;
    return count > 1 ? [{ message }] : [];
  },

  multiple_producers_for_collection(ops) {
    const producers = producersOf(ops).map(({ id, type }) => `"${id}":${type}`);
    const message = `The plan has ${producers.length} record-producing operations (${producers.join(', ')}). A record_pipeline expects exactly one named collection. Merge into a single producer or model the fanout as a separate plan.`;
    return producers.length > 1 ? [{ message }] : [];
  },

  // A recipient in toolArgs counts only if its value is truthy, so a recipient field left empty is
  // still reported.
  delivery_without_destination: (ops) =>
    ops
      .filter(({ type, destinationRef }) => DELIVERY_TYPES.has(type) && !destinationRef)
      .filter(
        ({ toolArgs = {} }) =>
          !Object.keys(toolArgs).some((name) => toolArgs[name] && isRecipientField(name)),
      )
      .map(({ id, type }) =>
        about(
          id,
          `Delivery operation "${id}" (${type}) names no recipient. Set its destinationRef to "requirements.output.destination", or name the recipient in its toolArgs.`,
        ),
      ),

  // A query of nothing but spaces counts as missing.
  producer_missing_query: (ops) =>
    producersOf(ops)
      .filter(({ query }) => !query?.trim())
      .map(({ id, type }) =>
        about(
          id,
          `Producer operation "${id}" (${type}) has no \`query\` field set. The compiler will fall back to using \`goal\` as the literal search phrase, but goal is prose — it produces noisy results and downstream filter_unseen often lands on zero usable records. Set \`query\` to a focused search string (e.g. "Head of Marketing Denver site:linkedin.com").`,
        ),
      ),
} satisfies Record<string, (ops: Operations) => Fault[]>;

type Rule = keyof typeof RULES;
export type LintFinding = Fault & { rule: Rule; severity: 'suggestion'; mode: 'live' };

/** The compiler joins several searches well, and this rule would talk the planner out of them. */
const OFF_BY_DEFAULT = new Set<Rule>(['multiple_producers_for_collection']);

/**
 * A stored setting beats the default in both directions, so a workspace can also turn on a rule
 * that is off by default. Any value other than 'live' keeps the rule from running.
 */
const ruleMode = (workspaceId: string, rule: Rule): string =>
  getSetting(workspaceId, `authoring.lint.${rule}`) ?? (OFF_BY_DEFAULT.has(rule) ? 'off' : 'live');

/**
 * Counts the groups of operations that are linked in any way, ignoring which one depends on which.
 * Operations with the same id merge into one node and do not raise the count.
 */
function countWeaklyConnectedComponents(ops: Operations): number {
  const neighbours = new Map(ops.map(({ id }) => [id, [] as string[]]));
  for (const { id, dependsOn } of ops) {
    // An unknown id makes no link, so two operations that name the same missing dependency stay
    // apart.
    for (const other of dependsOn.filter((entry) => neighbours.has(entry))) {
      // Stored in both directions, so that a walk from either end reaches the whole group.
      neighbours.get(id)?.push(other);
      neighbours.get(other)?.push(id);
    }
  }
  const unvisited = new Set(neighbours.keys());
  let count = 0;
  // Both loops rely on a Set being changed while it is iterated: ids deleted from unvisited are
  // skipped, and ids added to reached are still visited. With b depending on a, and c alone, the
  // walk from a removes a and b, the next start is c, and the count is 2.
  for (const start of unvisited) {
    count++;
    const reached = new Set([start]);
    for (const id of reached) {
      unvisited.delete(id);
      for (const next of neighbours.get(id) ?? []) reached.add(next);
    }
  }
  return count;
}

/** Suggestions about the shape of a plan. No model is asked, and none of them stops a compile. */
export const proposeSemanticPlanLint = (
  { operations }: Pick<SemanticPlan, 'operations'>,
  workspaceId: string,
): LintFinding[] =>
  (Object.keys(RULES) as Rule[])
    .filter((rule) => ruleMode(workspaceId, rule) === 'live')
    .flatMap((rule) =>
      RULES[rule](operations).map((fault): LintFinding => ({
        rule,
        severity: 'suggestion',
        mode: 'live',
        ...fault,
      })),
    );
