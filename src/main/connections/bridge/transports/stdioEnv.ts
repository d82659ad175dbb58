import { resolvedShellPath } from './shellPath.ts';

/** The application's own settings, and what started it, would change how a foreign program behaves. */
const OWN_VARIABLE = /^(TAVRIN_|npm_|NODE_|VITEST|INIT_CWD$)/i;

/** How this network is reached holds for every program. */
const OF_THE_NETWORK = /^NODE_(EXTRA_CA_CERTS|USE_ENV_PROXY|USE_SYSTEM_CA)$/;

/** Keys and tokens that are meant for this application or for other programs. */
const SECRET_VARIABLE =
  /(^|_)(TOKEN|SECRETS?|PASSW(OR)?D|PWD|API_?KEYS?|ACCESS_?KEY(_ID)?|PRIVATE_?KEY|CREDENTIALS?)(_|$)/i;

/** `PWD` and `OLDPWD` are folders, whatever they sound like. */
const HARMLESS = new Set(['PWD', 'OLDPWD']);

/**
 * npx asks its registry before it starts what it has already, and without a network waits for over two minutes
 * between its tries. With these it gives up within seconds.
 */
const PATIENCE_OF_NPX = {
  npm_config_fetch_retry_mintimeout: '500',
  npm_config_fetch_retry_maxtimeout: '1000',
};

/** The environment of a local server: this application's without its secrets, with the shell's PATH. */
export function buildStdioEnv(extra: Record<string, string | undefined> = {}): Record<string, string> {
  const env: Record<string, string> = { ...PATIENCE_OF_NPX };
  for (const [name, value] of Object.entries(process.env)) {
    if (value === undefined || (OWN_VARIABLE.test(name) && !OF_THE_NETWORK.test(name))) continue;
    if (SECRET_VARIABLE.test(name) && !HARMLESS.has(name)) continue;
    env[name] = value;
  }
  const shellPath = resolvedShellPath();
  if (shellPath) setVariable(env, 'PATH', shellPath);
  for (const [name, value] of Object.entries(extra)) {
    if (value !== undefined) setVariable(env, name, value);
  }
  return env;
}

/** Windows knows `Path` and `PATH` as one variable; a second spelling would hide the first. */
function setVariable(env: Record<string, string>, name: string, value: string): void {
  if (process.platform === 'win32') {
    for (const other of Object.keys(env)) {
      if (other !== name && other.toUpperCase() === name.toUpperCase()) delete env[other];
    }
  }
  env[name] = value;
}
