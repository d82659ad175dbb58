import { z } from 'zod';

/** The format of every stored plan record; readers refuse another one. */
export const WES_VERSION = '0.1';
export const WesVersionSchema = z.literal(WES_VERSION);

/** What a step does. `branch` and `loop` can be written down, but not run yet. */
export const WES_ACTION_TYPES = [
  'search',
  'read',
  'query',
  'analyze',
  'transform',
  'draft',
  'create',
  'update',
  'delete',
  'send',
  'approve',
  'verify',
  'branch',
  'loop',
] as const;
export const WesActionTypeSchema = z.enum(WES_ACTION_TYPES);
export type WesActionType = z.infer<typeof WesActionTypeSchema>;

export const PlanArchetypeSchema = z.enum([
  'record_pipeline',
  'fanout_aggregate',
  'single_call_delivery',
  'evidence_document',
  'document_update',
  'monitoring_watcher',
  'human_approval',
  'custom',
]);
export type PlanArchetype = z.infer<typeof PlanArchetypeSchema>;

export const SemanticOperationTypeSchema = z.enum([
  'search_records',
  'fetch_records',
  'stage_records',
  'normalize_records',
  'filter_unseen',
  'rank_records',
  'aggregate',
  'draft_artifact',
  'write_artifact',
  'draft_message',
  'send_message',
  'emit_records',
  'create_todo',
  'read_artifact',
  'edit_artifact',
  'ask_approval',
  'verify',
]);
export type SemanticOperationType = z.infer<typeof SemanticOperationTypeSchema>;

/** Something an operation still needs before it can be bound. */
export const UnresolvedSlotSchema = z.object({
  id: z.string(),
  reason: z.string(),
  expectedKind: z.enum(['tool', 'field', 'destination', 'credential', 'content', 'policy']),
});
export type UnresolvedSlot = z.infer<typeof UnresolvedSlotSchema>;

/** What a step does when it receives nothing, in the order in which the owner is offered the choices. */
export const OnEmptyBehaviorSchema = z.enum(['continue', 'skip_downstream', 'fail']);
export type OnEmptyBehavior = z.infer<typeof OnEmptyBehaviorSchema>;

/** What an operation hands on. */
export const OutputContractSchema = z.object({
  produces: z.enum(['records', 'artifact', 'message', 'none']),
  recordShape: z.literal('entity.fieldShape').optional(),
});
export type OutputContract = z.infer<typeof OutputContractSchema>;
