import { homedir } from 'node:os';
import { relative, sep } from 'node:path';
import { getAppConfig } from '#main/config/index.ts';
import { liesIn, pathsIn, placesOf, realPathOf } from '#main/lib/index.ts';
import type { ConnectionConfig } from '#shared/schemas/connectionConfig.ts';
import { textsIn } from '#shared/textsIn.ts';
import { getIntegrationId } from '../catalog/integrationCatalog.ts';
import { LOCAL_FILES, openFoldersOf } from './openFolders.ts';

/** Where programs keep their profiles, sign-ins and keys on systems that do not hide such folders by a dot. */
const PROGRAM_FOLDERS = new Set(['library', 'appdata', 'snap']);
/** Drives on the internet, which show as folders of the owner's. */
const CLOUD_FOLDERS = /^library[\\/](?:cloudstorage|mobile documents)[\\/]/i;
/** Files that hold nothing but keys or passwords, wherever they lie. */
const KEY_FILE = /\.(?:pem|ppk|p12|pfx|jks|kdbx?|keychain(?:-db)?)$|[\\/](?:id_[a-z\d]+|\.env[^\\/]*)$/i;

/** Tavrin's own folder, and what lies hidden in the owner's: keys, sign-ins, the profiles of browsers. */
function isPrivate(path: string): boolean {
  const { userDataDir } = getAppConfig();
  const home = homedir();
  const homes = [home, realPathOf(home) ?? home];
  return (
    [userDataDir, realPathOf(userDataDir) ?? userDataDir].some((folder) => liesIn(folder, path)) ||
    KEY_FILE.test(path) ||
    homes.some((folder) => {
      const way = relative(folder, path);
      const [first = ''] = way.split(sep);
      if (!liesIn(folder, path) || CLOUD_FOLDERS.test(way)) return false;
      return first.startsWith('.') || PROGRAM_FOLDERS.has(first.toLowerCase());
    })
  );
}

/** Whether moving what lies there would take Tavrin's own folder along. */
const holdsTavrin = (path: string): boolean => liesIn(path, getAppConfig().userDataDir);

/** Whether a call points a program on this computer at such a place, through links and `..` too. */
export function reachesPrivatePlace(
  connectionId: string,
  config: ConnectionConfig,
  input: Record<string, unknown>,
): boolean {
  if (config.transport === 'stdio') {
    return textsIn(input).some((text) =>
      pathsIn(text).some((path) => /[\\/]|^\.\w/.test(path) && placesOf(path).some(isPrivate)),
    );
  }
  if (getIntegrationId(config) !== LOCAL_FILES) return false;
  // What is written into a file may well speak of such places.
  const { path, paths, source, destination } = input;
  const folders = openFoldersOf(connectionId);
  const leadsTo = (texts: unknown, isClosed: (place: string) => boolean) =>
    textsIn(texts).some((text) =>
      [homedir(), ...folders].some((from) => placesOf(text, from).some(isClosed)),
    );
  return leadsTo([path, paths, source, destination], isPrivate) || leadsTo(source, holdsTavrin);
}
