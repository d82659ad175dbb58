import type {
  CompilationErrorCode,
  CompilationErrorSeverity,
  PolicyReason,
} from '#shared/schemas/compilationError.ts';

/**
 * `hard` is for what cannot work, `likely_fail` for what runs and probably does harm, `advisory` for what
 * an agent usually gets around.
 */
export const SEVERITY_BY_CODE: Record<CompilationErrorCode, CompilationErrorSeverity> = {
  step_count_mismatch: 'hard',
  tool_unresolved: 'hard',
  invalid_regex: 'likely_fail',
  dag_cycle: 'hard',
  forward_reference: 'hard',
  dependency_unresolved: 'hard',
  dependency_forward_reference: 'hard',
  unsupported_action_type: 'hard',
  side_effect_policy_violation: 'hard',
  action_type_tool_mismatch: 'likely_fail',
  missing_staging: 'likely_fail',
  staging_collection_misalignment: 'likely_fail',
  fromfield_unreachable: 'likely_fail',
  outputkey_judgment_no_staging: 'advisory',
  required_input_unwired: 'hard',
  raw_without_extractor: 'advisory',
  unbound_delivery_judgment: 'likely_fail',
  judgment_with_imperative_goal: 'advisory',
  delivery_before_artifact: 'likely_fail',
  finalize_after_consumer: 'likely_fail',
  missing_multi_source_merge: 'likely_fail',
  unreachable_identity_field: 'likely_fail',
  dedup_loop_open: 'likely_fail',
  dataflow_shape_mismatch: 'likely_fail',
  run_code_for_judgment: 'likely_fail',
  wes_version_mismatch: 'hard',
  compile_llm_failed: 'hard',
};

/** What happens in a run that ignores the error. */
export const CONSEQUENCE_BY_CODE: Record<CompilationErrorCode, string> = {
  step_count_mismatch: 'A planned step would be left out, or an unplanned one would run.',
  tool_unresolved: 'The step fails because its tool cannot be called.',
  invalid_regex: 'The success check will not match, so a good result is reported as a failure.',
  dag_cycle: 'The steps wait for each other and never start.',
  forward_reference: 'The step reads a result that does not exist yet.',
  dependency_unresolved: 'The step waits for a step that does not exist.',
  dependency_forward_reference: 'The step starts before the step that it needs has run.',
  unsupported_action_type: 'The run stops at this step, since branches and loops cannot be run.',
  side_effect_policy_violation: 'The step would do something that this workflow is not allowed to do.',
  action_type_tool_mismatch: 'The step runs, but its tool does something else than the step is for.',
  missing_staging: 'Links and IDs in the document are written from memory and may be invented.',
  staging_collection_misalignment: 'The records are collected but never used, so the result comes out empty.',
  fromfield_unreachable: 'The step receives nothing in place of the value that it reads.',
  outputkey_judgment_no_staging:
    'Later steps find no records under this name and have only the text of the answer to go on.',
  required_input_unwired: 'The tool is called without a required input and fails.',
  raw_without_extractor: 'The next step may receive data in a form that it cannot use.',
  unbound_delivery_judgment: 'The message is written but never sent.',
  judgment_with_imperative_goal: 'The agent may use another tool than the one that the step names.',
  delivery_before_artifact: 'The message goes out before the report that it refers to exists.',
  finalize_after_consumer: 'The output is built before the records are final and comes out empty.',
  missing_multi_source_merge: 'The records of some sources never reach the later steps.',
  unreachable_identity_field: 'Records are not recognised as seen and come back in every run.',
  dedup_loop_open: 'Nothing is remembered as seen, so every run handles the same records again.',
  dataflow_shape_mismatch: 'The tool receives a value of the wrong type and may fail or misread it.',
  run_code_for_judgment: 'Fixed code stands in for a decision that needs judgment, and may decide wrongly.',
  wes_version_mismatch: 'This version of Tavrin cannot run the plan until it is compiled again.',
  compile_llm_failed: 'There is no plan to run.',
};

/** The owner may allow a send or a deletion for a run. A forbidden tool and a payment stay out of reach. */
export const POLICY_SEVERITIES: Record<PolicyReason, CompilationErrorSeverity> = {
  forbid: 'hard',
  financial: 'hard',
  destructive_not_allowed: 'likely_fail',
  external_send_not_allowed: 'likely_fail',
};

/** They explain the derivative errors of the same step. */
export const PRIMARY_CODES: ReadonlySet<CompilationErrorCode> = new Set([
  'tool_unresolved',
  'unsupported_action_type',
]);

/** Only these are ever folded away, so a finding about safety never is. */
export const DERIVATIVE_CODES: ReadonlySet<CompilationErrorCode> = new Set([
  'action_type_tool_mismatch',
  'dataflow_shape_mismatch',
  'required_input_unwired',
]);
