/** A hit stops the owner from sharing, so only what is surely a secret counts: prose about passwords must pass. */
import type { SecretHit } from '#shared/secretHit.ts';
import { findDoubtful } from './findDoubtful.ts';

export type FoundSecret = Omit<SecretHit, 'where'>;

const SECRET_WORD = String.raw`(?:passw(?:or)?d|passphrase|secret|token|(?:api|access|secret|private)[ _-]?key)`;
/** Words that begin like a key have no digits. */
const HAS_DIGIT = String.raw`(?=[\w./+=-]{0,100}\d)`;

const prefixed = (prefix: string, length: number) =>
  new RegExp(String.raw`(?<![A-Za-z\d])(?:${prefix})${HAS_DIGIT}[\w-]{${length},}`);

/** The secret is the first group, or else the whole match. Every repetition that can fail is bounded. */
const SHAPES: readonly [what: string, pattern: RegExp][] = [
  ['a private key', /-----BEGIN [A-Z ]{0,30}PRIVATE KEY(?: BLOCK)?-----/],
  ['an Anthropic API key', /\bsk-ant-[\w-]{16,}/],
  ['an OpenAI API key', /(?<![\w/-])sk-(?=[\w-]{0,100}[A-Za-z\d]{16})[\w-]{20,}/],
  ['a Google API key', /\bAIza[\w-]{30,}/],
  ['a Google sign-in token', prefixed(String.raw`ya29\.|GOCSPX-`, 20)],
  ['an AWS access key', /\b(?:AKIA|ASIA)[A-Z\d]{16}\b/],
  ['a GitHub token', /\b(?:gh[pousr]_|github_pat_)\w{20,}/],
  ['a Slack token', prefixed('xox[a-z]-|xapp-', 10)],
  ['a Slack webhook address', /hooks\.slack\.com\/services\/([\w/]{20,})/],
  ['a Stripe key', prefixed('[rs]k_(?:live|test)_|whsec_', 16)],
  [
    'an access token',
    prefixed(String.raw`glpat-|tvly-|npm_|lin_api_|ntn_|hf_|SG\.|xkeysib-|pplx-|pat-\w\w\d-`, 20),
  ],
  ['a Shopify key', prefixed('shp[a-z]{2}_', 20)],
  ['a Square key', prefixed('sq0[a-z]{3}-|EAAA', 20)],
  ['a Groq API key', prefixed('gsk_', 20)],
  ['a DigitalOcean token', prefixed('do[opr]_v1_', 20)],
  ['a Mailgun key', /\bkey-[a-f\d]{32}\b|\b[a-f\d]{32}-[a-f\d]{8}-[a-f\d]{8}\b/],
  ['a Mailchimp key', /\b[a-f\d]{32}-us\d{1,2}\b/],
  ['a Twilio key', /\bSK[a-f\d]{32}\b/],
  ['an Azure storage key', /AccountKey=([\w+/]{60,100}={0,2})/],
  ['a Telegram key', /\b\d{8,10}:AA[\w-]{33}/],
  ['a signed access token', /(?<![\w-])eyJ[\w-]{8,2000}\.eyJ[\w-]{8,8000}\.[\w-]{8,}/],
  ['a password in an address', /:\/\/[^\s/?#@:"]{0,100}:(?![{$<])([^\s/?#@"]{3,200})@/],
  ['an access token', /\b(?:Bearer|Basic) (?=[\w.~+/-]{0,200}[\d=])([\w.~+/=-]{20,})/],
  [
    'a password',
    /passw(?:or)?d["']?\s{0,3}(?:[:=]| is:?)\s{0,3}["']?(?![{$<]|(?:args|env|process)\.|https?:)(?=[^\s"',;\\]{0,100}\d)(?=[^\s"',;\\]{0,100}[a-z])([^\s"',;\\]{7,200})/i,
  ],
  [
    'a key or token',
    new RegExp(
      String.raw`${SECRET_WORD}["']?\s{0,3}(?:[:=]| is:?)\s{0,3}["']?(?!(?:args|env|process)\.)${HAS_DIGIT}([\w./+=-]{16,})`,
      'i',
    ),
  ],
];

export const SECRET_FLAG = new RegExp(String.raw`^--?(?!no-)(?:[\w-]*${SECRET_WORD}|key|pat|auth)$`, 'i');
const SECRET_ASSIGNMENT = new RegExp(String.raw`^(\w*(?:${SECRET_WORD}|_key))=(.{8,})$`, 'i');

export const MIN_SECRET_CHARS = 8;

/** The beginning of a long value names its maker and helps to find it; of a short one it would be too much. */
export const mask = (value: string): string => `${value.length >= 20 ? value.slice(0, 4) : ''}••••`;

/** What may be a secret: nobody but the owner can tell. */
export const findDoubts = (text: string): FoundSecret[] =>
  findDoubtful(text).map((passage) => ({ what: 'what may be a password', masked: '••••', passage }));

export function findSecret(text: string): FoundSecret | null {
  if (text.length < MIN_SECRET_CHARS) return null;
  for (const [what, pattern] of SHAPES) {
    const match = pattern.exec(text);
    if (match) return { what, masked: mask(match[1] ?? match[0]) };
  }
  return null;
}

export function findSecretInArgs(args: readonly string[]): FoundSecret | null {
  const inCommand = (name: string, value: string) => ({
    what: `${name} in the command`,
    masked: mask(value),
  });
  for (const [index, argument] of args.entries()) {
    const [, flag = '', value = ''] = /^([^=]+)=(.*)$/s.exec(argument) ?? [];
    if (SECRET_FLAG.test(flag) && value.length >= MIN_SECRET_CHARS) return inCommand(flag, argument);
    const next = args[index + 1] ?? '';
    if (SECRET_FLAG.test(argument) && next.length >= MIN_SECRET_CHARS) return inCommand(argument, next);
    const [, name, assigned] = SECRET_ASSIGNMENT.exec(argument) ?? [];
    if (name && assigned) return inCommand(name, assigned);
    const found = findSecret(argument);
    if (found) return found;
  }
  return null;
}
