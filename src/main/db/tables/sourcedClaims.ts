import { index, sqliteTable, text } from 'drizzle-orm/sqlite-core';
import type {
  ComputedValuePayload,
  ContainerType,
  SourcedClaimSpec,
  SourceRef,
} from '#shared/schemas/sourcedClaim.ts';
import { jsonList, jsonRecord, time } from './columns.ts';

/** A document or a cell holds only a claim's id. */
export const sourcedClaims = sqliteTable(
  'sourced_claims',
  {
    id: text('id').primaryKey(),
    workspaceId: text('workspace_id').notNull(),
    containerType: text('container_type').$type<ContainerType>().notNull(),
    containerId: text('container_id').notNull(),
    anchor: jsonRecord('anchor'),
    claimType: text('claim_type').notNull(),
    renderKind: text('render_kind').notNull(),
    textSnapshot: text('text_snapshot'),
    status: text('status').notNull(),
    sourceRefs: jsonList<SourceRef>('source_refs'),
    evidence: jsonList<SourcedClaimSpec['evidence'][number]>('evidence'),
    reasoningSummary: text('reasoning_summary'),
    generatedByRunId: text('generated_by_run_id'),
    generatedByToolCallId: text('generated_by_tool_call_id'),
    lastVerifiedAt: time('last_verified_at'),
    lastError: text('last_error'),
    computedValuePayload: jsonRecord<ComputedValuePayload>('computed_value_payload'),
    createdAt: time('created_at').notNull(),
    updatedAt: time('updated_at').notNull(),
  },
  (table) => [
    index('idx_sourced_claims_container').on(table.containerId),
    index('idx_sourced_claims_workspace').on(table.workspaceId),
  ],
);
