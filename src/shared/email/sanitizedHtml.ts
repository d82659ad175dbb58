/** What the worker that sanitizes received mail and its callers agree on. */

export const EMAIL_HTML_MAX_TAGS = 20_000;
export const EMAIL_IMAGE_SCHEME = 'tavrin-email-image';
/** All that a mail's frame may load. It yields the mail's token and the image's. */
export const IMAGE_URL = /^tavrin-email-image:\/\/image\/([\w-]{16,64})\/([\w-]{16,64})$/;

const MAILTO_FIELD_MAX_CHARS = 1_000;
const MAILTO_MAX_CHARS = 2_000;

/** Its message is written for the owner. */
export class EmailHtmlRefused extends Error {
  override name = 'EmailHtmlRefused';
}

export interface EmailHtmlInput {
  html: string;
  /** Data URLs by Content-ID, in any letter case. */
  inline?: Record<string, string> | undefined;
  /** Proxied addresses by remote address; given only when the owner allows remote images. */
  imageUrls?: Record<string, string> | undefined;
}

export interface SanitizedEmailHtml {
  /** For a sandboxed frame. */
  document: string;
  /** The remote images that it uses, each once, without tracking pixels. */
  remote: string[];
  /** How many images are not shown. */
  blank: number;
  /** How many tracking pixels were removed. */
  pixels: number;
}

export interface SanitizerRequest {
  id: number;
  input: EmailHtmlInput;
}

export type SanitizerMessage =
  | { ready: true }
  | { id: number; ok: true; result: SanitizedEmailHtml }
  | { id: number; ok: false; error: string };

/** It is cheap enough to refuse a huge message before anything parses it. */
export const emailHtmlTags = (html: string): number => html.match(/<\/?[A-Za-z]/g)?.length ?? 0;

/** The one rule for which links of a mail may be opened: the address to open, or null. */
export function emailLinkOf(raw: string | null | undefined): string | null {
  const url = URL.parse(raw?.trim() ?? '');
  if (!url || !/^(?:https?|mailto):$/.test(url.protocol)) return null;
  const link = (url.protocol === 'mailto:' ? mailtoOf(url) : url.href)?.replaceAll("'", '%27');
  return link && !/["`<>\\\s\p{Cc}]/u.test(link) ? link : null;
}

const isPlainMailbox = (address: string) =>
  /^[\w.+-]{1,64}@[a-z\d-]{1,63}(?:\.[a-z\d-]{1,63})+$/i.test(address);
const addressesOf = (list: string) => list.split(',').flatMap((address) => address.trim() || []);

/** Rebuilt from its harmless fields: mail programs have attached files on the word of others. */
function mailtoOf(url: URL): string | null {
  let recipients: string[];
  try {
    recipients = addressesOf(decodeURIComponent(url.pathname));
  } catch {
    return null;
  }
  if (!recipients.every(isPlainMailbox)) return null;
  // In a mail link a plus is a plus, not a blank.
  const fields = [...new URLSearchParams(url.search.replaceAll('+', '%2B'))].flatMap(([key, value]) => {
    const name = key.toLowerCase();
    const isKept = /^b?cc$/.test(name)
      ? addressesOf(value).every(isPlainMailbox)
      : /^(?:subject|body)$/.test(name);
    // The cut may halve an emoji, which cannot be encoded.
    return isKept
      ? `${name}=${encodeURIComponent(value.slice(0, MAILTO_FIELD_MAX_CHARS).toWellFormed())}`
      : [];
  });
  if (recipients.length === 0 && fields.length === 0) return null;
  const link = `mailto:${recipients.join(',')}${fields.length > 0 ? '?' : ''}${fields.join('&')}`;
  return link.replaceAll("'", '%27').length > MAILTO_MAX_CHARS ? null : link;
}
