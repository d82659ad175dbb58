const TRANSIENT_STATUSES = new Set([408, 425, 429, 500, 502, 503, 504, 520, 522, 524, 529]);
const RECOVERABLE_STATUSES = new Set([400, 401, 402, 403, 404, 405, 410, 413, 422, 429]);

const TRANSIENT_MESSAGE =
  /overloaded|rate.?limit|too many requests|(?:temporarily|service) unavailable|timed? ?out|socket hang up|fetch failed|connection (?:error|reset|closed)|^terminated$|\bE(?:TIMEDOUT|CONNRESET|CONNREFUSED|PIPE|AI_AGAIN)\b/i;

const RECOVERABLE_MESSAGE =
  /api.?key|unauthori[sz]ed|authenticat|re-?authori[sz]|reauthrequirederror|forbidden|permission denied|invalid (?:oauth|token|grant)|token (?:has )?expired|not configured|sign in|billing|credit balance|insufficient_quota|prompt is too long|maximum context length/i;

const FATAL_MESSAGE =
  /\bENOSPC\b|no space left|out of memory|database disk image is malformed|SQLITE_(?:CORRUPT|FULL|NOTADB)/i;

/** Vendors refuse an empty account with the status of a rate limit, and waiting does not fill it. */
function isAccountUsedUp(message: string): boolean {
  return /billing|credit balance|insufficient_quota/i.test(message) && !/retry in/i.test(message);
}

/** Worth retrying unchanged. */
export function isTransient(statusCode: number | null, message: string): boolean {
  if (statusCode === null) return TRANSIENT_MESSAGE.test(message);
  return TRANSIENT_STATUSES.has(statusCode) && !isAccountUsedUp(message);
}

/** Not worth retrying unchanged, but someone can act on it. */
export function isRecoverable(statusCode: number | null, message: string): boolean {
  return statusCode === null ? RECOVERABLE_MESSAGE.test(message) : RECOVERABLE_STATUSES.has(statusCode);
}

/** Nothing can go on. */
export function isFatal(message: string): boolean {
  return FATAL_MESSAGE.test(message);
}
