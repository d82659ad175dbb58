ALTER TABLE `chat_messages` ADD `private` integer;--> statement-breakpoint
ALTER TABLE `memory_items` ADD `private` integer DEFAULT false NOT NULL;