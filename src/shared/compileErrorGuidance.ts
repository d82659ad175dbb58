import type { CompilationErrorCode } from './schemas/compilationError.ts';

/** What to do about a compile error, in one line that the owner can read too. */
export const FRIENDLY_SUMMARY: Readonly<Partial<Record<CompilationErrorCode, string>>> = {
  tool_unresolved: 'Connect the service that this step needs, or choose a tool that is connected.',
  invalid_regex: 'Correct the pattern that checks this step, or use plain text.',
  dag_cycle: 'These steps wait for each other. Remove one of the links between them.',
  forward_reference: 'Move this step after the one whose result it uses.',
  dependency_forward_reference: 'Move this step after the one that it waits for.',
  dependency_unresolved:
    'This step waits for one that is not in the plan. Add that step, or remove the link.',
  side_effect_policy_violation:
    'This action is not allowed here. Choose another tool, or leave the action out.',
  action_type_tool_mismatch: 'Choose a tool that does what the step describes.',
  missing_staging: 'Add a step that collects the records before this one uses them.',
  staging_collection_misalignment: 'Read from the same collection that the earlier step writes to.',
  fromfield_unreachable: 'Use a field that the earlier step really produces.',
  required_input_unwired: 'Give this input a value, or take it from an earlier step.',
  raw_without_extractor: 'Add a step that turns the raw result into records first.',
  unbound_delivery_judgment: 'Choose the tool that delivers the result.',
  delivery_before_artifact: 'Create the document before the step that sends it.',
  missing_multi_source_merge: 'Combine the results of the sources before this step.',
  unreachable_identity_field: 'Tell records apart by a field that the source provides.',
  dataflow_shape_mismatch:
    'The earlier result has another form than this step needs. Add a step that converts it.',
};
