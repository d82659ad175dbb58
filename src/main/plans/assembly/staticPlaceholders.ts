/*
 * Replaces placeholders in the goal, judgment scope and static inputs of a plan's steps, however
 * deeply they are nested. expandMembers and expandJsonValue call each other down through records
 * and arrays until they reach strings, where a static value is tried first and a runtime token
 * second. Parts in which nothing changes are returned as the same object, and the comparisons at
 * each level above rely on that.
 */
import { isRecord } from '#shared/isRecord.ts';
import { localDate } from '#shared/localDate.ts';

/**
 * A missing email or workspace name leaves its placeholder as written, while a missing now means
 * the present moment.
 */
export interface PlaceholderContext {
  now?: Date | undefined;
  userEmail?: string | undefined;
  workspaceName?: string | undefined;
}

/** The members of a step that may hold placeholders. */
const EXPANDED_MEMBERS = ['goal', 'judgmentScope', 'staticInputs'] as const;
type ExpandableStep = { [Member in (typeof EXPANDED_MEMBERS)[number]]?: unknown };

/**
 * Letter case is ignored in matching but not in the lookup, so {Date:ISO} matches and still stays
 * as written. The inner braces of {{runtime.runId}} match too, but that name has no value, so a
 * second expansion leaves the token intact.
 */
const PLACEHOLDER = /\{([a-z][\w.:]*)\}/gi;

/** Filled by the engine, anew in every run. */
const RUNTIME_TOKENS: ReadonlyMap<string, string> = new Map([['runId', '{{runtime.runId}}']]);

/** Dates are the owner's. */
function resolveStatic(name: string, context: PlaceholderContext): string | undefined {
  const { now = new Date() } = context;
  switch (name) {
    case 'date:iso':
      return localDate(now);
    case 'date:long':
      return now.toLocaleDateString('en-US', { dateStyle: 'long' });
    case 'week_of_monday':
      // getDay counts from Sunday as 0, so the shift gives the days since Monday: 0 on Monday, 2
      // on Wednesday, 6 on Sunday. A day of zero or less rolls back into the month before.
      return localDate(new Date(now.getFullYear(), now.getMonth(), now.getDate() - ((now.getDay() + 6) % 7)));
    case 'user.email':
      return context.userEmail;
    case 'workspace.name':
      return context.workspaceName;
    default:
      return undefined;
  }
}

/** The same value when nothing in it changes. */
function expandJsonValue(value: unknown, context: PlaceholderContext): unknown {
  if (typeof value === 'string') {
    // The replacement is a function, so a dollar sign in a workspace name is inserted literally
    // rather than read as a pattern.
    return value.replace(
      PLACEHOLDER,
      (written, name: string) => resolveStatic(name, context) ?? RUNTIME_TOKENS.get(name) ?? written,
    );
  }
  if (Array.isArray(value)) {
    const items = value.map((item) => expandJsonValue(item, context));
    // Returning the old array keeps its identity. A fresh copy would count as a change all the way
    // up to the plan.
    return items.every((item, index) => item === value[index]) ? value : items;
  }
  return isRecord(value) ? expandMembers(value, Object.keys(value), context) : value;
}

function expandMembers<Value extends Record<string, unknown>>(
  value: Value,
  names: readonly string[],
  context: PlaceholderContext,
): Value {
  // A member that the step lacks stays undefined, counts as unchanged and is therefore not added.
  const changed = names
    .map((name) => [name, expandJsonValue(value[name], context)] as const)
    .filter(([name, member]) => member !== value[name]);
  return changed.length === 0 ? value : { ...value, ...Object.fromEntries(changed) };
}

/** Fills in placeholders such as `{date:long}`; one without a value stays. The same plan when none is filled. */
export function expandPhysicalPlanTemplates<Plan extends { steps: readonly ExpandableStep[] }>(
  plan: Plan,
  { now = new Date(), ...rest }: PlaceholderContext = {},
): Plan {
  // All steps share one now, so a plan expanded around midnight cannot mix two dates.
  const steps = plan.steps.map((step) => expandMembers(step, EXPANDED_MEMBERS, { ...rest, now }));
  return steps.every((step, index) => step === plan.steps[index]) ? plan : { ...plan, steps };
}
