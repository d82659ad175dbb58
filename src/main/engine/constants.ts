const SECOND = 1000;
const MINUTE = 60 * SECOND;
const HOUR = 60 * MINUTE;

/** Runs that execute at once; the environment's `MAX_PARALLEL_RUNS` can only lower it. */
export const MAX_CONCURRENT_RUNS = 3;

export const LEASE_DURATION_MS = 120 * SECOND;
export const LEASE_RENEWAL_MS = 30 * SECOND;

/** Automatic retries in a run's whole life; the delay doubles with each. */
export const MAX_TRANSIENT_RETRIES = 3;
export const TRANSIENT_BACKOFF_BASE_MS = 60 * SECOND;

export const DEFAULT_SHUTDOWN_TIMEOUT_MS = 5 * SECOND;

/** How long a receipt of a run's dependencies counts. */
export const REPORT_LIFETIME_MS = 15 * MINUTE;

/** Further attempts after the call of a connection's tool has failed. The wait doubles with each. */
export const MAX_RETRIES = 3;
export const MAX_RETRY_WAIT_MS = 30 * SECOND;

/** An agent's call that takes longer is ended, not counting the time in which it waits for the owner. */
export const STEP_TIME_LIMIT_MS = 2 * HOUR;
export const RUN_TIME_LIMIT_MS = 6 * HOUR;

/** Between two writes of a step's events, unless something happens that must be on record at once. */
export const JOURNAL_FLUSH_MS = 2 * SECOND;
/** Characters of what a tool was given or gave that the record keeps. */
export const MAX_JOURNAL_PAYLOAD_CHARS = 4000;
/** Of the whole record. Beyond it the oldest payloads are cut down further, for every write writes all of it. */
export const MAX_JOURNAL_CHARS = 1_000_000;
export const OLD_JOURNAL_PAYLOAD_CHARS = 100;

export const DEFAULT_MAX_VERIFIER_RETRIES = 2;

// The live streams of room runs.
/** Streams kept at once; the least recently used goes first. */
export const MAX_RUNS = 50;
/** Events that a stream replays, and attempts whose numbering it remembers. */
export const MAX_EVENTS = 500;
/** A longer event, as JSON, is replaced by a notice. */
export const MAX_EVENT_CHARS = 20_000;
export const MAX_REPLAY_CHARS = 500_000;
