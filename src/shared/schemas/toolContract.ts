import { z } from 'zod';

export const SideEffectTypeSchema = z.enum([
  'none',
  'internal_read',
  'external_read',
  'internal_write',
  'external_write',
  'external_send',
  'destructive',
  'financial',
]);
export type SideEffectType = z.infer<typeof SideEffectTypeSchema>;

const READ_ONLY_SIDE_EFFECTS: ReadonlySet<SideEffectType> = new Set([
  'none',
  'internal_read',
  'external_read',
]);

export function isReadOnlySideEffect(sideEffect: SideEffectType): boolean {
  return READ_ONLY_SIDE_EFFECTS.has(sideEffect);
}

/** What somebody outside notices, or what can't be taken back. */
export const CONSEQUENTIAL_SIDE_EFFECTS: readonly SideEffectType[] = [
  'external_write',
  'external_send',
  'financial',
  'destructive',
];

export const RiskLevelSchema = z.enum(['low', 'medium', 'high', 'critical']);
export type RiskLevel = z.infer<typeof RiskLevelSchema>;

export const ToolFailureModeSchema = z.object({
  code: z.string(),
  description: z.string(),
  retryable: z.boolean(),
});
export type ToolFailureMode = z.infer<typeof ToolFailureModeSchema>;

/** Where a compiled plan must take a tool input from. */
export const FieldSourcePolicySchema = z.enum(['static', 'upstream', 'user', 'derived', 'record_map']);
export type FieldSourcePolicy = z.infer<typeof FieldSourcePolicySchema>;

export const FailureClassSchema = z.enum(['auth', 'rate_limit', 'data', 'llm', 'api', 'logic']);
export type FailureClass = z.infer<typeof FailureClassSchema>;

export const RepairModeSchema = z.enum(['auto', 'assisted', 'replan', 'escalate']);
export type RepairMode = z.infer<typeof RepairModeSchema>;

export const ToolRepairStrategySchema = z.object({
  /** The code of the failure mode that it answers. */
  failureMode: z.string(),
  failureClass: FailureClassSchema,
  mode: RepairModeSchema,
  strategy: z.string(),
  maxAttempts: z.int().positive().optional(),
  backoffMs: z.int().nonnegative().optional(),
  userPrompt: z.string().optional(),
  fallbackToolName: z.string().optional(),
});
export type ToolRepairStrategy = z.infer<typeof ToolRepairStrategySchema>;

const ExecutionModeSchema = z.discriminatedUnion('kind', [
  z.object({ kind: z.literal('scalar') }),
  z.object({ kind: z.literal('per_item'), sourceField: z.string(), recordAlias: z.string().optional() }),
]);

/** What calling a tool does to the world, how it fails and how a plan may wire it. */
export const ToolContractSchema = z
  .object({
    toolName: z.string(),
    sideEffects: SideEffectTypeSchema,
    riskLevel: RiskLevelSchema,
    isIdempotent: z.boolean(),
    authRequiredScopes: z.array(z.string()).optional(),
    failureModes: z.array(ToolFailureModeSchema).optional(),
    repairStrategies: z.array(ToolRepairStrategySchema).optional(),
    rollbackCapable: z.boolean().default(false),
    rollbackToolName: z.string().optional(),
    cacheableTtlSeconds: z.int().nonnegative().optional(),
    mockResponse: z.unknown().optional(),
    /** The records carry outside identities (links, ids) that must be staged before anything is written. */
    producesExternalRecords: z.boolean().optional(),
    complianceLevel: z.enum(['complete', 'partial', 'legacy']).optional(),
    requiredInputSources: z.record(z.string(), FieldSourcePolicySchema).optional(),
    executionMode: ExecutionModeSchema.optional(),
    recordIdentity: z.array(z.string()).optional(),
    outputClass: z.enum(['structural', 'raw']).optional(),
    schemaConfidence: z.enum(['declared', 'inferred', 'unknown']).optional(),
    /** From the destination's field name to the template that fills it. */
    fieldMappingHints: z.record(z.string(), z.string()).optional(),
  })
  .refine((contract) => !contract.rollbackCapable || Boolean(contract.rollbackToolName), {
    path: ['rollbackToolName'],
    message: 'rollbackCapable=true requires rollbackToolName',
  })
  .refine(
    (contract) => contract.cacheableTtlSeconds === undefined || isReadOnlySideEffect(contract.sideEffects),
    {
      path: ['cacheableTtlSeconds'],
      message: 'cacheableTtlSeconds is only valid for read-only side effects',
    },
  );
export type ToolContract = z.infer<typeof ToolContractSchema>;

/** Assumed of a connection's tool that declares nothing: the cautious reading of every field. */
export const DEFAULT_MCP_CONTRACT: Omit<ToolContract, 'toolName'> = {
  sideEffects: 'external_write',
  riskLevel: 'high',
  isIdempotent: false,
  rollbackCapable: false,
  repairStrategies: [
    {
      failureMode: 'permission_denied',
      failureClass: 'auth',
      mode: 'assisted',
      strategy: 'ask_user_to_reauth',
      maxAttempts: 1,
    },
    {
      failureMode: 'rate_limited',
      failureClass: 'rate_limit',
      mode: 'auto',
      strategy: 'retry_with_backoff',
      maxAttempts: 2,
      backoffMs: 5000,
    },
  ],
};
