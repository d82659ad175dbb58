import { looksSensitive } from '#main/connections/index.ts';
import { classifyRecipient, type RecipientVerdict } from '#main/plans/index.ts';
import { isOneLine, parseAddressList } from '#shared/emailAddresses.ts';
import { isRecord } from '#shared/isRecord.ts';
import { CONSEQUENTIAL_SIDE_EFFECTS, type SideEffectType } from '#shared/schemas/toolContract.ts';

// A misled model writes the arguments, and every service reads them in its own way. So only the plainest form counts
// as a message to the owner.

const ADDRESSEE_FIELDS = ['to', 'cc', 'bcc', 'toRecipients', 'ccRecipients', 'bccRecipients'];
const GUEST_FIELDS = ['attendees', 'guests', 'invitees'];
export const RECIPIENT_FIELDS: readonly string[] = [
  ...ADDRESSEE_FIELDS,
  ...GUEST_FIELDS,
  'recipient',
  'recipients',
  'to_email',
  'toEmail',
  'email',
  'emails',
  'email_address',
  'emailAddress',
];
/** A whole message in encoded form brings recipients of its own. */
const ENCODED_MESSAGE_FIELDS = ['raw', 'rawMessage', 'mime'];
/** What people read. Only here may the addresses of others stand. */
const TEXT_FIELD =
  /^(?:html|text|plain|markdown)?(?:body|text|content|message|html|markdown|description)(?:html|text)?$/;

/** Nothing that a relay or a decoder could turn into another address, such as `%`, `!` or `=?`. */
const PLAIN_ADDRESS = /^[\w.+'-]+@[a-z\d.-]+$/i;
const ENCODED_WORD = /=\?[\w-]+\?[bq]\?/i;
const NOT_AN_ADDRESS = { class: 'external', reasonCode: 'recipient_not_an_address' } as const;
const SELF = { class: 'self', reasonCode: 'recipient_is_self' } as const;

const plainName = (field: string): string => field.replace(/[^a-z\d]/gi, '').toLowerCase();
const isAmong = (fields: readonly string[], field: string): boolean =>
  fields.some((known) => plainName(known) === plainName(field));

/** Every text and number with the fields that lead to it. The name of a field is a text as well. */
export function* valuesOf(value: unknown, path: string[] = []): Generator<[path: string[], text: string]> {
  if (typeof value === 'string' || typeof value === 'number') yield [path, String(value)];
  else if (Array.isArray(value)) for (const item of value) yield* valuesOf(item, path);
  else if (isRecord(value)) {
    for (const [field, member] of Object.entries(value)) {
      yield [[], field];
      yield* valuesOf(member, [...path, field]);
    }
  }
}

/** Whether a call tells people something. An invitation does, and so does a mail whose tool is known as a write. */
export function reachesPeople(
  toolName: string,
  sideEffects: SideEffectType | undefined,
  args: Record<string, unknown>,
): boolean {
  if (sideEffects === 'external_send') return true;
  // A connection's tool of which nothing is known may do anything.
  const acts = sideEffects ? CONSEQUENTIAL_SIDE_EFFECTS.includes(sideEffects) : toolName.startsWith('mcp_');
  if (!acts) return false;
  const isDraft = /draft/i.test(toolName) && !/send/i.test(toolName);
  const fields = isDraft ? GUEST_FIELDS : [...GUEST_FIELDS, ...ADDRESSEE_FIELDS];
  return valuesOf(args).some(
    ([path, text]) => /@|\{\{/.test(text) && path.some((field) => isAmong(fields, field)),
  );
}

/** Words that people read, and no address. */
export const isWrittenText = (path: readonly string[]): boolean =>
  TEXT_FIELD.test(plainName(path.at(-1) ?? '')) || isAmong(['subject', 'title'], path.at(-1) ?? '');

/** Some services take a record with a name and an address. */
const isRecipient = (path: string[]): boolean =>
  path.some((above) => isAmong(RECIPIENT_FIELDS, above)) && !/name$|^type$/i.test(path.at(-1) ?? '');

/** Everybody whom a message names, in lower case. A number or a handle stands as it is written. */
export const recipientsIn = (args: Record<string, unknown>): string[] =>
  [...valuesOf(args)].flatMap(([path, text]) =>
    isRecipient(path)
      ? (parseAddressList(text)?.map(({ address }) => address) ?? [text]).map(inLowerCase)
      : [],
  );

const inLowerCase = (text: string): string => text.trim().toLowerCase();

/**
 * To whom a message goes: one outsider or one doubt decides. Undefined when it names nobody. `mayBeNamed`: an address
 * counts beside the name of its owner as well.
 */
export function classifyMessage(
  args: Record<string, unknown>,
  ownAddresses: readonly string[],
  mayBeNamed = false,
): RecipientVerdict | undefined {
  const verdicts = [...valuesOf(args)].flatMap(([path, text]) => {
    const field = path.at(-1) ?? '';
    if (isRecipient(path)) return classifyList(text, ownAddresses, mayBeNamed && !ENCODED_WORD.test(text));
    if (TEXT_FIELD.test(plainName(field))) return [];
    return mayNameOthers(field, text, ownAddresses) ? [NOT_AN_ADDRESS] : [];
  });
  const find = (wanted: RecipientVerdict['class']) => verdicts.find((verdict) => verdict.class === wanted);
  return find('external') ?? find('unresolved') ?? find('self');
}

/** Nothing is a template any more when a call is made: braces are either sent as they stand or become a secret. */
function classifyList(
  list: string,
  ownAddresses: readonly string[],
  mayBeNamed: boolean,
): RecipientVerdict[] {
  const isLiteral = ownAddresses.includes(inLowerCase(list));
  return (
    parseAddressList(list)?.map(({ address, isBare }) =>
      (isBare || mayBeNamed) && PLAIN_ADDRESS.test(address)
        ? classifyRecipient(address, ownAddresses)
        : NOT_AN_ADDRESS,
    ) ?? [isLiteral ? SELF : NOT_AN_ADDRESS]
  );
}

/** Every service has names of its own for recipients, so any other field may be one. */
function mayNameOthers(field: string, text: string, ownAddresses: readonly string[]): boolean {
  const isOwn = (word: string) =>
    PLAIN_ADDRESS.test(word) && classifyRecipient(word, ownAddresses).class === 'self';
  const rest = text
    .split(/[\s<>,;]+/)
    .filter((word) => !isOwn(word))
    .join(' ')
    .normalize('NFKC');
  // "Meeting @ 5" names nobody.
  if (isAmong(['subject', 'title'], field)) return !isOneLine(text) || /\S@\S/.test(rest);
  if (isAmong(ENCODED_MESSAGE_FIELDS, field)) return rest.trim() !== '';
  return /@/.test(rest) || ENCODED_WORD.test(rest) || (rest.includes('{{') && !looksSensitive(field));
}
