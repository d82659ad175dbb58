ALTER TABLE `chat_messages` ADD `typed` text;--> statement-breakpoint
ALTER TABLE `memory_items` ADD `forbids` integer DEFAULT false NOT NULL;