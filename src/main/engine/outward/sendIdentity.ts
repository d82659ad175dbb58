import { isRecord } from '#shared/isRecord.ts';
import { bareToolName } from '#shared/toolNames.ts';
import { identityText } from './canonicalJson.ts';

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

const RECIPIENT_KEYS = ['to', 'cc', 'bcc', 'recipients', 'toRecipients', 'ccRecipients', 'bccRecipients'];

/**
 * Each finds in the arguments what makes a send the same one as another. None may say so of two messages that
 * differ in what they tell: the second would never be sent.
 */
const resolvers: readonly ((bareName: string, args: Args) => string | null)[] = [
  (_bareName, args) =>
    firstString(args, ['idempotencyKey', 'idempotency_key', 'clientRequestId', 'client_request_id']),
  // One checked reply answers one message, however it is worded.
  (bareName, { expected }) =>
    bareName === 'gmail_reply_checked' && isRecord(expected) ? firstString(expected, ['messageId']) : null,
  (_bareName, args) => {
    const lists = RECIPIENT_KEYS.filter((key) => isListOfTexts(args[key]));
    if (lists.length === 0) return null;
    const recipients = lists.map((key) => [key, firstString(args, [key])]);
    return identityText({ ...args, ...Object.fromEntries(recipients) });
  },
];

/** Two calls with one identity do the same thing outside. */
export function deriveIdentity(tool: string, input: unknown): string {
  if (isRecord(input)) {
    for (const resolve of resolvers) {
      const id = resolve(bareToolName(tool), input)?.trim();
      if (id) return `sem:${id}`;
    }
  }
  return `raw:${identityText(input)}`;
}
