import type { MessagePart } from '#main/lib/mail/messagePart.ts';

const COVERED = ['list-unsubscribe', 'list-unsubscribe-post'];

/**
 * Whether the sender has signed both headers of a one-click link, as its standard asks. Anybody on the way could have
 * added unsigned ones.
 */
export function isOneClickSigned({ headers = [] }: MessagePart): boolean {
  const valuesOf = (wanted: string) =>
    headers.filter(({ name }) => name?.toLowerCase() === wanted).map(({ value }) => value ?? '');
  // Only the topmost is Gmail's own.
  const [verdict = ''] = valuesOf('authentication-results');
  if (!/^\s*mx\.google\.com\s*;/i.test(verdict)) return false;
  const valid = Array.from(
    verdict.matchAll(/;\s*dkim=pass\b[^;]*?\sheader\.(?:i=[^\s;@]*@|d=)([\w.-]+)/gi),
    ([, domain = '']) => domain.toLowerCase(),
  );
  return valuesOf('dkim-signature').some((signature) => {
    const tag = (name: string) =>
      new RegExp(`(?:^|;)\\s*${name}\\s*=([^;]*)`)
        .exec(signature)?.[1]
        ?.replaceAll(/\s/g, '')
        .toLowerCase() ?? '';
    const covered = tag('h').split(':');
    return (
      COVERED.every((name) => covered.includes(name)) && valid.some((domain) => isWithin(domain, tag('d')))
    );
  });
}

/** The verdict may name a sub-domain of the one that signed. */
const isWithin = (domain: string, signer: string): boolean =>
  signer !== '' && (domain === signer || domain.endsWith(`.${signer}`));
