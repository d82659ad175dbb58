CREATE TABLE `rfp_email_colleagues` (
	`id` text PRIMARY KEY NOT NULL,
	`pilot_id` text NOT NULL,
	`address` text NOT NULL,
	`name` text NOT NULL,
	`state` text NOT NULL,
	`challenge_hash` text,
	`challenge_expires` text,
	`verified_at` text,
	`removed_at` text,
	`created_at` text NOT NULL,
	`updated_at` text NOT NULL,
	FOREIGN KEY (`pilot_id`) REFERENCES `rfp_email_pilots`(`id`) ON UPDATE no action ON DELETE cascade
);
--> statement-breakpoint
CREATE UNIQUE INDEX `uniq_rfp_email_colleagues_address` ON `rfp_email_colleagues` (`pilot_id`,`address`);--> statement-breakpoint
CREATE TABLE `rfp_email_conversations` (
	`id` text PRIMARY KEY NOT NULL,
	`pilot_id` text NOT NULL,
	`digest_key` text NOT NULL,
	`origin` text DEFAULT 'digest' NOT NULL,
	`recipient` text,
	`subject` text NOT NULL,
	`created_at` text NOT NULL,
	`coverage` text NOT NULL,
	`snapshots` text NOT NULL,
	`company_material` text NOT NULL,
	`template` text NOT NULL,
	FOREIGN KEY (`pilot_id`) REFERENCES `rfp_email_pilots`(`id`) ON UPDATE no action ON DELETE cascade
);
--> statement-breakpoint
CREATE UNIQUE INDEX `uniq_rfp_email_conversations_key` ON `rfp_email_conversations` (`pilot_id`,`digest_key`);--> statement-breakpoint
CREATE TABLE `rfp_email_messages` (
	`id` text PRIMARY KEY NOT NULL,
	`pilot_id` text NOT NULL,
	`conversation_id` text NOT NULL,
	`provider_id` text NOT NULL,
	`thread_id` text NOT NULL,
	`message_id` text NOT NULL,
	`received_at` text NOT NULL,
	`state` text NOT NULL,
	`attempts` integer DEFAULT 0 NOT NULL,
	`coordinator_run_id` text,
	`coordinator_error` text,
	`action_json` text,
	`decision_json` text,
	`body` text NOT NULL,
	`materials_json` text,
	FOREIGN KEY (`pilot_id`) REFERENCES `rfp_email_pilots`(`id`) ON UPDATE no action ON DELETE cascade,
	FOREIGN KEY (`conversation_id`) REFERENCES `rfp_email_conversations`(`id`) ON UPDATE no action ON DELETE cascade
);
--> statement-breakpoint
CREATE UNIQUE INDEX `uniq_rfp_email_messages_provider` ON `rfp_email_messages` (`pilot_id`,`provider_id`);--> statement-breakpoint
CREATE INDEX `idx_rfp_email_messages_state` ON `rfp_email_messages` (`pilot_id`,`state`,`received_at`);--> statement-breakpoint
CREATE INDEX `idx_rfp_email_messages_conversation` ON `rfp_email_messages` (`conversation_id`,`received_at`);--> statement-breakpoint
CREATE TABLE `rfp_email_outbox` (
	`id` text PRIMARY KEY NOT NULL,
	`pilot_id` text NOT NULL,
	`conversation_id` text,
	`task_id` text,
	`logical_key` text NOT NULL,
	`grant_version` integer NOT NULL,
	`kind` text NOT NULL,
	`state` text NOT NULL,
	`send_attempts` integer DEFAULT 0 NOT NULL,
	`provider_id` text,
	`thread_id` text,
	`error` text,
	`uncertain_since` text,
	`created_at` text NOT NULL,
	`recipient` text NOT NULL,
	`subject` text NOT NULL,
	`message_id` text NOT NULL,
	`reply_to_message_id` text,
	`envelope` text NOT NULL,
	FOREIGN KEY (`pilot_id`) REFERENCES `rfp_email_pilots`(`id`) ON UPDATE no action ON DELETE cascade
);
--> statement-breakpoint
CREATE UNIQUE INDEX `uniq_rfp_email_outbox_key` ON `rfp_email_outbox` (`logical_key`);--> statement-breakpoint
CREATE INDEX `idx_rfp_email_outbox_state` ON `rfp_email_outbox` (`pilot_id`,`state`,`created_at`);--> statement-breakpoint
CREATE INDEX `idx_rfp_email_outbox_conversation` ON `rfp_email_outbox` (`conversation_id`);--> statement-breakpoint
CREATE INDEX `idx_rfp_email_outbox_task` ON `rfp_email_outbox` (`task_id`);--> statement-breakpoint
CREATE TABLE `rfp_email_pilots` (
	`id` text PRIMARY KEY NOT NULL,
	`principal_id` text NOT NULL,
	`workspace_id` text NOT NULL,
	`agent_id` text NOT NULL,
	`connection_id` text NOT NULL,
	`config` text NOT NULL,
	`account` text NOT NULL,
	`cursor` text,
	`enabled` integer DEFAULT false NOT NULL,
	`verified` integer DEFAULT false NOT NULL,
	`grant_version` integer DEFAULT 1 NOT NULL,
	`challenge_hash` text,
	`challenge_expires` text,
	`error` text,
	`last_sync` text,
	`retry_after` text,
	`failures` integer DEFAULT 0 NOT NULL,
	`scan_state` text,
	`last_digest_day` text,
	`scan_retry_at` text,
	`created_at` text NOT NULL
);
--> statement-breakpoint
CREATE UNIQUE INDEX `uniq_rfp_email_pilots_workspace` ON `rfp_email_pilots` (`workspace_id`);--> statement-breakpoint
CREATE TABLE `rfp_email_tasks` (
	`id` text PRIMARY KEY NOT NULL,
	`conversation_id` text NOT NULL,
	`input_id` text,
	`opportunity_ref` text NOT NULL,
	`opportunity_id` text,
	`revision` integer DEFAULT 1 NOT NULL,
	`state` text NOT NULL,
	`attempts` integer DEFAULT 0 NOT NULL,
	`workflow_run_id` text,
	`followers` text,
	`error` text,
	`created_at` text NOT NULL,
	`instruction` text NOT NULL,
	`content` text,
	`knowledge_snapshot` text,
	`source_evidence` text,
	`explain_work` text,
	FOREIGN KEY (`conversation_id`) REFERENCES `rfp_email_conversations`(`id`) ON UPDATE no action ON DELETE cascade
);
--> statement-breakpoint
CREATE INDEX `idx_rfp_email_tasks_conversation` ON `rfp_email_tasks` (`conversation_id`,`state`);--> statement-breakpoint
CREATE TABLE `program_room_budget_reservations` (
	`id` text PRIMARY KEY NOT NULL,
	`workspace_id` text NOT NULL,
	`room_id` text NOT NULL,
	`request_id` text NOT NULL,
	`run_id` text,
	`period_start` text NOT NULL,
	`reserved_credits` real NOT NULL,
	`settled_credits` real,
	`status` text DEFAULT 'reserved' NOT NULL,
	`created_at` text NOT NULL,
	`settled_at` text
);
--> statement-breakpoint
CREATE INDEX `idx_room_budget_reservations_period` ON `program_room_budget_reservations` (`room_id`,`period_start`,`status`,`reserved_credits`,`settled_credits`);--> statement-breakpoint
CREATE TABLE `program_room_budgets` (
	`room_id` text PRIMARY KEY NOT NULL,
	`workspace_id` text NOT NULL,
	`monthly_limit_credits` real NOT NULL,
	`updated_at` text NOT NULL,
	`updated_by_kind` text DEFAULT 'local_owner' NOT NULL
);
--> statement-breakpoint
CREATE TABLE `program_room_goal_tasks` (
	`id` text PRIMARY KEY NOT NULL,
	`workspace_id` text NOT NULL,
	`program_id` text NOT NULL,
	`room_id` text NOT NULL,
	`dedupe_key` text NOT NULL,
	`title` text NOT NULL,
	`status` text DEFAULT 'planned' NOT NULL,
	`block_reason` text,
	`created_at` text NOT NULL,
	`updated_at` text NOT NULL,
	`kind` text DEFAULT 'prepare_room_artifact' NOT NULL,
	`evidence_kind` text NOT NULL,
	`evidence_id` text NOT NULL,
	`evidence_revision` text NOT NULL,
	`scope_fingerprint` text NOT NULL,
	`reason` text NOT NULL,
	`expected_artifact` text NOT NULL,
	`planner_run_id` text NOT NULL,
	`worker_run_id` text,
	`artifact_id` text
);
--> statement-breakpoint
CREATE UNIQUE INDEX `uniq_room_goal_tasks_key` ON `program_room_goal_tasks` (`room_id`,`dedupe_key`);--> statement-breakpoint
CREATE INDEX `idx_room_goal_tasks_status` ON `program_room_goal_tasks` (`room_id`,`status`,`created_at`);--> statement-breakpoint
CREATE INDEX `idx_room_goal_tasks_planner_run` ON `program_room_goal_tasks` (`planner_run_id`);--> statement-breakpoint
CREATE INDEX `idx_room_goal_tasks_worker_run` ON `program_room_goal_tasks` (`worker_run_id`);--> statement-breakpoint
CREATE TABLE `program_room_next_actions` (
	`id` text PRIMARY KEY NOT NULL,
	`workspace_id` text NOT NULL,
	`program_id` text NOT NULL,
	`room_id` text NOT NULL,
	`dedupe_key` text NOT NULL,
	`title` text NOT NULL,
	`status` text DEFAULT 'planned' NOT NULL,
	`block_reason` text,
	`created_at` text NOT NULL,
	`updated_at` text NOT NULL,
	`action_kind` text DEFAULT 'finish_draft' NOT NULL,
	`target_card_id` text NOT NULL,
	`target_revision` integer NOT NULL,
	`source_revision` text NOT NULL,
	`accepted_scope_fingerprint` text NOT NULL,
	`origin_run_id` text NOT NULL,
	`last_run_id` text,
	`attempt_count` integer DEFAULT 0 NOT NULL,
	`next_step` text NOT NULL,
	`eligible_at` text NOT NULL
);
--> statement-breakpoint
CREATE UNIQUE INDEX `uniq_room_next_actions_key` ON `program_room_next_actions` (`room_id`,`dedupe_key`);--> statement-breakpoint
CREATE INDEX `idx_room_next_actions_due` ON `program_room_next_actions` (`room_id`,`status`,`eligible_at`);--> statement-breakpoint
CREATE INDEX `idx_room_next_actions_origin_run` ON `program_room_next_actions` (`origin_run_id`);--> statement-breakpoint
CREATE INDEX `idx_room_next_actions_last_run` ON `program_room_next_actions` (`last_run_id`);--> statement-breakpoint
CREATE TABLE `program_room_responsibilities` (
	`id` text PRIMARY KEY NOT NULL,
	`workspace_id` text NOT NULL,
	`program_id` text NOT NULL,
	`room_id` text NOT NULL,
	`setup_id` text NOT NULL,
	`setup_revision` integer NOT NULL,
	`responsibility_key` text NOT NULL,
	`kind` text NOT NULL,
	`title` text NOT NULL,
	`accountable_agent_id` text NOT NULL,
	`plan_revision` integer DEFAULT 1 NOT NULL,
	`plan_json` text NOT NULL,
	`plan_hash` text NOT NULL,
	`physical_plan_hash` text NOT NULL,
	`playbook_id` text NOT NULL,
	`hook_id` text,
	`status` text DEFAULT 'active' NOT NULL,
	`blocked_reason` text,
	`checkpoint_json` text DEFAULT '{}' NOT NULL,
	`last_checked_at` text,
	`next_eligible_at` text,
	`created_at` text NOT NULL,
	`updated_at` text NOT NULL
);
--> statement-breakpoint
CREATE INDEX `idx_room_responsibilities_program` ON `program_room_responsibilities` (`workspace_id`,`program_id`);--> statement-breakpoint
CREATE INDEX `idx_room_responsibilities_playbook` ON `program_room_responsibilities` (`playbook_id`);--> statement-breakpoint
CREATE TABLE `program_room_responsibility_runs` (
	`id` text PRIMARY KEY NOT NULL,
	`workspace_id` text NOT NULL,
	`responsibility_id` text NOT NULL,
	`trigger_key` text NOT NULL,
	`trigger_kind` text NOT NULL,
	`plan_revision` integer NOT NULL,
	`run_id` text,
	`status` text NOT NULL,
	`error` text,
	`claimed_at` text NOT NULL,
	`completed_at` text
);
--> statement-breakpoint
CREATE UNIQUE INDEX `uniq_room_responsibility_runs_firing` ON `program_room_responsibility_runs` (`responsibility_id`,`trigger_key`);--> statement-breakpoint
CREATE INDEX `idx_room_responsibility_runs_newest` ON `program_room_responsibility_runs` (`responsibility_id`,`claimed_at`);--> statement-breakpoint
CREATE INDEX `idx_room_responsibility_runs_run` ON `program_room_responsibility_runs` (`run_id`);--> statement-breakpoint
CREATE INDEX `idx_room_responsibility_runs_claimed` ON `program_room_responsibility_runs` (`workspace_id`) WHERE status = 'claimed';--> statement-breakpoint
CREATE TABLE `program_charters` (
	`id` text PRIMARY KEY NOT NULL,
	`workspace_id` text NOT NULL,
	`program_id` text NOT NULL,
	`goal_text` text DEFAULT '' NOT NULL,
	`guardrails_text` text DEFAULT '' NOT NULL,
	`cadence_json` text,
	`controls_json` text,
	`paused_at` text,
	`updated_at` text NOT NULL,
	`updated_by` text DEFAULT 'user' NOT NULL
);
--> statement-breakpoint
CREATE UNIQUE INDEX `uniq_program_charters_program` ON `program_charters` (`workspace_id`,`program_id`);--> statement-breakpoint
CREATE TABLE `program_room_consultations` (
	`id` text PRIMARY KEY NOT NULL,
	`workspace_id` text NOT NULL,
	`parent_run_id` text NOT NULL,
	`status` text NOT NULL,
	`ended_at` text
);
--> statement-breakpoint
CREATE INDEX `idx_room_consultations_run` ON `program_room_consultations` (`parent_run_id`);--> statement-breakpoint
CREATE INDEX `idx_room_consultations_running` ON `program_room_consultations` (`workspace_id`) WHERE status = 'running';--> statement-breakpoint
CREATE TABLE `program_room_instances` (
	`id` text PRIMARY KEY NOT NULL,
	`workspace_id` text NOT NULL,
	`program_id` text NOT NULL,
	`session_id` text NOT NULL,
	`executor_agent_id` text NOT NULL,
	`provenance` text DEFAULT 'created' NOT NULL,
	`created_at` text NOT NULL,
	`active_run_id` text,
	`continuation_streak` integer DEFAULT 0 NOT NULL,
	`queue_adopted` integer DEFAULT false NOT NULL,
	`queue_processing_enabled` integer DEFAULT false NOT NULL,
	`background_json` text,
	`resolver_playbook_id` text,
	`resolver_setup_revision` integer,
	`resolver_connection_id` text
);
--> statement-breakpoint
CREATE UNIQUE INDEX `uniq_room_instances_program` ON `program_room_instances` (`workspace_id`,`program_id`);--> statement-breakpoint
CREATE UNIQUE INDEX `uniq_room_instances_session` ON `program_room_instances` (`session_id`);--> statement-breakpoint
CREATE TABLE `program_room_knowledge` (
	`id` text PRIMARY KEY NOT NULL,
	`workspace_id` text NOT NULL,
	`program_id` text NOT NULL,
	`knowledge_key` text NOT NULL,
	`summary` text NOT NULL,
	`revision` integer DEFAULT 1 NOT NULL,
	`source_json` text NOT NULL,
	`saved_at` text NOT NULL,
	`updated_at` text NOT NULL
);
--> statement-breakpoint
CREATE UNIQUE INDEX `uniq_room_knowledge_key` ON `program_room_knowledge` (`workspace_id`,`program_id`,`knowledge_key`);--> statement-breakpoint
CREATE TABLE `program_room_requests` (
	`acceptance_sequence` integer PRIMARY KEY AUTOINCREMENT NOT NULL,
	`id` text NOT NULL,
	`room_id` text NOT NULL,
	`workspace_id` text NOT NULL,
	`client_request_id` text NOT NULL,
	`kind` text NOT NULL,
	`objective` text NOT NULL,
	`requester_kind` text NOT NULL,
	`requester_account_id` text,
	`requester_responsibility_id` text,
	`run_id` text NOT NULL,
	`accepted_at` text NOT NULL,
	`next_steps_json` text
);
--> statement-breakpoint
CREATE UNIQUE INDEX `uniq_room_requests_id` ON `program_room_requests` (`id`);--> statement-breakpoint
CREATE UNIQUE INDEX `uniq_room_requests_client` ON `program_room_requests` (`room_id`,`client_request_id`);--> statement-breakpoint
CREATE UNIQUE INDEX `uniq_room_requests_run` ON `program_room_requests` (`run_id`);--> statement-breakpoint
CREATE INDEX `idx_room_requests_order` ON `program_room_requests` (`room_id`,`acceptance_sequence`);--> statement-breakpoint
CREATE INDEX `idx_room_requests_workspace` ON `program_room_requests` (`workspace_id`,`accepted_at`);--> statement-breakpoint
CREATE TABLE `programs` (
	`id` text PRIMARY KEY NOT NULL,
	`workspace_id` text NOT NULL,
	`name` text NOT NULL,
	`room_handle` text NOT NULL,
	`definition_json` text NOT NULL,
	`status` text DEFAULT 'active' NOT NULL,
	`origin` text DEFAULT 'user' NOT NULL,
	`created_at` text NOT NULL,
	`updated_at` text NOT NULL
);
--> statement-breakpoint
CREATE INDEX `idx_programs_workspace` ON `programs` (`workspace_id`,`status`);--> statement-breakpoint
CREATE TABLE `quickbooks_account_cache` (
	`connection_id` text PRIMARY KEY NOT NULL,
	`workspace_id` text NOT NULL,
	`accounts_json` text NOT NULL,
	`fetched_at` text NOT NULL
);
--> statement-breakpoint
CREATE TABLE `room_card_action_sets` (
	`id` text PRIMARY KEY NOT NULL,
	`workspace_id` text NOT NULL,
	`program_id` text NOT NULL,
	`card_id` text NOT NULL,
	`content_key` text NOT NULL,
	`actions_json` text NOT NULL,
	`dropped_json` text DEFAULT '[]' NOT NULL,
	`homework_json` text,
	`model` text NOT NULL,
	`input_tokens` integer DEFAULT 0 NOT NULL,
	`output_tokens` integer DEFAULT 0 NOT NULL,
	`cost_usd` real DEFAULT 0 NOT NULL,
	`created_at` text NOT NULL
);
--> statement-breakpoint
CREATE INDEX `idx_room_card_action_sets_card` ON `room_card_action_sets` (`card_id`,`created_at`);--> statement-breakpoint
CREATE INDEX `idx_room_card_action_sets_program` ON `room_card_action_sets` (`workspace_id`,`program_id`,`created_at`);--> statement-breakpoint
CREATE TABLE `program_room_setup_bindings` (
	`id` text PRIMARY KEY NOT NULL,
	`workspace_id` text NOT NULL,
	`setup_id` text NOT NULL,
	`setup_revision` integer NOT NULL,
	`integration_id` text NOT NULL,
	`connection_id` text NOT NULL,
	`status` text NOT NULL,
	`verified_at` text,
	`identity_json` text DEFAULT '{}' NOT NULL,
	`access_json` text DEFAULT '{}' NOT NULL,
	`last_error` text,
	`created_at` text NOT NULL,
	`updated_at` text NOT NULL
);
--> statement-breakpoint
CREATE UNIQUE INDEX `uniq_room_setup_bindings_integration` ON `program_room_setup_bindings` (`setup_id`,`setup_revision`,`integration_id`);--> statement-breakpoint
CREATE INDEX `idx_room_setup_bindings_connection` ON `program_room_setup_bindings` (`connection_id`);--> statement-breakpoint
CREATE TABLE `program_room_setup_items` (
	`id` text PRIMARY KEY NOT NULL,
	`workspace_id` text NOT NULL,
	`program_id` text NOT NULL,
	`room_id` text NOT NULL,
	`run_id` text NOT NULL,
	`kind` text NOT NULL,
	`payload_json` text NOT NULL,
	`state` text DEFAULT 'open' NOT NULL,
	`created_at` text NOT NULL,
	`resolved_at` text
);
--> statement-breakpoint
CREATE INDEX `idx_room_setup_items_room` ON `program_room_setup_items` (`room_id`,`created_at`);--> statement-breakpoint
CREATE INDEX `idx_room_setup_items_program` ON `program_room_setup_items` (`workspace_id`,`program_id`,`state`);--> statement-breakpoint
CREATE INDEX `idx_room_setup_items_run` ON `program_room_setup_items` (`run_id`);--> statement-breakpoint
CREATE TABLE `program_room_setup_revisions` (
	`id` text PRIMARY KEY NOT NULL,
	`workspace_id` text NOT NULL,
	`setup_id` text NOT NULL,
	`revision` integer NOT NULL,
	`goal_text` text NOT NULL,
	`proposal_json` text NOT NULL,
	`operational_plan_json` text NOT NULL,
	`capability_notes_json` text DEFAULT '{}' NOT NULL,
	`created_at` text NOT NULL
);
--> statement-breakpoint
CREATE UNIQUE INDEX `uniq_room_setup_revisions_number` ON `program_room_setup_revisions` (`setup_id`,`revision`);--> statement-breakpoint
CREATE TABLE `program_room_setups` (
	`id` text PRIMARY KEY NOT NULL,
	`workspace_id` text NOT NULL,
	`status` text DEFAULT 'draft' NOT NULL,
	`current_revision` integer DEFAULT 1 NOT NULL,
	`original_intent` text NOT NULL,
	`activated_program_id` text,
	`activation_result_json` text,
	`accepted_proposal_json` text,
	`accepted_plan_json` text,
	`created_at` text NOT NULL,
	`updated_at` text NOT NULL,
	`activated_at` text
);
--> statement-breakpoint
CREATE INDEX `idx_room_setups_program` ON `program_room_setups` (`workspace_id`,`activated_program_id`);--> statement-breakpoint
CREATE TABLE `program_source_bindings` (
	`id` text PRIMARY KEY NOT NULL,
	`workspace_id` text NOT NULL,
	`program_id` text NOT NULL,
	`source_key` text NOT NULL,
	`connection_id` text NOT NULL,
	`integration_id` text NOT NULL,
	`verified_at` text,
	`config_json` text DEFAULT '{}' NOT NULL,
	`created_at` text NOT NULL,
	`updated_at` text NOT NULL
);
--> statement-breakpoint
CREATE UNIQUE INDEX `uniq_program_source_bindings_key` ON `program_source_bindings` (`workspace_id`,`program_id`,`source_key`);--> statement-breakpoint
CREATE INDEX `idx_program_source_bindings_connection` ON `program_source_bindings` (`connection_id`);--> statement-breakpoint
DROP INDEX `idx_workflow_runs_room`;--> statement-breakpoint
CREATE INDEX `idx_workflow_runs_rfp_group` ON `workflow_runs` (CASE WHEN json_valid(inputs) THEN inputs ->> '$.rfpScanGroupId' END) WHERE CASE WHEN json_valid(inputs) THEN inputs ->> '$.rfpScanGroupId' END IS NOT NULL;--> statement-breakpoint
CREATE INDEX `idx_workflow_runs_proposal_request` ON `workflow_runs` (CASE WHEN json_valid(inputs) THEN inputs ->> '$.proposalRequest.requestId' END) WHERE CASE WHEN json_valid(inputs) THEN inputs ->> '$.proposalRequest.requestId' END IS NOT NULL;--> statement-breakpoint
CREATE INDEX `idx_workflow_runs_room_item` ON `workflow_runs` (`room_item_id`,`start_time`) WHERE room_item_id IS NOT NULL;--> statement-breakpoint
CREATE INDEX `idx_workflow_runs_room_card` ON `workflow_runs` (CASE WHEN json_valid(inputs) THEN inputs ->> '$.roomResultUpdate.id' END,CASE WHEN json_valid(inputs) THEN inputs ->> '$.roomCardAction.key' END,`start_time`,`status`) WHERE CASE WHEN json_valid(inputs) THEN inputs ->> '$.roomResultUpdate.id' END IS NOT NULL;--> statement-breakpoint
CREATE INDEX `idx_workflow_runs_room_followups` ON `workflow_runs` (`workspace_id`,`status`) WHERE CASE WHEN json_valid(inputs) THEN json_array_length(inputs -> '$.roomPendingFollowups') END > 0;--> statement-breakpoint
CREATE INDEX `idx_workflow_runs_room_budget_pause` ON `workflow_runs` (`workspace_id`,`status`) WHERE CASE WHEN json_valid(inputs) THEN inputs ->> '$.roomBudgetPause' END IS NOT NULL;--> statement-breakpoint
CREATE INDEX `idx_workflow_runs_room` ON `workflow_runs` (`room_id`,`status`,`queued_at`);--> statement-breakpoint
CREATE INDEX `idx_feed_items_reviews` ON `feed_items` (`workspace_id`,CASE WHEN json_valid(payload) THEN payload ->> '$.programId' END,`created_at`,`expires_at`) WHERE record_type = 'program_work_session';--> statement-breakpoint
CREATE INDEX `idx_feed_items_sending` ON `feed_items` (`workspace_id`) WHERE CASE WHEN json_valid(payload) THEN payload ->> '$.status' END = 'sending';--> statement-breakpoint
CREATE INDEX `idx_inbox_messages_search` ON `inbox_messages` (`mailbox_id`,`received_at`,`sender_address`,`sender_name`,`subject`);--> statement-breakpoint
CREATE INDEX `idx_inbox_messages_triaged` ON `inbox_messages` (`mailbox_id`,`triaged_at`);--> statement-breakpoint
CREATE INDEX `idx_inbox_messages_executing` ON `inbox_messages` (`mailbox_id`) WHERE action_receipts_json LIKE '%"executing"%';--> statement-breakpoint
CREATE INDEX `idx_inbox_messages_tab` ON `inbox_messages` (`mailbox_id`,`gmail_tab`,`state_reason`);--> statement-breakpoint
CREATE INDEX `idx_inbox_messages_live` ON `inbox_messages` (`mailbox_id`,`received_at`) WHERE gmail_unread = 1 AND gmail_in_inbox = 1 AND gmail_gone IS NULL;--> statement-breakpoint
CREATE INDEX `idx_rfp_opps_source` ON `rfp_opportunities` (`workspace_id`,CASE WHEN json_valid(payload) THEN payload ->> '$.sourceId' END,CASE WHEN json_valid(payload) THEN payload ->> '$.externalId' END);--> statement-breakpoint
CREATE INDEX `idx_rfp_assessments_publication` ON `rfp_scan_assessments` (`workspace_id`,CASE WHEN json_valid(result_json) THEN result_json ->> '$.publicationKey' END,`created_at`);--> statement-breakpoint
CREATE INDEX `idx_llm_usage_room` ON `llm_usage` (`room_id`,`created_at`,`run_id`,`usage_type`,`cost`) WHERE room_id IS NOT NULL;