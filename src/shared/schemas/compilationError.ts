import { z } from 'zod';

/** `hard` blocks a run, `likely_fail` gates it until the owner acknowledges it, `advisory` only warns. */
export const COMPILATION_ERROR_SEVERITIES = ['hard', 'likely_fail', 'advisory'] as const;
export const CompilationErrorSeveritySchema = z.enum(COMPILATION_ERROR_SEVERITIES);
export type CompilationErrorSeverity = z.infer<typeof CompilationErrorSeveritySchema>;

/** Why a step breaks the workspace's side-effect policy. */
export const POLICY_REASONS = [
  'forbid',
  'financial',
  'destructive_not_allowed',
  'external_send_not_allowed',
] as const;
export const PolicyReasonSchema = z.enum(POLICY_REASONS);
export type PolicyReason = z.infer<typeof PolicyReasonSchema>;

export const COMPILATION_ERROR_CODES = [
  'step_count_mismatch',
  'tool_unresolved',
  'invalid_regex',
  'dag_cycle',
  'forward_reference',
  'dependency_unresolved',
  'dependency_forward_reference',
  'unsupported_action_type',
  'side_effect_policy_violation',
  'action_type_tool_mismatch',
  'missing_staging',
  'staging_collection_misalignment',
  'fromfield_unreachable',
  'outputkey_judgment_no_staging',
  'required_input_unwired',
  'raw_without_extractor',
  'unbound_delivery_judgment',
  'judgment_with_imperative_goal',
  'delivery_before_artifact',
  'finalize_after_consumer',
  'missing_multi_source_merge',
  'unreachable_identity_field',
  'dedup_loop_open',
  'dataflow_shape_mismatch',
  'run_code_for_judgment',
  'wes_version_mismatch',
  'compile_llm_failed',
] as const;
export const CompilationErrorCodeSchema = z.enum(COMPILATION_ERROR_CODES);
export type CompilationErrorCode = z.infer<typeof CompilationErrorCodeSchema>;

export const CompilationErrorSchema = z.object({
  code: CompilationErrorCodeSchema,
  message: z.string(),
  stepId: z.string().optional(),
  severity: CompilationErrorSeveritySchema,
  /** What fails at run time if the owner goes on regardless. */
  predictedConsequence: z.string(),
  /** True exactly for `likely_fail`. */
  overridable: z.boolean(),
  policyReason: PolicyReasonSchema.optional(),
  /** An input field, a collection, an output key or a stream, by code. */
  field: z.string().optional(),
  toolName: z.string().optional(),
  fromStepId: z.string().optional(),
  /** The same error has the same id after a recompile: acknowledgements and questions hang on it. */
  errorId: z.string(),
  /** The error of the same step that explains this one; screens fold this one behind it. */
  suppressedBy: z.string().optional(),
  /** Automatic repair gave up on it, and a question to the owner stands beside it. */
  forceEscalated: z.boolean().optional(),
});
export type CompilationError = z.infer<typeof CompilationErrorSchema>;

/** The owner's word that a run may go ahead in spite of one error. */
export const RunCompileOverrideSchema = z.object({
  errorId: z.string(),
  code: CompilationErrorCodeSchema,
  stepId: z.string().optional(),
  policyReason: PolicyReasonSchema.optional(),
  ackedAt: z.iso.datetime(),
  /** A profile id when the window has one, else the workspace's. */
  ackedBy: z.string(),
});
export type RunCompileOverride = z.infer<typeof RunCompileOverrideSchema>;
