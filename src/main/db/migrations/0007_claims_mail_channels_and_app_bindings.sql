CREATE TABLE `authoring_compile_sessions` (
	`id` text PRIMARY KEY NOT NULL,
	`authoring_session_id` text NOT NULL,
	`workspace_id` text NOT NULL,
	`state` text NOT NULL,
	`current_step_id` text,
	`budget_max_usd` real NOT NULL,
	`budget_spent_usd` real DEFAULT 0 NOT NULL,
	`wall_clock_started_at` text NOT NULL,
	`wall_clock_paused_at` text,
	`wall_clock_elapsed_ms` integer DEFAULT 0 NOT NULL,
	`wall_clock_max_ms` integer NOT NULL,
	`global_judge_verdict_json` text,
	`created_at` text NOT NULL,
	`ended_at` text,
	`cancel_reason` text,
	FOREIGN KEY (`authoring_session_id`) REFERENCES `authoring_sessions`(`id`) ON UPDATE no action ON DELETE cascade
);
--> statement-breakpoint
CREATE INDEX `idx_authoring_compile_sessions_session` ON `authoring_compile_sessions` (`authoring_session_id`,`created_at`);--> statement-breakpoint
CREATE INDEX `idx_authoring_compile_sessions_state` ON `authoring_compile_sessions` (`state`);--> statement-breakpoint
CREATE TABLE `authoring_compile_step_attempts` (
	`id` text PRIMARY KEY NOT NULL,
	`compile_session_id` text NOT NULL,
	`step_id` text NOT NULL,
	`attempt_number` integer NOT NULL,
	`workflow_run_id` text,
	`status` text NOT NULL,
	`repair_event_id` text,
	`output_hash` text,
	`cost_usd` real DEFAULT 0 NOT NULL,
	`review_decision_json` text,
	`started_at` text NOT NULL,
	`ended_at` text,
	FOREIGN KEY (`compile_session_id`) REFERENCES `authoring_compile_sessions`(`id`) ON UPDATE no action ON DELETE cascade
);
--> statement-breakpoint
CREATE INDEX `idx_authoring_compile_step_attempts_step` ON `authoring_compile_step_attempts` (`compile_session_id`,`step_id`,`attempt_number`);--> statement-breakpoint
CREATE TABLE `authoring_events` (
	`event_id` text PRIMARY KEY NOT NULL,
	`authoring_session_id` text NOT NULL,
	`sequence` integer NOT NULL,
	`ts` text NOT NULL,
	`type` text NOT NULL,
	`payload_json` text NOT NULL,
	FOREIGN KEY (`authoring_session_id`) REFERENCES `authoring_sessions`(`id`) ON UPDATE no action ON DELETE cascade
);
--> statement-breakpoint
CREATE UNIQUE INDEX `idx_authoring_events_sequence` ON `authoring_events` (`authoring_session_id`,`sequence`);--> statement-breakpoint
CREATE INDEX `idx_authoring_events_type` ON `authoring_events` (`authoring_session_id`,`type`,`sequence`);--> statement-breakpoint
CREATE TABLE `authoring_step_states` (
	`authoring_session_id` text NOT NULL,
	`step_id` text NOT NULL,
	`ordinal` integer NOT NULL,
	`state` text DEFAULT 'proposed' NOT NULL,
	`proposed_by` text NOT NULL,
	`last_test_run_id` text,
	`last_test_status` text,
	`last_test_at` text,
	`physical_step_snapshot_json` text,
	`blocking_error_ids_json` text,
	`stale_reason` text,
	`stale_since` text,
	`consecutive_failure_count` integer DEFAULT 0 NOT NULL,
	`user_edited` integer DEFAULT false NOT NULL,
	`last_test_cost_usd` real DEFAULT 0 NOT NULL,
	`test_cost_history_json` text,
	`compile_fix_attempts` integer DEFAULT 0 NOT NULL,
	`validation_mode` text DEFAULT 'none',
	`validation_evidence_json` text,
	`failure_history_json` text,
	`user_confirmation_json` text,
	`last_output_hash` text,
	`repair_trace_json` text,
	`observation_evidence_json` text,
	`mock_output_json` text,
	PRIMARY KEY(`authoring_session_id`, `step_id`),
	FOREIGN KEY (`authoring_session_id`) REFERENCES `authoring_sessions`(`id`) ON UPDATE no action ON DELETE cascade
);
--> statement-breakpoint
CREATE INDEX `idx_authoring_step_states_state` ON `authoring_step_states` (`state`);--> statement-breakpoint
CREATE TABLE `step_negotiation_log` (
	`id` text PRIMARY KEY NOT NULL,
	`authoring_session_id` text NOT NULL,
	`step_id` text NOT NULL,
	`actor` text NOT NULL,
	`event_type` text NOT NULL,
	`failure_class` text,
	`observation` text,
	`recommended_change` text,
	`planner_action_json` text,
	`outcome` text DEFAULT 'pending' NOT NULL,
	`created_at` text NOT NULL,
	FOREIGN KEY (`authoring_session_id`) REFERENCES `authoring_sessions`(`id`) ON UPDATE no action ON DELETE cascade
);
--> statement-breakpoint
CREATE INDEX `idx_step_negotiation_log_step` ON `step_negotiation_log` (`authoring_session_id`,`step_id`,`created_at`);--> statement-breakpoint
CREATE TABLE `email_channel_messages` (
	`id` text PRIMARY KEY NOT NULL,
	`channel_id` text NOT NULL,
	`provider_id` text NOT NULL,
	`thread_id` text NOT NULL,
	`rfc_message_id` text NOT NULL,
	`in_reply_to` text,
	`kind` text NOT NULL,
	`intake_id` text,
	`result_id` text,
	`state` text NOT NULL,
	`sender` text,
	`command_json` text,
	`subject` text NOT NULL,
	`body` text NOT NULL,
	`attachments_json` text,
	`error` text,
	`received_at` text NOT NULL,
	`created_at` text NOT NULL,
	`origin` text,
	FOREIGN KEY (`channel_id`) REFERENCES `email_channels`(`id`) ON UPDATE no action ON DELETE cascade
);
--> statement-breakpoint
CREATE UNIQUE INDEX `uniq_email_channel_messages_provider` ON `email_channel_messages` (`channel_id`,`provider_id`);--> statement-breakpoint
CREATE INDEX `idx_email_channel_messages_state` ON `email_channel_messages` (`channel_id`,`state`,`received_at`);--> statement-breakpoint
CREATE INDEX `idx_email_channel_messages_result` ON `email_channel_messages` (`channel_id`,`result_id`);--> statement-breakpoint
CREATE TABLE `email_channel_outbox` (
	`id` text PRIMARY KEY NOT NULL,
	`channel_id` text NOT NULL,
	`intake_id` text,
	`kind` text NOT NULL,
	`logical_key` text NOT NULL,
	`grant_version` integer NOT NULL,
	`envelope` text NOT NULL,
	`context` text NOT NULL,
	`state` text NOT NULL,
	`error` text,
	`provider_id` text,
	`provider_thread_id` text,
	`sent_at` text,
	`delivered_message_id` text,
	`created_at` text NOT NULL,
	FOREIGN KEY (`channel_id`) REFERENCES `email_channels`(`id`) ON UPDATE no action ON DELETE cascade
);
--> statement-breakpoint
CREATE UNIQUE INDEX `uniq_email_channel_outbox_key` ON `email_channel_outbox` (`logical_key`);--> statement-breakpoint
CREATE INDEX `idx_email_channel_outbox_state` ON `email_channel_outbox` (`channel_id`,`state`,`delivered_message_id`,`id`);--> statement-breakpoint
CREATE INDEX `idx_email_channel_outbox_provider` ON `email_channel_outbox` (`channel_id`,`provider_id`);--> statement-breakpoint
CREATE INDEX `idx_email_channel_outbox_thread` ON `email_channel_outbox` (`channel_id`,`provider_thread_id`);--> statement-breakpoint
CREATE TABLE `email_channel_senders` (
	`id` text PRIMARY KEY NOT NULL,
	`channel_id` text NOT NULL,
	`address` text NOT NULL,
	`role` text NOT NULL,
	`state` text NOT NULL,
	`grant_version` integer NOT NULL,
	`invited_at` text NOT NULL,
	`invite_expires_at` text NOT NULL,
	`invite_outbox_id` text,
	`confirmed_at` text,
	`confirm_message_id` text,
	`removed_at` text,
	`created_at` text NOT NULL,
	`updated_at` text NOT NULL,
	FOREIGN KEY (`channel_id`) REFERENCES `email_channels`(`id`) ON UPDATE no action ON DELETE cascade
);
--> statement-breakpoint
CREATE UNIQUE INDEX `uniq_email_channel_senders_address` ON `email_channel_senders` (`channel_id`,`address`);--> statement-breakpoint
CREATE TABLE `email_channels` (
	`id` text PRIMARY KEY NOT NULL,
	`workspace_id` text NOT NULL,
	`program_id` text NOT NULL,
	`purpose` text NOT NULL,
	`agent_id` text NOT NULL,
	`principal_id` text NOT NULL,
	`connection_id` text NOT NULL,
	`account` text NOT NULL,
	`mode` text DEFAULT 'own_mailbox' NOT NULL,
	`intake_address` text NOT NULL,
	`approval_cap_cents` integer NOT NULL,
	`enabled` integer DEFAULT false NOT NULL,
	`enabled_at` text,
	`grant_version` integer DEFAULT 1 NOT NULL,
	`history_cursor` text,
	`history_page_token` text,
	`last_sync_at` text,
	`last_inbound_at` text,
	`inbound_page_token` text,
	`inbound_newest_at` text,
	`failures` integer DEFAULT 0 NOT NULL,
	`retry_after` text,
	`error` text,
	`created_at` text NOT NULL,
	`updated_at` text NOT NULL
);
--> statement-breakpoint
CREATE UNIQUE INDEX `uniq_email_channels_program` ON `email_channels` (`workspace_id`,`program_id`);--> statement-breakpoint
CREATE UNIQUE INDEX `uniq_email_channels_address` ON `email_channels` (`intake_address`);--> statement-breakpoint
CREATE TABLE `program_source_claims` (
	`id` text PRIMARY KEY NOT NULL,
	`workspace_id` text NOT NULL,
	`source_kind` text NOT NULL,
	`account` text NOT NULL,
	`message_id` text NOT NULL,
	`thread_id` text,
	`owner_kind` text NOT NULL,
	`program_id` text,
	`origin` text NOT NULL,
	`created_at` text NOT NULL
);
--> statement-breakpoint
CREATE UNIQUE INDEX `uniq_source_claims_message` ON `program_source_claims` (`workspace_id`,`source_kind`,`message_id`,`account`);--> statement-breakpoint
CREATE INDEX `idx_source_claims_thread` ON `program_source_claims` (`workspace_id`,`source_kind`,`thread_id`);--> statement-breakpoint
CREATE TABLE `sourced_claims` (
	`id` text PRIMARY KEY NOT NULL,
	`workspace_id` text NOT NULL,
	`container_type` text NOT NULL,
	`container_id` text NOT NULL,
	`anchor` text,
	`claim_type` text NOT NULL,
	`render_kind` text NOT NULL,
	`text_snapshot` text,
	`status` text NOT NULL,
	`source_refs` text,
	`evidence` text,
	`reasoning_summary` text,
	`generated_by_run_id` text,
	`generated_by_tool_call_id` text,
	`last_verified_at` text,
	`last_error` text,
	`computed_value_payload` text,
	`created_at` text NOT NULL,
	`updated_at` text NOT NULL
);
--> statement-breakpoint
CREATE INDEX `idx_sourced_claims_container` ON `sourced_claims` (`container_id`);--> statement-breakpoint
CREATE INDEX `idx_sourced_claims_workspace` ON `sourced_claims` (`workspace_id`);--> statement-breakpoint
CREATE INDEX `idx_artifacts_list` ON `artifacts` (`workspace_id`,`last_modified`,`content_modified_at`,`id`,`name`,`type`,`tags`,`folder`,`lifecycle`,`warnings`,`created_at`,`created_by_session_id`,`created_by_run_id`,`file_format`,`file_path`,`file_size`,`original_name`,`docx_mode`,length(content),(draft_content is not null));