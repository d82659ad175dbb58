import { z } from 'zod';

// Whoever decides that a message may leave and whoever sends it read its recipients here, so they can't disagree.

/** One whole address and nothing else. */
export const isEmailAddress = (text: string): boolean => z.regexes.html5Email.test(text);

export const emailAddressSchema = z.email({ pattern: z.regexes.html5Email }).max(320);

/** In a header's value, whatever some program takes for the end of a line begins a header of the writer's choice. */
export const isOneLine = (text: string): boolean => !/[^\P{Cc}\t]|[\u2028\u2029]/u.test(text);

export const headerValueSchema = z.string().refine(isOneLine, 'Must be one line of text');

export interface Mailbox {
  address: string;
  /** Written without a name and without angle brackets. */
  isBare: boolean;
}

/** A comma also stands inside quoted names: "Smith, Ada" <ada@example.org>. */
const LIST_ENTRY = /(?:"[^"]*"|[^",;])+/g;
const NAMED = /^("[^"\\<>]*" *|[^"\\<>():]*)<([^<>]*)>$/;

/** The people of a list with commas or semicolons. Undefined when any part of it could be read in another way. */
export function parseAddressList(list: string): Mailbox[] | undefined {
  const hasOpenQuote = list.split('"').length % 2 === 0;
  if (hasOpenQuote || !isOneLine(list)) return undefined;
  const entries = (list.match(LIST_ENTRY) ?? []).map((entry) => entry.trim()).filter(Boolean);
  const mailboxes = entries.flatMap((entry) => parseMailbox(entry) ?? []);
  return mailboxes.length === entries.length ? mailboxes : undefined;
}

function parseMailbox(entry: string): Mailbox | undefined {
  if (isEmailAddress(entry)) return { address: entry, isBare: true };
  const [, name = '', written = ''] = NAMED.exec(entry) ?? [];
  const address = written.trim();
  const namesAnother = name.replace(address, '').includes('@');
  return isEmailAddress(address) && !namesAnother ? { address, isBare: false } : undefined;
}

/** The addresses that a message goes to. Fails rather than guess. */
export function requireRecipients(list: string): string[] {
  const mailboxes = parseAddressList(list);
  if (!mailboxes?.length) throw new TypeError(`"${list}" is not an e-mail address.`);
  return mailboxes.map(({ address }) => address);
}
