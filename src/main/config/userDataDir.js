import os from 'node:os';
import path from 'node:path';

// Plain JavaScript: the start script needs the same folder on Node versions that cannot read types.

/**
 * The folder that holds everything Tavrin keeps for this user. Creates nothing.
 * @param {Record<string, string | undefined>} env
 * @param {string} platform
 * @param {string} home
 */
export function resolveUserDataDir(env = process.env, platform = process.platform, home = os.homedir()) {
  if (env.TAVRIN_USER_DATA) return path.resolve(env.TAVRIN_USER_DATA);
  if (platform === 'darwin') return path.join(home, 'Library', 'Application Support', 'Tavrin');
  if (platform === 'win32') return path.join(env.APPDATA || path.join(home, 'AppData', 'Roaming'), 'Tavrin');
  // A relative value is to be ignored, by the convention that defines the variable.
  const base = env.XDG_DATA_HOME;
  return path.join(base && path.isAbsolute(base) ? base : path.join(home, '.local', 'share'), 'Tavrin');
}
