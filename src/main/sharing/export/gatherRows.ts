/** Which rows go into a package: those of one item's closure, or a workspace's whole setup. */
import { and, eq, inArray, isNull, sql } from 'drizzle-orm';
import {
  agents,
  connections,
  customTools,
  getDb,
  hooks,
  knowledgeDocs,
  playbooks,
  playbookSources,
  skills,
  todos,
} from '#main/db/index.ts';
import { isSystemAgentId } from '#shared/schemas/systemAgents.ts';
import {
  PRODUCT_MAP_DOC_ID,
  USER_PROFILE_DOC_ID,
  WORKSPACE_CHARTER_DOC_ID,
} from '#shared/seededDocuments.ts';
import { collectCustomToolIds } from '../references.ts';
import { type AssembledPayload, assemblePluginPayload, type LeftOut } from './assemblePayload.ts';
import { computeEntityClosure, type Seed } from './closure.ts';

const SEEDED_DOC_IDS = [WORKSPACE_CHARTER_DOC_ID, PRODUCT_MAP_DOC_ID, USER_PROFILE_DOC_ID];
/**
 * Matches a seeded id itself or that id followed by a colon and a suffix. The colon matters: an id
 * that merely starts with the same letters is not seeded.
 */
const isSeeded = ({ id }: { id: string }) =>
  SEEDED_DOC_IDS.some((seeded) => id === seeded || id.startsWith(`${seeded}:`));

/**
 * SQLite's built-in row number, which grows with each insert into an ordinary table. It is
 * unqualified, so the same fragment serves any query on one table.
 */
const asCreated = sql`rowid`;
/**
 * Picks only id and title, so no document's text is loaded here. It is a function because each
 * caller puts its own condition on a fresh query.
 */
const docHeads = () =>
  getDb().select({ id: knowledgeDocs.id, title: knowledgeDocs.title }).from(knowledgeDocs);

/**
 * Gathers the rows of one item's closure. Docs and tools are read ahead of the rest because the
 * list of what is left out needs their names.
 */
export async function buildEntityPayload(
  seed: Seed,
  { excludeCustomTools = false }: { excludeCustomTools?: boolean | undefined } = {},
): Promise<AssembledPayload & { seedName: string }> {
  const db = getDb();
  // Throws for a missing or forbidden seed, before any other row is read.
  const closure = computeEntityClosure(seed);
  const docs = docHeads()
    .where(inArray(knowledgeDocs.id, [...closure.knowledgeDocIds]))
    .all();
  const tools = db
    .select()
    .from(customTools)
    .where(inArray(customTools.id, [...closure.customToolIds]))
    .all();
  // Seeded docs are listed whenever the closure reaches them, custom tools only when the caller
  // excludes them.
  const leftOut = [
    ...docs.filter(isSeeded).map(({ title }): LeftOut => ({
      kind: 'seeded_doc',
      name: title,
      reason: "Tavrin's own doc; teammates have it already",
    })),
    ...(excludeCustomTools ? tools : []).map(({ name }): LeftOut => ({
      kind: 'custom_tool',
      name,
      reason: "custom tools aren't shared",
    })),
  ];
  // Hooks and to-dos stay empty, for the closure does not collect them. When custom tools are
  // excluded, agents and playbooks may still name them although their rows are not passed;
  // dropUnmappedCustom is therefore tied to the same flag.
  const assembled = await assemblePluginPayload(
    {
      agents: db
        .select()
        .from(agents)
        .where(inArray(agents.id, [...closure.agentIds]))
        .all(),
      knowledgeDocs: docs.filter((doc) => !isSeeded(doc)),
      skills: db
        .select()
        .from(skills)
        .where(inArray(skills.id, [...closure.skillIds]))
        .all(),
      customTools: excludeCustomTools ? [] : tools,
      playbooks: db
        .select()
        .from(playbooks)
        .where(inArray(playbooks.id, [...closure.playbookIds]))
        .all(),
      playbookSources: db
        .select()
        .from(playbookSources)
        .where(inArray(playbookSources.id, [...closure.playbookSourceIds]))
        .all(),
      hooks: [],
      todos: [],
      connections: db
        .select()
        .from(connections)
        .where(inArray(connections.id, [...closure.connectionIds]))
        .all(),
    },
    { strictRefs: true, dropUnmappedCustom: excludeCustomTools },
  );
  // Both lists are joined, so the caller sees what was held back here as well as what the
  // assembler left out.
  return { ...assembled, leftOut: [...leftOut, ...assembled.leftOut], seedName: closure.seedName };
}

/**
 * Gathers by workspace instead of by following references. The rows are read synchronously, before
 * the promise exists, so a failing query throws straight away instead of rejecting.
 */
export function buildWorkspacePayload(workspaceId: string): Promise<AssembledPayload> {
  const db = getDb();
  const ownAgents = db
    .select()
    .from(agents)
    .where(eq(agents.workspaceId, workspaceId))
    .orderBy(asCreated)
    .all()
    .filter(({ id }) => !isSystemAgentId(id));
  // A room's own playbooks work only inside it, and come with the room.
  const ownPlaybooks = db
    .select()
    .from(playbooks)
    .where(and(eq(playbooks.workspaceId, workspaceId), isNull(playbooks.programId)))
    .orderBy(asCreated)
    .all();
  // Collects the custom tools that the chosen agents and playbooks name. One that is named only by
  // a system agent, or only by a playbook with a programId, stays out of the package.
  const toolIds = new Set<string>();
  for (const { tools } of ownAgents) collectCustomToolIds(tools, null, toolIds);
  for (const { requiredTools, forbiddenTools, steps } of ownPlaybooks) {
    collectCustomToolIds([...requiredTools, ...(forbiddenTools ?? [])], steps, toolIds);
  }
  // Seeded docs are dropped without a note in this case. Of the hooks only those with source
  // "manual" go along. References are not strict, unlike in the export of one item.
  return assemblePluginPayload(
    {
      agents: ownAgents,
      knowledgeDocs: docHeads()
        .where(eq(knowledgeDocs.workspaceId, workspaceId))
        .all()
        .filter((doc) => !isSeeded(doc)),
      skills: db.select().from(skills).where(eq(skills.workspaceId, workspaceId)).all(),
      customTools: db
        .select()
        .from(customTools)
        .where(and(eq(customTools.workspaceId, workspaceId), inArray(customTools.id, [...toolIds])))
        .all(),
      playbooks: ownPlaybooks,
      playbookSources: db
        .select()
        .from(playbookSources)
        .where(eq(playbookSources.workspaceId, workspaceId))
        .all(),
      hooks: db
        .select()
        .from(hooks)
        .where(and(eq(hooks.workspaceId, workspaceId), eq(hooks.source, 'manual')))
        .all(),
      todos: db.select().from(todos).where(eq(todos.workspaceId, workspaceId)).all(),
      connections: db.select().from(connections).all(),
    },
    { strictRefs: false, dropUnmappedCustom: false },
  );
}
