/*
 * Sorts a failure into the class by which a repair strategy is then selected. The rules run in a
 * fixed order and the first hit returns: a hint, a code from the tool's contract, the HTTP status,
 * the error's name, then keywords in the message. The order matters because a message can satisfy
 * several of them. Nothing is stored, so the same signal gets the same answer.
 */
import type { AuthoringFailureClass } from '#shared/schemas/failureHistory.ts';
import type { FailureClass, ToolContract } from '#shared/schemas/toolContract.ts';

/** What repairs read of a tool's contract. */
export type RepairContract = Pick<
  ToolContract,
  'isIdempotent' | 'sideEffects' | 'failureModes' | 'repairStrategies'
>;

type FailureClassHint = AuthoringFailureClass | 'dispatch_skip';

export interface FailureSignal {
  errorMessage: string;
  errorName?: string | undefined;
  httpStatus?: number | undefined;
  toolName?: string | undefined;
  toolContract?: RepairContract | undefined;
  /** What a step test has already found out. */
  failureClassHint?: FailureClassHint | undefined;
}

export interface FailureClassification {
  failureClass: FailureClass;
  matchedFailureMode?: string;
  /** Which rule decided. */
  rationale: string;
  /** None did. */
  isDefault?: true;
}

/**
 * As a `Record` over the hint type, this stops compiling when a hint is added without a class.
 */
const CLASS_OF_HINT: Record<FailureClassHint, FailureClass> = {
  compile_miss: 'logic',
  runtime_external: 'api',
  runtime_auth: 'auth',
  runtime_rate_limit: 'rate_limit',
  runtime_quota: 'rate_limit',
  dispatch_skip: 'logic',
};

/** Every other code is a fault of the service. */
const CLASS_OF_CODE = new Map<string, FailureClass>([
  ['permission_denied', 'auth'],
  ['rate_limited', 'rate_limit'],
  ['no_results', 'data'],
  ['not_found', 'data'],
  ['schema_mismatch', 'logic'],
]);

/** The first that matches decides. */
const KEYWORDS: readonly [FailureClass, RegExp][] = [
  // Not the bare words: quotes expire and searches have a scope, models count tokens and parsers stumble over them.
  ['auth', /unauthorized|forbidden|invalid_grant|permission_denied|access_denied/],
  ['auth', /(?:insufficient|missing|required|invalid)[ _](?:\w+[ _])?scopes?\b/],
  ['auth', /(?:session|sign-?in|log-?in|credentials?|token|authori[sz]ation)[ _](?:has |have |is )?expired/],
  ['auth', /expired[ _](?:(?:access|refresh|o?auth|bearer|api)[ _])*(?:token|session|credentials?|key)\b/],
  ['auth', /(?:invalid|revoked|missing|bad)[ _](?:(?:access|refresh|o?auth|bearer|api)[ _]){0,2}token\b/],
  ['auth', /token[ _](?:is |was |has been )?(?:invalid|not valid|revoked|missing)/],
  ['rate_limit', /rate limit|rate_limited|too many requests|quota|throttle/],
  ['data', /no results|empty|not found|no_results|missing required|no records|no rows/],
  ['llm', /parse error|unparseable|json parse|malformed|judgment|invalid response/],
  ['logic', /schema mismatch|missing dependency|invariant|cycle|forward reference|wiring/],
  ['api', /timeout|timed out|network|connection|unreachable|service unavailable|bad gateway/],
];

/** Goes from the surest evidence to the weakest. */
export function classifyFailure(signal: FailureSignal): FailureClassification {
  const { failureClassHint: hint, toolContract, httpStatus, errorName = '' } = signal;
  if (hint) {
    return {
      failureClass: CLASS_OF_HINT[hint],
      rationale: `mapped from authoring failureClassHint "${hint}"`,
    };
  }

  // The keyword patterns are written in lower case and have no `i` flag, so they rely on this.
  const message = signal.errorMessage.toLowerCase();
  // Codes are compared as substrings without regard to case, in the order of the contract, so the
  // earlier of two matching codes wins. The code is handed on in the contract's own spelling.
  const code = toolContract?.failureModes?.find((mode) => message.includes(mode.code.toLowerCase()))?.code;
  if (code !== undefined) {
    return {
      failureClass: CLASS_OF_CODE.get(code.toLowerCase()) ?? 'api',
      matchedFailureMode: code,
      rationale: `matched ToolContract.failureModes code "${code}"`,
    };
  }

  // A status without a class, such as 400, decides nothing and leaves the failure to the rules
  // below.
  const byStatus = classOfStatus(httpStatus);
  if (byStatus) return { failureClass: byStatus, rationale: `HTTP ${httpStatus}` };
  if (/timeout|abort/i.test(errorName)) return { failureClass: 'api', rationale: `error name ${errorName}` };

  // The order of the table settles overlaps: "connection not found" is `data`, because that row
  // stands before the `api` row with "connection".
  const [failureClass] = KEYWORDS.find(([, words]) => words.test(message)) ?? [];
  if (failureClass) {
    return { failureClass, rationale: `message matched ${failureClass.replace('_', '-')} keyword` };
  }
  // The class alone can't tell this from a real `api` match. `TurnRepairs` reads `isDefault` to
  // hold back a default strategy when the error isn't known to be retryable.
  return {
    failureClass: 'api',
    rationale: 'no rule matched; defaulting to api class (escalate via taxonomy)',
    isDefault: true,
  };
}

/**
 * A missing status becomes 0, which falls through to `undefined`.
 */
function classOfStatus(status = 0): FailureClass | undefined {
  if (status === 401 || status === 403) return 'auth';
  if (status === 429) return 'rate_limit';
  if (status >= 500 && status <= 599) return 'api';
  return status === 404 ? 'data' : undefined;
}
