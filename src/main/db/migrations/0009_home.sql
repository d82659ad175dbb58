CREATE TABLE `home_card_verdicts` (
	`workspace_id` text NOT NULL,
	`card_key` text NOT NULL,
	`tier` text NOT NULL,
	`ranked_at` text NOT NULL,
	PRIMARY KEY(`workspace_id`, `card_key`)
);
--> statement-breakpoint
CREATE INDEX `idx_feed_items_ranked` ON `feed_items` (`workspace_id`,`state`,(CASE WHEN rank_score IS NULL THEN importance ELSE rank_score END) DESC,created_at DESC,`record_type`,`playbook_id`);--> statement-breakpoint
CREATE INDEX `idx_inbox_messages_leased` ON `inbox_messages` (`state`) WHERE lease_owner IS NOT NULL;--> statement-breakpoint
CREATE INDEX `idx_rfp_opps_amended` ON `rfp_opportunities` (`workspace_id`) WHERE CASE WHEN json_valid(payload) THEN payload ->> '$.__amendedAt' END IS NOT NULL;--> statement-breakpoint
CREATE INDEX `idx_workflow_runs_leased` ON `workflow_runs` (`lease_owner`) WHERE lease_owner IS NOT NULL;--> statement-breakpoint
CREATE INDEX `idx_workflow_runs_names` ON `workflow_runs` (`id`,`agent_name`,`playbook_name`,`agent_id`);