CREATE TABLE `outside_texts` (
	`entity_type` text NOT NULL,
	`entity_id` text NOT NULL,
	`workspace_id` text NOT NULL,
	`created_at` text NOT NULL,
	PRIMARY KEY(`entity_type`, `entity_id`)
);
