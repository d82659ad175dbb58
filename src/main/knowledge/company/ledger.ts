import { and, desc, eq, sql } from 'drizzle-orm';
import { companyStateEvents, getDb, knowledgeEntities, timestamp } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import { generateId } from '#shared/ids.ts';

const log = createLogger('company-state');

type EventType = (typeof companyStateEvents.$inferSelect)['eventType'];

interface StateEventInput {
  workspaceId: string;
  entityId: string;
  eventType: EventType;
  field?: string;
  /** Readers search the JSON as text: keep the order of the keys. Null is a value, undefined is none. */
  oldValue?: unknown;
  newValue?: unknown;
  sourceRef?: string | undefined;
}

const jsonOf = (value: unknown): string | null => (value === undefined ? null : JSON.stringify(value));

export function appendEvent({ oldValue, newValue, ...event }: StateEventInput): void {
  getDb()
    .insert(companyStateEvents)
    .values({
      ...event,
      id: generateId(),
      oldValueJson: jsonOf(oldValue),
      newValueJson: jsonOf(newValue),
      occurredAt: timestamp(),
    })
    .run();
}

/** Notes what the change of a fact did to a program's work. */
export function recordStateImpact(
  workspaceId: string,
  entityId: string,
  impact: object,
  sourceRef: string,
): void {
  appendEvent({ workspaceId, entityId, eventType: 'impact', newValue: impact, sourceRef });
}

/** Newest first, each with the name that its entity has today. */
export function listStateEvents(workspaceId: string, limit = 50) {
  const { id, entityId, eventType, field, oldValueJson, newValueJson, occurredAt } = companyStateEvents;
  const entityName = knowledgeEntities.canonicalName;
  return getDb()
    .select({ id, entityId, entityName, eventType, field, oldValueJson, newValueJson, occurredAt })
    .from(companyStateEvents)
    .leftJoin(knowledgeEntities, eq(knowledgeEntities.id, entityId))
    .where(eq(companyStateEvents.workspaceId, workspaceId))
    .orderBy(desc(occurredAt), sql`${companyStateEvents}.rowid DESC`)
    .limit(limit)
    .all();
}

export function dismissedSuggestionIds(workspaceId: string): Set<string> {
  const { entityId, eventType } = companyStateEvents;
  const events = getDb()
    .select({ entityId })
    .from(companyStateEvents)
    .where(and(eq(companyStateEvents.workspaceId, workspaceId), eq(eventType, 'suggestion_dismissed')))
    .all();
  return new Set(events.map((event) => event.entityId));
}

export interface StateChange {
  workspaceId: string;
  entityId: string;
  kind: 'captured' | 'fact_set' | 'confirmed' | 'deprecated' | 'edited';
}

type Listener = (change: StateChange) => void | Promise<void>;

const listeners = new Set<Listener>();

/** The listener is called once an act is written, before the act returns. Answers what removes it. */
export function onStateChange(listener: Listener): () => void {
  listeners.add(listener);
  return () => void listeners.delete(listener);
}

export function notifyStateChange(change: StateChange): void {
  for (const listener of listeners) void tell(listener, change);
}

async function tell(listener: Listener, change: StateChange): Promise<void> {
  try {
    await listener(change);
  } catch (err) {
    log.warn({ err, ...change }, 'company-state: a listener failed (non-fatal)');
  }
}
