CREATE TABLE `outside_texts` (
	`entity_type` text NOT NULL,
	`entity_id` text NOT NULL,
	`workspace_id` text NOT NULL,
	`created_at` text NOT NULL,
	PRIMARY KEY(`entity_id`, `entity_type`)
);
--> statement-breakpoint
INSERT INTO `outside_texts` (`entity_type`, `entity_id`, `workspace_id`, `created_at`)
SELECT 'artifact', `id`, `workspace_id`, `created_at` FROM `artifacts` WHERE `file_path` IS NOT NULL;--> statement-breakpoint
INSERT INTO `outside_texts` (`entity_type`, `entity_id`, `workspace_id`, `created_at`)
SELECT 'context_file', `id`, `workspace_id`, `created_at` FROM `knowledge_docs`
WHERE `source_url` IS NOT NULL OR `source_vault_id` IS NOT NULL;
