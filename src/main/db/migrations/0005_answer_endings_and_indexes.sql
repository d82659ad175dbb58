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
ALTER TABLE `chat_messages` ADD `ending` text;--> statement-breakpoint
CREATE INDEX `idx_chat_messages_order` ON `chat_messages` (`session_id`);