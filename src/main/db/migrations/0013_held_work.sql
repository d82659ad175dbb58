CREATE TABLE `held_work` (
	`kind` text NOT NULL,
	`work_id` text NOT NULL,
	`workspace_id` text NOT NULL,
	`cause` text NOT NULL,
	`cause_id` text NOT NULL,
	`reason` text NOT NULL,
	`since` text NOT NULL,
	PRIMARY KEY(`kind`, `work_id`)
);
