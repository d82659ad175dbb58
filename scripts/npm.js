import { spawn } from 'node:child_process';
import path from 'node:path';
import { exitCode, networkSettings, withOnPath } from './project.js';
import { diskTroubleSentence, SetupError } from './setupError.js';

/** npm has failed. `code` is its own name for the reason, or the system's. */
export class NpmError extends SetupError {
  constructor(complaint, code, folder) {
    super(`${complaint.trimEnd()}\n${remedy(code, folder)}`);
    this.code = code;
  }
}

const SIGNALS = ['SIGINT', 'SIGTERM', 'SIGHUP'];

/** Runs npm on the Node given. */
export async function npm(args, folder, node = process.execPath) {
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
    ? spawn(node, [ownNpm, ...args], options)
    : startNpm();

  let isStopped = false;
  const stop = () => {
    isStopped = true;
    // What it leaves half done is deleted by the next set-up.
    if (isWindows) child.kill();
    else if (child.pid) process.kill(-child.pid, 'SIGKILL');
  };
  for (const signal of SIGNALS) process.on(signal, stop);
  let complaint = '';
  child.stderr.on('data', (chunk) => (complaint += chunk));
  try {
    const result = await exitCode(child).catch((error) => error);
    if (isStopped) throw new SetupError('Stopped. The next start sets Tavrin up from here.');
    if (result === 0) return;
    const [, code = result.code] = /\bcode (E?[A-Z][A-Z_\d]+)\b/.exec(complaint) ?? [];
    throw new NpmError(complaint || String(result), code, folder);
  } finally {
    for (const signal of SIGNALS) process.off(signal, stop);
  }
}

const UNREACHED = /^(E(AI_AGAIN|CONN|HOST|NET|NOTFOUND|TIMEDOUT|SOCKET|PIPE)|ERR_SOCKET|FETCH_ERROR)/;
const UNTRUSTED = /CERT|SIGNATURE|ISSUER/;

function remedy(code = '', folder = '') {
  if (UNREACHED.test(code))
    return 'The packages could not be fetched. Check the connection to the internet and start again.';
  if (UNTRUSTED.test(code))
    return 'A proxy or virus scanner here signs what comes from the internet. Set NODE_EXTRA_CA_CERTS to the file with its certificate and start again.';
  return (
    diskTroubleSentence({ code, path: folder }) ??
    'The packages could not be installed; what went wrong stands above.'
  );
}
