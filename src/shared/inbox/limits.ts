const MINUTE_MS = 60_000;
const HOUR_MS = 60 * MINUTE_MS;

// The ledger

/** A row's lease is never renewed: it has to outlast the reading of its text and a model call with its retries. */
export const INBOX_LEASE_MS = 15 * MINUTE_MS;
/** Tries of one kind: to read, to sort, to write a card, to draft. */
export const INBOX_MAX_ATTEMPTS = 3;
/** How long a line stays on Work after its sender was unsubscribed from. */
export const INBOX_UNSUBSCRIBED_SHOWN_MS = HOUR_MS;
export const INBOX_TEXT_RETENTION_DAYS = 30;

/** The wait after so many failures in a row: a minute, doubling up to an hour. */
export const inboxBackoffMs = (failures: number): number =>
  Math.min(HOUR_MS, MINUTE_MS * 2 ** Math.max(0, failures - 1));

// Sync

export const INBOX_FIRST_RUN_LIMIT = 200;
/** Gmail allows an account about fifty such reads a second. */
export const INBOX_METADATA_PARALLEL = 5;
export const INBOX_HISTORY_PAGES_PER_RUN = 20;
export const INBOX_UNREADABLE_RETRIES_PER_RUN = 20;
export const INBOX_TABS_REVIEW_LIST_LIMIT = 2000;
export const INBOX_RECONCILE_INTERVAL_MS = 6 * HOUR_MS;
export const INBOX_RECONCILE_LIMIT = 2000;
export const INBOX_RECOVERY_LIMIT = 500;
export const INBOX_RECOVERY_OVERLAP_MS = HOUR_MS;
export const INBOX_RECOVERY_RECHECK_LIMIT = 200;
export const PLACE_REREADS_PER_RUN = 50;

// Jobs

export const INBOX_SYNC_ON_OPEN_DEBOUNCE_MS = MINUTE_MS;
export const INBOX_SHADOW_INTERVAL_MS = 15 * MINUTE_MS;
export const INBOX_PRUNE_INTERVAL_MS = 24 * HOUR_MS;

// Sorting

/** At most 99, since a row's alias has two digits. */
export const INBOX_TRIAGE_BATCH_SIZE = 20;
/** One run by hand sorts all that the first run brought. */
export const INBOX_MANUAL_TRIAGE_BATCHES = Math.ceil(INBOX_FIRST_RUN_LIMIT / INBOX_TRIAGE_BATCH_SIZE);
export const INBOX_BACKGROUND_TRIAGE_BATCHES = 3;
/** A full batch costs about four cents, and holds three times that while it runs. What is left pays for drafts. */
export const INBOX_MANUAL_COST_CAP_USD = 1.5;
export const INBOX_BACKGROUND_COST_CAP_USD = 0.5;
export const INBOX_TRIAGE_MAX_OUTPUT_TOKENS = 8000;
export const INBOX_PROMPT_LINKS = 8;
export const INBOX_TOPIC_TRIES = 2;
export const INBOX_TRIAGE_PARALLEL = 3;
export const INBOX_EXCERPT_PARALLEL = 5;
export const INBOX_TRIAGE_TITLE_CHARS = 80;
export const INBOX_TRIAGE_SUMMARY_CHARS = 300;
export const INBOX_TRIAGE_MAX_ACTIONS = 3;
export const INBOX_TODO_TITLE_CHARS = 120;
export const INBOX_NEXT_STEP_TITLE_CHARS = 80;
export const INBOX_ACTION_HORIZON_DAYS = 90;
export const INBOX_CALENDAR_HORIZON_DAYS = 365;

/** Topics, and the owner's reason for a rule, of which the window takes no more than 300 characters. */
export const INBOX_RULE_LIMITS = {
  topicWords: 3,
  topicChars: 40,
  topicsPerEmail: 3,
  noteChars: 300,
  vocabularyDays: 60,
  promptVocabulary: 60,
} as const;

// Drafts

/** Enough for the replies that a first run finds in most inboxes. The rest are drafted by the next checks. */
export const INBOX_MANUAL_DRAFTS = 20;
export const INBOX_BACKGROUND_DRAFTS = 6;
export const INBOX_DRAFT_PARALLEL = 3;
export const INBOX_DRAFT_MAX_QUESTIONS = 3;
export const INBOX_DRAFT_REPLY_CHARS = 3000;
export const INBOX_DRAFT_EMAIL_CHARS = 8000;
