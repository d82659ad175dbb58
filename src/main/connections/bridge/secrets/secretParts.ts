/**
 * Tells the keys in arguments, addresses and variables from the settings beside them. Nobody marks them, so
 * it goes by names and shapes, and what is not plainly a setting counts as a key.
 */

/** Is given each secret part and the name that it stands behind; answers what takes its place. */
export type ReplacePart = (part: string, name: string) => string;

const SECRET_WORD =
  /passw|passphrase|passcode|secret|token(?!s|iz)|credential|bearer|cookie|authorization|(?:api|access|private|license)key|(?:^|_)(?:keys?|pass|pwd?|pat|pin|auth|dsn|sig|signature|session|jwt)(?:_|\d|$)/;

const SETTING_WORD =
  /(?:^|_)(?:id|name|user|username|login|email|host|hostname|domain|port|region|path|dir|directory|folder|file|url|uri|endpoint|model|version|mode|type|method|env|environment|database|db|schema|bucket|project|repo|org|agent|accept|tz|lang)$/;

/** `apiKey`, `API-KEY` and `--api.key` are all `api_key`. */
export const wordsOf = (name: string): string =>
  name
    .replace(/([a-z])([A-Z])/g, '$1_$2')
    .replace(/[^a-z\d]+/gi, '_')
    .replace(/^_|_$/g, '')
    .toLowerCase();

export const isSettingName = (name: string): boolean => SETTING_WORD.test(wordsOf(name));

/** `TOKEN_FILE` names a file, and `--no-auth` takes no value. */
export const isSecretName = (name: string): boolean =>
  SECRET_WORD.test(wordsOf(name)) && !isSettingName(name) && !name.startsWith('--no-');

const ADDRESS = /^((?:[a-z][a-z\d+.-]*:)+\/\/)(.*)$/is;
const PATH = /^(?:~|\.{1,2}|[a-z]:)?[\\/][^+=]*$/i;
const SCOPED_PACKAGE = /^@[a-z\d._-]+\/[a-z\d._-]+(?:@[\w.^~-]+)?$/;
/** A package or an image with its version. */
const PINNED = /^(?:npm|jsr|github):|^[^:]*@(?:v?\d+(?:\.\d+){0,2}|latest|next|main|master)$/;
const KEY_PREFIX = /^(?:[sprw]k|gh[pousr]|xox[a-z]|glpat|pat|key|tok|tvly|ntn)[-_]/i;
const WORD = /^(?:(?:[A-Z]?[a-z]{1,15}|[A-Z]{1,8})\d{0,2}|[a-z]\d{1,2}[a-z]|\d{1,5}|)$/;

/** Made of words and small numbers, as the names of packages, commands and routes are. */
const isWords = (text: string): boolean =>
  !KEY_PREFIX.test(text) &&
  !/secret|passw/i.test(text) &&
  text.split(/[-_./\\:@,]/).every((word) => WORD.test(word));

/** Whether a text could be a key that a machine drew, whatever it is called. */
export const isDrawn = (text: string): boolean => /^\w[\w+/=.~:|-]{11,}$/.test(text) && !isWords(text);

export function replaceInAddress(address: string, replace: ReplacePart): string {
  const [, scheme = '', rest = address] = ADDRESS.exec(address.trim()) ?? [];
  // People leave "/", "#" and "@" in a database's password as they are.
  const signIn = (/^[^/?#]*@/.exec(rest) ?? /^[^/?#:]*:(?!\d+[/?#]).*@/s.exec(rest))?.[0] ?? '';
  const [, host = '', path = '', query = ''] =
    /^([^/?#;]*)([^?#;]*)(.*)$/s.exec(rest.slice(signIn.length)) ?? [];

  const [, user = '', password] = /^([^:]*)(?::(.*))?@$/s.exec(signIn) ?? [];
  const shownUser = isWords(user) ? user : replace(user, '');
  const shownPassword = password === undefined ? '' : `:${password && replace(password, 'password')}`;
  const segments = path.split('/').map((segment, index, all) => {
    const isKey = !isWords(segment) || (segment.length >= 8 && isSecretName(all[index - 1] ?? ''));
    return isKey ? replace(segment, '') : segment;
  });
  const shownQuery = query.replace(
    /(?:([^?#&;=]*)=)?([^#&;?][^#&;]*)?/g,
    (pair, name?: string, value?: string) => {
      // Base64 ends like a name without a value.
      if (/^[^=]{12,}==?$/.test(pair) && isDrawn(pair)) return replace(pair, '');
      if (!value || (!isSecretName(name ?? '') && value.length < 12 && isWords(value))) return pair;
      return pair.slice(0, -value.length) + replace(value, name ?? '');
    },
  );
  return scheme + (signIn && `${shownUser}${shownPassword}@`) + host + segments.join('/') + shownQuery;
}

export const replaceInArguments = (args: readonly string[], replace: ReplacePart): string[] =>
  args.map((argument, index) => {
    const option = /^--?[\w.-]+$/.exec(args[index - 1] ?? '')?.[0] ?? '';
    const isOption = /^--?[a-z]/i.test(argument) && (argument.startsWith('--') || argument.length < 4);
    return replaceInValue(isOption ? '' : option, argument, replace);
  });

/** People paste a whole command line where only the program is asked for. A path may hold spaces, too. */
export function replaceInCommand(command: string, replace: ReplacePart): string {
  const words = command.split(' ');
  const isLine = words.length > 1 && words.some((word) => /^--?[a-z]|^\w+=|:\/\//i.test(word));
  return isLine ? replaceInArguments(words, replace).join(' ') : command;
}

function replaceInValue(name: string, value: string, replace: ReplacePart): string {
  if (value === '') return value;
  if (isSecretName(name) || name === '-k') return replace(value, name);
  if (ADDRESS.test(value)) return replaceInAddress(value, replace);
  // --key=…, KEY=…, and a header
  const [, lead, inner = '', rest = ''] =
    /^(([\w.-]+)(?:=(?!=|$)|: +|:(?=Bearer |Basic )))(.*)$/s.exec(value) ?? [];
  if (lead) return lead + replaceInValue(inner, rest, replace);
  // A database's address without its scheme: "ann:password@host", "ann/password@host"
  const [, user, password = '', host = ''] = /^(\w+[:/])([^@\s]+)(@.+)$/s.exec(value) ?? [];
  if (user && !PINNED.test(value) && isWords(user + host)) return user + replace(password, 'password') + host;
  const [, before = ''] = /^([\w-]+):./.exec(value) ?? [];
  const isSignIn = before !== '' && (isSecretName(before) || /^(-u|--user)$/.test(name));
  const isSetting = /^--[a-z][a-z\d-]*$/.test(value) || PATH.test(value) || SCOPED_PACKAGE.test(value);
  return !isSignIn && (isSetting || isWords(value)) ? value : replace(value, name);
}

/**
 * What must not be repeated of a value that is kept under a name: all of it, the key inside it, or nothing.
 * Masking a folder or a region would spoil every answer that names it.
 */
export function secretsIn(name: string, value: string): string[] {
  const fields = parseObject(value);
  if (fields) {
    return Object.entries(fields).flatMap(([field, inner]: [string, unknown]) =>
      secretsIn(field, typeof inner === 'string' ? inner : JSON.stringify(inner)),
    );
  }
  const isSecret = isSecretName(name);
  if (ADDRESS.test(value)) {
    const found = isSecret ? [value] : [];
    replaceInAddress(value, (part, partName) => {
      found.push(...secretsIn(partName, part));
      return part;
    });
    return found;
  }
  const [, scheme, token] = /^(?:[\w-]+: *)?(Bearer|Basic|Token|Bot|ApiKey) +(\S+)$/i.exec(value) ?? [];
  if (token) {
    const signIn =
      scheme?.toLowerCase() === 'basic' ? Buffer.from(token, 'base64').toString().split(':') : [];
    return [token, signIn.slice(1).join(':'), ...signIn.filter(isDrawn)];
  }
  // A cookie, a database's "Password=…;", "name:password"
  const inner = [...value.matchAll(/(?<![\w.-])([\w.-]+)[=:] ?([^\s;&]+)/g)].flatMap(
    ([, field = '', part = '']) => (isSecret || isSecretName(field) || isDrawn(part) ? [part] : []),
  );
  // Standard error is read line by line.
  if (isSecret) return [value, value.trim(), ...inner, ...value.split(/\r?\n/).filter(isDrawn)];
  const isSetting = isSettingName(name) || PATH.test(value) || /\s/.test(value) || !/[a-z]/i.test(value);
  return !isSetting && value.length >= 8 && !isWords(value) ? [value, ...inner] : inner;
}

function parseObject(text: string): object | null {
  if (!/^\s*[{[]/.test(text)) return null;
  try {
    return JSON.parse(text) as object;
  } catch {
    return null;
  }
}
