const MB = 1024 * 1024;

export const DATASET_LIMITS = {
  /** Most rows of one query, and what it gives when it names no limit. */
  QUERY_ROW_CAP: 1000,
  /** Largest source of one import. */
  MAX_BYTES: 500 * MB,
  /** A workspace whose sidecars add up to more can import nothing. */
  WORKSPACE_BYTES_CAP: 5120 * MB,
  /** Days that a dataset of a run or a chat lives after its last change. */
  RUN_TTL_DAYS: 30,
  SAMPLE_ROWS: 5,
  STATEMENT_TIMEOUT_SECONDS: 30,
} as const;

/** For work that runs many statements over a whole table: an import, a profile, a validation. */
export const LONG_JOB_TIMEOUT_MS = 10 * 60_000;
export const MAX_ENGINE_PROCESSES = 4;
/** What the engine plans with. */
export const ENGINE_MEMORY_LIMIT = '1GB';
/** At this size its process ends: one huge value escapes the engine's own accounts. */
export const MAX_PROCESS_BYTES = 2560 * MB;
/** A process that has grown above this is not kept for the next job. */
export const MAX_IDLE_BYTES = 400 * MB;
/** How long one is kept. An agent asks its questions one after the other. */
export const IDLE_PROCESS_MS = 20_000;
/** The JSON of one answer, which the main process has to read in one go. */
export const MAX_ANSWER_CHARS = 16 * MB;

/** For queries to a database that the owner has connected. */
export const DEFAULT_ROW_CAP = 1000;
export const DEFAULT_TIMEOUT_MS = 30_000;
