/*
 * Builds the payload of a plugin from database rows. Rows that others can refer to get their slugs
 * first; then each kind is checked against its schema by fileOf and the ids inside are replaced by
 * slugs, and last the prerequisites are derived from the finished items. The slug maps have to be
 * complete before the first item is built, since items refer to each other across kinds. Texts
 * pass through serializeSharedDoc, and what it takes out is listed in leftOut. One row that does
 * not fit its schema ends the whole assembly.
 */
import type { z } from 'zod';
import { listConnections, readConnectionConfig } from '#main/connections/index.ts';
import type {
  agents,
  connections,
  customTools,
  hooks,
  playbooks,
  playbookSources,
  skills,
  todos,
} from '#main/db/index.ts';
import { getKnowledgeDoc } from '#main/knowledge/index.ts';
import { ServiceError } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import { countOf } from '#shared/countOf.ts';
import { serializeSharedDoc } from '../cleanDocument.ts';
import {
  AgentFileSchema,
  ConnectionFileSchema,
  CustomToolFileSchema,
  HookFileSchema,
  KnowledgeDocFrontmatterSchema,
  type PackageItems,
  PlaybookFileSchema,
  PlaybookSourceFileSchema,
  type PluginPayload,
  SkillFrontmatterSchema,
  TodoFileSchema,
} from '../format/items.ts';
import { inSlices } from '../inSlices.ts';
import {
  remapAgent,
  remapHook,
  remapKeys,
  remapPlaybook,
  remapResources,
  remapTodo,
  slugsOf,
} from '../references.ts';
import { derivePrerequisites } from './prerequisites.ts';

const log = createLogger('sharing');

/**
 * One thing that does not travel, or not whole. The assembly below adds the kinds 'images' and
 * 'files', under the title of the document or the name of the skill that held them.
 */
export interface LeftOut {
  kind: 'seeded_doc' | 'custom_tool' | 'images' | 'files' | 'connection';
  name: string;
  reason: string;
}

/** Its connections still hold their keys, for the scan: only `prepareShare` may be given it. */
export interface AssembledPayload {
  payload: PluginPayload;
  leftOut: LeftOut[];
  /** From each agent's slug to the id that it has here. */
  agentKeys: Record<string, string>;
}

interface Rows {
  agents: (typeof agents.$inferSelect)[];
  /** Their texts are read one at a time. */
  knowledgeDocs: { id: string; title: string }[];
  skills: (typeof skills.$inferSelect)[];
  customTools: (typeof customTools.$inferSelect)[];
  playbooks: (typeof playbooks.$inferSelect)[];
  playbookSources: (typeof playbookSources.$inferSelect)[];
  hooks: (typeof hooks.$inferSelect)[];
  todos: (typeof todos.$inferSelect)[];
  connections: (typeof connections.$inferSelect)[];
}

const nameOf = ({ name }: { name: string }) => name;

/** Turns rows into the items of a package, which name each other by slugs. */
export async function assemblePluginPayload(
  rows: Rows,
  { strictRefs, dropUnmappedCustom }: { strictRefs: boolean; dropUnmappedCustom: boolean },
): Promise<AssembledPayload> {
  // Also those that stay behind get a slug: by it the receiver's connection of the same name is found.
  const allConnections = listConnections();
  const skillSlugs = slugsOf(rows.skills, nameOf);
  // Each map leads from the id of a row to its slug. A document names agents in appliesTo and a
  // source names its playbook, so a map made later would leave such references unresolved.
  const maps = {
    agents: slugsOf(rows.agents, nameOf),
    skills: skillSlugs,
    // A skill's resources are skills and documents in one list, so the two share no slug.
    docs: slugsOf(
      [...rows.skills, ...rows.knowledgeDocs.map(({ id, title }) => ({ id, name: title }))],
      nameOf,
    ),
    custom: slugsOf(rows.customTools, nameOf),
    playbooks: slugsOf(rows.playbooks, nameOf),
    todos: slugsOf(rows.todos, ({ title }) => title),
    conn: slugsOf(allConnections, nameOf),
    dropUnmappedCustom,
  };
  const leftOut: LeftOut[] = [];

  // Cleans the text of a document or skill and notes what was lost. A text with three local images
  // adds one entry with the count in its reason, not three; a count of 0 adds nothing.
  function bodyOf(row: Parameters<typeof serializeSharedDoc>[0]): string {
    const { doc, omittedImages, omittedFiles } = serializeSharedDoc(row);
    const omit = (kind: 'images' | 'files', count: number, noun: string) =>
      count > 0 &&
      leftOut.push({ kind, name: row.title, reason: `${countOf(count, noun)} stored on this computer` });
    omit('images', omittedImages, 'image');
    omit('files', omittedFiles, 'file');
    return doc.content;
  }

  const knowledgeDocs = await inSlices(rows.knowledgeDocs, ({ id }) => {
    const doc = getKnowledgeDoc(id);
    // A document that can no longer be read is skipped: the empty list disappears in the flat()
    // below.
    if (!doc) return [];
    // Without strictRefs an agent outside the package keeps its id. If a1 has the slug "writer"
    // and a9 has none, ["a1", "a9"] becomes ["writer", "a9"].
    const appliesTo = strictRefs
      ? remapKeys(doc.appliesTo, maps.agents)
      : doc.appliesTo.map((agentId) => maps.agents.get(agentId) ?? agentId);
    // The slug and appliesTo stand after the spread, so they replace whatever the document itself
    // has under these names.
    const frontmatter = fileOf(KnowledgeDocFrontmatterSchema, doc.title, {
      ...doc,
      slug: maps.docs.get(id),
      appliesTo,
    });
    return [{ frontmatter, body: bodyOf(doc) }];
  });

  const items: PackageItems = {
    agents: rows.agents.map((row) =>
      remapAgent(fileOf(AgentFileSchema, row.name, { ...row, slug: maps.agents.get(row.id) }), maps),
    ),
    knowledgeDocs: knowledgeDocs.flat(),
    skills: await inSlices(rows.skills, (row) => ({
      frontmatter: fileOf(SkillFrontmatterSchema, row.name, {
        ...row,
        slug: maps.skills.get(row.id),
        linkedResources: remapResources(row.linkedResources, maps),
      }),
      body: bodyOf({ title: row.name, content: row.instructions, contentFormat: row.instructionsFormat }),
    })),
    customTools: rows.customTools.map((row) =>
      fileOf(CustomToolFileSchema, row.name, { ...row, slug: maps.custom.get(row.id) }),
    ),
    playbooks: await inSlices(rows.playbooks, (row) =>
      remapPlaybook(fileOf(PlaybookFileSchema, row.name, { ...row, slug: maps.playbooks.get(row.id) }), maps),
    ),
    playbookSources: rows.playbookSources
      .filter(({ playbookId }) => maps.playbooks.has(playbookId))
      .map((row) =>
        fileOf(PlaybookSourceFileSchema, row.label, {
          ...row,
          playbookSlug: maps.playbooks.get(row.playbookId),
        }),
      ),
    hooks: rows.hooks.flatMap(({ action, playbookId, ...row }) => {
      // A stored action wins. A hook with just a playbookId, say p1, is written as { type:
      // 'run_playbook', playbookId: 'p1' }, so the remapping has one form to deal with. With
      // neither, the schema is given null.
      const work = action ?? (playbookId ? { type: 'run_playbook', playbookId } : null);
      // When remapHook gives nothing back, the empty list removes the hook from the package.
      return remapHook(fileOf(HookFileSchema, row.name, { ...row, action: work }), maps) ?? [];
    }),
    todos: await inSlices(rows.todos, (row) => {
      // Both columns hold JSON as text. The parsed values are spread after the row to replace it;
      // text that is not JSON throws and stops the assembly.
      const parsed = {
        tags: JSON.parse(row.tags) as unknown,
        playbookInputs: JSON.parse(row.playbookInputs) as unknown,
      };
      return remapTodo(
        fileOf(TodoFileSchema, row.title, { ...row, ...parsed, slug: maps.todos.get(row.id) }),
        maps,
      );
    }),
    connections: rows.connections
      .filter(({ id }) => maps.conn.has(id))
      .map((row) =>
        fileOf(ConnectionFileSchema, row.name, {
          ...row,
          slug: maps.conn.get(row.id),
          config: settingsOf(row),
        }),
      ),
  };
  // Covers the connections that stay behind too, so that the type of one which the items merely
  // name can still be told.
  const named = allConnections.map(({ id, type }) => ({ slug: maps.conn.get(id) ?? id, type }));
  // The agent map is turned round here, from slug to id. Two agents with the same slug would leave
  // one entry, so this relies on slugsOf giving each its own.
  return {
    payload: { ...items, prerequisites: derivePrerequisites(items, named) },
    leftOut,
    agentKeys: Object.fromEntries(maps.agents.entries().map(([id, slug]) => [slug, id])),
  };
}

/** Checked as the receiver will check it, so that no plugin is written that cannot be installed. */
function fileOf<Item>(schema: z.ZodType<Item>, name: string, row: object): Item {
  // What is returned is the schema's output and not the row itself, so any default or stripping in
  // the schema takes effect here.
  const { data, error } = schema.safeParse(row);
  if (!error) return data;
  // The owner is told only the first problem, as a path: ["steps", 0, "name"] reads
  // "steps.0.name". The cause keeps them all.
  const field = error.issues[0]?.path.join('.');
  const message = `“${name}” can't be shared as it is stored (${field}). Open it, save it again and try once more.`;
  throw new ServiceError('PRECONDITION_FAILED', message, { cause: error });
}

function settingsOf({ id, config }: Rows['connections'][number]) {
  try {
    // Null from the reader means that the settings stored in the row are used as they are.
    return readConnectionConfig(id) ?? config;
  } catch (err) {
    // What the vault does not give cannot leave either.
    log.warn(
      { err, connectionId: id },
      'The keys of a connection could not be read; it is scanned without them',
    );
    return config;
  }
}
