import { isManagedRouteAvailable } from '../callAccess.ts';
import { getApiKey } from '../keys/apiKeys.ts';
import { REASONING_CANDIDATES } from './candidates.ts';
import { pickModel } from './pickModel.ts';

export type CompileErrorClass = 'wiring' | 'invariant' | 'structural' | 'ambiguous';

export interface CompileHint {
  errorClass: CompileErrorClass;
  /** Of the whole authoring session. */
  stepCount?: number;
}

/** A session with more steps needs a better model even for its wiring. */
const MAX_STEPS_FOR_ECONOMY = 5;

const SONNET_4_6 = 'claude-sonnet-4-6';

/** Models at least as good at repairs as Sonnet 4.6. */
const STRONG_MODELS: ReadonlySet<string> = new Set([
  SONNET_4_6,
  'claude-sonnet-5',
  ...REASONING_CANDIDATES.map(({ model }) => model),
]);

/** The codes of the compiler's errors; whatever is not listed is an "invariant". */
const CLASS_OF_CODE: ReadonlyMap<string, CompileErrorClass> = new Map([
  ...[
    'required_input_unwired',
    'missing_staging',
    'staging_collection_misalignment',
    'fromfield_unreachable',
    'raw_without_extractor',
    'action_type_tool_mismatch',
    'outputkey_judgment_no_staging',
    'run_code_for_judgment',
    'missing_multi_source_merge',
    'unreachable_identity_field',
    'dataflow_shape_mismatch',
  ].map((code) => [code, 'wiring'] as const),
  ['step_count_mismatch', 'structural'],
  ['compile_llm_failed', 'structural'],
  ['tool_unresolved', 'ambiguous'],
]);

export function classifyCompileError(code: string): CompileErrorClass {
  return CLASS_OF_CODE.get(code) ?? 'invariant';
}

/** The model to repair a plan with, or null. What is left of the budget plays no part. */
export function pickCompileAgentModel(workspaceId?: string, hint?: CompileHint): string | null {
  switch (hint?.errorClass) {
    case 'ambiguous':
      return null;
    case 'invariant':
    case 'structural':
      return floorAtSonnet46(pickModel(workspaceId, 'reasoning'));
    case 'wiring':
      if ((hint.stepCount ?? 0) <= MAX_STEPS_FOR_ECONOMY) return pickModel(workspaceId, 'economy');
      return floorAtSonnet46(pickModel(workspaceId, 'balanced'));
    case undefined:
      return floorAtSonnet46(pickModel(workspaceId, 'balanced'));
  }
}

/** Replaces a weaker pick where Sonnet 4.6 can be called. */
function floorAtSonnet46(pick: string | null): string | null {
  if (pick === null || STRONG_MODELS.has(pick)) return pick;
  return getApiKey('anthropic') !== null || isManagedRouteAvailable() ? SONNET_4_6 : pick;
}
