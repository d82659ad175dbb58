CREATE TABLE `rfp_scan_budget_reservations` (
	`id` text PRIMARY KEY NOT NULL,
	`workspace_id` text NOT NULL,
	`scan_id` text NOT NULL,
	`run_id` text NOT NULL,
	`phase` text NOT NULL,
	`work_unit_key` text NOT NULL,
	`attempt` integer NOT NULL,
	`reserved_cost_micros` integer NOT NULL,
	`reserved_calls` integer NOT NULL,
	`settled_cost_micros` integer,
	`settled_calls` integer,
	`charge_status` text NOT NULL,
	`usage_json` text,
	`created_at` text NOT NULL,
	`updated_at` text NOT NULL,
	FOREIGN KEY (`scan_id`) REFERENCES `rfp_scans`(`id`) ON UPDATE no action ON DELETE no action
);
--> statement-breakpoint
CREATE UNIQUE INDEX `uniq_rfp_budget_request` ON `rfp_scan_budget_reservations` (`scan_id`,`run_id`,`phase`,`work_unit_key`,`attempt`);--> statement-breakpoint
CREATE INDEX `idx_rfp_budget_scan` ON `rfp_scan_budget_reservations` (`workspace_id`,`scan_id`,`phase`);--> statement-breakpoint
CREATE TABLE `rfp_scan_reductions` (
	`id` text PRIMARY KEY NOT NULL,
	`workspace_id` text NOT NULL,
	`scan_id` text NOT NULL,
	`attempt` integer NOT NULL,
	`parent_attempt_id` text,
	`reserved_run_id` text NOT NULL,
	`playbook_id` text,
	`run_id` text,
	`status` text NOT NULL,
	`phase` text NOT NULL,
	`lease_generation` integer DEFAULT 0 NOT NULL,
	`lease_owner` text,
	`heartbeat_at` text,
	`lease_expires_at` text,
	`input_revision` integer DEFAULT 0 NOT NULL,
	`selection_revision` integer,
	`checkpoint_json` text DEFAULT '{}' NOT NULL,
	`error` text,
	`stop_reason` text,
	`report_json` text,
	`result_snapshot_json` text,
	`created_at` text NOT NULL,
	`updated_at` text NOT NULL,
	`finished_at` text,
	FOREIGN KEY (`scan_id`) REFERENCES `rfp_scans`(`id`) ON UPDATE no action ON DELETE no action,
	FOREIGN KEY (`playbook_id`) REFERENCES `playbooks`(`id`) ON UPDATE no action ON DELETE set null,
	FOREIGN KEY (`run_id`) REFERENCES `workflow_runs`(`id`) ON UPDATE no action ON DELETE set null
);
--> statement-breakpoint
CREATE UNIQUE INDEX `uniq_rfp_reduction_attempt` ON `rfp_scan_reductions` (`scan_id`,`attempt`);--> statement-breakpoint
CREATE UNIQUE INDEX `uniq_rfp_reduction_reserved_run` ON `rfp_scan_reductions` (`reserved_run_id`);--> statement-breakpoint
CREATE UNIQUE INDEX `uniq_rfp_reduction_run` ON `rfp_scan_reductions` (`run_id`) WHERE run_id IS NOT NULL;--> statement-breakpoint
CREATE UNIQUE INDEX `uniq_rfp_reduction_active` ON `rfp_scan_reductions` (`scan_id`) WHERE status IN ('reserved', 'queued', 'running', 'interrupted');--> statement-breakpoint
CREATE INDEX `idx_rfp_reduction_workspace_scan` ON `rfp_scan_reductions` (`workspace_id`,`scan_id`,`attempt`);--> statement-breakpoint
CREATE TABLE `rfp_scan_selection_items` (
	`id` text PRIMARY KEY NOT NULL,
	`workspace_id` text NOT NULL,
	`scan_id` text NOT NULL,
	`reduction_id` text NOT NULL,
	`selection_revision` integer NOT NULL,
	`group_key` text NOT NULL,
	`source_ids_json` text NOT NULL,
	`observation_ids_json` text NOT NULL,
	`candidate_id` text,
	`screening_version` text NOT NULL,
	`score` real,
	`lane` text NOT NULL,
	`decision` text NOT NULL,
	`reasons_json` text DEFAULT '[]' NOT NULL,
	`rank` integer NOT NULL,
	`created_at` text NOT NULL,
	FOREIGN KEY (`scan_id`) REFERENCES `rfp_scans`(`id`) ON UPDATE no action ON DELETE no action,
	FOREIGN KEY (`reduction_id`) REFERENCES `rfp_scan_reductions`(`id`) ON UPDATE no action ON DELETE no action,
	FOREIGN KEY (`candidate_id`) REFERENCES `rfp_scan_candidates`(`id`) ON UPDATE no action ON DELETE no action
);
--> statement-breakpoint
CREATE UNIQUE INDEX `uniq_rfp_selection_item` ON `rfp_scan_selection_items` (`reduction_id`,`selection_revision`,`group_key`);--> statement-breakpoint
CREATE INDEX `idx_rfp_selection_candidate` ON `rfp_scan_selection_items` (`workspace_id`,`reduction_id`,`candidate_id`);--> statement-breakpoint
ALTER TABLE `rfp_scan_assessments` ADD `assessment_format_version` text;--> statement-breakpoint
ALTER TABLE `rfp_scan_assessments` ADD `input_manifest_hash` text;--> statement-breakpoint
ALTER TABLE `rfp_scan_tasks` ADD `source_role` text;--> statement-breakpoint
CREATE UNIQUE INDEX `uniq_rfp_scan_task_legacy_attempt` ON `rfp_scan_tasks` (`scan_id`,`channel`) WHERE source_role IS NULL;--> statement-breakpoint
CREATE UNIQUE INDEX `uniq_rfp_scan_task_source_attempt` ON `rfp_scan_tasks` (`scan_id`,`source_role`) WHERE source_role IS NOT NULL;