import { desc, eq, isNotNull, isNull } from 'drizzle-orm';
import { getWorkspaceDir } from '#main/config/index.ts';
import {
  getAppSetting,
  getDb,
  projects,
  setAppSetting,
  skipEpisodicMigration,
  timestamp,
} from '#main/db/index.ts';
import { generateId } from '#shared/ids.ts';
import { ServiceError } from '#main/lib/index.ts';

export type Project = typeof projects.$inferSelect;

type ProjectFields = Partial<Pick<Project, 'name' | 'description' | 'emoji' | 'color'>>;

const ACTIVE_PROJECT_KEY = 'activeProjectId';

/** Those that are not archived, the one used last first. */
export const listProjects = (): Project[] =>
  getDb().select().from(projects).where(isNull(projects.archivedAt)).orderBy(desc(projects.updatedAt)).all();

/** The one archived last first. */
export const listArchivedProjects = (): Project[] =>
  getDb()
    .select()
    .from(projects)
    .where(isNotNull(projects.archivedAt))
    .orderBy(desc(projects.archivedAt))
    .all();

export const getProject = (id: string): Project | null =>
  getDb().select().from(projects).where(eq(projects.id, id)).get() ?? null;

/** Archived ones as well: an installation can be left with nothing else. */
export function getActiveProject(): Project | null {
  const id = getAppSetting(ACTIVE_PROJECT_KEY);
  return id === null ? null : getProject(id);
}

/** Makes a workspace, with a folder of its own, and goes on in it. */
export function createProject({ name, ...fields }: ProjectFields & { name: string }): Project {
  const now = timestamp();
  const project = {
    description: null,
    emoji: null,
    color: null,
    ...fields,
    id: generateId(),
    name,
    createdAt: now,
    updatedAt: now,
    archivedAt: null,
  };
  getDb().transaction(() => {
    getDb().insert(projects).values(project).run();
    skipEpisodicMigration(project.id);
    getWorkspaceDir(project.id);
    setAppSetting(ACTIVE_PROJECT_KEY, project.id);
  });
  return project;
}

/** Changes a workspace, or brings an archived one back. Null when there is no such workspace. */
export function updateProject(id: string, fields: ProjectFields & { archivedAt?: null }): Project | null {
  getDb()
    .update(projects)
    .set({ ...fields, updatedAt: timestamp() })
    .where(eq(projects.id, id))
    .run();
  return getProject(id);
}

export function archiveProject(id: string): void {
  getDb().transaction(() => {
    const now = timestamp();
    getDb().update(projects).set({ archivedAt: now, updatedAt: now }).where(eq(projects.id, id)).run();
    leaveProject(id);
  });
}

export function setActiveProject(id: string): void {
  const project = getProject(id);
  if (!project || project.archivedAt !== null) throw new ServiceError('NOT_FOUND', 'Project not found');
  getDb().transaction(() => {
    setAppSetting(ACTIVE_PROJECT_KEY, id);
    getDb().update(projects).set({ updatedAt: timestamp() }).where(eq(projects.id, id)).run();
  });
}

/**
 * Makes the workspace used last the active one if `id` is that now. Answers which it has become; null when
 * nothing had to change or no workspace is left.
 */
export function leaveProject(id: string): string | null {
  if (getAppSetting(ACTIVE_PROJECT_KEY) !== id) return null;
  const next = listProjects()[0];
  if (!next) return null;
  setAppSetting(ACTIVE_PROJECT_KEY, next.id);
  return next.id;
}
