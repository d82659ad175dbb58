import { redactSecretsDeep } from '#main/connections/index.ts';
import { createLogger } from '#main/log/index.ts';
import { generateId } from '#shared/ids.ts';

const log = createLogger('lifecycle-observers');

/** How long an observer may hold up what it watches. `TAVRIN_OBSERVER_TIMEOUT_MS` changes it, within limits. */
const DEFAULT_OBSERVER_TIMEOUT_MS = 1000;
const MIN_OBSERVER_TIMEOUT_MS = 10;
const MAX_OBSERVER_TIMEOUT_MS = 10_000;

/** One moment of something that is watched, such as a tool call: before it, or how it ended. */
export interface LifecycleEvent {
  eventId: string;
  /** The same for all moments of one call. */
  correlationId: string;
  kind: string;
  phase: 'before' | 'after' | 'error';
  workspaceId?: string | undefined;
  runId?: string | undefined;
  callId?: string | undefined;
  /** ISO-8601. */
  at: string;
  /** Without secrets. */
  meta: Record<string, unknown>;
}

export type LifecycleObserver = (event: LifecycleEvent) => void | Promise<void>;

export interface ObservedWork {
  kind: 'tool_dispatch' | 'approval_decision';
  workspaceId: string;
  runId?: string | undefined;
  callId?: string | undefined;
  meta?: Record<string, unknown>;
}

/** The first completion counts. Both resolve once the observers are done or out of time, and never fail. */
export interface LifecycleHandle {
  after(meta?: Record<string, unknown>): Promise<void>;
  error(meta?: Record<string, unknown>): Promise<void>;
}

const observers: { name: string; observer: LifecycleObserver }[] = [];

/** What it returns ends the observation. */
export function registerObserver(name: string, observer: LifecycleObserver): () => void {
  const entry = { name, observer };
  observers.push(entry);
  return () => {
    const index = observers.indexOf(entry);
    if (index >= 0) observers.splice(index, 1);
  };
}

const unobserved: LifecycleHandle = { after: async () => {}, error: async () => {} };

/** Tells the observers that something begins; the handle tells them how it ended. */
export function observeBefore(work: ObservedWork): LifecycleHandle {
  if (observers.length === 0) return unobserved;
  const correlationId = generateId();
  const announced = emit(buildEvent(work, correlationId, 'before', work.meta ?? {}));
  let isSettled = false;
  const complete =
    (phase: 'after' | 'error') =>
    async (meta: Record<string, unknown> = {}) => {
      if (isSettled) {
        log.warn(
          { kind: work.kind, correlationId, phase },
          'lifecycle handle completed twice — second completion suppressed',
        );
        return;
      }
      isSettled = true;
      const event = buildEvent(work, correlationId, phase, meta);
      await announced;
      await emit(event);
    };
  return { after: complete('after'), error: complete('error') };
}

function buildEvent(
  { kind, workspaceId, runId, callId }: ObservedWork,
  correlationId: string,
  phase: LifecycleEvent['phase'],
  meta: Record<string, unknown>,
): LifecycleEvent {
  return {
    eventId: generateId(),
    correlationId,
    kind,
    phase,
    workspaceId,
    ...(runId !== undefined && { runId }),
    ...(callId !== undefined && { callId }),
    at: new Date().toISOString(),
    meta: redactSecretsDeep(meta),
  };
}

async function emit(event: LifecycleEvent): Promise<void> {
  const timeoutMs = getObserverTimeoutMs();
  await Promise.all(observers.map((entry) => tell(entry, event, timeoutMs)));
}

async function tell(
  { name, observer }: (typeof observers)[number],
  event: LifecycleEvent,
  timeoutMs: number,
): Promise<void> {
  const { kind, phase } = event;
  const { promise: expired, reject } = Promise.withResolvers<never>();
  const timer = setTimeout(
    () =>
      reject(new Error(`lifecycle observer "${name}" (${kind}/${phase}) took longer than ${timeoutMs} ms`)),
    timeoutMs,
  );
  try {
    await Promise.race([observer(event), expired]);
  } catch (err) {
    log.warn({ err, observer: name, kind, phase }, 'lifecycle observer failed — swallowed (fail-open)');
  } finally {
    clearTimeout(timer);
  }
}

export function getObserverTimeoutMs(): number {
  const wanted = Number.parseInt(process.env.TAVRIN_OBSERVER_TIMEOUT_MS ?? '', 10);
  if (Number.isNaN(wanted)) return DEFAULT_OBSERVER_TIMEOUT_MS;
  return Math.min(Math.max(wanted, MIN_OBSERVER_TIMEOUT_MS), MAX_OBSERVER_TIMEOUT_MS);
}
