/*
 * Turns the failure of a step into a failure class, and the class into one recommended change: ask
 * the owner, retry with consent, revise the step, or stop. The class depends first on the build's
 * state, then on whether a policy block can be lifted, and last on the error code. For wiring and
 * invariant failures the error code also selects the text of the proposed edit. Nothing is stored
 * here, and the observation goes into the texts just as it is passed in.
 */
import { classifyCompileError } from '#main/models/index.ts';
import type { BuildFailureClass, RecommendedChange } from '#shared/schemas/buildResult.ts';
import type { PolicyReason } from '#shared/schemas/compilationError.ts';
import type { CompileSessionState } from '#shared/schemas/compileSession.ts';
import type { PhysicalStep } from '#shared/schemas/physicalStep.ts';

/** The blocks that the owner's consent can lift. */
const SIDE_EFFECT_BLOCKED_POLICY_REASONS: ReadonlySet<PolicyReason | undefined> = new Set([
  'external_send_not_allowed',
  'destructive_not_allowed',
]);

/**
 * Errors in how the inputs of a step are bound, for which the change is aimed at the tool binding.
 * Other wiring codes, such as missing_staging, are aimed at the operation. The set admits
 * undefined so that a missing code can be looked up without a check.
 */
const BINDING_ERRORS: ReadonlySet<string | undefined> = new Set([
  'required_input_unwired',
  'fromfield_unreachable',
  'unreachable_identity_field',
  'dataflow_shape_mismatch',
]);

type Code = string | undefined;

/**
 * The order decides. A build in awaiting_user_decision is user_owned even if its error is a policy
 * violation that consent could lift, because the state is looked at before the code.
 */
export function deriveFailureClass(failure: {
  state: CompileSessionState;
  errorCode?: Code;
  policyReason?: PolicyReason | undefined;
}): BuildFailureClass {
  const { state, errorCode, policyReason } = failure;
  if (state === 'awaiting_user_decision') return 'user_owned';
  // A violation with another policy reason, or with none, goes on to the general classification by
  // its code.
  if (errorCode === 'side_effect_policy_violation' && SIDE_EFFECT_BLOCKED_POLICY_REASONS.has(policyReason)) {
    return 'side_effect_blocked';
  }
  // Without a code there is nothing to classify. The failure then counts as structural, which
  // deriveRecommendedChange answers with a stop.
  return errorCode ? classifyCompileError(errorCode) : 'structural';
}

const wiringTarget = (errorCode: Code) => (BINDING_ERRORS.has(errorCode) ? 'tool_binding' : 'operation');

/**
 * Where the code alone settles the remedy, as with missing_staging, the observation is left out of
 * the text. An unlisted or missing code reaches the default, which relies on the observation
 * entirely, so callers should pass one that makes sense by itself.
 */
function wiringRevisionTemplate(errorCode: Code, label: string, observation: string): string {
  switch (errorCode ?? '') {
    case 'required_input_unwired':
      return `Step ${label} has a required tool input that isn't wired. Add the binding in the operation's inputs: ${observation}`;
    case 'missing_staging':
      return `Step ${label} needs a stage_records step before it can run. Insert a stage_records operation upstream that produces a typed collection.`;
    case 'missing_multi_source_merge':
      return `Multiple search/fetch operations fan into ${label} with no merge_records collector. Add a merge_records operation that combines the upstream sources into one collection.`;
    case 'raw_without_extractor':
      return `Step ${label} consumes raw tool output without a normalizer. Add a normalize_records or stage_records operation between the upstream tool and this step.`;
    case 'unreachable_identity_field':
      return `The keyField referenced by ${label} isn't on the upstream tool's output schema. Either change the keyField to one the upstream provides, or add a normalize_records step that emits the expected field.`;
    case 'dataflow_shape_mismatch':
      return `Input/output shape mismatch on ${label}: ${observation}. Adjust the dependsOn binding or insert a transform step.`;
    case 'action_type_tool_mismatch':
      return `Step ${label}'s actionType disagrees with its tool. Update actionType to match the tool's intended use, or change the tool selection.`;
    default:
      return `Revise step ${label} to fix: ${observation}`;
  }
}

/**
 * The counterpart for invariant failures, built in the same way: a known code brings its own
 * remedy, and any other code falls back to the observation.
 */
function invariantRevisionTemplate(errorCode: Code, label: string, observation: string): string {
  switch (errorCode ?? '') {
    case 'dag_cycle':
      return `Step ${label} is in a dependency cycle: ${observation}. Remove the offending dependsOn entry so the DAG is acyclic.`;
    case 'forward_reference':
      return `Step ${label} references a downstream step. Reorder operations so each dependsOn target appears earlier in the plan.`;
    // With a class from deriveFailureClass, the violations that consent can lift have been sorted
    // out before this point. That is why the text offers another tool or a removal, but no
    // approval.
    case 'side_effect_policy_violation':
      return `Step ${label} calls a tool the workspace policy blocks: ${observation}. Replace the tool with a permitted alternative, or remove the side-effect.`;
    case 'unbound_delivery_judgment':
      return `Step ${label} is described as a delivery (send/email/post) but has no delivery tool. Either bind a delivery tool (e.g. gmail_send) or rewrite the step so it doesn't claim to deliver externally.`;
    case 'delivery_before_artifact':
      return `Step ${label} sends content that references an artifact produced later. Reorder so the artifact step runs first.`;
    case 'unsupported_action_type':
      return `Step ${label} uses an actionType that isn't supported: ${observation}. Pick from query / mutate / draft / approve.`;
    default:
      return `Revise step ${label} to fix the invariant violation: ${observation}`;
  }
}

/**
 * The presence of userQuestion matters beyond the text: buildResultFromTerminalState reports
 * needs_input for a change that has one, and failed otherwise.
 */
export const askUser = (userQuestion: string): RecommendedChange => ({
  kind: 'ask_user',
  target: 'user',
  userQuestion,
});
/**
 * Carries a reason and no userQuestion, so the result built from it is reported as failed and not
 * as waiting for input.
 */
export const stop = (reason: string): RecommendedChange => ({ kind: 'stop', target: 'user', reason });

/**
 * The switch has no default. A new failure class needs its own case, and the declared return type
 * makes the type checker point out a missing one.
 */
export function deriveRecommendedChange(failure: {
  failureClass: BuildFailureClass;
  errorCode?: Code;
  observation: string;
  step: Pick<PhysicalStep, 'id' | 'goal' | 'toolName'>;
}): RecommendedChange {
  const { errorCode, observation, step } = failure;
  // An empty goal falls back to the id, so the label always names something: goal "Mail the list"
  // gives that text in quotes, and no goal with id "s3" gives "s3" in quotes.
  const label = `"${step.goal || step.id}"`;
  switch (failure.failureClass) {
    case 'ambiguous':
      return askUser(
        `Step ${label} needs a tool that isn't connected yet. Which tool should it use, or which integration should I connect?`,
      );
    case 'user_owned':
      return askUser(`Step ${label} needs a decision from you: ${observation}`);
    // Not of the kind ask_user, yet it has a userQuestion and so also ends as needs_input. The
    // tool is named only if the step has one, as in: Step "Mail the list" (gmail_send) wants to
    // take a side-effect action.
    case 'side_effect_blocked':
      return {
        kind: 'retry_with_input',
        target: 'tool_binding',
        inputField: 'side_effect_consent',
        userQuestion: `Step ${label}${step.toolName ? ` (${step.toolName})` : ''} wants to take a side-effect action (send/write/delete). Approve to run it live, or keep it as a mock-only step.`,
      };
    case 'structural':
      return stop(`Step ${label} failed with a structural error that needs a manual fix: ${observation}`);
    case 'invariant':
      return {
        kind: 'revise_step',
        target: 'operation',
        proposedEdit: invariantRevisionTemplate(errorCode, label, observation),
      };
    case 'wiring':
      return {
        kind: 'revise_step',
        target: wiringTarget(errorCode),
        proposedEdit: wiringRevisionTemplate(errorCode, label, observation),
      };
  }
}
