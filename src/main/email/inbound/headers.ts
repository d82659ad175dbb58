import { isEmailAddress } from '#shared/emailAddresses.ts';
import type { ChannelMessage } from '../gmail/records.ts';

export type WithHeaders = Pick<ChannelMessage, 'headers'>;

/** The name that Gmail's receiving servers give themselves in Authentication-Results. */
export const GMAIL_AUTHSERV_ID = 'mx.google.com';

const allHeaders = ({ headers }: WithHeaders, name: string): string[] =>
  headers
    .filter((header) => header.name.toLowerCase() === name.toLowerCase())
    .map(({ value }) => value.trim());

/** Returns the first of that name, trimmed, and an empty text without one. */
export const emailHeader = (message: WithHeaders, name: string): string => allHeaders(message, name)[0] ?? '';

export const hasHeader = (message: WithHeaders, name: string): boolean =>
  allHeaders(message, name).length > 0;

/**
 * A header without its quoted strings and comments, where a sender may write anything: a name that looks like
 * an address, an address that looks like a verdict. Null when one of them never ends.
 */
export function withoutFreeText(value: string): string | null {
  let kept = '';
  let depth = 0;
  let isQuoted = false;
  for (const [token] of value.matchAll(/\\.?|["()]|[^\\"()]+/gs)) {
    if (token === '"') isQuoted = !isQuoted;
    else if (isQuoted) continue;
    else if (token === '(') depth++;
    else if (token === ')' && --depth < 0) return null;
    // A blank or a quotation mark stays, so that what stood on both sides does not join into an address.
    if (depth === 0 && !isQuoted) kept += token === ')' ? ' ' : token;
  }
  return isQuoted || depth > 0 ? null : kept;
}

function writtenAddresses(value: string): string[] {
  return (withoutFreeText(value) ?? '').split(/[,;]/).flatMap((entry) => {
    const bracketed = Array.from(entry.matchAll(/<([^<>]*)>/g), ([, address = '']) => address);
    // A group's name stands before a colon.
    const written = bracketed.length > 0 ? bracketed : [entry.slice(entry.lastIndexOf(':') + 1)];
    return written.filter((text) => text.includes('@')).map((text) => text.trim().toLowerCase());
  });
}

/** Reads the addresses of a received To or Cc value, in lower case. */
export const emailAddresses = (value: string): string[] => writtenAddresses(value).filter(isEmailAddress);

/** Of a From value, in lower case; empty unless it names exactly one. */
export function emailAddress(value: string): string {
  const [address = '', ...others] = writtenAddresses(value);
  return others.length === 0 && isEmailAddress(address) ? address : '';
}

/** The Message-IDs in a header's value, with their brackets. */
export const messageIdsIn = (value: string): string[] => value.match(/<[^\s<>]+>/g) ?? [];

/** Whether Gmail itself says that the account sent the message, and the owner has not thrown it away. */
export const labelPrefilter = (labels: readonly string[]): boolean =>
  labels.includes('SENT') && !labels.some((label) => ['DRAFT', 'TRASH', 'SPAM'].includes(label));

/** Automatic answers, bounces and list mail: to answer one could start a loop. */
export function isAutomatedMail(message: WithHeaders): boolean {
  return (
    allHeaders(message, 'Auto-Submitted').some((value) => !/^no\b/i.test(value)) ||
    /^(?:bulk|list|junk|auto_reply)$/i.test(emailHeader(message, 'Precedence')) ||
    ['List-Id', 'X-Autoreply', 'X-Autorespond', 'X-Failed-Recipients'].some((name) =>
      hasHeader(message, name),
    ) ||
    emailHeader(message, 'Return-Path') === '<>' ||
    /^multipart\/report\b/i.test(emailHeader(message, 'Content-Type')) ||
    /^(?:mailer-daemon|postmaster)@/.test(emailAddress(emailHeader(message, 'From')))
  );
}

/** Whether the message is from this address and Gmail's own DMARC result proves it. */
export function senderAuthenticated(message: WithHeaders, address: string): boolean {
  const [from = '', ...otherFroms] = allHeaders(message, 'From');
  if (!address || otherFroms.length > 0 || emailAddress(from) !== address) return false;

  // Gmail writes its own on top. A second one in its name cannot be told from a forged one.
  const [first = '', ...later] = allHeaders(message, 'Authentication-Results').map((value) =>
    value.toLowerCase(),
  );
  if (!first.startsWith(`${GMAIL_AUTHSERV_ID};`)) return false;
  if (later.some((value) => /^[\w.-]*/.exec(value)?.[0] === GMAIL_AUTHSERV_ID)) return false;

  const [dmarc, ...otherDmarcs] = (withoutFreeText(first) ?? '')
    .split(';')
    .map((result) => result.trim().split(/\s+/))
    .filter(([verdict]) => verdict?.startsWith('dmarc='));
  const domain = address.slice(address.indexOf('@') + 1);
  return otherDmarcs.length === 0 && dmarc?.[0] === 'dmarc=pass' && dmarc.includes(`header.from=${domain}`);
}
