/*
 * Finds what depends on a connection by searching playbooks for the prefix of its tools and source
 * bindings for its id. One condition serves twice: for playbooks outside rooms, and as a subquery
 * that leads from a room's playbook to its job.
 */
import { and, eq, inArray, like, ne, not, or, sql } from 'drizzle-orm';
import {
  getDb,
  playbooks,
  programRoomResponsibilities as jobs,
  programSourceBindings as bindings,
} from '#main/db/index.ts';
import { localProgramDefinition } from './programs.ts';

/** By the names that the owner knows, in all workspaces. */
export interface ConnectionUses {
  workflows: string[];
  rooms: string[];
  jobs: string[];
}

/** What can no longer do its work once the connection is removed. */
export function usesOfConnection(connectionId: string): ConnectionUses {
  const db = getDb();
  const named = `mcp_${connectionId}_`;
  // `instr` compares literally, whereas each underscore of the prefix would match any character in
  // `like`. A missing plan counts as empty text.
  const needsIt = or(
    sql`instr(${playbooks.requiredTools}, ${named}) > 0`,
    sql`instr(coalesce(${playbooks.planData}, ''), ${named}) > 0`,
  );
  const workflows = db
    .select({ name: playbooks.name })
    .from(playbooks)
    // Those of rooms are known by their jobs.
    .where(and(ne(playbooks.status, 'archived'), not(like(playbooks.category, 'program-room-%')), needsIt))
    .all();
  const bound = db
    .selectDistinct({ workspaceId: bindings.workspaceId, programId: bindings.programId })
    .from(bindings)
    .where(eq(bindings.connectionId, connectionId))
    .all();
  // A program without a definition gives an empty list, which `flatMap` drops.
  const rooms = bound.flatMap(
    ({ workspaceId, programId }) => localProgramDefinition(workspaceId, programId)?.name ?? [],
  );
  // Without `.all()` this stays a subquery of the next statement.
  const needingPlaybooks = db.select({ id: playbooks.id }).from(playbooks).where(needsIt);
  const ofRooms = db
    .select({ name: jobs.title })
    .from(jobs)
    .where(inArray(jobs.playbookId, needingPlaybooks))
    .all();
  const namesOf = (rows: readonly { name: string }[]) => [...new Set(rows.map(({ name }) => name))];
  return { workflows: namesOf(workflows), rooms: [...new Set(rooms)], jobs: namesOf(ofRooms) };
}
