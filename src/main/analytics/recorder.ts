import { randomUUID } from 'node:crypto';
import { homedir } from 'node:os';
import { lt } from 'drizzle-orm';
import { redactSecrets } from '#main/connections/index.ts';
import { analyticsEvents, getDb, timestamp } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';

const log = createLogger('analytics');

const KEPT_MS = 90 * 24 * 60 * 60 * 1000;
const MAX_MESSAGE_LENGTH = 500;
const MAX_STACK_LENGTH = 4000;

export type AnalyticsEventType =
  | 'session'
  | 'error'
  | 'navigation'
  | 'onboarding'
  | 'program_work'
  | 'program_room';

/** One for each start of the application. */
let sessionId: string | undefined;

export function initSession(): void {
  sessionId = randomUUID();
  track('session', 'session.start');
  try {
    getDb()
      .delete(analyticsEvents)
      .where(lt(analyticsEvents.createdAt, timestamp(Date.now() - KEPT_MS)))
      .run();
  } catch (err) {
    log.warn({ err }, 'Analytics auto-prune failed (non-fatal)');
  }
}

/** Keeps an event on this computer. Never fails: what cannot be written is lost. */
export function track(
  eventType: AnalyticsEventType,
  eventName: string,
  properties: Record<string, unknown> | null = null,
): void {
  sessionId ??= randomUUID();
  try {
    getDb()
      .insert(analyticsEvents)
      .values({ id: randomUUID(), eventType, eventName, properties, sessionId, createdAt: timestamp() })
      .run();
  } catch {
    // Recording must not disturb the work that it records.
  }
}

export function trackError({ message = '', stack = '' }: { message?: string; stack?: string }): void {
  track('error', 'error.uncaught', {
    message: sanitizeStack(message).slice(0, MAX_MESSAGE_LENGTH),
    stack: sanitizeStack(stack).slice(0, MAX_STACK_LENGTH),
  });
}

/** Without secrets, and without the name of the owner that stands in paths. */
const sanitizeStack = (text: string): string => redactSecrets(text).replaceAll(homedir(), '~');
