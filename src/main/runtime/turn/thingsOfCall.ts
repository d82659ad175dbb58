import { setTimeout } from 'node:timers/promises';
import { mcpBridge, resultText } from '#main/connections/index.ts';
import { toSnakeCase } from '#main/plans/index.ts';
import { isForMachines, parseApprovalJsonText, valueInWords } from '#shared/approval/index.ts';
import { textOf } from '#shared/isRecord.ts';
import { isReadOnlySideEffect } from '#shared/schemas/toolContract.ts';
import { bareToolName } from '#shared/toolNames.ts';
import { valuesOf } from '../guards/dispatch/messageRecipients.ts';

export const LOOK_UP_MS = 4000;
const MOST_THINGS = 10;
export const UNREAD = 'It can’t be shown here.';
const ID_FIELD = /(?:^|_)ids?$/;

/** Letters and digits in turn, as only machines write them: "C08LK2M4QP1", and not "INV-2026-114". */
const TURNS = /[a-z](?=\d)|\d(?=[a-z])/gi;
const isOpaque = (id: string): boolean => /^[\w-]{9,}$/.test(id) && (id.match(TURNS) ?? []).length > 2;

const wordsOf = (name: string): string[] => toSnakeCase(name).split('_').filter(Boolean);

interface NamedThing {
  field: string;
  id: string;
}

/**
 * What stands behind the ids of a call. A draft or a file that is named by its id alone goes out with all that it holds,
 * and most services have a tool beside the one that acts which reads such a thing.
 */
export async function thingsOfCall(
  { connectionId, connectionName = 'the service' }: { connectionId: string; connectionName?: string },
  toolName: string,
  args: Record<string, unknown>,
): Promise<Record<string, string>> {
  const isId = (field: string, value: string) =>
    ID_FIELD.test(toSnakeCase(field)) || isForMachines(value) || isOpaque(value);
  const given = [...valuesOf(args)].flatMap(([path, id]) => {
    const [field = '', above] = path.toReversed();
    // The "id" of a "recipient" is a recipient.
    return field === '' || id === ''
      ? []
      : { field: above && /^ids?$/i.test(field) ? `${above}_id` : field, id };
  });
  const others = new Set(given.flatMap(({ field, id }) => (isId(field, id) ? [] : id)));
  // A name must not stand where the same number is an amount.
  const things = given.filter(({ field, id }) => isId(field, id) && !others.has(id));
  const saysNothingElse = things.length > 0 && things.length === given.length;
  const late = setTimeout(LOOK_UP_MS, undefined, { ref: false });
  const told = things.slice(0, MOST_THINGS).map(async (thing) => {
    const text = await Promise.race([read(connectionId, toolName, thing), late]).catch(() => undefined);
    if (text) return [[thing.id, text] as const];
    // An id that people know, such as an order's, says more than this.
    const isHidden =
      isForMachines(thing.id) || (ID_FIELD.test(toSnakeCase(thing.field)) && isOpaque(thing.id));
    if (!saysNothingElse && !isHidden) return [];
    return [[thing.id, `${UNREAD} Look at it in ${connectionName} before you approve: ${thing.id}`] as const];
  });
  return Object.fromEntries((await Promise.all(told)).flat());
}

async function read(connectionId: string, toolName: string, { field, id }: NamedThing): Promise<string> {
  // "draft_id" is a draft, and the "id" of "send_draft" as well.
  const noun =
    wordsOf(field).findLast((word) => !/^ids?$/.test(word)) ?? wordsOf(bareToolName(toolName)).at(-1);
  for (const { name, inputSchema, contract } of mcpBridge.getToolsForConnection(connectionId)) {
    const { required } = inputSchema;
    const [takes, ...others] = Array.isArray(required) ? (required as string[]) : [];
    const isReader =
      isReadOnlySideEffect(contract.sideEffects) &&
      wordsOf(name).at(-1) === noun &&
      takes !== undefined &&
      others.length === 0 &&
      [toSnakeCase(field), 'id', `${noun}_id`].includes(toSnakeCase(takes));
    if (!isReader) continue;
    const text = resultText(await mcpBridge.callTool(connectionId, name, { [takes]: id }));
    return valueInWords(parseApprovalJsonText(text) ?? text).trim();
  }
  return noun ? nameInList(connectionId, noun, id) : '';
}

/** Of a channel or a folder its service often has only a list. */
async function nameInList(connectionId: string, noun: string, id: string): Promise<string> {
  const list = mcpBridge.getToolsForConnection(connectionId).find(({ name, inputSchema, contract }) => {
    const { required } = inputSchema;
    const needsNothing = !Array.isArray(required) || required.length === 0;
    return isReadOnlySideEffect(contract.sideEffects) && wordsOf(name).at(-1) === `${noun}s` && needsNothing;
  });
  if (!list) return '';
  const text = resultText(await mcpBridge.callTool(connectionId, list.name, {}));
  return nameBeside(id, parseApprovalJsonText(text)) ?? '';
}

const NAME_FIELDS = ['name', 'displayName', 'display_name', 'title'];

/** What the record with this id is called. */
function nameBeside(id: string, value: unknown): string | undefined {
  if (typeof value !== 'object' || value === null) return undefined;
  const record = value as Record<string, unknown>;
  const name = NAME_FIELDS.map((field) => textOf(record[field])).find(Boolean);
  if (name && Object.values(record).includes(id)) return name;
  for (const member of Object.values(record)) {
    const found = nameBeside(id, member);
    if (found) return found;
  }
  return undefined;
}
