/*
 * Writes a parsed package into a workspace in one transaction. Names and ids are claimed first,
 * then connections are found or created, and together they give the maps with which each step
 * rewrites the package's slugs into row ids. The steps share one bundle of options, claims, maps
 * and time, and insert only what was claimed as fresh. To-dos must come before hooks, since a
 * schedule is written back onto its to-do. Playbook triggers are synced after the rows are in, and
 * the result reports what was created.
 */
import { eq, max } from 'drizzle-orm';
import { playbookTriggers } from '#main/contracts/playbookTriggers.ts';
import { agents, customTools, getDb, playbooks, playbookSources, timestamp, todos } from '#main/db/index.ts';
import { createHook } from '#main/engine/index.ts';
import { addKnowledgeDoc } from '#main/knowledge/index.ts';
import { markOutsideText } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import { createSkillRow } from '#main/runtime/index.ts';
import { generateId } from '#shared/ids.ts';
import { serializeSharedDoc } from '../cleanDocument.ts';
import type { PluginPackage } from '../format/items.ts';
import {
  type ReferenceMaps,
  remapAgent,
  remapHook,
  remapKeys,
  remapPlaybook,
  remapResources,
  remapTodo,
} from '../references.ts';
import { claimNames, type Claims, type OnNameTaken, type PackageClaims } from './claimNames.ts';
import { installConnections } from './installConnections.ts';

const log = createLogger('sharing');

/**
 * The file import asks for 'skip' and the organization's shared items for 'rename'; both pass
 * `off` for triggers.
 */
export interface InstallOptions {
  onNameTaken: OnNameTaken;
  /** `off`: no schedule, webhook or other hook of the package fires before the owner switches it on. */
  triggers: 'off' | 'keep';
  /** The owner has seen the code of its custom tools and wants them offered to agents. */
  enableCustomTools?: boolean | undefined;
}

/**
 * Passed to each step, so that all rows carry the same time and resolve references through the
 * same maps.
 */
interface Install extends InstallOptions {
  workspaceId: string;
  claims: PackageClaims;
  maps: ReferenceMaps;
  now: string;
}

/**
 * New rows only: skipped items point at rows of the owner, which must not be treated as imported.
 */
const idsOf = ({ fresh }: Claims<unknown>) => fresh.map(({ id }) => id);

/** Turns the items of a package into ordinary rows of a workspace: all of them, or none. */
export function importPluginPackage(workspaceId: string, plugin: PluginPackage, options: InstallOptions) {
  // Ids exist before the first insert, so an agent can refer to a playbook that refers back to it.
  const claims = claimNames(workspaceId, plugin, options.onNameTaken);
  // The callback is synchronous, and an error thrown in any step undoes the rows of them all.
  const { connectionIds, newPlaybooks, counts } = getDb().transaction(() => {
    // Goes first because connections are not part of the claims, and agents and others need their
    // ids in `maps.conn`.
    const connections = installConnections(plugin);
    const maps = {
      agents: claims.agents.ids,
      docs: claims.knowledgeDocs.ids,
      skills: claims.skills.ids,
      custom: claims.customTools.ids,
      playbooks: claims.playbooks.ids,
      todos: claims.todos.ids,
      conn: connections.ids,
    };
    const install = { ...options, workspaceId, claims, maps, now: timestamp() };
    addKnowledge(install);
    addAgents(install);
    const added = addPlaybooks(install);
    addTodos(install);
    markImported(install);
    // Sources and hooks are added while this object is built, after the playbooks and to-dos that
    // they point to.
    return {
      connectionIds: connections.createdIds,
      newPlaybooks: added,
      counts: { playbookSources: addSources(install, plugin), hooks: addHooks(install) },
    };
  });

  // A trigger that cannot be set up is logged and does not undo the install; the remaining ones
  // are still tried.
  for (const { id, name, trigger } of newPlaybooks) {
    try {
      playbookTriggers.syncPlaybookTrigger(id, name, trigger, workspaceId);
    } catch (err) {
      log.warn({ err, playbookId: id }, 'trigger sync failed');
    }
  }

  // Hooks and sources are counted by what was really written, as some may be dropped on the way.
  const imported = {
    agents: claims.agents.fresh.length,
    knowledgeDocs: claims.knowledgeDocs.fresh.length,
    skills: claims.skills.fresh.length,
    customTools: claims.customTools.fresh.length,
    playbooks: newPlaybooks.length,
    ...counts,
    todos: claims.todos.fresh.length,
    connections: connectionIds.length,
  };
  // Covers the claimed kinds. A connection that was matched to an existing one is not counted
  // here.
  const skippedDuplicates = Object.values(claims).reduce((sum, { skipped }) => sum + skipped, 0);
  log.info({ imported, skippedDuplicates, ...options }, 'Imported plugin package');
  return {
    imported,
    skippedDuplicates,
    unmet: plugin.manifest.prerequisites,
    importedPlaybooks: newPlaybooks.map(({ id, name }) => ({ id, name })),
    rows: {
      agentIds: idsOf(claims.agents),
      playbookIds: idsOf(claims.playbooks),
      skillIds: idsOf(claims.skills),
      docIds: idsOf(claims.knowledgeDocs),
      connectionIds,
      customToolIds: idsOf(claims.customTools),
    },
    agentKeys: Object.fromEntries(claims.agents.fresh.map(({ item, id }) => [item.slug, id])),
  };
}

function markImported({ workspaceId, claims }: Install): void {
  const { agents, knowledgeDocs, skills, customTools, playbooks, todos } = claims;
  // The keys are the type names under which the marks are stored, which differ from the names of
  // the claims.
  const imported = { agent: agents, context_file: knowledgeDocs, skill: skills, custom_tool: customTools };
  for (const [type, claimed] of Object.entries({ ...imported, playbook: playbooks, todo: todos })) {
    markOutsideText(workspaceId, ...idsOf(claimed).map((id) => ({ type, id })));
  }
}

/** A stranger's text must point at no file of this computer. */
const cleaned = (content: string) => serializeSharedDoc({ title: '', content }).doc.content;

/** Nothing of a package is put before the owner's own agents on every task: "always" is the owner's to give. */
function addKnowledge({ workspaceId, claims, maps }: Install): void {
  const newAgentIds = new Set(idsOf(claims.agents));
  for (const { item, name, id } of claims.knowledgeDocs.fresh) {
    const { folder, sortOrder, active, activationMode: wanted } = item.frontmatter;
    const appliesTo = remapKeys(item.frontmatter.appliesTo, maps.agents);
    // The length is asked because `every` holds for an empty list. If one of two agents was
    // skipped, its slug leads to the owner's agent, whose id is not new, so the result is false.
    const staysWithPackage = appliesTo.length > 0 && appliesTo.every((agentId) => newAgentIds.has(agentId));
    // "always" survives only for a document bound entirely to agents that arrive with it.
    const allowed = wanted === 'always' && !staysWithPackage ? 'when_relevant' : wanted;
    // An inactive document becomes 'never', and below `active` is derived from the mode, so the
    // two cannot disagree: active with a wanted 'never' is stored as inactive.
    const activationMode = active ? allowed : 'never';
    const settings = { folder, sortOrder, appliesTo, activationMode, active: activationMode !== 'never' };
    addKnowledgeDoc({ ...settings, id, workspaceId, title: name, content: cleaned(item.body) });
  }
  for (const { item, name, id } of claims.skills.fresh) {
    // The slug serves references within the package and is not handed on to the row.
    const { slug: _slug, linkedResources, ...skill } = item.frontmatter;
    const resources = remapResources(linkedResources, maps);
    // The fields after the spread win over the file's own, so a skill arrives as 'when_relevant'
    // whatever it asked for.
    createSkillRow(
      {
        ...skill,
        workspaceId,
        name,
        instructions: cleaned(item.body),
        linkedResources: resources,
        activationMode: 'when_relevant',
      },
      id,
    );
  }
}

function addAgents({ workspaceId, claims, maps, now, enableCustomTools }: Install): void {
  // Without the owner's explicit consent the tools are stored but disabled.
  const status = enableCustomTools ? 'active' : 'disabled';
  for (const { item, name, id } of claims.customTools.fresh) {
    getDb()
      .insert(customTools)
      .values({ ...item, id, workspaceId, name, status, createdAt: now, lastModified: now })
      .run();
  }
  // The spread comes first here too: id, workspace and claimed name replace anything of that name
  // in the file.
  for (const { item, name, id } of claims.agents.fresh) {
    getDb()
      .insert(agents)
      .values({ ...remapAgent(item, maps), id, workspaceId, name, createdAt: now })
      .run();
  }
}

function addPlaybooks({ workspaceId, claims, maps, now, triggers }: Install) {
  return claims.playbooks.fresh.map(({ item, name, id }) => {
    // The trigger keeps its settings and loses only its switch: enabled with 'off' is stored as
    // false, with 'keep' as true. A playbook without one gets null.
    const trigger = item.trigger
      ? { ...item.trigger, enabled: item.trigger.enabled && triggers !== 'off' }
      : null;
    getDb()
      .insert(playbooks)
      .values({
        ...remapPlaybook(item, maps),
        id,
        workspaceId,
        name,
        trigger,
        createdAt: now,
        lastModified: now,
      })
      .run();
    return { id, name, trigger };
  });
}

/** A playbook that was skipped is the owner's, and gets no sources. */
function addSources({ workspaceId, claims, now }: Install, plugin: PluginPackage): number {
  const playbookIds = new Map(claims.playbooks.fresh.map(({ item, id }) => [item.slug, id]));
  // Swaps the slug for the new row's id, and drops a source whose playbook is not among the new
  // ones.
  const rows = plugin.playbookSources.flatMap(({ playbookSlug, ...source }) => {
    const playbookId = playbookIds.get(playbookSlug);
    return playbookId
      ? [{ ...source, id: generateId(), playbookId, workspaceId, createdAt: now, updatedAt: now }]
      : [];
  });
  for (const row of rows) getDb().insert(playbookSources).values(row).run();
  return rows.length;
}

/** Without the event of a new to-do, which would fire the owner's hooks on a stranger's text. */
function addTodos({ workspaceId, claims, maps, now }: Install): void {
  // The maximum is null in a workspace without to-dos and then counts as 0. After a highest order
  // of 7 the new ones get 8, 9 and so on, behind the owner's.
  const last = getDb()
    .select({ order: max(todos.sortOrder) })
    .from(todos)
    .where(eq(todos.workspaceId, workspaceId))
    .get();
  for (const [index, { item, name, id }] of claims.todos.fresh.entries()) {
    const { tags = [], playbookInputs = {}, status, ...todo } = remapTodo(item, maps);
    // Closed to-dos stay closed, with the install as their completion time. Any other status
    // starts over as pending, since no work on it is under way here.
    const isClosed = status === 'done' || status === 'cancelled';
    getDb()
      .insert(todos)
      .values({
        ...todo,
        id,
        workspaceId,
        title: name,
        status: isClosed ? status : 'pending',
        completedAt: isClosed ? now : null,
        tags: JSON.stringify(tags),
        playbookInputs: JSON.stringify(playbookInputs),
        sortOrder: (last?.order ?? 0) + index + 1,
        createdAt: now,
      })
      .run();
  }
}

function addHooks({ workspaceId, claims, maps, triggers }: Install): number {
  const newTodoIds = new Set(idsOf(claims.todos));
  // The filter does the inserting as well: it returns true for each hook created, and the length
  // is the count.
  return claims.hooks.fresh.filter(({ item, name }) => {
    // Null means that the hook cannot be carried over, so it is neither created nor counted.
    const hook = remapHook(item, maps);
    if (!hook) return false;
    const active = hook.active && triggers !== 'off';
    const { id } = createHook({ ...hook, workspaceId, name, active, playbookId: '', source: 'manual' });
    // Links a recurring to-do to its schedule, but only one that came with the package: a skipped
    // to-do is the owner's and keeps the link it has.
    if (hook.type === 'schedule' && hook.action?.type === 'run_task' && newTodoIds.has(hook.action.todoId)) {
      getDb().update(todos).set({ recurrenceHookId: id }).where(eq(todos.id, hook.action.todoId)).run();
    }
    return true;
  }).length;
}
