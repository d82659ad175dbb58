import { NeedsOwnerError } from '../errors/errorFacts.ts';

export interface LocalCommand {
  command: string;
  args: string[];
  env: Record<string, string>;
}

const names = (list: string): ReadonlySet<string> => new Set(list.split(' '));

const SHELL_INTERPRETERS = names(
  'sh bash rbash dash ash zsh ksh mksh yash csh tcsh fish nu elvish xonsh busybox toybox ' +
    'cmd command powershell pwsh wscript cscript osascript',
);

/** They hand their arguments to a shell, or take the command from their input. */
const SHELL_FRONTS = names('su sg runuser script watch parallel xargs');

/** They start the program that one of their arguments names. */
const WRAPPERS = names(
  'env sudo doas pkexec run nice ionice nohup setsid stdbuf unbuffer time timeout flock chroot chrt taskset ' +
    'unshare nsenter setpriv setarch prlimit strace ltrace caffeinate arch xcrun open find wsl start conhost ' +
    'systemd-run tini dumb-init gosu cross-env dotenv direnv',
);

/** They start a program of a package, or else any other that is named in its place. */
const RUNNERS = names('npx npm pnpx pnpm yarn bunx bun corepack uv uvx pipx poetry pipenv conda mise bundle');
const RUNNER_WORDS = names('exec x dlx run tool');
const RUNNER_SWITCHES = names('-y --yes -q --quiet --');

/** The option with which a program turns to a shell by itself. */
const SHELL_OPTIONS: Readonly<Record<string, RegExp>> = {
  env: /^-[a-zA-Z0]*S|^--s/,
  sudo: /^-[a-zA-Z]*[si]$|^-[si][a-zA-Z]*$|^--(sh|lo)/,
  doas: /^-[a-z]*s/,
  flock: /^-[a-z]*c|^--com/,
};
const RUNNER_SHELL_OPTION = /^-[yq]*c(=|$)|^--?(call?|shell-mode)(=|$)/;

/** `-c`, `-lc`, `/c`, `-Command`: what makes a word that happens to be a shell's name a call of that shell. */
const RUNS_TEXT = /^(-[a-z]{0,4}c[a-z]{0,2}|\/[ck]|--?command|-enc\w*)$/i;

/** Refuses a command line that starts a shell, by itself or through other programs. */
export function assertNotShellInterpreter(
  command: string,
  args: readonly string[] = [],
  env: LocalCommand['env'] = {},
): void {
  const isCall = (text: string) => /^npm_config_call(=|$)/i.test(text);
  const name = shellBehind(command, args) ?? [...Object.keys(env), ...args].find(isCall)?.split('=')[0];
  if (name === undefined) return;
  throw new NeedsOwnerError(
    `Refusing to launch MCP server via "${name}". A shell interpreter can run anything, so approving it ` +
      "approves everything. Point the connection at the server's own executable instead, such as node, npx, " +
      'uvx, python or docker.',
  );
}

function shellBehind(command: string, args: readonly string[]): string | undefined {
  const words = [command, ...args];
  // The places where the name of a program may stand.
  const programs = new Set([0]);
  for (const [place, word] of words.entries()) {
    const name = commandBasename(word);
    if (SHELL_INTERPRETERS.has(name) && RUNS_TEXT.test(words[place + 1] ?? '')) return name;
    if (!programs.has(place)) continue;
    if (SHELL_INTERPRETERS.has(name) || SHELL_FRONTS.has(name)) return name;
    const isWrapper = WRAPPERS.has(name) && (place === 0 || !RUNNER_WORDS.has(word));
    if (!isWrapper && !RUNNERS.has(name)) continue;

    const rest = words.slice(place + 1);
    const own = rest.slice(0, countOwnArguments(rest));
    const shellOption = isWrapper ? SHELL_OPTIONS[name] : RUNNER_SHELL_OPTION;
    const option = (name === 'flock' ? rest : own).find((argument) => shellOption?.test(argument));
    if (option) return `${name} ${option.split(/[= ]/)[0]}`;
    if (/^(yarn|bun)$/.test(name) && own.includes('exec')) return `${name} exec`;
    // Each wrapper has operands of its own before the program, so any of its arguments may be it.
    const reach = isWrapper ? rest.length : own.length + 1;
    for (let next = 1; next <= reach; next++) programs.add(place + next);
  }
  return undefined;
}

const CONTAINER_RUNNERS = names('docker podman nerdctl');
/** The others have commands of their own, and what they run stands behind one of those. */
const DIRECT_RUNNERS = names('npx pnpx bunx uvx');

/**
 * The places among the arguments that a runner reads for itself, up to the package or image that it fetches.
 * Whatever stands there may be that package, also behind an option that seems to take a value.
 */
export function runnerPlaces(command: string, args: readonly string[]): Set<number> {
  const places = new Set<number>();
  for (const [start, word] of [command, ...args].entries()) {
    const name = commandBasename(word.replace(/(?<=.)@[^\\/]*$/, ''));
    if (!RUNNERS.has(name) && !CONTAINER_RUNNERS.has(name)) continue;
    const isSwitch = (argument: string) => CONTAINER_RUNNERS.has(name) && /^(-it?|--rm)$/.test(argument);
    const rest = args.slice(start).map((argument) => (isSwitch(argument) ? '--' : argument));
    let end = countOwnArguments(rest);
    const isItsCommand = !DIRECT_RUNNERS.has(name) && /^[a-z]+$/.test(rest[end] ?? '');
    if (isItsCommand) end += 1 + countOwnArguments(rest.slice(end + 1));
    for (let place = 0; place <= end; place++) places.add(start + place);
  }
  return places;
}

/** Up to the first word that is surely not an option or the value of one. */
function countOwnArguments(args: readonly string[]): number {
  const end = args.findIndex((word, index) => {
    const before = args[index - 1] ?? '';
    const mayBeValue = before.startsWith('-') && !before.includes('=') && !RUNNER_SWITCHES.has(before);
    return !word.startsWith('-') && !word.includes('=') && !RUNNER_WORDS.has(word) && !mayBeValue;
  });
  return end === -1 ? args.length : end;
}

/** The program's name, whatever folder, ending or version number it is called with. */
function commandBasename(command: string): string {
  // The last part of a package's name is no program.
  const name = command.startsWith('@') ? command : (command.trim().split(/[\\/]/).at(-1) ?? '');
  return name
    .toLowerCase()
    .replace(/\.(exe|com|bat|cmd)[. ]*$/, '')
    .replace(/[.-]static$/, '')
    .replace(/-?\d+(\.\d+)*$/, '');
}
