import { isDrawn, wordsOf } from '../secrets/secretParts.ts';
import { runnerPlaces, type LocalCommand } from './shellInterpreters.ts';

// Whatever is hidden from the owner could hide code, so only what is surely a secret is.

const HIDDEN = '…';

/** Variables that load or choose code. */
export const CODE_VARIABLE =
  /^(NODE_|LD_|DYLD_|PYTHON|npm_config_|UV_|PIP_|YARN_|PNPM_|BUN_|DENO_|COREPACK_|PERL|RUBY|GEM_|JAVA_|JDK_|DOTNET_|DOCKER_|GIT_|BASH_)|(PATH|PATHEXT|OPTIONS|OPTS?|HOME|SHELL)$/i;

/** By its last word: `TOKEN_COMMAND` names a program. */
const SECRET_NAME =
  /(token|secret|password|passwd|passphrase|apikey|(^|_)(key|pass|pwd|pat|pin|auth|authorization|cookie|credentials?))(_\d+)?$/;

/** No option, no path that leads elsewhere, no call of a function. */
const PLAIN_KEY = /^(?!.*\.\.)(?:(?:Bearer|Basic|Token) )?\w[\w+/=.~!#*%^-]*$/;

const namesSecret = (name: string): boolean => SECRET_NAME.test(wordsOf(name)) && !name.startsWith('--no-');
const isBareKey = (text: string): boolean => isDrawn(text) && !/[./|:]/.test(text);

/** On one line, as it would be typed, without its keys. */
export function formatCommandLine({ command, args, env }: LocalCommand): string {
  const places = runnerPlaces(command, args);
  // A package runner fills `${NAME}` into its own settings.
  const settings = [
    ...args.filter((_argument, place) => places.has(place)),
    ...Object.entries(env).flatMap(([name, value]) => (CODE_VARIABLE.test(name) ? value : [])),
  ].join('\n');
  const variables = Object.entries(env).map(
    ([name, value]) =>
      `${quote(name)}=${quote(settings.includes(`\${${name}`) ? value : shownValue(name, value))}`,
  );
  const shownArguments = args.map((_argument, place) => shownArgument(args, place, places.has(place)));
  return [...variables, ...[command, ...shownArguments].map(quote)].join(' ');
}

function shownValue(name: string, value: string): string {
  const choosesCode = CODE_VARIABLE.test(name);
  const mayBeKey = !choosesCode || /^\w[\w+/=-]*$/.test(value);
  if (mayBeKey && namesSecret(name)) return HIDDEN;
  if (choosesCode) return withoutPassword(value);
  return isBareKey(value) || /^(Bearer|Basic) [\w+/=.~-]+$/.test(value) ? HIDDEN : withoutAddressKeys(value);
}

function shownArgument(args: readonly string[], place: number, mayBePackage: boolean): string {
  const [argument = '', before = ''] = [args[place], args[place - 1]];
  // --key=…, KEY=…, and a header
  const [, lead, name = '', value = ''] = /^(([\w.-]+)(?:=|: ?(?!\/\/)))(.+)$/s.exec(argument) ?? [];
  if (lead && !argument.includes('://')) {
    const isSetting = !mayBePackage || name.startsWith('--') || /^(-e|--env)$/.test(before);
    if (isSetting && namesSecret(name) && PLAIN_KEY.test(value)) return lead + HIDDEN;
  }
  if (!mayBePackage) {
    if (/^--?[\w.-]+$/.test(before) && namesSecret(before) && PLAIN_KEY.test(argument)) return HIDDEN;
    const isBehindServer = args.slice(0, place).some((word) => /^[^-].*[-/.]/.test(word));
    if (isBehindServer && isBareKey(argument) && !lead) return HIDDEN;
  }
  return withoutAddressKeys(argument);
}

const withoutPassword = (text: string): string =>
  text.replace(/^((?:[\w.-]+=)?[a-z][\w+.-]*:\/\/[\w.%-]*:)[^\s/\\?#]+@/i, `$1${HIDDEN}@`);

const withoutAddressKeys = (text: string): string =>
  // In a program that is handed over as text, the same letters could be a statement.
  /[()`]/.test(text)
    ? withoutPassword(text)
    : withoutPassword(text).replace(
        /([?&;][\w-]*(?:key|token|secret|password|pwd)=)[\w%+.=!-]+/gi,
        `$1${HIDDEN}`,
      );

/** Nothing in an argument may look like the text around it: no line breaks, no reversed writing. */
function quote(text: string): string {
  if (/^[\w@%+=:,./\\…-]+$/.test(text)) return text;
  return JSON.stringify(text).replace(
    /[\p{C}\p{Zl}\p{Zp}]/gu,
    (character) => `\\u{${character.codePointAt(0)?.toString(16)}}`,
  );
}
