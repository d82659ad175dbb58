import type { DomainEvent } from '#main/lib/index.ts';
import { parseRecord } from '#shared/parseJson.ts';
import type { PlaybookParam } from '#shared/schemas/playbookParam.ts';

/** A call to a webhook, with what the caller sent. */
export type WebhookReceived = DomainEvent<'webhook.received'> & { body?: string };

/** A run is told no more of a call than an agent can take in. */
const MAX_BODY_CHARS = 20_000;

/** What a run learns of the event that started it. Fields of a call fill the playbook's inputs of the same name. */
export function inputsOfEvent(
  event: DomainEvent | WebhookReceived,
  params: readonly PlaybookParam[],
): Record<string, unknown> {
  if (event.type === 'schedule.triggered') return {};
  if (event.type !== 'webhook.received') return { triggerEvent: event };
  const body = 'body' in event ? event.body : undefined;
  if (!body) return {};
  const fields = parseRecord(body);
  const asked = params.filter(({ kind, name }) => kind !== 'constant' && Object.hasOwn(fields, name));
  const text = body.length > MAX_BODY_CHARS ? `${body.slice(0, MAX_BODY_CHARS)}… (cut short)` : body;
  return { ...Object.fromEntries(asked.map(({ name }) => [name, fields[name]])), webhookBody: text };
}
