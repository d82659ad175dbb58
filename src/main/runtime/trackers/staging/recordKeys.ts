import { parseConnectionId } from '#main/connections/index.ts';
import { sha256 } from '#main/lib/index.ts';
import type { ToolDefinition } from '#main/tools/index.ts';
import { bareToolName } from '#shared/toolNames.ts';

type Item = Record<string, unknown>;

/** Fields that tell one record from another for good. Names and titles do not: two records may share one. */
const IDENTITY_FIELDS = [
  'id',
  'externalId',
  'external_id',
  'uuid',
  'noticeId',
  'notice_id',
  'messageId',
  'message_id',
  'key',
  'url',
  'link',
  'href',
  'permalink',
];

const MAX_COLLECTION_CHARS = 64;
const HASH_CHARS = 8;

/** A key as it is stored; undefined for a value that names nothing. */
export function keyText(value: unknown): string | undefined {
  if (typeof value === 'number') return String(value);
  return typeof value === 'string' && value.trim() !== '' ? value : undefined;
}

/** The same search gives the same name again, and no other search does. */
export function stagedCollectionName(toolName: string, queryClass = 'results'): string {
  // Two accounts may number their records alike.
  const account = parseConnectionId(toolName)?.slice(0, HASH_CHARS);
  const name = [bareToolName(toolName), ...queryClass.split(' '), account].filter(Boolean).join('_');
  if (name.length <= MAX_COLLECTION_CHARS) return name;
  const hash = sha256(name).slice(0, HASH_CHARS);
  return `${name.slice(0, MAX_COLLECTION_CHARS - HASH_CHARS - 1)}_${hash}`;
}

/** The field that keys a tool's records; "key" when their whole content does. */
export function recordKeyField(sample: Item, { recordIdentity = [] }: ToolDefinition): string {
  const fields = [...recordIdentity.slice(0, 1), ...IDENTITY_FIELDS];
  return fields.find((field) => keyText(sample[field]) !== undefined) ?? 'key';
}

export const recordKey = (item: Item, definition: ToolDefinition): string =>
  keyText(item[recordKeyField(item, definition)]) ?? sha256(JSON.stringify(item));
