/*
 * Rule-based checks that need no model call: one set for the steps of a playbook, one for a
 * semantic plan held against its requirements. Both return issues in the same shape as the
 * model's, so the critic can join the two lists. The checks are pure functions of their arguments,
 * and sound input gives an empty list.
 */
import type { CritiquedPlaybook } from '#main/contracts/playbookChecks.ts';
import type { AuthoringRequirements } from '#shared/schemas/authoringRequirements.ts';
import type { SemanticPlan } from '#shared/schemas/semanticPlan.ts';
import type { PlanCritiqueIssue, SemanticPlanCritique } from './critiqueSchemas.ts';

// What the critic finds without a model.

const NON_TRIVIAL_ACTION_TYPES: ReadonlySet<string> = new Set([
  'fetch',
  'create',
  'update',
  'send',
  'extract',
]);
const URL_HINT_RE = /\bhttps?:\/\/\S|\bwww\.\S|\.(?:gov|com)\/\S/i;

type Operation = SemanticPlan['operations'][number];

export function collectPhase3FieldSuggestions(steps: CritiquedPlaybook['steps']): PlanCritiqueIssue[] {
  // Holds the ids of all steps, so a dependency on a later step is not reported; only an id that
  // is nowhere in the playbook is.
  const ids = new Set(steps.map(({ id }) => id));
  return steps.flatMap(({ id: stepId, name, type, dependsOn, actionType, acceptanceCriteria }) => {
    const suggest = (message: string, rationale: string): PlanCritiqueIssue => ({
      code: 'semantic-other',
      severity: 'suggestion',
      message,
      rationale,
      target: { type: 'step', stepId },
    });
    // One suggestion for each unknown id, so a step with two of them gets two.
    const suggestions = (dependsOn ?? [])
      .filter((entry) => !ids.has(entry))
      .map((entry) =>
        suggest(
          `Step "${name}" lists dependsOn: "${entry}" which is not a step id in this playbook.`,
          'Authored dependsOn references must match an existing step id; otherwise the runtime ignores the edge and the step runs in default order.',
        ),
      );
    // An empty criteria list counts as none. A step of another type is passed over even when its
    // action type is `send`, and a missing action type becomes `''`, which is not in the set.
    if (type === 'action' && NON_TRIVIAL_ACTION_TYPES.has(actionType ?? '') && !acceptanceCriteria?.length) {
      suggestions.push(
        suggest(
          `Step "${name}" is a non-trivial ${actionType} action but has no acceptanceCriteria — the runtime verifier has nothing to gate on.`,
          'Step-level acceptanceCriteria are promoted to blocking verifier criteria. Without them, a partial-success run will be marked complete.',
        ),
      );
    }
    return suggestions;
  });
}

export function collectSemanticDeterministicFindings(
  { operations }: SemanticPlan,
  { sources, entity }: AuthoringRequirements,
): SemanticPlanCritique[] {
  // Just the ids, for comparing with each operation's `sourceRefs`.
  const declared = sources.map(({ id }) => id);
  // The tool of a connection knows where to look, and so does whoever has the page's address.
  const hasPlace = ({ sourceRefs }: Operation) =>
    sources.some(({ id, kind, url }) => (kind === 'mcp_tool' || url) && sourceRefs.includes(id));
  // Source references are checked on every search and fetch. The wording of the goal is checked
  // only where no referenced source is a connection's tool or has a URL, since otherwise the goal
  // need not say where to look.
  const findings = operations
    .filter(({ type }) => type === 'search_records' || type === 'fetch_records')
    .flatMap((operation) => [
      ...checkSourceRefs(operation, declared),
      ...(hasPlace(operation) ? [] : checkSearchOrFetch(operation)),
    ]);
  // Reported once for the plan, without a target, however many operations stage or normalize. A
  // missing entity and an empty `fieldShape` count alike.
  const stages = operations.some(({ type }) => type === 'stage_records' || type === 'normalize_records');
  if (stages && Object.keys(entity?.fieldShape ?? {}).length === 0) {
    findings.push({
      severity: 'suggestion',
      code: 'semantic-missing-field-shape',
      message:
        'Plan stages records but entity.fieldShape is empty. The compiler will fall back to a 2-field stub (identityField + title). Populate entity.fieldShape with the fields users actually want in the report.',
    });
  }
  return findings;
}

function checkSourceRefs({ id, type, sourceRefs }: Operation, declared: string[]): SemanticPlanCritique[] {
  // With no declared sources there is nothing that an operation could refer to.
  if (declared.length === 0) return [];
  const finding = { code: 'semantic-missing-source-ref', target: { operationId: id } } as const;
  // With several sources declared, an operation without a reference leaves open which one is
  // meant, hence a warning; with a single source it is just a suggestion.
  if (sourceRefs.length === 0) {
    const message = `Op "${id}" (${type}) has no sourceRefs, but ${declared.length} source(s) are declared. Add a sourceRefs entry naming the source(s) this op should query.`;
    return [{ ...finding, severity: declared.length > 1 ? 'warning' : 'suggestion', message }];
  }
  return sourceRefs
    .filter((ref) => !declared.includes(ref))
    .map((ref) => ({
      ...finding,
      severity: 'suggestion',
      message: `Op "${id}" references sourceRef "${ref}" which is not in requirements.sources[]. Add the source or remove the ref.`,
    }));
}

/**
 * Expects only `search_records` or `fetch_records`; the caller has filtered out the rest, and the
 * second message would misname any other type.
 */
function checkSearchOrFetch({ id, type, goal }: Operation): SemanticPlanCritique[] {
  const hasUrl = URL_HINT_RE.test(goal);
  if (hasUrl === (type === 'fetch_records')) return [];
  const message = hasUrl
    ? `Op "${id}" is typed search_records but its goal contains a URL. Either re-type as fetch_records (URL-shaped) or rewrite the goal as a query (search-shaped).`
    : `Op "${id}" is typed fetch_records but its goal names no URL or specific identifier. Either re-type as search_records (query-shaped) or add the URL/identifier to the goal.`;
  return [
    { severity: 'suggestion', code: 'semantic-conflated-search-fetch', message, target: { operationId: id } },
  ];
}
