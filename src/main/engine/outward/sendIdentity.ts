import { RECIPIENT_FIELDS } from '#main/runtime/index.ts';
import { isRecord } from '#shared/isRecord.ts';
import { bareToolName } from '#shared/toolNames.ts';
import { identityText } from '#shared/canonicalJson.ts';

type Args = Record<string, unknown>;

/** The first of these arguments that says something. The order of a list's texts does not matter. */
export function firstString(args: Args, keys: readonly string[]): string | null {
  for (const key of keys) {
    const value = args[key];
    const texts = (Array.isArray(value) ? value : [value]).flatMap((text: unknown) =>
      typeof text === 'string' && text.trim() !== '' ? text.trim() : [],
    );
    if (texts.length > 0) return texts.sort().join(',');
  }
  return null;
}

const isListOfTexts = (value: unknown): boolean =>
  Array.isArray(value) && value.every((item) => typeof item === 'string');

/** Where a message goes that names no people. */
const CONVERSATION_KEYS = [
  'channel',
  'channel_id',
  'channelId',
  'chat_id',
  'chatId',
  'conversation_id',
  'conversationId',
  'thread_ts',
  'thread_id',
  'threadId',
];

export const conversationOf = (input: Args): string =>
  CONVERSATION_KEYS.flatMap((key) => firstString(input, [key]) ?? []).join(' ');

const CHANNEL_ID = /(?<!\S)[CG][A-Z0-9]{7,}(?!\S)/;

/** Nobody can tell which of the channels that are known by their names it is. */
export const namesChannelById = (input: Args): boolean => CHANNEL_ID.test(conversationOf(input));

const EMAIL_ADDRESS = /[^\s,;<>"]+@[^\s,;<>"]+/g;

export const emailAddressesIn = (text: string): string[] => text.toLowerCase().match(EMAIL_ADDRESS) ?? [];

/** The next time they may stand there without their names, or in another order. */
const inPlainForm = (people: string): string =>
  emailAddressesIn(people).sort().join(',') || people.toLowerCase();

/** A checked reply names nobody itself: it goes to whom the owner has reviewed. */
const reviewedRecipient = ({ expected }: Args): string | null =>
  isRecord(expected) ? firstString(expected, ['recipient']) : null;

/** The people or the conversation that a call goes to, however it is worded. */
export const addresseeOf = (input: Args): string | null =>
  inPlainForm(firstString(input, RECIPIENT_FIELDS) ?? reviewedRecipient(input) ?? '') ||
  conversationOf(input).toLowerCase() ||
  null;

/** Everybody who gets a message, also its copies; of one that names nobody its conversation. */
export function addresseesOf(input: Args): string[] {
  const people = RECIPIENT_FIELDS.flatMap((field) => firstString(input, [field]) ?? []).join(',');
  return (inPlainForm(people || (reviewedRecipient(input) ?? '')) || conversationOf(input).toLowerCase())
    .split(',')
    .filter(Boolean);
}

/**
 * Whether a message that went to these people has reached everybody to whom another one is addressed. Those who only get
 * a copy of that don't count.
 */
export const hasReached = (people: readonly string[], input: Args): boolean =>
  (addresseeOf(input)?.split(',') ?? []).every((address) => people.includes(address));

/** The message that a call answers, whichever tool it uses. */
export function answeredMessage(input: unknown): string | null {
  if (!isRecord(input)) return null;
  const { expected } = input;
  return (
    firstString(input, ['inReplyTo']) ?? (isRecord(expected) ? firstString(expected, ['messageId']) : null)
  );
}

/**
 * Finds in a call's arguments what makes it the same one as another. It must not say so of two messages that differ
 * in what they tell: the second would never be sent.
 */
export type IdentityExtractor = (input: unknown) => string | null | undefined;

/** By the tool's full or bare name. */
const extractors = new Map<string, IdentityExtractor>([
  // One checked reply answers one message, however it is worded.
  ['gmail_reply_checked', answeredMessage],
]);

/** For a tool that knows better than the general rules. Returns what takes it back. */
export function registerIdentityExtractor(tool: string, extract: IdentityExtractor): () => void {
  if (extractors.has(tool)) throw new Error(`"${tool}" has an identity extractor already`);
  extractors.set(tool, extract);
  return () => void extractors.delete(tool);
}

/** The general rules. */
const resolvers: readonly ((args: Args) => string | null)[] = [
  (args) => firstString(args, ['idempotencyKey', 'idempotency_key', 'clientRequestId', 'client_request_id']),
  (args) => {
    const lists = RECIPIENT_FIELDS.filter((key) => isListOfTexts(args[key]));
    if (lists.length === 0) return null;
    const recipients = lists.map((key) => [key, firstString(args, [key])]);
    return identityText({ ...args, ...Object.fromEntries(recipients) });
  },
];

/** Two calls with one identity do the same thing outside. */
export function deriveIdentity(tool: string, input: unknown): string {
  const extracted = (extractors.get(tool) ?? extractors.get(bareToolName(tool)))?.(input)?.trim();
  if (extracted) return `sem:${extracted}`;
  if (isRecord(input)) {
    for (const resolve of resolvers) {
      const id = resolve(input)?.trim();
      if (id) return `sem:${id}`;
    }
  }
  return `raw:${identityText(input)}`;
}
