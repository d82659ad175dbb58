/*
 * Sends reporting requests through the fetch it is handed and turns a refusal into one error type
 * with a code, the HTTP status and a wait. The reporting cycle decides by these fields: 404 on a
 * disconnect counts as done, 401 and 429 never pause reporting, and the wait can lengthen the
 * retry delay. The caller's currency check runs again after each await, so an answer to overtaken
 * work is not handed on.
 */
import { z } from 'zod';
import type { OrgRequestOptions, ReportingDeps } from './reportingDeps.ts';

const MIN_RATE_LIMIT_WAIT_MS = 60_000;

export class ReportingError extends Error {
  override readonly name = 'ReportingError';
  readonly code: string;
  /** How long the service wants to be left alone; 0 when it does not say. */
  readonly retryAfterMs: number;
  /** The HTTP status, when the service refused. */
  readonly status: number | undefined;

  constructor(code: string, { status, retryAfterMs = 0 }: { status?: number; retryAfterMs?: number } = {}) {
    // The table is declared below the class but read only when an error is constructed, after the
    // module has loaded. A code without an entry gets the general text.
    super(MESSAGES[code] ?? 'Your organization did not accept the report. Reconnect reporting to try again.');
    this.code = code;
    this.status = status;
    this.retryAfterMs = retryAfterMs;
  }
}

const MESSAGES: Readonly<Record<string, string>> = {
  signed_out: 'Sign in to reach your organization.',
  session_changed: 'Your account changed. Try again.',
  workspace_closed: 'This workspace no longer exists.',
  server_error: "Your organization can't be reached right now. Try again later.",
};

/**
 * Every top-level field has a default, so {} parses to no organization, reporting off and no
 * sources, which is the answer given when signed out.
 */
const StatusSchema = z.object({
  org: z.object({ id: z.string(), name: z.string() }).nullable().default(null),
  enabled: z.boolean().default(false),
  sources: z
    .array(
      z.object({
        sourceId: z.string(),
        installationId: z.string(),
        localWorkspaceId: z.string(),
        state: z.string(),
      }),
    )
    .default([]),
  capabilities: z.object({ codingAgents: z.boolean().default(false) }).default({ codingAgents: false }),
});
export type OrganizationStatus = z.infer<typeof StatusSchema>;

/** A request to the reporting part of the organization. */
export async function requestReporting(
  deps: Pick<ReportingDeps, 'fetch' | 'now'>,
  path: string,
  options: OrgRequestOptions = {},
): Promise<unknown> {
  const response = await deps.fetch(`/arm${path}`, options);
  // Comes before the null test, so that work overtaken during the request fails as such and not as
  // signed out.
  options.assertCurrent?.();
  if (!response) throw new ReportingError('signed_out');
  // An empty or unreadable body becomes {}: a success still counts, and a refusal then takes its
  // code from the status.
  const body: unknown = await response.json().catch(() => ({}));
  options.assertCurrent?.();
  if (response.ok) return body;
  const { status } = response;
  // A code sent by the service wins. Without one, 503 becomes server_error and is retried, while
  // 403 becomes connection_changed, on which the reporting cycle pauses.
  const code = typeof body === 'object' && body !== null && 'code' in body ? body.code : undefined;
  throw new ReportingError(
    typeof code === 'string' ? code : status >= 500 ? 'server_error' : 'connection_changed',
    { status, retryAfterMs: status === 429 ? retryAfter(response, deps.now()) : 0 },
  );
}

function retryAfter(response: Response, now: number): number {
  const header = response.headers.get('Retry-After') ?? '';
  const seconds = Number(header);
  // The header holds seconds or a date: "120" gives 120,000 ms, a date its distance from now. A
  // missing, unreadable or past value, and also "30", ends at the minimum of 60,000 ms.
  const wait = header && !Number.isNaN(seconds) ? seconds * 1000 : Date.parse(header) - now;
  return Math.max(wait || 0, MIN_RATE_LIMIT_WAIT_MS);
}

/** What the organization says about reporting; nothing when signed out. */
export async function fetchAvailability(deps: ReportingDeps): Promise<OrganizationStatus> {
  if (!deps.userId()) return StatusSchema.parse({});
  const session = deps.sessionGeneration();
  const assertCurrent = () => {
    if (deps.sessionGeneration() !== session) throw new ReportingError('session_changed');
  };
  return StatusSchema.parse(await requestReporting(deps, '/status', { assertCurrent }));
}
