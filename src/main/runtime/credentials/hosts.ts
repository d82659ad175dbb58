import { normalizeHost, replaceCredentialTokens } from '#main/connections/index.ts';
import { textsOf } from './textsOf.ts';

/** Addresses with an IPv6 host or without slashes lead somewhere, too: `http://[::1]/`, `https:example.org`. */
const WEB_ADDRESS =
  /(?<![a-z0-9+.-])https?:[\\/]*(?:[^\s"'<>()[\]{}|\\^`/]*@)?(?:\[[\da-f:.%]+\])?[^\s"'<>()[\]{}|\\^`]*/gi;
const OTHER_ADDRESS = /(?<![a-z0-9+.-])([a-z][a-z0-9+.-]*):\/\/[^\s"'<>()]/gi;

/** Programs take these for addresses without the slashes, too: `wss:example.org/x`. */
const SLASHLESS_ADDRESS =
  /(?<![a-z0-9+.-])(?:wss?|[st]?ftps?|ssh|scp|smb|nfs|gopher|telnet|ldaps?|smtps?|imaps?|pop3s?|rsync):[^\s"'<>()]/i;
/** A file of another computer: `file://host/share`, `file:////host/share`, `\\host\share`. */
const SHARED_FILE =
  /(?<![a-z0-9+.-])file:(?:[\\/]{2}(?!localhost[\\/]|[a-z]:)|[\\/]{4,})[^\s\\/]|(?:^|[\s"'=])\\\\[^\s\\/]+[\\/]/i;

/** Schemes whose hosts can be approved, or that stay on this computer unless they name a shared file. */
const LOCAL_SCHEME = /^(?:https?|file|tavrin(?:-[a-z-]+)?)$/i;

/**
 * A reference inside an address must not hide the host behind it, nor pass for a part of an approved one: so what
 * stands for it is in no real name.
 */
const withoutTokens = (text: string): string => replaceCredentialTokens(text, () => 'saved-value');

/** An address without its scheme, which many tools put in front by themselves. */
const BARE_ADDRESS = /^(?:\/\/)?[^\s/?#]+\.(?:[a-z]{2,}|\d+)(?::\d+)?(?<path>[/?#]\S*)?$/i;

function hostOf(address: string): string | undefined {
  const url = URL.parse(address);
  if (url?.protocol !== 'http:' && url?.protocol !== 'https:') return undefined;
  return normalizeHost(url.host) || undefined;
}

/**
 * Every way in which a program may read a text as one address. None stops at a quotation mark or a line break, as a
 * reader of prose does: `https://good.example"@evil.example/` leads to evil.example.
 */
function* readingsOf(text: string): Generator<string> {
  const plain = withoutTokens(text);
  yield plain;
  // For some a backslash ends the host, for others it belongs to the name of the user.
  yield plain.replaceAll('\\', '%5C');
  const bare = BARE_ADDRESS.exec(replaceCredentialTokens(text, () => 'x'));
  // A mere name with dots is one of many things, unless a secret would become a part of it.
  if (bare && (bare.groups?.path !== undefined || plain !== text))
    yield `https://${plain.replace(/^\/\//, '')}`;
}

/** The hosts to which the arguments of a call may lead, each once. */
export function extractHosts(args: unknown): string[] {
  const hosts = new Set<string>();
  for (const text of textsOf(args)) {
    const inText = Array.from(withoutTokens(text).matchAll(WEB_ADDRESS), ([address]) => address);
    for (const address of [...inText, ...readingsOf(text)]) {
      const host = hostOf(address);
      if (host) hosts.add(host);
    }
  }
  return [...hosts];
}

/** Whether the arguments name a place on the network that nobody can approve, such as `wss://` or `ftp://`. */
export function namesOtherNetworkAddress(args: unknown): boolean {
  for (const text of textsOf(args)) {
    const plain = withoutTokens(text);
    // Readers of addresses skip tabs and line breaks.
    const url = URL.parse(plain);
    if (url?.host && (url.protocol === 'file:' || !LOCAL_SCHEME.test(url.protocol.slice(0, -1)))) return true;
    if (SLASHLESS_ADDRESS.test(plain) || SHARED_FILE.test(plain)) return true;
    for (const [, scheme = ''] of plain.matchAll(OTHER_ADDRESS)) {
      if (!LOCAL_SCHEME.test(scheme)) return true;
    }
  }
  return false;
}
