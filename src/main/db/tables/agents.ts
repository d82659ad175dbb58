/*
 * Declares the SQLite tables for agents, for standing rules and for skills, from which Drizzle
 * also derives the types of their rows. Each row carries the id of its workspace, and each table
 * has an index on it. The tables are tied to others only by ids in plain text or in JSON lists,
 * without foreign keys: deleting a linked row changes nothing here, so a reader must expect ids
 * that lead nowhere. The names in quotes are those in the database, and changing one needs a
 * matching change to existing databases.
 */
import { index, integer, real, sqliteTable, text } from 'drizzle-orm/sqlite-core';
import type { AgentRuntimeConfig } from '#shared/schemas/agentRuntimeConfig.ts';
import { flag, isUnconverted, jsonList, jsonRecord, time } from './columns.ts';

/**
 * An insert has to give id, workspace, name and creation time, which have no default here; the
 * other columns have one or may be null. The unions given to $type bind only TypeScript: the table
 * has no check on them, so SQLite would store another word in status or riskTolerance, and a value
 * dropped from a union can still stand in old rows. Most lists start as an empty array and cannot
 * be null, but enabledSkills can, so its readers have two forms of empty to handle. A null
 * maxCostPerRun means that no amount is set.
 */
export const agents = sqliteTable(
  'agents',
  {
    id: text('id').primaryKey(),
    workspaceId: text('workspace_id').notNull(),
    name: text('name').notNull(),
    role: text('role').notNull().default(''),
    description: text('description').notNull().default(''),
    status: text('status').$type<'active' | 'inactive'>().notNull().default('active'),
    agentType: text('agent_type').$type<'standard' | 'research'>().notNull().default('standard'),
    avatar: text('avatar').notNull().default(''),
    /** Empty: every category is allowed. */
    permissions: jsonList('permissions').notNull().default([]),
    tools: jsonList('tools').notNull().default([]),
    riskTolerance: text('risk_tolerance').$type<'low' | 'medium' | 'high'>().notNull().default('medium'),
    writingStyle: text('writing_style').notNull().default(''),
    preferredModel: text('preferred_model'),
    /** Null: the built-in runtime. */
    runtimeConfig: jsonRecord<AgentRuntimeConfig>('runtime_config'),
    planApproval: text('plan_approval').$type<'auto' | 'require_approval'>().notNull().default('auto'),
    memory: jsonList('memory').notNull().default([]),
    /** Categories of connections; null or empty allows all. */
    enabledSkills: jsonList('enabled_skills'),
    linkedGuidelines: jsonList('linked_guidelines').notNull().default([]),
    linkedContextFiles: jsonList('linked_context_files').notNull().default([]),
    linkedMemoryItems: jsonList('linked_memory_items').notNull().default([]),
    /** `entity:`, `projection:` or `claim:`, and the id. */
    linkedKnowledgeIds: jsonList('linked_knowledge_ids').notNull().default([]),
    linkedKnowledgeDocIds: jsonList('linked_knowledge_doc_ids').notNull().default([]),
    linkedSkills: jsonList('linked_skills').notNull().default([]),
    outputLength: text('output_length')
      .$type<'concise' | 'standard' | 'detailed'>()
      .notNull()
      .default('standard'),
    citationPolicy: text('citation_policy')
      .$type<'always' | 'when_available' | 'never'>()
      .notNull()
      .default('when_available'),
    restrictions: jsonList('restrictions').notNull().default([]),
    /** In US dollars. */
    maxCostPerRun: real('max_cost_per_run'),
    createdAt: time('created_at').notNull(),
    createdBySessionId: text('created_by_session_id'),
    createdByRunId: text('created_by_run_id'),
  },
  (table) => [
    index('idx_agents_workspace').on(table.workspaceId),
    index('idx_agents_status').on(table.status),
  ],
);

/** Standing rules. The guidelines that an agent links are knowledge documents, not these. */
export const guidelines = sqliteTable(
  'guidelines',
  {
    id: text('id').primaryKey(),
    workspaceId: text('workspace_id').notNull(),
    name: text('name').notNull(),
    rule: text('rule').notNull(),
    active: flag('active').notNull().default(true),
    /** Ids of playbooks and agents. */
    appliesTo: jsonList('applies_to').notNull().default([]),
    activationMode: text('activation_mode').$type<'always' | 'when_relevant'>().notNull().default('always'),
    createdAt: time('created_at').notNull(),
    createdBySessionId: text('created_by_session_id'),
    createdByRunId: text('created_by_run_id'),
  },
  (table) => [
    index('idx_guidelines_workspace').on(table.workspaceId),
    index('idx_guidelines_active').on(table.active),
    index('idx_guidelines_activation').on(table.activationMode),
  ],
);

/**
 * Two columns say whether a skill is in use, and nothing in the table ties them: active can be
 * true while status is draft or archived, so a query on one says nothing of the other. A new skill
 * starts as when_relevant, unlike a guideline, which starts as always. linkedResources and
 * instructionsFormat have defaults but no notNull, so their row types include null. The last index
 * is partial: it holds only rows that isUnconverted selects by instructions_format, and SQLite
 * uses it just for queries whose condition implies that one.
 */
export const skills = sqliteTable(
  'skills',
  {
    id: text('id').primaryKey(),
    workspaceId: text('workspace_id').notNull(),
    name: text('name').notNull(),
    description: text('description').notNull().default(''),
    category: text('category')
      .$type<
        'general' | 'writing' | 'analysis' | 'coding' | 'research' | 'communication' | 'data' | 'custom'
      >()
      .notNull()
      .default('general'),
    instructions: text('instructions').notNull().default(''),
    linkedResources: jsonList<{ type: 'context_file' | 'artifact'; id: string }>('linked_resources').default(
      [],
    ),
    activationMode: text('activation_mode')
      .$type<'always' | 'when_relevant'>()
      .notNull()
      .default('when_relevant'),
    active: flag('active').notNull().default(true),
    status: text('status').$type<'active' | 'draft' | 'archived'>().notNull().default('active'),
    usageCount: integer('usage_count').notNull().default(0),
    createdAt: time('created_at').notNull(),
    lastModified: time('last_modified').notNull(),
    createdBySessionId: text('created_by_session_id'),
    createdByRunId: text('created_by_run_id'),
    instructionsFormat: text('instructions_format').default('markdown'),
    instructionsOriginal: text('instructions_original'),
    instructionsMigrationWarnings: text('instructions_migration_warnings'),
    instructionsMigrationError: text('instructions_migration_error'),
    /** The catalog that a skill was installed from; null for the workspace's own. */
    source: text('source'),
    sourceUrl: text('source_url'),
    sourceSkillId: text('source_skill_id'),
    sourceRevision: text('source_revision'),
  },
  (table) => [
    index('idx_skills_workspace').on(table.workspaceId),
    index('idx_skills_status').on(table.status),
    index('idx_skills_activation').on(table.activationMode),
    index('idx_skills_active').on(table.active),
    index('idx_skills_source_skill_id').on(table.sourceSkillId),
    index('idx_skills_unconverted').on(table.id).where(isUnconverted('instructions_format')),
  ],
);
