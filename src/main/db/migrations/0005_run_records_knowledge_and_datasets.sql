CREATE TABLE `company_state_events` (
	`id` text PRIMARY KEY NOT NULL,
	`workspace_id` text NOT NULL,
	`entity_id` text NOT NULL,
	`event_type` text NOT NULL,
	`field` text,
	`old_value_json` text,
	`new_value_json` text,
	`source_ref` text,
	`occurred_at` text NOT NULL
);
--> statement-breakpoint
CREATE INDEX `idx_cse_workspace` ON `company_state_events` (`workspace_id`,`occurred_at`);--> statement-breakpoint
CREATE INDEX `idx_cse_entity` ON `company_state_events` (`entity_id`);--> statement-breakpoint
CREATE TABLE `knowledge_gap_signals` (
	`id` text PRIMARY KEY NOT NULL,
	`workspace_id` text NOT NULL,
	`kind` text NOT NULL,
	`question` text NOT NULL,
	`answer` text,
	`excerpt` text,
	`run_id` text,
	`session_id` text,
	`agent_id` text,
	`consumed_at` text,
	`gap_id` text,
	`created_at` text NOT NULL
);
--> statement-breakpoint
CREATE INDEX `idx_kgs_open` ON `knowledge_gap_signals` (`workspace_id`,`consumed_at`,`created_at`);--> statement-breakpoint
CREATE INDEX `idx_kgs_question` ON `knowledge_gap_signals` (`workspace_id`,`kind`,`question`);--> statement-breakpoint
CREATE TABLE `knowledge_gaps` (
	`id` text PRIMARY KEY NOT NULL,
	`workspace_id` text NOT NULL,
	`fact_key` text NOT NULL,
	`label` text NOT NULL,
	`question` text NOT NULL,
	`answer_shape` text NOT NULL,
	`options` text,
	`proposed_value` text,
	`why` text NOT NULL,
	`evidence_count` integer DEFAULT 0 NOT NULL,
	`blocked_runs` integer DEFAULT 0 NOT NULL,
	`evidence_run_ids` text DEFAULT '[]' NOT NULL,
	`status` text DEFAULT 'open' NOT NULL,
	`claim_id` text,
	`feed_item_id` text,
	`last_seen_at` text NOT NULL,
	`created_at` text NOT NULL,
	`updated_at` text NOT NULL
);
--> statement-breakpoint
CREATE UNIQUE INDEX `uniq_kg_fact` ON `knowledge_gaps` (`workspace_id`,`fact_key`);--> statement-breakpoint
CREATE TABLE `dataset_lineage` (
	`id` text PRIMARY KEY NOT NULL,
	`dataset_id` text NOT NULL,
	`op` text NOT NULL,
	`source_kind` text,
	`source_ref` text,
	`run_id` text,
	`created_at` text NOT NULL,
	`details_json` text,
	FOREIGN KEY (`dataset_id`) REFERENCES `datasets`(`id`) ON UPDATE no action ON DELETE cascade
);
--> statement-breakpoint
CREATE INDEX `idx_dataset_lineage_dataset` ON `dataset_lineage` (`dataset_id`,`created_at`);--> statement-breakpoint
CREATE TABLE `datasets` (
	`id` text PRIMARY KEY NOT NULL,
	`workspace_id` text NOT NULL,
	`name` text NOT NULL,
	`description` text DEFAULT '' NOT NULL,
	`scope_kind` text NOT NULL,
	`scope_id` text,
	`storage_path` text NOT NULL,
	`schema_json` text,
	`profile_json` text,
	`profile_hash` text DEFAULT '' NOT NULL,
	`row_count` integer DEFAULT 0 NOT NULL,
	`byte_size` integer DEFAULT 0 NOT NULL,
	`status` text DEFAULT 'active' NOT NULL,
	`created_at` text NOT NULL,
	`updated_at` text NOT NULL,
	`promoted_at` text
);
--> statement-breakpoint
CREATE INDEX `idx_datasets_workspace` ON `datasets` (`workspace_id`,`updated_at`);--> statement-breakpoint
CREATE TABLE `knowledge_applicability` (
	`id` text PRIMARY KEY NOT NULL,
	`workspace_id` text NOT NULL,
	`target_type` text NOT NULL,
	`target_id` text NOT NULL,
	`origin_program_id` text,
	`scope_key` text NOT NULL,
	`usage` text NOT NULL,
	`source_id` text,
	`source_key` text,
	`metadata` text,
	`created_at` text NOT NULL,
	`updated_at` text NOT NULL
);
--> statement-breakpoint
CREATE UNIQUE INDEX `uniq_ka_target` ON `knowledge_applicability` (`workspace_id`,`target_type`,`target_id`);--> statement-breakpoint
CREATE INDEX `idx_ka_scope` ON `knowledge_applicability` (`workspace_id`,`scope_key`);--> statement-breakpoint
CREATE INDEX `idx_ka_origin` ON `knowledge_applicability` (`workspace_id`,`origin_program_id`);--> statement-breakpoint
CREATE TABLE `knowledge_edges` (
	`id` text PRIMARY KEY NOT NULL,
	`workspace_id` text NOT NULL,
	`from_entity_id` text NOT NULL,
	`to_entity_id` text NOT NULL,
	`relation` text NOT NULL,
	`weight` real DEFAULT 1 NOT NULL,
	`derived_from_claim_id` text,
	`created_at` text NOT NULL
);
--> statement-breakpoint
CREATE UNIQUE INDEX `uniq_kedge` ON `knowledge_edges` (`workspace_id`,`from_entity_id`,`to_entity_id`,`relation`);--> statement-breakpoint
CREATE INDEX `idx_kedge_to` ON `knowledge_edges` (`workspace_id`,`to_entity_id`);--> statement-breakpoint
CREATE TABLE `knowledge_evidence` (
	`id` text PRIMARY KEY NOT NULL,
	`workspace_id` text NOT NULL,
	`target_type` text NOT NULL,
	`target_id` text NOT NULL,
	`source_id` text NOT NULL,
	`span_start` integer,
	`span_end` integer,
	`strength` real DEFAULT 1 NOT NULL,
	`created_at` text NOT NULL
);
--> statement-breakpoint
CREATE INDEX `idx_kev_workspace` ON `knowledge_evidence` (`workspace_id`);--> statement-breakpoint
CREATE INDEX `idx_kev_target` ON `knowledge_evidence` (`target_id`,`target_type`);--> statement-breakpoint
CREATE INDEX `idx_kev_source` ON `knowledge_evidence` (`source_id`);--> statement-breakpoint
CREATE TABLE `knowledge_extraction_cache` (
	`id` text PRIMARY KEY NOT NULL,
	`workspace_id` text NOT NULL,
	`content_hash` text NOT NULL,
	`source_kind` text NOT NULL,
	`result_json` text NOT NULL,
	`extractor_version` text NOT NULL,
	`created_at` text NOT NULL
);
--> statement-breakpoint
CREATE UNIQUE INDEX `uniq_kec_input` ON `knowledge_extraction_cache` (`workspace_id`,`content_hash`,`extractor_version`);--> statement-breakpoint
CREATE TABLE `knowledge_memory_compat` (
	`memory_item_id` text PRIMARY KEY NOT NULL,
	`workspace_id` text NOT NULL,
	`target_type` text NOT NULL,
	`target_id` text NOT NULL,
	`direction` text NOT NULL,
	`created_at` text NOT NULL,
	FOREIGN KEY (`memory_item_id`) REFERENCES `memory_items`(`id`) ON UPDATE no action ON DELETE cascade
);
--> statement-breakpoint
CREATE INDEX `idx_kmc_target` ON `knowledge_memory_compat` (`workspace_id`,`target_type`,`target_id`);--> statement-breakpoint
CREATE TABLE `knowledge_projections` (
	`id` text PRIMARY KEY NOT NULL,
	`workspace_id` text NOT NULL,
	`kind` text NOT NULL,
	`key` text NOT NULL,
	`title` text NOT NULL,
	`body` text NOT NULL,
	`source_claim_ids` text DEFAULT '[]' NOT NULL,
	`generated_at` text NOT NULL,
	`generator` text,
	`stale` integer DEFAULT false NOT NULL,
	`last_retrieved_at` text
);
--> statement-breakpoint
CREATE UNIQUE INDEX `uniq_kp_key` ON `knowledge_projections` (`workspace_id`,`kind`,`key`);--> statement-breakpoint
CREATE TABLE `contract_events` (
	`event_id` text PRIMARY KEY NOT NULL,
	`workspace_id` text NOT NULL,
	`run_id` text,
	`step_id` text,
	`call_id` text,
	`kind` text NOT NULL,
	`mode` text NOT NULL,
	`outcome` text,
	`reason_code` text NOT NULL,
	`tool_name` text,
	`detail_json` text,
	`created_at` text NOT NULL,
	`run_deleted_at` text
);
--> statement-breakpoint
CREATE INDEX `idx_contract_events_run` ON `contract_events` (`run_id`);--> statement-breakpoint
CREATE INDEX `idx_contract_events_workspace_created` ON `contract_events` (`workspace_id`,`created_at`);--> statement-breakpoint
CREATE TABLE `run_plan_progress` (
	`entry_id` text PRIMARY KEY NOT NULL,
	`workspace_id` text NOT NULL,
	`run_id` text NOT NULL,
	`plan_id` text,
	`plan_version` integer,
	`step_id` text NOT NULL,
	`step_index` integer NOT NULL,
	`display_label` text NOT NULL,
	`declared_status` text NOT NULL,
	`updated_at` text NOT NULL,
	`run_deleted_at` text
);
--> statement-breakpoint
CREATE UNIQUE INDEX `idx_run_plan_progress_run_step` ON `run_plan_progress` (`run_id`,`step_id`);--> statement-breakpoint
CREATE INDEX `idx_run_plan_progress_workspace` ON `run_plan_progress` (`workspace_id`);--> statement-breakpoint
DROP INDEX `idx_workflow_runs_workspace`;--> statement-breakpoint
CREATE INDEX `idx_workflow_runs_outcome` ON `workflow_runs` (`workspace_id`,`status`,`end_time`);--> statement-breakpoint
CREATE INDEX `idx_workflow_runs_brief` ON `workflow_runs` (`workspace_id`,`status`,`end_time`) WHERE CASE WHEN json_valid(inputs) THEN inputs ->> 'notifyOnBrief' END = 1;--> statement-breakpoint
CREATE INDEX `idx_workflow_runs_workspace` ON `workflow_runs` (`workspace_id`,`start_time`,`status`,`mode`,`parent_run_id`,`dismissed_at`,`id`,`playbook_id`,`playbook_name`,`agent_id`,`agent_name`,`trigger_kind`,`triggered_by`,`cost`,`end_time`,`room_id`,`task_id`,`task_title`,`notified_at`,CASE WHEN json_valid(playbook_snapshot) THEN playbook_snapshot ->> '$.finalOutput.destination' END,CASE WHEN json_valid(playbook_snapshot) THEN json_array_length(playbook_snapshot -> '$.steps') END,`error`,`run_summary`,`inputs`);--> statement-breakpoint
ALTER TABLE `chat_messages` ADD `ending` text;--> statement-breakpoint
ALTER TABLE `chat_messages` ADD `forgotten_at` text;--> statement-breakpoint
CREATE INDEX `idx_chat_messages_order` ON `chat_messages` (`session_id`);--> statement-breakpoint
ALTER TABLE `memory_items` ADD `distilled_into` text;--> statement-breakpoint
CREATE INDEX `idx_knowledge_docs_source` ON `knowledge_docs` (`workspace_id`,`source_path`,`source_vault_id`);--> statement-breakpoint
CREATE INDEX `idx_knowledge_docs_coverage` ON `knowledge_docs` (`workspace_id`,`created_at`,`id`,`updated_at`,`domain`,`usage_count`,`title`);