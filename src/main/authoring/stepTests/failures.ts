/*
 * Turns the error text of a failed step test into a diagnosis that says who can repair it and how.
 * `classifyTestStepFailure` first looks for the name of a missing input, whose source policy then
 * picks the repair tool and the hint. Without such a name the text is held against the runtime
 * patterns, and `EXTERNAL` takes what none of them knows. The classification keeps no state, so
 * the wording of a pattern and its place in the list decide the outcome.
 * `deriveContractFromToolDef` and `assistedPromptFor` supply the tool's traits and the question
 * for the user.
 */
import { toolRegistry, type ToolDefinition } from '#main/tools/index.ts';
import type { PhysicalStep } from '#shared/schemas/physicalStep.ts';
import type { FailureDiagnostic } from '#shared/schemas/stepTest.ts';
import type { FieldSourcePolicy } from '#shared/schemas/toolContract.ts';

/** Each captures the name of the input. */
const REQUIRED_FIELD_PATTERNS = [
  /missing required (?:input|field|argument|parameter|property)s?\W{1,4}(\w[\w.]*\w|\w)/i,
  /required (?:input|field|argument|parameter|property)\W{0,2}["'`]([\w.]+)["'`]/i,
  /received undefined\W{1,8}at (\w[\w.]*\w|\w)/i,
  /"path":\s*\[\s*"(\w+)"\s*\],\s*"message":\s*"(?:Required|[^"]*received undefined)"/,
  /\b(\w+): (?:is required|required\b|invalid input: expected \w+, received undefined)/i,
  /["'`]([\w.]+)["'`] is (?:a )?required/i,
  // Only at the start, and not what a service says of a sign-in or a plan.
  /^(?!auth|log-?in|sign|payment|token|subscription|upgrade)(\w+) is required/i,
];

/**
 * Tested before the rate limits: "Usage limit reached, too many requests" matches both and must
 * count as quota, where a retry is no help. The number 402 counts only right after "http",
 * "status" or "code", so that an id or an amount does not match.
 */
const QUOTA_HINTS =
  /quota|billing|payment required|(?:plan|usage|credit|monthly) limit|insufficient (?:credit|fund)|out of credits|(?:http|status|code)\W{1,3}402\b/i;
const RATE_LIMIT_HINTS = /rate.?limit|too many requests|throttl|(?:http|status|code)\W{1,3}429\b/i;
/**
 * Takes both word orders, "expired token" as well as "token has expired", and the codes 401 and
 * 403 under the same condition as above.
 */
const AUTH_HINTS =
  /unauthori[sz]ed|forbidden|invalid_grant|authenticat|re-?auth|sign in again|(?:invalid|expired|missing|revoked)[ _](?:access[ _])?(?:api[ _]key|token|credential)|(?:token|credentials?|api key) (?:has |is |was )?(?:expired|invalid|revoked|missing)|(?:http|status|code)\W{1,3}40[13]\b/i;

/**
 * The part of a diagnosis that is fixed for its class; the original message is added on a match.
 */
type Runtime = Pick<FailureDiagnostic, 'class' | 'code' | 'repairHint'>;

/** The first that matches decides. */
const RUNTIME_FAILURES: readonly [RegExp, Runtime][] = [
  [
    QUOTA_HINTS,
    {
      class: 'runtime_quota',
      code: 'provider_quota_exceeded',
      repairHint:
        'The provider has rejected the call due to a plan / billing limit. The user must upgrade or use a different tool; retrying will not help.',
    },
  ],
  [
    RATE_LIMIT_HINTS,
    {
      class: 'runtime_rate_limit',
      code: 'provider_rate_limited',
      repairHint:
        'Backoff and retry; if the test was for an authoring rehearsal a single retry is acceptable, but do not loop.',
    },
  ],
  [
    AUTH_HINTS,
    {
      class: 'runtime_auth',
      code: 'provider_auth_failed',
      repairHint:
        'The credential is missing, expired, or invalid. The user must reconnect; the planner cannot repair this directly.',
    },
  ],
];

const EXTERNAL: Runtime = {
  class: 'runtime_external',
  code: 'tool_dispatch_failed',
  repairHint:
    'External tool dispatch failed without a recognized error class. Inspect originalMessage and decide whether to retry, swap tools, or escalate.',
};

/**
 * The key type admits undefined so that a field without a policy can be looked up directly. It has
 * no entry, which leads to the general hint in `policyToRepairTool`.
 */
const POLICY_HINTS = new Map<FieldSourcePolicy | undefined, string>([
  ['user', 'This field is user-sourced. Call answer_compile_question with the field value.'],
  [
    'static',
    'This field has a static source policy — the operation must declare it explicitly in staticInputs. Re-emit the plan via propose_semantic_plan with the value set on the operation.',
  ],
  [
    'upstream',
    'This field is sourced upstream — wire an inputSource from a producing step, or reorder steps. Re-emit via propose_semantic_plan.',
  ],
  [
    'derived',
    'This field is derived — the deriver had no value to extract. Provide an explicit derivation hint or set it as static via propose_semantic_plan.',
  ],
  [
    'record_map',
    'This field maps from a record schema — the collection schema is missing the field. Update requirements and re-emit via propose_semantic_plan.',
  ],
]);

/**
 * A field that comes from the user is asked for; any other policy, an unknown one included, calls
 * for a new plan.
 */
const policyToRepairTool = (policy: FieldSourcePolicy | undefined) => ({
  repairTool: policy === 'user' ? 'answer_compile_question' : 'propose_semantic_plan',
  repairHint:
    POLICY_HINTS.get(policy) ??
    'Source policy unknown — re-emit the plan via propose_semantic_plan with the value bound explicitly in the operation.',
});

export function classifyTestStepFailure(
  originalMessage: string | undefined,
  { toolName }: Pick<PhysicalStep, 'toolName'>,
): FailureDiagnostic | undefined {
  // Without a text, absent or empty, there is nothing to classify.
  if (!originalMessage) return undefined;
  // The first pattern in the list that captures a name wins: "Missing required field: recipient"
  // gives `recipient`. Because this runs before the runtime patterns, a text that names a missing
  // input is a `compile_miss` even if it also mentions status 401.
  const field = REQUIRED_FIELD_PATTERNS.map((pattern) => pattern.exec(originalMessage)?.[1]).find(Boolean);
  if (!field) {
    // The empty array stands for no match, and the default in the destructuring then yields
    // `EXTERNAL`.
    const [, known = EXTERNAL] = RUNTIME_FAILURES.find(([hints]) => hints.test(originalMessage)) ?? [];
    return { ...known, originalMessage };
  }
  // A step without a tool, an unregistered tool and a tool without declared sources all give an
  // empty table, hence no policy.
  const policies = (toolName && toolRegistry.get(toolName)?.requiredInputSources) || {};
  // The field name is taken from an error text, so own keys alone count: `constructor` would
  // otherwise find an inherited member and pass for a policy.
  const sourcePolicy = Object.hasOwn(policies, field) ? policies[field] : undefined;
  return {
    class: 'compile_miss',
    code: 'required_input_unwired',
    field,
    ...(sourcePolicy && { sourcePolicy }),
    ...policyToRepairTool(sourcePolicy),
    originalMessage,
  };
}

/** What the repair engine reads of a built-in tool. */
export function deriveContractFromToolDef(def: ToolDefinition | undefined) {
  // Side effects and risk level must both be declared, otherwise there is no contract at all.
  if (!def?.sideEffects || !def.riskLevel) return undefined;
  // Any reliability but the two idempotent ones, an absent one included, counts as not idempotent.
  // The lists are copied, so that changing the contract's arrays leaves the tool's definition
  // alone.
  return {
    sideEffects: def.sideEffects,
    isIdempotent: def.reliability === 'idempotent_read' || def.reliability === 'idempotent_write',
    failureModes: [...(def.failureModes ?? [])],
    repairStrategies: [...(def.repairStrategies ?? [])],
  };
}

/**
 * Undefined means that the strategy has no question for the user. Where the tool's name is
 * unknown, the sentences about sign-in and empty results are worded without it.
 */
export function assistedPromptFor(
  strategy: string,
  toolName: string | undefined,
  failureClass: string,
): string | undefined {
  switch (strategy) {
    case 'ask_user_to_reauth':
      return toolName
        ? `Reconnect ${toolName}? The credential looks expired or insufficient.`
        : 'A connection appears to need reauthentication.';
    case 'ask_user_for_dataset':
      return toolName
        ? `${toolName} returned no results — pick a different source or refine the query?`
        : 'The query returned no data — try a different source?';
    case 'ask_user_for_input':
      return `Step needs more information to proceed (failure class: ${failureClass}).`;
    case 'replan_step':
      return 'Edit this step manually and retry?';
    default:
      return undefined;
  }
}
