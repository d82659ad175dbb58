CREATE TABLE `agent_execution_attempts` (
	`id` text PRIMARY KEY NOT NULL,
	`workspace_id` text NOT NULL,
	`run_id` text NOT NULL,
	`step_id` text NOT NULL,
	`parent_attempt_id` text,
	`attempt_number` integer NOT NULL,
	`agent_id` text NOT NULL,
	`correlation_id` text NOT NULL,
	`backend` text NOT NULL,
	`adapter_version` text NOT NULL,
	`config_digest` text NOT NULL,
	`provider_session_id` text,
	`provider_turn_id` text,
	`checkpoint_ref` text,
	`event_cursor` integer DEFAULT 0 NOT NULL,
	`started_at` text NOT NULL,
	`ended_at` text,
	`transport_outcome` text,
	FOREIGN KEY (`run_id`) REFERENCES `workflow_runs`(`id`) ON UPDATE no action ON DELETE cascade,
	FOREIGN KEY (`step_id`) REFERENCES `run_steps`(`id`) ON UPDATE no action ON DELETE cascade,
	FOREIGN KEY (`parent_attempt_id`) REFERENCES `agent_execution_attempts`(`id`) ON UPDATE no action ON DELETE cascade
);
--> statement-breakpoint
CREATE UNIQUE INDEX `uniq_agent_attempt_number` ON `agent_execution_attempts` (`run_id`,`step_id`,`attempt_number`);--> statement-breakpoint
CREATE INDEX `idx_agent_attempt_parent` ON `agent_execution_attempts` (`parent_attempt_id`);--> statement-breakpoint
CREATE INDEX `idx_agent_attempt_step` ON `agent_execution_attempts` (`step_id`);--> statement-breakpoint
CREATE TABLE `agents` (
	`id` text PRIMARY KEY NOT NULL,
	`workspace_id` text NOT NULL,
	`name` text NOT NULL,
	`role` text DEFAULT '' NOT NULL,
	`description` text DEFAULT '' NOT NULL,
	`status` text DEFAULT 'active' NOT NULL,
	`agent_type` text DEFAULT 'standard' NOT NULL,
	`avatar` text DEFAULT '' NOT NULL,
	`permissions` text DEFAULT '[]' NOT NULL,
	`tools` text DEFAULT '[]' NOT NULL,
	`risk_tolerance` text DEFAULT 'medium' NOT NULL,
	`writing_style` text DEFAULT '' NOT NULL,
	`preferred_model` text,
	`runtime_config` text,
	`plan_approval` text DEFAULT 'auto' NOT NULL,
	`memory` text DEFAULT '[]' NOT NULL,
	`enabled_skills` text,
	`linked_guidelines` text DEFAULT '[]' NOT NULL,
	`linked_context_files` text DEFAULT '[]' NOT NULL,
	`linked_memory_items` text DEFAULT '[]' NOT NULL,
	`linked_knowledge_ids` text DEFAULT '[]' NOT NULL,
	`linked_knowledge_doc_ids` text DEFAULT '[]' NOT NULL,
	`linked_skills` text DEFAULT '[]' NOT NULL,
	`output_length` text DEFAULT 'standard' NOT NULL,
	`citation_policy` text DEFAULT 'when_available' NOT NULL,
	`restrictions` text DEFAULT '[]' NOT NULL,
	`max_cost_per_run` real,
	`created_at` text NOT NULL,
	`created_by_session_id` text,
	`created_by_run_id` text
);
--> statement-breakpoint
CREATE INDEX `idx_agents_workspace` ON `agents` (`workspace_id`);--> statement-breakpoint
CREATE INDEX `idx_agents_status` ON `agents` (`status`);--> statement-breakpoint
CREATE TABLE `analytics_events` (
	`id` text PRIMARY KEY NOT NULL,
	`event_type` text NOT NULL,
	`event_name` text NOT NULL,
	`properties` text,
	`session_id` text NOT NULL,
	`created_at` text NOT NULL,
	`synced` integer DEFAULT false NOT NULL
);
--> statement-breakpoint
CREATE INDEX `idx_analytics_events_created` ON `analytics_events` (`created_at`);--> statement-breakpoint
CREATE INDEX `idx_analytics_events_synced` ON `analytics_events` (`synced`,`created_at`);--> statement-breakpoint
CREATE TABLE `app_settings` (
	`key` text PRIMARY KEY NOT NULL,
	`value` text NOT NULL,
	`updated_at` text NOT NULL
);
--> statement-breakpoint
CREATE TABLE `artifact_app_bindings` (
	`id` text PRIMARY KEY NOT NULL,
	`workspace_id` text NOT NULL,
	`artifact_id` text NOT NULL,
	`playbook_id` text NOT NULL,
	`label` text,
	`sort_order` integer DEFAULT 0 NOT NULL,
	`created_at` text NOT NULL
);
--> statement-breakpoint
CREATE UNIQUE INDEX `idx_artifact_app_bindings_pair` ON `artifact_app_bindings` (`artifact_id`,`playbook_id`);--> statement-breakpoint
CREATE INDEX `idx_artifact_app_bindings_artifact` ON `artifact_app_bindings` (`artifact_id`);--> statement-breakpoint
CREATE INDEX `idx_artifact_app_bindings_workspace` ON `artifact_app_bindings` (`workspace_id`);--> statement-breakpoint
CREATE TABLE `artifact_attachments` (
	`id` text PRIMARY KEY NOT NULL,
	`artifact_id` text NOT NULL,
	`key` text NOT NULL,
	`mime_type` text NOT NULL,
	`bytes` blob NOT NULL,
	`byte_size` integer NOT NULL,
	`created_at` text NOT NULL
);
--> statement-breakpoint
CREATE UNIQUE INDEX `idx_artifact_attachments_lookup` ON `artifact_attachments` (`artifact_id`,`key`);--> statement-breakpoint
CREATE INDEX `idx_artifact_attachments_artifact` ON `artifact_attachments` (`artifact_id`);--> statement-breakpoint
CREATE TABLE `artifacts` (
	`id` text PRIMARY KEY NOT NULL,
	`workspace_id` text NOT NULL,
	`name` text NOT NULL,
	`type` text NOT NULL,
	`content` text DEFAULT '' NOT NULL,
	`content_format` text DEFAULT 'markdown',
	`tags` text DEFAULT '[]' NOT NULL,
	`folder` text,
	`citations` text,
	`created_at` text NOT NULL,
	`last_modified` text NOT NULL,
	`content_modified_at` text,
	`draft_content` text,
	`draft_content_format` text,
	`draft_content_original` text,
	`draft_saved_at` text,
	`file_format` text,
	`file_path` text,
	`file_size` integer,
	`original_name` text,
	`docx_mode` text,
	`created_by_session_id` text,
	`created_by_run_id` text,
	`converted_from_artifact_id` text,
	`lifecycle` text,
	`spec` text,
	`outline` text,
	`warnings` text,
	`tailor_provenance` text,
	`content_original` text,
	`content_migration_warnings` text,
	`content_migration_error` text
);
--> statement-breakpoint
CREATE INDEX `idx_artifacts_workspace` ON `artifacts` (`workspace_id`,`folder`);--> statement-breakpoint
CREATE INDEX `idx_artifacts_session` ON `artifacts` (`created_by_session_id`);--> statement-breakpoint
CREATE INDEX `idx_artifacts_run` ON `artifacts` (`created_by_run_id`);--> statement-breakpoint
CREATE INDEX `idx_artifacts_unconverted` ON `artifacts` (`id`,`type`,`file_format`,`docx_mode`) WHERE content_format IS NULL OR content_format NOT IN ('blocknote', 'markdown_legacy');--> statement-breakpoint
CREATE TABLE `audit_log` (
	`id` text PRIMARY KEY NOT NULL,
	`connection_id` text,
	`event_type` text NOT NULL,
	`actor` text DEFAULT 'user' NOT NULL,
	`details` text,
	`created_at` text NOT NULL
);
--> statement-breakpoint
CREATE INDEX `idx_audit_log_connection` ON `audit_log` (`connection_id`);--> statement-breakpoint
CREATE INDEX `idx_audit_log_created` ON `audit_log` (`created_at`);--> statement-breakpoint
CREATE TABLE `authoring_sessions` (
	`id` text PRIMARY KEY NOT NULL,
	`workspace_id` text NOT NULL,
	`created_by` text NOT NULL,
	`created_at` text NOT NULL,
	`last_activity_at` text NOT NULL,
	`state` text DEFAULT 'drafting' NOT NULL,
	`intent_json` text NOT NULL,
	`work_spec_json` text,
	`logical_plan_json` text,
	`physical_plan_snapshot_json` text,
	`compile_diagnostics_json` text,
	`chat_session_id` text NOT NULL,
	`promoted_playbook_id` text,
	`promoted_at` text,
	`intended_approval_policy` text DEFAULT 'interactive' NOT NULL,
	`promote_lease_owner` text,
	`promote_lease_expires_at` text,
	`last_event_sequence` integer DEFAULT -1 NOT NULL,
	`revision` integer DEFAULT 0 NOT NULL,
	`playbook_draft_json` text,
	`requirements_json` text,
	`draft_plan_json` text,
	`draft_attempt_count` integer DEFAULT 0 NOT NULL,
	`chain_rehearsal_run_id` text,
	`chain_rehearsal_revision` integer,
	`chain_rehearsal_status` text,
	`chain_rehearsal_summary_json` text,
	`chain_rehearsal_completed_at` text,
	`output_judge_verdict_json` text,
	`output_judge_run_id` text,
	`source_run_id` text,
	`failure_context_json` text,
	`pinned_failure_step_id` text,
	`semantic_plan_json` text,
	`semantic_compile_result_json` text,
	`readiness_rule_version` text DEFAULT 'readiness/0.1' NOT NULL,
	`authoring_mode` text DEFAULT 'semantic_ir' NOT NULL,
	`active_compile_session_id` text,
	`paced_authoring` integer,
	`pending_stage_gate` text,
	FOREIGN KEY (`chat_session_id`) REFERENCES `chat_sessions`(`id`) ON UPDATE no action ON DELETE cascade
);
--> statement-breakpoint
CREATE INDEX `idx_authoring_sessions_workspace` ON `authoring_sessions` (`workspace_id`,`last_activity_at`);--> statement-breakpoint
CREATE INDEX `idx_authoring_sessions_chat` ON `authoring_sessions` (`chat_session_id`);--> statement-breakpoint
CREATE INDEX `idx_authoring_sessions_state` ON `authoring_sessions` (`state`);--> statement-breakpoint
CREATE TABLE `chat_input_gates` (
	`input_id` text PRIMARY KEY NOT NULL,
	`session_id` text NOT NULL,
	`panel_type` text NOT NULL,
	`props` text NOT NULL,
	`status` text DEFAULT 'pending' NOT NULL,
	`answer` text,
	`created_at` text NOT NULL,
	`updated_at` text NOT NULL,
	FOREIGN KEY (`session_id`) REFERENCES `chat_sessions`(`id`) ON UPDATE no action ON DELETE cascade
);
--> statement-breakpoint
CREATE INDEX `idx_chat_input_gates_session` ON `chat_input_gates` (`session_id`,`status`);--> statement-breakpoint
CREATE INDEX `idx_chat_input_gates_status` ON `chat_input_gates` (`status`);--> statement-breakpoint
CREATE TABLE `chat_messages` (
	`id` text PRIMARY KEY NOT NULL,
	`session_id` text NOT NULL,
	`role` text NOT NULL,
	`content` text DEFAULT '' NOT NULL,
	`model` text,
	`mode` text,
	`execution_trace` text,
	`token_usage` text,
	`created_at` text NOT NULL,
	`room_source` text,
	FOREIGN KEY (`session_id`) REFERENCES `chat_sessions`(`id`) ON UPDATE no action ON DELETE cascade
);
--> statement-breakpoint
CREATE INDEX `idx_chat_messages_session` ON `chat_messages` (`session_id`,`created_at`);--> statement-breakpoint
CREATE TABLE `chat_sessions` (
	`id` text PRIMARY KEY NOT NULL,
	`workspace_id` text NOT NULL,
	`title` text DEFAULT 'New Chat' NOT NULL,
	`agent_id` text,
	`incognito` integer DEFAULT false NOT NULL,
	`source_run_id` text,
	`created_at` text NOT NULL,
	`updated_at` text NOT NULL
);
--> statement-breakpoint
CREATE INDEX `idx_chat_sessions_workspace` ON `chat_sessions` (`workspace_id`,`updated_at`);--> statement-breakpoint
CREATE INDEX `idx_chat_sessions_agent` ON `chat_sessions` (`agent_id`);--> statement-breakpoint
CREATE TABLE `compile_action_log` (
	`id` text PRIMARY KEY NOT NULL,
	`recorded_at` text NOT NULL,
	`workspace_id` text NOT NULL,
	`playbook_id` text NOT NULL,
	`compile_run_id` text NOT NULL,
	`compiler_context_hash` text NOT NULL,
	`action_index` integer NOT NULL,
	`tool_name` text NOT NULL,
	`args_schema_version` integer NOT NULL,
	`args_json` text NOT NULL,
	`applied_result_json` text,
	`reasoning` text,
	`hash_version` integer NOT NULL,
	`pre_plan_hash` text NOT NULL,
	`post_plan_hash` text NOT NULL
);
--> statement-breakpoint
CREATE UNIQUE INDEX `idx_compile_action_log_run_action` ON `compile_action_log` (`compile_run_id`,`action_index`);--> statement-breakpoint
CREATE INDEX `idx_compile_action_log_recorded_at` ON `compile_action_log` (`recorded_at`);--> statement-breakpoint
CREATE INDEX `idx_compile_action_log_playbook` ON `compile_action_log` (`playbook_id`,`recorded_at`);--> statement-breakpoint
CREATE TABLE `compile_prediction_metrics` (
	`id` text PRIMARY KEY NOT NULL,
	`recorded_at` text NOT NULL,
	`authoring_session_id` text NOT NULL,
	`step_id` text NOT NULL,
	`tool_name` text,
	`run_id` text,
	`observed_fingerprint` text NOT NULL,
	`observed_field_count` integer NOT NULL,
	`record_count` integer NOT NULL,
	`confidence` text NOT NULL,
	`observed_producing` integer NOT NULL,
	`predicted_available` integer NOT NULL,
	`predicted_field_count` integer DEFAULT 0 NOT NULL,
	`missing_predicted_count` integer DEFAULT 0 NOT NULL,
	`extra_observed_count` integer DEFAULT 0 NOT NULL,
	`shape_matched` integer DEFAULT false NOT NULL
);
--> statement-breakpoint
CREATE INDEX `idx_compile_prediction_metrics_recorded_at` ON `compile_prediction_metrics` (`recorded_at`);--> statement-breakpoint
CREATE INDEX `idx_compile_prediction_metrics_session` ON `compile_prediction_metrics` (`authoring_session_id`,`recorded_at`);--> statement-breakpoint
CREATE TABLE `compile_shadow_metrics` (
	`id` text PRIMARY KEY NOT NULL,
	`recorded_at` text NOT NULL,
	`playbook_id` text NOT NULL,
	`compiler_context_hash` text NOT NULL,
	`legacy_error_count` integer NOT NULL,
	`legacy_hard_count` integer NOT NULL,
	`legacy_clarification_count` integer NOT NULL,
	`agent_termination_reason` text NOT NULL,
	`agent_action_count` integer NOT NULL,
	`agent_turn_count` integer NOT NULL,
	`agent_escalation_count` integer NOT NULL,
	`agent_error_count` integer NOT NULL,
	`agent_hard_count` integer NOT NULL,
	`error_set_strictly_better` integer NOT NULL,
	`zero_touch` integer NOT NULL,
	`forbidden_token_failures` integer NOT NULL,
	`cost_usd` real NOT NULL,
	`wall_ms` integer NOT NULL,
	`react_contract_violations` integer DEFAULT 0 NOT NULL,
	`invariant_cache_hits` integer DEFAULT 0 NOT NULL,
	`stuck_nudge_count` integer DEFAULT 0 NOT NULL,
	`replayable` integer DEFAULT false NOT NULL,
	`force_escalations_promoted` integer DEFAULT 0 NOT NULL,
	`force_escalations_advisory_only` integer DEFAULT 0 NOT NULL
);
--> statement-breakpoint
CREATE INDEX `idx_compile_shadow_metrics_recorded_at` ON `compile_shadow_metrics` (`recorded_at`);--> statement-breakpoint
CREATE INDEX `idx_compile_shadow_metrics_playbook` ON `compile_shadow_metrics` (`playbook_id`,`recorded_at`);--> statement-breakpoint
CREATE TABLE `connection_logs` (
	`id` text PRIMARY KEY NOT NULL,
	`connection_id` text NOT NULL,
	`timestamp` text NOT NULL,
	`method` text,
	`url` text,
	`status_code` integer,
	`latency_ms` integer,
	`error` text,
	FOREIGN KEY (`connection_id`) REFERENCES `connections`(`id`) ON UPDATE no action ON DELETE cascade
);
--> statement-breakpoint
CREATE INDEX `idx_conn_logs_connection` ON `connection_logs` (`connection_id`);--> statement-breakpoint
CREATE INDEX `idx_conn_logs_timestamp` ON `connection_logs` (`timestamp`);--> statement-breakpoint
CREATE TABLE `connections` (
	`id` text PRIMARY KEY NOT NULL,
	`workspace_id` text NOT NULL,
	`name` text NOT NULL,
	`type` text NOT NULL,
	`status` text DEFAULT 'disconnected' NOT NULL,
	`description` text DEFAULT '' NOT NULL,
	`config` text NOT NULL,
	`skill` text DEFAULT 'custom',
	`tool_count` integer DEFAULT 0 NOT NULL,
	`disabled_tools` text,
	`auto_approval_tools` text,
	`last_used` text,
	`created_at` text NOT NULL,
	`trust` text DEFAULT 'community',
	`publisher` text,
	`permissions` text,
	`provenance` text,
	`categories` text,
	`icon` text,
	`activation_mode` text DEFAULT 'when_relevant',
	`granted_permissions` text,
	`installed_version` text,
	`pinned_version` text,
	`last_version_check` text,
	`revoked` integer DEFAULT 0,
	`dry_run` integer DEFAULT 0,
	`oauth_scopes` text,
	`last_error_code` text,
	`last_error_message` text,
	`last_error_at` text,
	`approved_command_hash` text,
	`audit_status` text,
	`audit_result` text,
	`package_digest` text,
	`latest_version` text,
	`latest_digest` text,
	`npm_package` text,
	`created_by_session_id` text,
	`created_by_run_id` text
);
--> statement-breakpoint
CREATE INDEX `idx_connections_workspace` ON `connections` (`workspace_id`);--> statement-breakpoint
CREATE INDEX `idx_connections_status` ON `connections` (`status`);--> statement-breakpoint
CREATE TABLE `credential_host_bindings` (
	`workspace_id` text NOT NULL,
	`credential_name` text NOT NULL,
	`host` text NOT NULL,
	`source` text NOT NULL,
	`approved_at` text NOT NULL,
	`origin_run_id` text,
	PRIMARY KEY(`workspace_id`, `credential_name`, `host`)
);
--> statement-breakpoint
CREATE INDEX `idx_credential_host_bindings_lookup` ON `credential_host_bindings` (`workspace_id`,`credential_name`);--> statement-breakpoint
CREATE TABLE `credentials` (
	`key` text PRIMARY KEY NOT NULL,
	`encrypted` text NOT NULL,
	`updated_at` text NOT NULL
);
--> statement-breakpoint
CREATE TABLE `custom_tools` (
	`id` text PRIMARY KEY NOT NULL,
	`workspace_id` text NOT NULL,
	`name` text NOT NULL,
	`description` text DEFAULT '' NOT NULL,
	`input_schema` text DEFAULT '{}' NOT NULL,
	`code` text DEFAULT '' NOT NULL,
	`status` text DEFAULT 'active' NOT NULL,
	`usage_count` integer DEFAULT 0 NOT NULL,
	`failure_count` integer DEFAULT 0 NOT NULL,
	`last_used` text,
	`last_error` text,
	`created_at` text NOT NULL,
	`last_modified` text NOT NULL
);
--> statement-breakpoint
CREATE INDEX `idx_custom_tools_workspace` ON `custom_tools` (`workspace_id`,`status`);--> statement-breakpoint
CREATE TABLE `dependency_receipts` (
	`receipt_id` text PRIMARY KEY NOT NULL,
	`workspace_id` text NOT NULL,
	`run_id` text,
	`playbook_id` text,
	`manifest_hash` text NOT NULL,
	`mode` text NOT NULL,
	`status` text NOT NULL,
	`checked_at` text NOT NULL,
	`expires_at` text NOT NULL,
	`resolutions_json` text NOT NULL,
	`run_deleted_at` text
);
--> statement-breakpoint
CREATE INDEX `idx_dependency_receipts_run` ON `dependency_receipts` (`run_id`);--> statement-breakpoint
CREATE INDEX `idx_dependency_receipts_workspace_checked` ON `dependency_receipts` (`workspace_id`,`checked_at`);--> statement-breakpoint
CREATE INDEX `idx_dependency_receipts_playbook` ON `dependency_receipts` (`playbook_id`,`checked_at`);--> statement-breakpoint
CREATE TABLE `entity_versions` (
	`id` text PRIMARY KEY NOT NULL,
	`entity_type` text NOT NULL,
	`entity_id` text NOT NULL,
	`version` integer NOT NULL,
	`snapshot` text NOT NULL,
	`change_summary` text,
	`created_at` text NOT NULL
);
--> statement-breakpoint
CREATE INDEX `idx_entity_versions_entity` ON `entity_versions` (`entity_id`,`version`);--> statement-breakpoint
CREATE TABLE `feed_decisions` (
	`id` text PRIMARY KEY NOT NULL,
	`workspace_id` text NOT NULL,
	`run_id` text,
	`step_id` text,
	`card_type` text NOT NULL,
	`action_taken` text NOT NULL,
	`context_snapshot` text,
	`created_at` text NOT NULL,
	`origin` text,
	`card_id` text,
	`card_kind` text,
	`age_at_decision_ms` integer,
	`recommended_action_id` text
);
--> statement-breakpoint
CREATE INDEX `idx_feed_decisions_workspace` ON `feed_decisions` (`workspace_id`);--> statement-breakpoint
CREATE INDEX `idx_feed_decisions_created` ON `feed_decisions` (`created_at`);--> statement-breakpoint
CREATE INDEX `idx_feed_decisions_origin` ON `feed_decisions` (`created_at`,`origin`);--> statement-breakpoint
CREATE TABLE `feed_items` (
	`id` text PRIMARY KEY NOT NULL,
	`workspace_id` text NOT NULL,
	`run_id` text,
	`playbook_id` text,
	`item_key` text NOT NULL,
	`topic` text NOT NULL,
	`category` text,
	`headline` text NOT NULL,
	`teaser` text NOT NULL,
	`lede` text,
	`narrative` text,
	`highlights` text,
	`recommendation` text,
	`key_facts` text,
	`sources` text,
	`actions` text,
	`kind` text DEFAULT 'brief' NOT NULL,
	`severity` text,
	`importance` integer DEFAULT 50 NOT NULL,
	`rank_score` real,
	`ranked_at` text,
	`state` text DEFAULT 'active' NOT NULL,
	`feedback` text,
	`why_reason` text,
	`record_scope` text,
	`previews` text,
	`source_ref` text,
	`record_type` text,
	`payload` text,
	`dedup_key` text,
	`opened_at` text,
	`acted_at` text,
	`dismissed_at` text,
	`created_at` text NOT NULL,
	`expires_at` text
);
--> statement-breakpoint
CREATE UNIQUE INDEX `idx_feed_items_dedupe` ON `feed_items` (`run_id`,`item_key`);--> statement-breakpoint
CREATE INDEX `idx_feed_items_ws_state` ON `feed_items` (`workspace_id`,`state`);--> statement-breakpoint
CREATE INDEX `idx_feed_items_run` ON `feed_items` (`run_id`);--> statement-breakpoint
CREATE UNIQUE INDEX `idx_feed_items_entity_dedupe` ON `feed_items` (`workspace_id`,`record_type`,`dedup_key`) WHERE record_type IS NOT NULL;--> statement-breakpoint
CREATE TABLE `guidelines` (
	`id` text PRIMARY KEY NOT NULL,
	`workspace_id` text NOT NULL,
	`name` text NOT NULL,
	`rule` text NOT NULL,
	`active` integer DEFAULT true NOT NULL,
	`applies_to` text DEFAULT '[]' NOT NULL,
	`activation_mode` text DEFAULT 'always' NOT NULL,
	`created_at` text NOT NULL,
	`created_by_session_id` text,
	`created_by_run_id` text
);
--> statement-breakpoint
CREATE INDEX `idx_guidelines_workspace` ON `guidelines` (`workspace_id`);--> statement-breakpoint
CREATE INDEX `idx_guidelines_active` ON `guidelines` (`active`);--> statement-breakpoint
CREATE INDEX `idx_guidelines_activation` ON `guidelines` (`activation_mode`);--> statement-breakpoint
CREATE TABLE `hooks` (
	`id` text PRIMARY KEY NOT NULL,
	`workspace_id` text NOT NULL,
	`name` text NOT NULL,
	`type` text NOT NULL,
	`webhook_secret` text,
	`trigger_event` text,
	`playbook_id` text,
	`active` integer DEFAULT true NOT NULL,
	`config` text DEFAULT '{}' NOT NULL,
	`action` text,
	`last_triggered_at` text,
	`created_at` text NOT NULL,
	`source` text DEFAULT 'manual' NOT NULL,
	`created_by_session_id` text,
	`created_by_run_id` text,
	`last_tick_at` text,
	`last_tick_outcome` text,
	`last_tick_run_id` text,
	`consecutive_no_change_count` integer DEFAULT 0 NOT NULL,
	`consecutive_dependency_failure_count` integer DEFAULT 0 NOT NULL,
	`dependency_blocker_reason` text
);
--> statement-breakpoint
CREATE INDEX `idx_hooks_workspace` ON `hooks` (`workspace_id`);--> statement-breakpoint
CREATE INDEX `idx_hooks_active` ON `hooks` (`active`);--> statement-breakpoint
CREATE INDEX `idx_hooks_type` ON `hooks` (`type`);--> statement-breakpoint
CREATE TABLE `inbox_feedback` (
	`id` text PRIMARY KEY NOT NULL,
	`workspace_id` text NOT NULL,
	`program_id` text NOT NULL,
	`account` text NOT NULL,
	`scope` text NOT NULL,
	`message_row_id` text,
	`sender_key` text,
	`sender_name` text,
	`topic` text,
	`kind` text NOT NULL,
	`miss` integer DEFAULT false NOT NULL,
	`category` text,
	`topics_json` text,
	`triage_prompt_version` integer,
	`origin` text,
	`note` text,
	`created_at` text NOT NULL,
	FOREIGN KEY (`message_row_id`) REFERENCES `inbox_messages`(`id`) ON UPDATE no action ON DELETE set null
);
--> statement-breakpoint
CREATE INDEX `idx_inbox_feedback_sender` ON `inbox_feedback` (`workspace_id`,`program_id`,`account`,`scope`,`sender_key`);--> statement-breakpoint
CREATE INDEX `idx_inbox_feedback_topic` ON `inbox_feedback` (`workspace_id`,`program_id`,`account`,`scope`,`topic`);--> statement-breakpoint
CREATE INDEX `idx_inbox_feedback_message` ON `inbox_feedback` (`message_row_id`);--> statement-breakpoint
CREATE TABLE `inbox_mailboxes` (
	`id` text PRIMARY KEY NOT NULL,
	`workspace_id` text NOT NULL,
	`program_id` text NOT NULL,
	`connection_id` text NOT NULL,
	`account` text NOT NULL,
	`history_cursor` text,
	`last_sync_at` text,
	`last_triage_at` text,
	`backfill_oldest_at` text,
	`unread_at_first_run` integer,
	`reviewed_tabs` text,
	`last_reconcile_at` text,
	`last_reconcile_repairs` integer,
	`sync_lease_owner` text,
	`sync_lease_until` text,
	`triage_lease_owner` text,
	`triage_lease_until` text,
	`failures` integer DEFAULT 0 NOT NULL,
	`retry_after` text,
	`error` text,
	`paused_reason` text,
	`notice` text,
	`reviewed_count` integer DEFAULT 0 NOT NULL,
	`first_run_done_at` text,
	`unread_in_gmail` integer,
	`unread_counted_at` text,
	`retired_at` text,
	`created_at` text NOT NULL,
	`updated_at` text NOT NULL
);
--> statement-breakpoint
CREATE UNIQUE INDEX `inbox_mailbox_room_account` ON `inbox_mailboxes` (`workspace_id`,`program_id`,`account`);--> statement-breakpoint
CREATE TABLE `inbox_messages` (
	`id` text PRIMARY KEY NOT NULL,
	`mailbox_id` text NOT NULL,
	`workspace_id` text NOT NULL,
	`program_id` text NOT NULL,
	`message_id` text NOT NULL,
	`thread_id` text NOT NULL,
	`rfc_message_id` text,
	`sender_address` text,
	`sender_name` text,
	`subject` text,
	`received_at` text NOT NULL,
	`excerpt` text,
	`facts_json` text,
	`reply_address_ok` integer,
	`gmail_unread` integer NOT NULL,
	`gmail_in_inbox` integer NOT NULL,
	`gmail_gone` text,
	`gmail_tab` text,
	`state` text NOT NULL,
	`display` text,
	`state_reason` text,
	`state_changed_at` text NOT NULL,
	`claim_label` text,
	`lease_owner` text,
	`lease_until` text,
	`triage_attempts` integer DEFAULT 0 NOT NULL,
	`fetch_attempts` integer DEFAULT 0 NOT NULL,
	`last_error` text,
	`next_attempt_at` text,
	`triage_json` text,
	`triage_model` text,
	`triage_prompt_version` integer,
	`triaged_at` text,
	`result_id` text,
	`card_closed_by` text,
	`draft_message_id` text,
	`remind_at` text,
	`handled_at` text,
	`action_receipts_json` text DEFAULT '[]' NOT NULL,
	`created_at` text NOT NULL,
	`updated_at` text NOT NULL,
	FOREIGN KEY (`mailbox_id`) REFERENCES `inbox_mailboxes`(`id`) ON UPDATE no action ON DELETE no action
);
--> statement-breakpoint
CREATE UNIQUE INDEX `inbox_message_mailbox_id` ON `inbox_messages` (`mailbox_id`,`message_id`);--> statement-breakpoint
CREATE INDEX `idx_inbox_messages_state` ON `inbox_messages` (`mailbox_id`,`state`);--> statement-breakpoint
CREATE INDEX `idx_inbox_messages_thread` ON `inbox_messages` (`mailbox_id`,`thread_id`);--> statement-breakpoint
CREATE INDEX `idx_inbox_messages_result` ON `inbox_messages` (`result_id`);--> statement-breakpoint
CREATE INDEX `idx_inbox_messages_handled` ON `inbox_messages` (`handled_at`);--> statement-breakpoint
CREATE TABLE `knowledge_claims` (
	`id` text PRIMARY KEY NOT NULL,
	`workspace_id` text NOT NULL,
	`subject_entity_id` text,
	`predicate` text NOT NULL,
	`object_entity_id` text,
	`object_value` text,
	`statement` text NOT NULL,
	`scope` text,
	`confidence` real DEFAULT 0.8 NOT NULL,
	`status` text DEFAULT 'active' NOT NULL,
	`superseded_by` text,
	`temporal_validity` text,
	`created_at` text NOT NULL,
	`updated_at` text NOT NULL,
	`last_reinforced_at` text NOT NULL,
	`authority` text,
	FOREIGN KEY (`subject_entity_id`) REFERENCES `knowledge_entities`(`id`) ON UPDATE no action ON DELETE set null,
	FOREIGN KEY (`object_entity_id`) REFERENCES `knowledge_entities`(`id`) ON UPDATE no action ON DELETE set null
);
--> statement-breakpoint
CREATE INDEX `idx_kc_workspace` ON `knowledge_claims` (`workspace_id`);--> statement-breakpoint
CREATE INDEX `idx_kc_subject` ON `knowledge_claims` (`subject_entity_id`);--> statement-breakpoint
CREATE INDEX `idx_kc_object` ON `knowledge_claims` (`object_entity_id`);--> statement-breakpoint
CREATE INDEX `idx_kc_predicate` ON `knowledge_claims` (`workspace_id`,`predicate`);--> statement-breakpoint
CREATE INDEX `idx_kc_status` ON `knowledge_claims` (`workspace_id`,`status`);--> statement-breakpoint
CREATE TABLE `knowledge_docs` (
	`id` text PRIMARY KEY NOT NULL,
	`workspace_id` text NOT NULL,
	`title` text NOT NULL,
	`content` text DEFAULT '' NOT NULL,
	`folder` text DEFAULT 'General' NOT NULL,
	`active` integer DEFAULT true NOT NULL,
	`activation_mode` text DEFAULT 'when_relevant' NOT NULL,
	`applies_to` text DEFAULT '[]' NOT NULL,
	`sort_order` integer DEFAULT 0 NOT NULL,
	`source_url` text,
	`sync_schedule` text DEFAULT 'manual' NOT NULL,
	`last_synced_at` text,
	`sync_status` text DEFAULT 'idle' NOT NULL,
	`domain` text,
	`template_id` text,
	`usage_count` integer DEFAULT 0 NOT NULL,
	`created_by_session_id` text,
	`created_by_run_id` text,
	`created_at` text NOT NULL,
	`updated_at` text NOT NULL,
	`content_format` text DEFAULT 'markdown',
	`content_original` text,
	`content_migration_warnings` text,
	`content_migration_error` text,
	`ingest_quality` text,
	`ingest_quality_reasons` text,
	`ingest_strategy` text,
	`source_vault_id` text,
	`source_path` text,
	`file_hash` text,
	`file_mtime` text,
	FOREIGN KEY (`source_vault_id`) REFERENCES `knowledge_vaults`(`id`) ON UPDATE no action ON DELETE set null
);
--> statement-breakpoint
CREATE INDEX `idx_knowledge_docs_ws` ON `knowledge_docs` (`workspace_id`);--> statement-breakpoint
CREATE INDEX `idx_knowledge_docs_activation` ON `knowledge_docs` (`activation_mode`);--> statement-breakpoint
CREATE INDEX `idx_knowledge_docs_folder` ON `knowledge_docs` (`folder`);--> statement-breakpoint
CREATE INDEX `idx_knowledge_docs_domain` ON `knowledge_docs` (`domain`);--> statement-breakpoint
CREATE INDEX `idx_knowledge_docs_vault` ON `knowledge_docs` (`source_vault_id`);--> statement-breakpoint
CREATE INDEX `idx_knowledge_docs_unconverted` ON `knowledge_docs` (`id`) WHERE content_format IS NULL OR content_format NOT IN ('blocknote', 'markdown_legacy');--> statement-breakpoint
CREATE TABLE `knowledge_entities` (
	`id` text PRIMARY KEY NOT NULL,
	`workspace_id` text NOT NULL,
	`type` text NOT NULL,
	`canonical_name` text NOT NULL,
	`aliases` text DEFAULT '[]' NOT NULL,
	`summary` text,
	`confidence` real DEFAULT 0.8 NOT NULL,
	`status` text DEFAULT 'active' NOT NULL,
	`created_at` text NOT NULL,
	`updated_at` text NOT NULL,
	`last_seen_at` text NOT NULL,
	`mention_count` integer DEFAULT 1 NOT NULL,
	`last_retrieved_at` text,
	`affirmed_at` text,
	`authority` text,
	`authority_at` text
);
--> statement-breakpoint
CREATE INDEX `idx_ke_workspace` ON `knowledge_entities` (`workspace_id`);--> statement-breakpoint
CREATE INDEX `idx_ke_type` ON `knowledge_entities` (`workspace_id`,`type`);--> statement-breakpoint
CREATE INDEX `idx_ke_name` ON `knowledge_entities` (`workspace_id`,`canonical_name`);--> statement-breakpoint
CREATE TABLE `knowledge_sources` (
	`id` text PRIMARY KEY NOT NULL,
	`workspace_id` text NOT NULL,
	`kind` text NOT NULL,
	`ref_table` text,
	`ref_id` text,
	`content` text NOT NULL,
	`metadata` text,
	`content_hash` text NOT NULL,
	`captured_at` text NOT NULL
);
--> statement-breakpoint
CREATE INDEX `idx_ks_workspace` ON `knowledge_sources` (`workspace_id`);--> statement-breakpoint
CREATE INDEX `idx_ks_ref` ON `knowledge_sources` (`ref_table`,`ref_id`);--> statement-breakpoint
CREATE UNIQUE INDEX `uniq_ks_hash` ON `knowledge_sources` (`workspace_id`,`content_hash`);--> statement-breakpoint
CREATE TABLE `knowledge_vaults` (
	`id` text PRIMARY KEY NOT NULL,
	`workspace_id` text NOT NULL,
	`name` text NOT NULL,
	`root_path` text NOT NULL,
	`sync_mode` text DEFAULT 'manual' NOT NULL,
	`last_scanned_at` text,
	`sync_status` text DEFAULT 'idle' NOT NULL,
	`sync_error` text,
	`created_at` text NOT NULL,
	`updated_at` text NOT NULL
);
--> statement-breakpoint
CREATE INDEX `idx_kv_workspace` ON `knowledge_vaults` (`workspace_id`);--> statement-breakpoint
CREATE UNIQUE INDEX `uniq_kv_workspace_path` ON `knowledge_vaults` (`workspace_id`,`root_path`);--> statement-breakpoint
CREATE TABLE `llm_usage` (
	`id` text PRIMARY KEY NOT NULL,
	`workspace_id` text NOT NULL,
	`model` text NOT NULL,
	`input_tokens` integer NOT NULL,
	`output_tokens` integer NOT NULL,
	`cache_creation_tokens` integer,
	`cache_read_tokens` integer,
	`cost` real NOT NULL,
	`created_at` text NOT NULL,
	`run_id` text,
	`session_id` text,
	`step_id` text,
	`usage_type` text,
	`agent_id` text,
	`room_id` text
);
--> statement-breakpoint
CREATE INDEX `idx_llm_usage_workspace_cost` ON `llm_usage` (`workspace_id`,`created_at`,`cost`);--> statement-breakpoint
CREATE INDEX `idx_llm_usage_created_cost` ON `llm_usage` (`created_at`,`cost`);--> statement-breakpoint
CREATE INDEX `idx_llm_usage_run` ON `llm_usage` (`run_id`);--> statement-breakpoint
CREATE INDEX `idx_llm_usage_session` ON `llm_usage` (`session_id`);--> statement-breakpoint
CREATE INDEX `idx_llm_usage_newest_runs` ON `llm_usage` (`workspace_id`,`created_at`,`run_id`) WHERE run_id IS NOT NULL;--> statement-breakpoint
CREATE INDEX `idx_llm_usage_newest_sessions` ON `llm_usage` (`workspace_id`,`created_at`,`session_id`) WHERE session_id IS NOT NULL AND run_id IS NULL;--> statement-breakpoint
CREATE TABLE `mcp_tool_index` (
	`id` text PRIMARY KEY NOT NULL,
	`connection_id` text NOT NULL,
	`name` text NOT NULL,
	`description` text NOT NULL,
	FOREIGN KEY (`connection_id`) REFERENCES `connections`(`id`) ON UPDATE no action ON DELETE cascade
);
--> statement-breakpoint
CREATE INDEX `idx_mcp_tool_index_connection` ON `mcp_tool_index` (`connection_id`);--> statement-breakpoint
CREATE TABLE `mcp_tool_inferred_schema` (
	`connection_id` text NOT NULL,
	`tool_name` text NOT NULL,
	`confidence` text NOT NULL,
	`inferred_schema` text,
	`source` text NOT NULL,
	`extracted_at` text NOT NULL,
	PRIMARY KEY(`connection_id`, `tool_name`),
	FOREIGN KEY (`connection_id`) REFERENCES `connections`(`id`) ON UPDATE no action ON DELETE cascade
);
--> statement-breakpoint
CREATE TABLE `mcp_tool_observed_shape` (
	`workspace_id` text NOT NULL,
	`connection_id` text NOT NULL,
	`tool_name` text NOT NULL,
	`description_hash` text NOT NULL,
	`last_keys_json` text NOT NULL,
	`consecutive_count` integer NOT NULL,
	`last_seen_at` text NOT NULL,
	`promoted_to_inferred` integer DEFAULT false NOT NULL,
	PRIMARY KEY(`workspace_id`, `connection_id`, `tool_name`, `description_hash`),
	FOREIGN KEY (`connection_id`) REFERENCES `connections`(`id`) ON UPDATE no action ON DELETE cascade
);
--> statement-breakpoint
CREATE TABLE `memory_items` (
	`id` text PRIMARY KEY NOT NULL,
	`workspace_id` text NOT NULL,
	`type` text NOT NULL,
	`content` text NOT NULL,
	`source` text NOT NULL,
	`confidence` real DEFAULT 1 NOT NULL,
	`usage_count` integer DEFAULT 0 NOT NULL,
	`enabled` integer DEFAULT true NOT NULL,
	`created_at` text NOT NULL,
	`run_id` text,
	`session_id` text,
	`category` text,
	`title` text,
	`tags` text,
	`source_message_id` text,
	`content_format` text DEFAULT 'markdown',
	`content_original` text,
	`content_migration_warnings` text,
	`content_migration_error` text
);
--> statement-breakpoint
CREATE INDEX `idx_memory_workspace` ON `memory_items` (`workspace_id`);--> statement-breakpoint
CREATE INDEX `idx_memory_type` ON `memory_items` (`type`);--> statement-breakpoint
CREATE INDEX `idx_memory_category` ON `memory_items` (`category`);--> statement-breakpoint
CREATE INDEX `idx_memory_source_message` ON `memory_items` (`source_message_id`);--> statement-breakpoint
CREATE INDEX `idx_memory_shadow` ON `memory_items` (`id`,`source`) WHERE source LIKE 'knowledge:%';--> statement-breakpoint
CREATE INDEX `idx_memory_unconverted` ON `memory_items` (`id`,`content_format`,`source`) WHERE content_format IS NULL OR content_format NOT IN ('blocknote', 'markdown_legacy');--> statement-breakpoint
CREATE TABLE `playbook_promotion_history` (
	`id` text PRIMARY KEY NOT NULL,
	`playbook_id` text NOT NULL,
	`authoring_session_id` text,
	`promotion_version` integer NOT NULL,
	`compiled_from_hash` text NOT NULL,
	`wes_version` text NOT NULL,
	`promoted_at` text NOT NULL,
	`promoted_by` text NOT NULL,
	`notes` text,
	FOREIGN KEY (`playbook_id`) REFERENCES `playbooks`(`id`) ON UPDATE no action ON DELETE cascade,
	FOREIGN KEY (`authoring_session_id`) REFERENCES `authoring_sessions`(`id`) ON UPDATE no action ON DELETE set null
);
--> statement-breakpoint
CREATE INDEX `idx_playbook_promotion_history_playbook` ON `playbook_promotion_history` (`playbook_id`,`promotion_version`);--> statement-breakpoint
CREATE INDEX `idx_playbook_promotion_history_session` ON `playbook_promotion_history` (`authoring_session_id`);--> statement-breakpoint
CREATE TABLE `playbook_sources` (
	`id` text PRIMARY KEY NOT NULL,
	`playbook_id` text NOT NULL,
	`workspace_id` text NOT NULL,
	`mcp_id` text NOT NULL,
	`source_type_id` text NOT NULL,
	`label` text NOT NULL,
	`recipe_id` text,
	`config_json` text,
	`enabled` integer DEFAULT true NOT NULL,
	`last_success` text,
	`last_error` text,
	`last_result_count` integer,
	`created_at` text NOT NULL,
	`updated_at` text NOT NULL,
	FOREIGN KEY (`playbook_id`) REFERENCES `playbooks`(`id`) ON UPDATE no action ON DELETE cascade
);
--> statement-breakpoint
CREATE INDEX `idx_playbook_sources_playbook` ON `playbook_sources` (`playbook_id`);--> statement-breakpoint
CREATE INDEX `idx_playbook_sources_workspace` ON `playbook_sources` (`workspace_id`);--> statement-breakpoint
CREATE TABLE `playbooks` (
	`id` text PRIMARY KEY NOT NULL,
	`workspace_id` text NOT NULL,
	`name` text NOT NULL,
	`description` text DEFAULT '' NOT NULL,
	`category` text DEFAULT '' NOT NULL,
	`status` text DEFAULT 'active' NOT NULL,
	`listed` integer DEFAULT true NOT NULL,
	`version` integer DEFAULT 1 NOT NULL,
	`instructions` text,
	`steps` text,
	`inputs` text,
	`required_tools` text DEFAULT '[]' NOT NULL,
	`required_credentials` text,
	`forbidden_tools` text,
	`outputs` text DEFAULT '[]' NOT NULL,
	`output_schema` text,
	`final_output` text,
	`sample_output` text,
	`output_destination` text,
	`approval_required` integer DEFAULT false NOT NULL,
	`require_approvals` text,
	`approval_policy` text,
	`default_agent_id` text,
	`collaborator_agent_ids` text,
	`trigger` text,
	`guardrails` text,
	`success_criteria` text,
	`plan_data` text,
	`semantic_plan_snapshot_json` text,
	`requirements_snapshot_json` text,
	`source_authoring_session_id` text,
	`task_config` text,
	`program_id` text,
	`consecutive_failures` integer DEFAULT 0 NOT NULL,
	`recurrence_paused_at` text,
	`usage_count` integer DEFAULT 0 NOT NULL,
	`created_at` text NOT NULL,
	`last_modified` text NOT NULL,
	`created_by_session_id` text,
	`created_by_run_id` text
);
--> statement-breakpoint
CREATE INDEX `idx_playbooks_workspace` ON `playbooks` (`workspace_id`,`name`);--> statement-breakpoint
CREATE INDEX `idx_playbooks_program` ON `playbooks` (`program_id`);--> statement-breakpoint
CREATE TABLE `program_room_action_decisions` (
	`id` text PRIMARY KEY NOT NULL,
	`workspace_id` text NOT NULL,
	`room_id` text NOT NULL,
	`request_id` text NOT NULL,
	`tool_name` text NOT NULL,
	`connection_key` text DEFAULT '' NOT NULL,
	`side_effect` text NOT NULL,
	`payload_revision` text NOT NULL,
	`decision` text NOT NULL,
	`approval_mode` text NOT NULL,
	`decided_by_kind` text NOT NULL,
	`decided_by_account_id` text,
	`decided_at` text NOT NULL,
	`consumed_at` text
);
--> statement-breakpoint
CREATE INDEX `idx_room_action_decisions_request` ON `program_room_action_decisions` (`request_id`,`payload_revision`);--> statement-breakpoint
CREATE INDEX `idx_room_action_decisions_room` ON `program_room_action_decisions` (`room_id`);--> statement-breakpoint
CREATE TABLE `program_room_action_grants` (
	`id` text PRIMARY KEY NOT NULL,
	`workspace_id` text NOT NULL,
	`room_id` text NOT NULL,
	`tool_name` text NOT NULL,
	`connection_key` text DEFAULT '' NOT NULL,
	`side_effect` text NOT NULL,
	`status` text DEFAULT 'active' NOT NULL,
	`granted_by_kind` text NOT NULL,
	`granted_by_account_id` text,
	`granted_at` text NOT NULL,
	`revoked_at` text
);
--> statement-breakpoint
CREATE UNIQUE INDEX `uniq_room_action_grants_action` ON `program_room_action_grants` (`room_id`,`tool_name`,`connection_key`,`side_effect`);--> statement-breakpoint
CREATE TABLE `projects` (
	`id` text PRIMARY KEY NOT NULL,
	`name` text NOT NULL,
	`description` text,
	`emoji` text,
	`color` text,
	`created_at` text NOT NULL,
	`updated_at` text NOT NULL,
	`archived_at` text
);
--> statement-breakpoint
CREATE TABLE `repair_events` (
	`event_id` text PRIMARY KEY NOT NULL,
	`run_id` text NOT NULL,
	`workspace_id` text NOT NULL,
	`playbook_id` text,
	`step_id` text NOT NULL,
	`attempt_number` integer NOT NULL,
	`failure_class` text NOT NULL,
	`failure_reason` text NOT NULL,
	`failure_mode` text,
	`mode` text NOT NULL,
	`strategy` text NOT NULL,
	`strategy_source` text NOT NULL,
	`tool_name` text,
	`patched_step_json` text,
	`user_prompt` text,
	`user_response` text,
	`outcome` text,
	`outcome_at` text,
	`started_at` text NOT NULL,
	`run_deleted_at` text
);
--> statement-breakpoint
CREATE INDEX `idx_repair_events_run_step` ON `repair_events` (`run_id`,`step_id`,`attempt_number`);--> statement-breakpoint
CREATE INDEX `idx_repair_events_run_started` ON `repair_events` (`run_id`,`started_at`);--> statement-breakpoint
CREATE INDEX `idx_repair_events_workspace_started` ON `repair_events` (`workspace_id`,`started_at`);--> statement-breakpoint
CREATE TABLE `rfp_identity_aliases` (
	`id` text PRIMARY KEY NOT NULL,
	`workspace_id` text NOT NULL,
	`source_id` text NOT NULL,
	`external_id` text NOT NULL,
	`canonical_key` text NOT NULL,
	`fields_json` text NOT NULL,
	`content_hash` text NOT NULL,
	`revision` integer NOT NULL,
	`created_at` text NOT NULL,
	`updated_at` text NOT NULL
);
--> statement-breakpoint
CREATE UNIQUE INDEX `uniq_rfp_alias_source` ON `rfp_identity_aliases` (`workspace_id`,`source_id`,`external_id`);--> statement-breakpoint
CREATE UNIQUE INDEX `uniq_rfp_alias_canonical` ON `rfp_identity_aliases` (`workspace_id`,`canonical_key`);--> statement-breakpoint
CREATE TABLE `rfp_opportunities` (
	`id` text PRIMARY KEY NOT NULL,
	`workspace_id` text NOT NULL,
	`dedup_key` text NOT NULL,
	`title` text NOT NULL,
	`agency` text,
	`solicitation_number` text,
	`url` text,
	`estimated_value` real,
	`response_deadline` text,
	`locations` text,
	`set_aside` text,
	`naics_codes` text,
	`match_score` integer,
	`verification_level` text,
	`stage` text DEFAULT 'discovered' NOT NULL,
	`stage_updated_at` text,
	`stage_history` text,
	`bid_decision` text DEFAULT 'undecided' NOT NULL,
	`bid_decision_reason` text,
	`bid_decided_at` text,
	`owner_id` text,
	`proposal_artifact_id` text,
	`submission_status` text,
	`outcome` text,
	`outcome_reason` text,
	`outcome_at` text,
	`grounded_fit` integer,
	`grounded_fit_at` text,
	`ref_number` integer,
	`feed_item_id` text,
	`run_id` text,
	`playbook_id` text,
	`payload` text,
	`created_at` text NOT NULL,
	`updated_at` text NOT NULL
);
--> statement-breakpoint
CREATE UNIQUE INDEX `idx_rfp_opps_identity` ON `rfp_opportunities` (`workspace_id`,`dedup_key`);--> statement-breakpoint
CREATE INDEX `idx_rfp_opps_stage` ON `rfp_opportunities` (`workspace_id`,`stage`);--> statement-breakpoint
CREATE UNIQUE INDEX `rfp_opportunities_ref_number` ON `rfp_opportunities` (`workspace_id`,`ref_number`);--> statement-breakpoint
CREATE TABLE `rfp_requirements` (
	`id` text PRIMARY KEY NOT NULL,
	`workspace_id` text NOT NULL,
	`opportunity_id` text NOT NULL,
	`key_hash` text NOT NULL,
	`text` text NOT NULL,
	`category` text,
	`mandatory` integer DEFAULT false NOT NULL,
	`status` text DEFAULT 'unknown' NOT NULL,
	`confidence` real,
	`evidence_ids` text,
	`order_idx` integer DEFAULT 0 NOT NULL,
	`source` text DEFAULT 'payload' NOT NULL,
	`created_at` text NOT NULL,
	`updated_at` text NOT NULL
);
--> statement-breakpoint
CREATE UNIQUE INDEX `idx_rfp_reqs_identity` ON `rfp_requirements` (`opportunity_id`,`key_hash`);--> statement-breakpoint
CREATE INDEX `idx_rfp_reqs_opportunity` ON `rfp_requirements` (`opportunity_id`,`status`);--> statement-breakpoint
CREATE TABLE `rfp_scan_assessments` (
	`id` text PRIMARY KEY NOT NULL,
	`ordinal` integer NOT NULL,
	`workspace_id` text NOT NULL,
	`scan_id` text NOT NULL,
	`candidate_id` text NOT NULL,
	`run_id` text,
	`source_revision` integer NOT NULL,
	`profile_hash` text NOT NULL,
	`policy_version` text NOT NULL,
	`judgment_json` text,
	`result_json` text NOT NULL,
	`created_at` text NOT NULL
);
--> statement-breakpoint
CREATE UNIQUE INDEX `uniq_rfp_assessment_ordinal` ON `rfp_scan_assessments` (`candidate_id`,`ordinal`);--> statement-breakpoint
CREATE INDEX `idx_rfp_assessments_workspace` ON `rfp_scan_assessments` (`workspace_id`,`created_at`);--> statement-breakpoint
CREATE TABLE `rfp_scan_candidates` (
	`id` text PRIMARY KEY NOT NULL,
	`workspace_id` text NOT NULL,
	`scan_id` text NOT NULL,
	`canonical_key` text NOT NULL,
	`fields_json` text NOT NULL,
	`content_hash` text NOT NULL,
	`profile_hash` text NOT NULL,
	`revision` integer NOT NULL,
	`disposition` text NOT NULL,
	`created_at` text NOT NULL,
	`updated_at` text NOT NULL
);
--> statement-breakpoint
CREATE UNIQUE INDEX `uniq_rfp_candidate_key` ON `rfp_scan_candidates` (`scan_id`,`canonical_key`);--> statement-breakpoint
CREATE TABLE `rfp_scan_observations` (
	`id` text PRIMARY KEY NOT NULL,
	`workspace_id` text NOT NULL,
	`scan_id` text NOT NULL,
	`task_id` text NOT NULL,
	`source_id` text NOT NULL,
	`external_id` text NOT NULL,
	`fields_json` text NOT NULL,
	`candidate_id` text
);
--> statement-breakpoint
CREATE INDEX `idx_rfp_observations_scan` ON `rfp_scan_observations` (`scan_id`,`task_id`);--> statement-breakpoint
CREATE INDEX `idx_rfp_observations_candidate` ON `rfp_scan_observations` (`candidate_id`);--> statement-breakpoint
CREATE TABLE `rfp_scan_records` (
	`id` text PRIMARY KEY NOT NULL,
	`workspace_id` text NOT NULL,
	`scan_id` text NOT NULL,
	`fields_json` text NOT NULL,
	`created_at` text NOT NULL
);
--> statement-breakpoint
CREATE INDEX `idx_rfp_scan_records_workspace` ON `rfp_scan_records` (`workspace_id`);--> statement-breakpoint
CREATE TABLE `rfp_scan_source_calls` (
	`id` text PRIMARY KEY NOT NULL,
	`workspace_id` text NOT NULL,
	`scan_id` text NOT NULL,
	`task_id` text NOT NULL,
	`run_id` text,
	`tool_name` text NOT NULL,
	`work_unit_key` text NOT NULL,
	`attempt` integer NOT NULL,
	`sources` text DEFAULT '[]' NOT NULL,
	`status` text NOT NULL,
	`error_code` text,
	`result_meta` text,
	`created_at` text NOT NULL,
	`finished_at` text
);
--> statement-breakpoint
CREATE INDEX `idx_rfp_source_calls_unit` ON `rfp_scan_source_calls` (`task_id`,`tool_name`,`work_unit_key`,`attempt`);--> statement-breakpoint
CREATE INDEX `idx_rfp_source_calls_status` ON `rfp_scan_source_calls` (`workspace_id`,`status`);--> statement-breakpoint
CREATE TABLE `rfp_scan_tasks` (
	`id` text PRIMARY KEY NOT NULL,
	`workspace_id` text NOT NULL,
	`scan_id` text NOT NULL,
	`channel` text NOT NULL,
	`expected_sources` text DEFAULT '[]' NOT NULL,
	`playbook_id` text,
	`reserved_run_id` text NOT NULL,
	`run_id` text,
	`status` text NOT NULL,
	`error` text,
	`source_receipts` text DEFAULT '[]' NOT NULL,
	`created_at` text NOT NULL,
	`updated_at` text NOT NULL
);
--> statement-breakpoint
CREATE INDEX `idx_rfp_scan_tasks_scan` ON `rfp_scan_tasks` (`scan_id`);--> statement-breakpoint
CREATE INDEX `idx_rfp_scan_tasks_run` ON `rfp_scan_tasks` (`run_id`);--> statement-breakpoint
CREATE TABLE `rfp_scans` (
	`id` text PRIMARY KEY NOT NULL,
	`workspace_id` text NOT NULL,
	`request_key` text NOT NULL,
	`profile` text NOT NULL,
	`lifecycle` text NOT NULL,
	`report` text,
	`created_at` text NOT NULL,
	`finished_at` text
);
--> statement-breakpoint
CREATE UNIQUE INDEX `uniq_rfp_scan_request` ON `rfp_scans` (`workspace_id`,`request_key`);--> statement-breakpoint
CREATE INDEX `idx_rfp_scans_workspace` ON `rfp_scans` (`workspace_id`,`created_at`);--> statement-breakpoint
CREATE TABLE `run_commands` (
	`id` text PRIMARY KEY NOT NULL,
	`run_id` text NOT NULL,
	`step_id` text,
	`type` text NOT NULL,
	`payload` text,
	`created_at` text NOT NULL,
	`consumed_at` text,
	`step_attempt` integer,
	`command_seq` integer,
	`dedupe_key` text,
	`origin` text,
	FOREIGN KEY (`run_id`) REFERENCES `workflow_runs`(`id`) ON UPDATE no action ON DELETE cascade
);
--> statement-breakpoint
CREATE UNIQUE INDEX `uniq_run_commands_pending` ON `run_commands` (`dedupe_key`) WHERE consumed_at IS NULL;--> statement-breakpoint
CREATE INDEX `idx_run_commands_run` ON `run_commands` (`run_id`);--> statement-breakpoint
CREATE INDEX `idx_run_commands_pending` ON `run_commands` (`run_id`,`consumed_at`);--> statement-breakpoint
CREATE INDEX `idx_run_commands_created_origin` ON `run_commands` (`created_at`,`origin`);--> statement-breakpoint
CREATE TABLE `run_output_map` (
	`entry_id` text PRIMARY KEY NOT NULL,
	`workspace_id` text NOT NULL,
	`run_id` text NOT NULL,
	`plan_id` text,
	`plan_version` integer,
	`step_id` text,
	`call_id` text,
	`call_index` integer NOT NULL,
	`tool_name` text NOT NULL,
	`output_key` text,
	`correlation` text NOT NULL,
	`outcome` text,
	`validation` text NOT NULL,
	`definition_id` text,
	`definition_version` text,
	`contract_hash` text,
	`live_contract_hash` text,
	`parse_error` text,
	`shape_json` text,
	`substituted` integer DEFAULT false NOT NULL,
	`created_at` text NOT NULL,
	`run_deleted_at` text
);
--> statement-breakpoint
CREATE INDEX `idx_run_output_map_run` ON `run_output_map` (`run_id`);--> statement-breakpoint
CREATE INDEX `idx_run_output_map_run_step` ON `run_output_map` (`run_id`,`step_id`);--> statement-breakpoint
CREATE INDEX `idx_run_output_map_workspace_created` ON `run_output_map` (`workspace_id`,`created_at`);--> statement-breakpoint
CREATE TABLE `run_plan_state` (
	`entry_id` text PRIMARY KEY NOT NULL,
	`workspace_id` text NOT NULL,
	`run_id` text NOT NULL,
	`plan_id` text,
	`plan_version` integer,
	`step_id` text NOT NULL,
	`step_index` integer NOT NULL,
	`tool_name` text,
	`output_key` text,
	`optional` integer DEFAULT false NOT NULL,
	`risk_level` text,
	`approval_required` integer DEFAULT false NOT NULL,
	`state` text NOT NULL,
	`validation` text,
	`call_index` integer,
	`provisional` integer DEFAULT false NOT NULL,
	`created_at` text NOT NULL,
	`run_deleted_at` text
);
--> statement-breakpoint
CREATE INDEX `idx_run_plan_state_run` ON `run_plan_state` (`run_id`);--> statement-breakpoint
CREATE UNIQUE INDEX `idx_run_plan_state_run_step` ON `run_plan_state` (`run_id`,`step_id`);--> statement-breakpoint
CREATE INDEX `idx_run_plan_state_workspace_created` ON `run_plan_state` (`workspace_id`,`created_at`);--> statement-breakpoint
CREATE TABLE `run_step_executions` (
	`id` text PRIMARY KEY NOT NULL,
	`run_step_id` text NOT NULL,
	`parent_exec_id` text,
	`branch_index` integer DEFAULT 0 NOT NULL,
	`status` text DEFAULT 'pending' NOT NULL,
	`retry_attempt` integer DEFAULT 0 NOT NULL,
	`start_time` text,
	`end_time` text,
	`output` text,
	`event_log` text,
	`error` text,
	FOREIGN KEY (`run_step_id`) REFERENCES `run_steps`(`id`) ON UPDATE no action ON DELETE cascade
);
--> statement-breakpoint
CREATE INDEX `idx_run_step_exec_step` ON `run_step_executions` (`run_step_id`);--> statement-breakpoint
CREATE INDEX `idx_run_step_exec_status` ON `run_step_executions` (`status`);--> statement-breakpoint
CREATE TABLE `run_steps` (
	`id` text PRIMARY KEY NOT NULL,
	`run_id` text NOT NULL,
	`name` text NOT NULL,
	`type` text NOT NULL,
	`status` text DEFAULT 'pending' NOT NULL,
	`auto_approve` integer DEFAULT false NOT NULL,
	`retry_count` integer DEFAULT 0 NOT NULL,
	`start_time` text,
	`end_time` text,
	`output` text,
	`event_log` text,
	`attempt_count` integer DEFAULT 1 NOT NULL,
	`plan_step_id` text,
	FOREIGN KEY (`run_id`) REFERENCES `workflow_runs`(`id`) ON UPDATE no action ON DELETE cascade
);
--> statement-breakpoint
CREATE INDEX `idx_run_steps_run` ON `run_steps` (`run_id`);--> statement-breakpoint
CREATE INDEX `idx_run_steps_status` ON `run_steps` (`status`);--> statement-breakpoint
CREATE UNIQUE INDEX `uniq_run_steps_plan_step` ON `run_steps` (`run_id`,`plan_step_id`);--> statement-breakpoint
CREATE TABLE `run_workbench_evidence` (
	`id` text PRIMARY KEY NOT NULL,
	`workspace_id` text NOT NULL,
	`scope_id` text NOT NULL,
	`scope_kind` text NOT NULL,
	`source_tool` text NOT NULL,
	`url` text,
	`url_normalized` text,
	`title` text,
	`content` text NOT NULL,
	`content_hash` text NOT NULL,
	`source_doc_id` text,
	`fetched_at` text NOT NULL,
	`published_at` text,
	`bytes` integer NOT NULL
);
--> statement-breakpoint
CREATE INDEX `idx_run_workbench_evidence_scope` ON `run_workbench_evidence` (`scope_id`,`content_hash`);--> statement-breakpoint
CREATE INDEX `idx_run_workbench_evidence_workspace` ON `run_workbench_evidence` (`workspace_id`,`fetched_at`);--> statement-breakpoint
CREATE INDEX `idx_run_workbench_evidence_age` ON `run_workbench_evidence` (`scope_kind`,`fetched_at`);--> statement-breakpoint
CREATE TABLE `seen_items` (
	`id` text PRIMARY KEY NOT NULL,
	`workspace_id` text NOT NULL,
	`stream` text NOT NULL,
	`key_hash` text NOT NULL,
	`first_seen_at` text NOT NULL,
	`last_seen_at` text NOT NULL,
	`payload` text
);
--> statement-breakpoint
CREATE UNIQUE INDEX `uniq_seen_items_key` ON `seen_items` (`workspace_id`,`stream`,`key_hash`);--> statement-breakpoint
CREATE TABLE `skills` (
	`id` text PRIMARY KEY NOT NULL,
	`workspace_id` text NOT NULL,
	`name` text NOT NULL,
	`description` text DEFAULT '' NOT NULL,
	`category` text DEFAULT 'general' NOT NULL,
	`instructions` text DEFAULT '' NOT NULL,
	`linked_resources` text DEFAULT '[]',
	`activation_mode` text DEFAULT 'when_relevant' NOT NULL,
	`active` integer DEFAULT true NOT NULL,
	`status` text DEFAULT 'active' NOT NULL,
	`usage_count` integer DEFAULT 0 NOT NULL,
	`created_at` text NOT NULL,
	`last_modified` text NOT NULL,
	`created_by_session_id` text,
	`created_by_run_id` text,
	`instructions_format` text DEFAULT 'markdown',
	`instructions_original` text,
	`instructions_migration_warnings` text,
	`instructions_migration_error` text,
	`source` text,
	`source_url` text,
	`source_skill_id` text,
	`source_revision` text
);
--> statement-breakpoint
CREATE INDEX `idx_skills_workspace` ON `skills` (`workspace_id`);--> statement-breakpoint
CREATE INDEX `idx_skills_status` ON `skills` (`status`);--> statement-breakpoint
CREATE INDEX `idx_skills_activation` ON `skills` (`activation_mode`);--> statement-breakpoint
CREATE INDEX `idx_skills_active` ON `skills` (`active`);--> statement-breakpoint
CREATE INDEX `idx_skills_source_skill_id` ON `skills` (`source_skill_id`);--> statement-breakpoint
CREATE INDEX `idx_skills_unconverted` ON `skills` (`id`) WHERE instructions_format IS NULL OR instructions_format NOT IN ('blocknote', 'markdown_legacy');--> statement-breakpoint
CREATE TABLE `staged_records` (
	`id` text PRIMARY KEY NOT NULL,
	`workspace_id` text NOT NULL,
	`scope_id` text NOT NULL,
	`scope_kind` text NOT NULL,
	`collection` text NOT NULL,
	`key_hash` text NOT NULL,
	`key_original` text NOT NULL,
	`fields` text NOT NULL,
	`status` text DEFAULT 'staged' NOT NULL,
	`created_at` text NOT NULL,
	`updated_at` text NOT NULL
);
--> statement-breakpoint
CREATE UNIQUE INDEX `uniq_staged_records_key` ON `staged_records` (`scope_id`,`collection`,`key_hash`,`workspace_id`);--> statement-breakpoint
CREATE INDEX `idx_staged_records_workspace` ON `staged_records` (`workspace_id`,`collection`,`updated_at`);--> statement-breakpoint
CREATE INDEX `idx_staged_records_age` ON `staged_records` (`scope_kind`,`updated_at`);--> statement-breakpoint
CREATE TABLE `todos` (
	`id` text PRIMARY KEY NOT NULL,
	`workspace_id` text NOT NULL,
	`title` text NOT NULL,
	`description` text DEFAULT '' NOT NULL,
	`status` text DEFAULT 'pending' NOT NULL,
	`priority` text DEFAULT 'medium' NOT NULL,
	`due_date` text,
	`sort_order` integer DEFAULT 0 NOT NULL,
	`source` text DEFAULT 'manual' NOT NULL,
	`accepted` integer DEFAULT true NOT NULL,
	`created_at` text NOT NULL,
	`completed_at` text,
	`created_by_session_id` text,
	`created_by_run_id` text,
	`parent_task_id` text,
	`assignee_type` text DEFAULT 'human' NOT NULL,
	`assigned_agent_id` text,
	`playbook_id` text,
	`tags` text DEFAULT '[]' NOT NULL,
	`suggestion_context` text,
	`playbook_inputs` text DEFAULT '{}' NOT NULL,
	`scheduled_at` text,
	`recurrence_hook_id` text,
	`kind` text DEFAULT 'playbook' NOT NULL,
	`quick_prompt` text,
	`output_destination` text,
	`silence_when_unchanged` integer DEFAULT false NOT NULL,
	`notify_on_brief` integer DEFAULT false NOT NULL,
	`quick_task_auto_approved_tool_names` text DEFAULT '[]' NOT NULL,
	`quick_task_read_only` integer DEFAULT false NOT NULL,
	`quick_task_skill_ids` text,
	`failure_pause_threshold` integer,
	`consecutive_failures` integer DEFAULT 0 NOT NULL,
	`recurrence_paused_at` text
);
--> statement-breakpoint
CREATE INDEX `idx_todos_workspace` ON `todos` (`workspace_id`,`sort_order`);--> statement-breakpoint
CREATE INDEX `idx_todos_parent` ON `todos` (`parent_task_id`);--> statement-breakpoint
CREATE TABLE `user_profile` (
	`id` text PRIMARY KEY NOT NULL,
	`workspace_id` text NOT NULL,
	`role` text,
	`company` text,
	`priorities` text DEFAULT '[]' NOT NULL,
	`profile_text` text,
	`connected_sources` text DEFAULT '{}' NOT NULL,
	`knowledge_doc_id` text,
	`created_at` text NOT NULL,
	`updated_at` text NOT NULL
);
--> statement-breakpoint
CREATE INDEX `idx_user_profile_ws` ON `user_profile` (`workspace_id`);--> statement-breakpoint
CREATE TABLE `workflow_runs` (
	`id` text PRIMARY KEY NOT NULL,
	`workspace_id` text NOT NULL,
	`playbook_id` text DEFAULT '' NOT NULL,
	`playbook_name` text DEFAULT '' NOT NULL,
	`playbook_version` integer,
	`agent_id` text NOT NULL,
	`agent_name` text DEFAULT '' NOT NULL,
	`agent_version` integer,
	`status` text DEFAULT 'queued' NOT NULL,
	`mode` text,
	`trigger_kind` text,
	`triggered_by` text,
	`approval_policy` text DEFAULT 'interactive' NOT NULL,
	`model` text,
	`runtime_snapshot` text,
	`playbook_snapshot` text,
	`inputs` text DEFAULT '{}' NOT NULL,
	`step_cursor` integer DEFAULT 0 NOT NULL,
	`pending_input` text,
	`outputs` text DEFAULT '[]' NOT NULL,
	`cost` real DEFAULT 0 NOT NULL,
	`error` text,
	`start_time` text NOT NULL,
	`end_time` text,
	`queued_at` text,
	`lease_owner` text,
	`lease_expires_at` text,
	`last_heartbeat` text,
	`transient_retry_count` integer,
	`auto_resume_count` integer,
	`auto_approve_all` integer,
	`auto_approve_tools` integer,
	`step_mode` integer DEFAULT false NOT NULL,
	`briefing_text` text,
	`run_config` text,
	`compile_overrides` text,
	`verifier_verdict` text,
	`output_judge_verdict_json` text,
	`event_log_json` text,
	`run_summary` text,
	`run_metrics` text,
	`wes_explain_progress_json` text,
	`room_id` text,
	`room_item_id` text,
	`parent_run_id` text,
	`parent_chat_session_id` text,
	`task_id` text,
	`task_title` text,
	`notified_at` text,
	`dismissed_at` text
);
--> statement-breakpoint
CREATE INDEX `idx_workflow_runs_workspace` ON `workflow_runs` (`workspace_id`,`start_time`);--> statement-breakpoint
CREATE INDEX `idx_workflow_runs_status` ON `workflow_runs` (`status`,`queued_at`);--> statement-breakpoint
CREATE INDEX `idx_workflow_runs_playbook` ON `workflow_runs` (`playbook_id`,`start_time`);--> statement-breakpoint
CREATE INDEX `idx_workflow_runs_agent` ON `workflow_runs` (`agent_id`,`start_time`);--> statement-breakpoint
CREATE INDEX `idx_workflow_runs_task` ON `workflow_runs` (`task_id`,`start_time`);--> statement-breakpoint
CREATE INDEX `idx_workflow_runs_triggered` ON `workflow_runs` (`triggered_by`,`start_time`);--> statement-breakpoint
CREATE INDEX `idx_workflow_runs_room` ON `workflow_runs` (`room_id`);--> statement-breakpoint
CREATE INDEX `idx_workflow_runs_parent` ON `workflow_runs` (`parent_run_id`);--> statement-breakpoint
CREATE INDEX `idx_workflow_runs_parent_chat` ON `workflow_runs` (`parent_chat_session_id`);--> statement-breakpoint
CREATE TABLE `workspace_settings` (
	`workspace_id` text NOT NULL,
	`key` text NOT NULL,
	`value` text NOT NULL,
	`updated_at` text NOT NULL
);
--> statement-breakpoint
CREATE INDEX `idx_ws_settings_workspace` ON `workspace_settings` (`workspace_id`);