/*
 * Supplies the word lists, patterns and text helpers for judging a proposed button. One part
 * reduces a label to words, content words or stems, so that it can be compared with lists or other
 * text. The other part pulls links, mail addresses, domains and phone numbers out of a text and
 * tells whether one of them occurs among those already known.
 */
import { stemOf } from '#main/knowledge/index.ts';
import { isStopword } from '#main/lib/index.ts';

/** The vocabulary by which a proposed button is judged. */

const setOf = (list: string): ReadonlySet<string> => new Set(list.split(/\s+/));

/** A label made of these alone could stand on any card. */
export const GENERIC_WORDS =
  setOf(`a an the this that it them these to for of on up with and now more all my your
  do take handle review check process proceed continue follow view see open get look into go ahead resolve address
  manage start run complete finish investigate respond action actions item items task card detail details info
  information next step steps email message request issue matter work further`);

/**
 * Also part of `LABEL_VERBS` below, so a verb added here becomes a label verb too.
 */
export const LOOKUP_VERBS = setOf(
  'check confirm determine fetch find get identify look lookup research search verify',
);

export const LABEL_VERBS: ReadonlySet<string> = new Set([
  ...LOOKUP_VERBS,
  ...setOf(`accept add allow analyze analyse answer apply approve archive ask assign attach block book build calculate
    call cancel categorize change chase claim close collect combine compare compile connect convert copy correct
    create decline dedupe delete dispute download draft email enable escalate estimate explain export extend extract
    file fill fix flag follow forward give grant hold import inform invite invoice join label link list log make mark
    match merge message move note notify offer open order outline pay pin plan post prepare price propose pull put
    quote read rebook reconcile reconnect record refund register reject remind remove renew reorder reply report
    request reschedule resend reserve respond retry return review revise rewrite run save schedule score send set
    share shorten sign snooze sort split start submit suggest summarize summarise tag tell thank track translate turn
    unsubscribe update upload view watch write`),
]);

/**
 * `button` matches the caption of a button, `label` the wider phrasings that amount to the same.
 * "Draft a response", for example, falls under the same rule as "Send email".
 */
interface DuplicateRule {
  name: string;
  button: RegExp;
  label: RegExp;
}

/** Narrow on purpose: "Send the quote to Dana" is new work, "Send the reply" is not. */
export const DUPLICATE_RULES: readonly DuplicateRule[] = [
  {
    name: 'sending or reworking the reply',
    button: /^(?:send email|review reply|update reply)$/i,
    label:
      /^(?:reply|respond)\b|^(?:send|review|approve|edit|update|draft|write) (?:(?:the|a|this|your) )?(?:reply|response|draft|answer)\b|^send (?:the )?e-?mail$/i,
  },
  {
    name: 'sending the answers',
    button: /^send answers$/i,
    label: /^(?:answer|send|submit)\b.*\b(?:answers|questions?)$/i,
  },
  {
    name: 'opening the email',
    button: /^open email$/i,
    label: /^(?:open|read|view)\b.*\b(?:e-?mail|message|thread)$/i,
  },
  {
    name: 'closing the card',
    button: /^mark (?:read|handled)$/i,
    label:
      /^mark\b.*\b(?:read|handled|done|complete|completed|resolved)$|^(?:dismiss|close)\b.*\b(?:card|item)$/i,
  },
  { name: 'adding a to-do', button: /^add to to-do$/i, label: /^(?:add|create|make|put)\b.*\bto-?dos?\b/i },
  { name: 'putting it off', button: /^later$/i, label: /^(?:snooze|defer|postpone|remind me)\b/i },
  {
    name: 'answering the invitation',
    button: /^(?:accept|decline)$/i,
    label: /^rsvp\b|^(?:accept|decline)(?:$|\b.*\b(?:invite|invitation|meeting|event|call)\b)/i,
  },
  {
    name: 'importing the expense',
    button: /^(?:import to quickbooks|import again|approve & import|check status|not a duplicate\b.*)$/i,
    label: /^import\b|^(?:add|book|log|post|record|send)\b.*\b(?:expense|quickbooks)\b/i,
  },
  { name: 'skipping the expense', button: /^not an expense\b/i, label: /^skip\b|\bnot an expense\b/i },
  {
    name: 'teaching the room',
    button: /^teach tavrin\b/i,
    label: /^teach\b|^(?:save|add)\b.*\bknowledge\b/i,
  },
];

/** A UUID, a long hexadecimal id, or a provider's prefixed one. An order's number is no such id. */
export const RAW_ID =
  /\b(?:[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12}|(?=\d*[a-f])(?=[a-f]*\d)[\da-f]{12,}|[a-z]{2,8}_(?=[a-z]*\d)[a-z\d]{8,})\b/i;

/**
 * Catches "Merge duplicates", "Close the other card" and "Merge the cards", but not "Remove the
 * card", which names no duplicate.
 */
export const DUPLICATE_HOUSEKEEPING =
  /^(?:merge|combine|close|remove|delete|dedupe|link)\b.*\b(?:duplicates$|(?:duplicate|other|both|twin|similar|these) cards?\b)|^(?:merge|combine)\b.*\bcards\b/i;

/**
 * Letters and digits of every script count, and anything else separates: "To-do" gives "to" and
 * "do". Text without either gives an empty list.
 */
export const words = (text: string): string[] => text.toLowerCase().match(/[\p{L}\p{N}]+/gu) ?? [];

export const contentWords = (text: string): string[] =>
  words(text).filter((word) => word.length >= 3 && !isStopword(word));

export const stemsOf = (text: string): Set<string> => new Set(contentWords(text).map(stemOf));

/**
 * Labels that differ in case, punctuation or articles become equal: "Compare the offers!" turns
 * into "compare offers".
 */
export const normalizeLabel = (label: string): string =>
  words(label)
    .filter((word) => !['a', 'an', 'the'].includes(word))
    .join(' ');

export interface Address {
  kind: 'link' | 'mail address' | 'domain' | 'phone number';
  value: string;
}

/**
 * Use this with `match` or `replace`, which start from the beginning. With `test` or `exec` the
 * global flag would carry a position over to the next call.
 */
const LINK = /https?:\/\/[^\s<>"')\]]+/gi;
/**
 * Expects lower case, so the caller converts the name first.
 */
const FILE_NAME = /\.(?:pdf|docx?|xlsx?|pptx?|csv|txt|png|jpe?g|gif|ics|eml|html?|json)$/;
const MIN_PHONE_DIGITS = 9;

const withoutPunctuation = (link: string): string => link.replace(/[.,;:]+$/, '');
const digitsOf = (text: string): string => text.replaceAll(/\D/g, '');

export const linksIn = (text: string): string[] => (text.match(LINK) ?? []).map(withoutPunctuation);

/** Each stretch of the text counts once: a mail address is not a domain as well. */
export function addressesIn(text: string): Address[] {
  const found: Address[] = [];
  // Blanks out what has been recorded, so that the later patterns cannot find it again. The space
  // keeps the text on both sides from growing together.
  const take = (kind: Address['kind'], value: string): string => {
    found.push({ kind, value });
    return ' ';
  };
  // The order matters. Links go before mail addresses and those before domains, since each
  // contains the next. File names such as "report.pdf" are dropped because they look like domains.
  // Dates go before phone numbers: otherwise "2026-01-01 10:30" would offer the ten digits of
  // "2026-01-01 10" as a number.
  text
    .replace(LINK, (link) => take('link', withoutPunctuation(link)))
    .replace(/[\p{L}\p{N}][\p{L}\p{N}._%+-]{0,63}@[\p{L}\p{N}-]{1,63}(?:\.[\p{L}\p{N}-]{1,63})+/gu, (mail) =>
      take('mail address', mail.toLowerCase()),
    )
    .replace(/(?:[\p{L}\p{N}-]{1,63}\.){1,8}\p{L}{2,}/gu, (name) =>
      FILE_NAME.test(name.toLowerCase()) ? ' ' : take('domain', name.toLowerCase()),
    )
    .replace(/\b\d{4}-\d\d-\d\d\b/g, ' ')
    .replace(/\+?\d[\d ().-]{7,20}\d/g, (number) =>
      digitsOf(number).length >= MIN_PHONE_DIGITS ? take('phone number', number) : ' ',
    );
  return found;
}

function hostOf({ kind, value }: Address): string | undefined {
  // `URL.parse` gives null for a link it cannot read, where the constructor would throw. A value
  // without "@" is taken whole.
  const host = kind === 'link' ? URL.parse(value)?.hostname : value.split('@').at(-1);
  return host?.replace(/^www\./, '');
}

/** Whole addresses are compared: "ana@shop.com" is not on a card that names "dana@shop.com". */
export const addressAppearsIn = (address: Address, known: readonly Address[]): boolean =>
  known.some((other) => {
    if (address.kind === 'domain') return hostOf(other) === hostOf(address);
    if (other.kind !== address.kind) return false;
    // The known number may carry a prefix that the other lacks: "555 010 0199" is found in "+1 555
    // 010 0199". The reverse does not match.
    return address.kind === 'phone number'
      ? digitsOf(other.value).endsWith(digitsOf(address.value))
      : other.value === address.value;
  });
