import { DEFAULT_WORKSPACE_ID } from '#shared/workspace.ts';
import type { DatabaseConnection } from '../connection/openDatabaseConnection.ts';
import { projects } from '../tables/index.ts';
import { timestamp } from '../timestamp.ts';

export const DEFAULT_WORKSPACE_NAME = 'Default Project';

/** Every installation has this workspace; it can be renamed, but never deleted. */
export function ensureDefaultWorkspace({ db }: Pick<DatabaseConnection, 'db'>): void {
  const now = timestamp();
  db.insert(projects)
    .values({ id: DEFAULT_WORKSPACE_ID, name: DEFAULT_WORKSPACE_NAME, createdAt: now, updatedAt: now })
    .onConflictDoNothing()
    .run();
}
