import { isIP } from 'node:net';
import { isEmailAddress } from '#shared/emailAddresses.ts';

export type UnsubscribeMethod =
  | { kind: 'one_click'; url: string }
  | { kind: 'mailto'; to: string; subject: string; body: string };

const PRIVATE_NAME = /(?:^|\.)(?:localhost|local|internal|lan|home|corp|intranet)$/;

/** Whether a link looks like one of the public web. Where its host leads is another question. */
export function safeUrlShape(raw: string): boolean {
  const url = URL.parse(raw);
  if (url?.protocol !== 'https:' || url.username || url.password || url.port) return false;
  const host = url.hostname.replace(/^\[|\]$/g, '');
  return isIP(host) === 0 && host.includes('.') && !PRIVATE_NAME.test(host);
}

/**
 * How to leave a mailing list, by what its messages offer; null when they offer nothing that can be used. `from`: who has
 * sent them.
 */
export function chooseUnsubscribeMethod(
  listUnsubscribe: string,
  listUnsubscribePost: string,
  from: string,
): UnsubscribeMethod | null {
  const entries = Array.from(listUnsubscribe.matchAll(/<([^<>]*)>/g), ([, uri = '']) =>
    uri.replace(/\s+/g, ''),
  );
  if (/List-Unsubscribe\s*=\s*One-Click/i.test(listUnsubscribePost)) {
    const url = entries.find((entry) => /^https:\/\//i.test(entry));
    if (url && safeUrlShape(url)) return { kind: 'one_click', url };
  }
  for (const entry of entries) {
    const method = readMailto(entry, from);
    if (method) return method;
  }
  return null;
}

function readMailto(entry: string, from: string): UnsubscribeMethod | null {
  if (!/^mailto:/i.test(entry)) return null;
  const [address = '', query = ''] = entry.slice('mailto:'.length).split('?');
  const to = decode(address)?.trim();
  if (!to || !isEmailAddress(to)) return null;
  const fields = new URLSearchParams(query);
  const isSenders = isOfOneDomain(domainOf(to), domainOf(from));
  return {
    kind: 'mailto',
    to,
    subject: commandIn(fields.get('subject'), isSenders),
    body: commandIn(fields.get('body'), isSenders),
  };
}

function decode(text: string): string | null {
  try {
    return decodeURIComponent(text);
  } catch {
    return null;
  }
}

const PLAIN = 'unsubscribe';
/** The command, with the list's name. */
const COMMAND = /^(?:please )?(?:unsubscribe|signoff)(?: [\w.+=@-]+){0,4}$/i;
/** A list's own mark. */
const MARK = /^\S+$/;

/**
 * It leaves in the owner's name, so the sender of the list must not word a letter. Nor may he choose a word that says
 * something to somebody else, such as the "yes" to a transfer.
 */
function commandIn(text: string | null, isSenders: boolean): string {
  const line = (text ?? '').replace(/\s+/g, ' ').trim().slice(0, 200).toWellFormed();
  return COMMAND.test(line) || (isSenders && MARK.test(line)) ? line : PLAIN;
}

const domainOf = (text: string): string => /@([\w.-]+)[\s>]*$/.exec(text)?.[1]?.toLowerCase() ?? '';

const isOfOneDomain = (one: string, other: string): boolean =>
  one !== '' && other !== '' && (one === other || one.endsWith(`.${other}`) || other.endsWith(`.${one}`));
