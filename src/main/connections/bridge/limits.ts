const SECOND = 1000;
const MINUTE = 60 * SECOND;
const DAY = 24 * 60 * MINUTE;

/** Time-outs, thresholds and sizes of the connections, in milliseconds unless the name says otherwise. */

/** From the start of a server to the end of the handshake. A first start may download the server. */
export const CONNECT_TIMEOUT_MS = 90 * SECOND;
export const LIST_TOOLS_TIMEOUT_MS = 30 * SECOND;
export const RESOURCES_TIMEOUT_MS = 30 * SECOND;
export const MAX_LIST_PAGES = 50;
/** Servers announce each of several changes. They are listed once no more has come for so long. */
export const TOOLS_CHANGED_PAUSE_MS = SECOND;

export const DEFAULT_CALL_TOOL_MS = 2 * MINUTE;
export const MIN_CALL_TOOL_MS = SECOND;
export const MAX_CALL_TOOL_MS = 30 * MINUTE;

/** For how long the thread that starts local servers waits for another one. */
export const IDLE_THREAD_MS = 30 * SECOND;

/** Remote servers are told that a session ends, but not waited for. */
export const END_SESSION_TIMEOUT_MS = 2 * SECOND;

export const RESTORE_AT_ONCE = 4;
export const RESTORE_ATTEMPTS = 3;
export const RESTORE_BACKOFF_MS = 2 * SECOND;
/** Connections that take longer to come back, perhaps because they ask the owner, hold nothing else up. */
export const RESTORE_WAIT_MS = 2 * MINUTE;

/** A server that stops this often in a row before it has been up for long is left alone. */
export const MAX_SHORT_LIVES = 5;
export const SHORT_LIFE_MS = 30 * SECOND;

export const HEALTH_PERIOD_MS = 30 * SECOND;
export const ORPHAN_BACKOFF_MS = 30 * SECOND;
export const ORPHAN_BACKOFF_LIMIT_MS = 10 * MINUTE;

export const SERVICE_FAILURES_UNTIL_DEGRADED = 3;
export const SERVICE_PROBE_INTERVAL_MS = MINUTE;
export const MCP_SERVICE_PROBE_CALL_TIMEOUT_MS = 15 * SECOND;

export const REFRESH_LEAD_MS = 5 * MINUTE;
export const REFRESH_SHORTEST_DELAY_MS = 30 * SECOND;
export const REFRESH_BACKOFF_MS = 30 * SECOND;
export const REFRESH_BACKOFF_LIMIT_MS = 5 * MINUTE;
export const MAX_REFRESH_RETRIES = 5;

export const OAUTH_WAIT_MS = 2 * MINUTE;
/** One for the handshake, and one for a wider scope that the list of tools needs. */
export const MAX_SIGN_INS_PER_CONNECT = 2;

/** One message of a server, local or remote. */
export const MAX_ANSWER_BYTES = 10 * 1024 * 1024;
/** What a server says beyond this without being asked is dropped. A long message counts as several. */
export const UNASKED_MESSAGES_PER_SECOND = 200;
export const CHARACTERS_PER_MESSAGE = 2000;
/** A remote stream that brings more than this, dropped or not, is broken off. */
export const MAX_UNASKED_BYTES_PER_MINUTE = 64 * 1024 * 1024;
/** After a request is over: for its stream to end by itself, or for the server to hear of the cancellation. */
export const LAST_WORDS_MS = SECOND;

/** In characters. What a server writes beyond it on one line is dropped. */
export const MAX_STDERR_LINE = 1024 * 1024;
export const STDERR_TAIL_LINES = 50;
/** It counts characters, for the log and the tail alike. */
export const STDERR_KEPT_PER_LINE = 2000;

export const SHELL_PATH_TIMEOUT_MS = 5 * SECOND;

/** In characters, for the log of calls and the record of a failed connect. */
export const MAX_STORED_ERROR = 1000;
export const CALL_LOG_RETENTION_MS = 30 * DAY;
export const CALL_LOG_PRUNE_PERIOD_MS = 60 * MINUTE;
/** Rows deleted in one statement, so that nothing else waits for long. */
export const CALL_LOG_PRUNE_BATCH = 5000;
