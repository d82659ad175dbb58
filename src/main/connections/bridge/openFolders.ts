import { liesIn, placesOf, realPathOf } from '#main/lib/index.ts';
import { findTemplate } from '../catalog/integrationCatalog.ts';
import { getConnectionCredential } from '../vault/connectionCredentials.ts';

export const LOCAL_FILES = 'filesystem';

/** The folders that the owner has opened to agents with a connection of Local Files. */
export const openFoldersOf = (connectionId: string): string[] =>
  (findTemplate(LOCAL_FILES)?.configFields ?? []).flatMap(
    ({ key }) => getConnectionCredential(connectionId, key) ?? [],
  );

/** Where a path that its server has accepted leads. */
export function fileInOpenFolder(connectionId: string, path: string): string | undefined {
  const folders = openFoldersOf(connectionId);
  const places = folders.flatMap((folder) => placesOf(path, folder).slice(-1));
  return places.find((place) => folders.some((folder) => liesIn(realPathOf(folder) ?? folder, place)));
}
