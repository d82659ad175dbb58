CREATE TABLE `waiting_events` (
	`hook_id` text NOT NULL,
	`subject` text NOT NULL,
	`event` text NOT NULL,
	`created_at` text NOT NULL,
	PRIMARY KEY(`hook_id`, `subject`),
	FOREIGN KEY (`hook_id`) REFERENCES `hooks`(`id`) ON UPDATE no action ON DELETE cascade
);
