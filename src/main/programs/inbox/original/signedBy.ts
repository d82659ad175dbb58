/** Whether Gmail found a mail signed by the domain that it claims to come from. */
import {
  emailAddress,
  emailHeader,
  GMAIL_AUTHSERV_ID,
  senderAuthenticated,
  withoutFreeText,
  type ChannelMessage,
} from '#main/email/index.ts';
import { parseFromHeader } from '#shared/email/parseFromHeader.ts';

const domainOf = (identity: string) => identity.slice(identity.lastIndexOf('@') + 1).toLowerCase();

function gmailDkimPassDomains(header: string): string[] {
  // Gmail quotes the beginning of a signature. Whatever else is quoted, a sender chose, and may pose as a result.
  const unquoted = header.replace(/\bheader\.b="[a-z\d+/=]{1,16}"/gi, 'header.b=x');
  const plain = /["\\]/.test(unquoted) ? null : withoutFreeText(unquoted);
  const [server = '', ...results] = (plain ?? '')
    .toLowerCase()
    .split(';')
    .map((piece) => piece.trim());
  if (server.split(/\s/)[0] !== GMAIL_AUTHSERV_ID) return [];

  const domains: string[] = [];
  for (const result of results.filter(Boolean)) {
    const verdict = /^dkim\s*=\s*([a-z]+)/.exec(result)?.[1];
    // Gmail writes these first. What follows repeats the sender's own words.
    if (!verdict) break;
    const signer = /\sheader\.d=(\S+)/.exec(result) ?? /\sheader\.i=(\S+)/.exec(result);
    const domain = domainOf(signer?.[1] ?? '');
    if (verdict === 'pass' && domain) domains.push(domain);
  }
  return domains;
}

/** Only the topmost of the Authentication-Results is Gmail's own. */
export function gmailSignedBy(authResults: readonly string[], from: string | null): string | null {
  const { address } = parseFromHeader(from);
  if (!address) return null;
  const claimed = domainOf(address);
  const signers = gmailDkimPassDomains(authResults[0] ?? '');
  return signers.find((domain) => claimed === domain || claimed.endsWith(`.${domain}`)) ?? null;
}

/** Whether anything of Gmail's findings speaks for the address that the mail names. */
export function isSenderProven(message: Pick<ChannelMessage, 'headers'>): boolean {
  const from = emailHeader(message, 'From');
  const findings = emailHeader(message, 'Authentication-Results');
  return senderAuthenticated(message, emailAddress(from)) || gmailSignedBy([findings], from) !== null;
}
