import { spawn } from 'node:child_process';
import path from 'node:path';
import { diskTroubleSentence } from './diskTrouble.js';
import { networkSettings } from './networkSettings.js';
import { exitCode, inProject, withOnPath } from './project.js';
import { SetupError } from './setupError.js';

/** npm has failed. `code` is its own name for the reason, or the system's. */
export class NpmError extends SetupError {
  constructor(complaint, code, folder) {
    super(`${complaint.trimEnd()}\n${remedy(code, folder)}`);
    this.code = code;
  }
}

const SIGNALS = ['SIGINT', 'SIGTERM', 'SIGHUP'];

const CHECK_MS = 1_000;

/** Runs npm on the Node given, until it is done or `check`, called now and then, throws. */
export async function npm(args, folder, node = process.execPath, check = () => {}) {
  const ownNpm = process.env.npm_execpath ?? '';
  const isWindows = process.platform === 'win32';
  const options = {
    cwd: folder,
    env: withOnPath([path.dirname(node)], networkSettings()),
    stdio: ['ignore', 'ignore', 'pipe'],
    // Out of reach of the terminal's Ctrl+C, after which npm would go on for minutes to undo its work.
    detached: !isWindows,
    windowsHide: true,
  };
  // On Windows npm is a script, which takes a shell, and a folder there often has a space in its name.
  const startNpm = () =>
    isWindows
      ? spawn(['npm', ...args.map((arg) => `"${arg}"`)].join(' '), { ...options, shell: true })
      : spawn('npm', args, options);
  const child = path.basename(ownNpm).startsWith('npm-cli')
    ? spawn(node, ['--require', inProject('scripts/endWithParent.cjs'), ownNpm, ...args], {
        ...options,
        stdio: [...options.stdio, 'ipc'],
      })
    : startNpm();

  let reason;
  const stop = (why) => {
    if (reason) return;
    reason = why instanceof Error ? why : new SetupError('Stopped. The next start sets Tavrin up from here.');
    // What it leaves half done is deleted by the next set-up.
    if (isWindows) child.kill();
    else if (child.pid) process.kill(-child.pid, 'SIGKILL');
  };
  for (const signal of SIGNALS) process.on(signal, stop);
  const checking = setInterval(() => {
    try {
      check();
    } catch (error) {
      stop(error);
    }
  }, CHECK_MS);
  let complaint = '';
  child.stderr.on('data', (chunk) => (complaint += chunk));
  try {
    const result = await exitCode(child).catch((error) => error);
    if (reason) throw reason;
    if (result === 0) return;
    const [, code = result.code] = /\bcode (E?[A-Z][A-Z_\d]+)\b/.exec(complaint) ?? [];
    throw new NpmError(complaint || String(result), code, folder);
  } finally {
    clearInterval(checking);
    for (const signal of SIGNALS) process.off(signal, stop);
  }
}

const UNREACHED = /^(E(AI_AGAIN|CONN|HOST|NET|NOTFOUND|TIMEDOUT|SOCKET|PIPE)|ERR_SOCKET|FETCH_ERROR)/;
const HELD = /^(EBUSY|ENOTEMPTY|ETXTBSY)$/;
const UNTRUSTED = /CERT|SIGNATURE|ISSUER/;

function remedy(code = '', folder = '') {
  if (UNREACHED.test(code)) {
    const also = networkSettings().HTTPS_PROXY
      ? 'and the proxy that HTTPS_PROXY names, and start again.'
      : 'and start again. In a company, HTTPS_PROXY may have to name its proxy.';
    return `The packages could not be fetched. Check the connection to the internet ${also}`;
  }
  if (code === 'E407')
    return "This network's proxy asks for a name and a password. Set HTTPS_PROXY to http://name:password@host:port and start again.";
  if (UNTRUSTED.test(code))
    return 'A proxy or virus scanner here signs what comes from the internet. Set NODE_EXTRA_CA_CERTS to the file with its certificate and start again.';
  // Windows says so of a file that a virus scanner or a synchronised folder holds open.
  if (HELD.test(code) || (process.platform === 'win32' && code === 'EPERM'))
    return `Another program holds files in ${folder}. Close editors and whatever synchronises this folder, and start again.`;
  return (
    diskTroubleSentence({ code, path: folder }) ??
    'The packages could not be installed; what went wrong stands above.'
  );
}
