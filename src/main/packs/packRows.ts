/*
 * Writes a pack's agents, playbooks, sources, guidelines and skills into a workspace. Rows that
 * exist are left as they are, except for the lists of linked guidelines and skills on agents, so a
 * repeated call adds only what is missing. Order counts: playbooks look up their default agent,
 * sources look up their playbook, and guidelines must exist before they are linked. Nothing here
 * opens a transaction, so a caller that wants all or nothing has to wrap the calls.
 */
import { and, eq, inArray, sql } from 'drizzle-orm';
import { toAgentToolWhitelist } from '#main/connections/index.ts';
import {
  agents,
  getDb,
  knowledgeDocs,
  playbooks,
  playbookSources,
  skills,
  timestamp,
} from '#main/db/index.ts';
import { addKnowledgeDoc } from '#main/knowledge/index.ts';
import { ServiceError } from '#main/lib/index.ts';
import { createSkillRow } from '#main/runtime/index.ts';
import { randomAvatar } from '#main/tools/index.ts';
import { generateId } from '#shared/ids.ts';
import { KNOWLEDGE_FOLDERS } from '#shared/knowledge/index.ts';
import type { SolutionPack, SolutionPlaybook } from '#shared/packs/solutionPack.ts';
import type { OutputDestination } from '#shared/schemas/sessionRequirements.ts';
import { inOwnersMorning } from './ownersMorning.ts';

// Each function adds what a workspace lacks of a pack, matched by name, and answers the ids of what it added.

/** By name. Of several with one name the preferred one counts, else the newest. */
export function idsByName(
  table: typeof agents | typeof playbooks | typeof skills,
  workspaceId: string,
  preferredIds: readonly string[] = [],
): Map<string, string> {
  // Sorted by rowid so that the newest row comes last. A Map built from pairs keeps the last value
  // for a key, and the order therefore decides which of several rows with one name wins.
  const rows = getDb()
    .select({ id: table.id, name: table.name })
    .from(table)
    .where(eq(table.workspaceId, workspaceId))
    .orderBy(sql`rowid`)
    .all();
  const preferred = rows.filter(({ id }) => preferredIds.includes(id));
  // Preferred rows are appended to overwrite the others. With rows 1, 2 and 3 all named "Scout"
  // and row 2 preferred, the pairs run 1, 2, 3, 2 and "Scout" maps to 2.
  return new Map([...rows, ...preferred].map(({ name, id }) => [name, id]));
}

/** By the name of their template. One of the pack's own that the owner has renamed is known by its seed. */
export function playbookIdsOf(
  pack: SolutionPack,
  workspaceId: string,
  ownIds: readonly string[],
): Map<string, string> {
  // The map holds the names of all playbooks in the workspace, the owner's included, and not only
  // those of the pack's templates.
  const ids = idsByName(playbooks, workspaceId, ownIds);
  const own = getDb()
    .select({ id: playbooks.id, seed: playbooks.semanticPlanSnapshotJson })
    .from(playbooks)
    .where(and(eq(playbooks.workspaceId, workspaceId), inArray(playbooks.id, ownIds)))
    .all();
  for (const { name, semanticPlan } of pack.playbooks) {
    // The title in the stored seed is compared, since renaming the row leaves the seed alone. The
    // name is tried first: the seed is used only if no playbook bears the template's name. A
    // template without a semantic plan can be found by name alone.
    const renamed = semanticPlan && own.find(({ seed }) => seed?.title === semanticPlan.title);
    if (renamed && !ids.has(name)) ids.set(name, renamed.id);
  }
  return ids;
}

/**
 * An agent that already bears the name is taken over as it stands, even if the owner made it; its
 * id is then not in the answer.
 */
export function ensurePackAgents(pack: SolutionPack, workspaceId: string): string[] {
  const known = idsByName(agents, workspaceId);
  return pack.agents.flatMap(({ tools, ...agent }) => {
    if (known.has(agent.name)) return [];
    const id = generateId();
    const derived = { tools: toAgentToolWhitelist(tools), avatar: randomAvatar(), createdAt: timestamp() };
    getDb()
      .insert(agents)
      .values({ ...agent, ...derived, id, workspaceId })
      .run();
    // Recorded at once, so that a second agent of the same name in the pack is not inserted again.
    known.set(agent.name, id);
    return [id];
  });
}

/** A run may save its document only when its playbook says that the result goes to Documents. */
export const outputDestinationOf = ({ requirements }: SolutionPlaybook): OutputDestination | null =>
  requirements?.output.destination.kind === 'workspace' ? { kind: 'workspace_folder' } : null;

/** With their seeds but without plans, which need the pack's connections to be up. */
export function ensurePackPlaybooks(
  pack: SolutionPack,
  workspaceId: string,
  ownAgentIds: readonly string[],
  ownPlaybookIds: readonly string[],
): string[] {
  // Looked up through the seed as well as the name, so that a playbook which the owner has renamed
  // is not created a second time.
  const known = playbookIdsOf(pack, workspaceId, ownPlaybookIds);
  const agentIds = idsByName(agents, workspaceId, ownAgentIds);
  return pack.playbooks.flatMap((template) => {
    // `isLanding` is taken out only to keep it from `columns`, which is spread into the row. The
    // other names taken out here are turned into row values below.
    const { defaultAgentIndex = 0, isLanding: _, semanticPlan, requirements, trigger, ...columns } = template;
    if (known.has(template.name)) return [];
    // An index outside the list falls back to the first agent: in a pack with 2 agents, index 4
    // gives agent 0.
    const agent = pack.agents[defaultAgentIndex] ?? pack.agents[0];
    const defaultAgentId = agent && agentIds.get(agent.name);
    // Happens when the pack has no agents or when they have not been written yet. The error ends
    // the whole call; inside the installer's transaction it also undoes the rows written before
    // it.
    if (!defaultAgentId) {
      const message = `Pack ${pack.id} playbook "${template.name}" has no resolvable agent`;
      throw new ServiceError('INTERNAL_SERVER_ERROR', message);
    }
    const id = generateId();
    const now = timestamp();
    // Plan and requirements are stored as a pair. If the template lacks one of them, neither is
    // written, and the output destination is left out too.
    const seed = semanticPlan &&
      requirements && {
        semanticPlanSnapshotJson: semanticPlan,
        requirementsSnapshotJson: requirements,
        outputDestination: outputDestinationOf(template),
      };
    getDb()
      .insert(playbooks)
      .values({
        ...columns,
        ...seed,
        ...(trigger && { trigger: inOwnersMorning(trigger) }),
        id,
        workspaceId,
        defaultAgentId,
        createdAt: now,
        lastModified: now,
      })
      .run();
    known.set(template.name, id);
    return [id];
  });
}

/**
 * Call it after the playbooks exist. `playbookIndices` point into the pack's own list, and an
 * index without a template or without a playbook in the workspace is passed over silently.
 */
export function ensurePlaybookSources(
  pack: SolutionPack,
  workspaceId: string,
  ownPlaybookIds: readonly string[],
): string[] {
  const playbookIds = playbookIdsOf(pack, workspaceId, ownPlaybookIds);
  return pack.playbookSources.flatMap(({ mcpId, sourceTypeId, label, playbookIndices }) =>
    playbookIndices.flatMap((index) => {
      const template = pack.playbooks[index];
      const playbookId = template && playbookIds.get(template.name);
      // A source counts as present when playbook, `mcpId` and `sourceTypeId` agree. The label is
      // not compared, so a changed label adds no second row. The query runs for each index and
      // thus also sees rows inserted earlier in this loop.
      if (!playbookId || sourceIds([playbookId], mcpId, [sourceTypeId]).length > 0) return [];
      const id = generateId();
      const now = timestamp();
      getDb()
        .insert(playbookSources)
        .values({ id, playbookId, workspaceId, mcpId, sourceTypeId, label, createdAt: now, updatedAt: now })
        .run();
      return [id];
    }),
  );
}

/**
 * Finds sources with any of the given types on any of the given playbooks, but for one `mcpId`
 * only.
 */
export const sourceIds = (playbookIds: string[], mcpId: string, sourceTypeIds: readonly string[]): string[] =>
  getDb()
    .select({ id: playbookSources.id })
    .from(playbookSources)
    .where(
      and(
        inArray(playbookSources.playbookId, playbookIds),
        eq(playbookSources.mcpId, mcpId),
        inArray(playbookSources.sourceTypeId, sourceTypeIds),
      ),
    )
    .all()
    .map(({ id }) => id);

/**
 * Title and folder must both match, so a document of the same title in another folder is no
 * guideline. If several guidelines share a title, all of them are returned.
 */
function guidelinesOf(pack: SolutionPack, workspaceId: string): { id: string; title: string }[] {
  const { id, title, folder } = knowledgeDocs;
  const titles = pack.guidelines.map(({ name }) => name);
  const isGuideline = and(eq(folder, KNOWLEDGE_FOLDERS.guidelines), inArray(title, titles));
  return getDb()
    .select({ id, title })
    .from(knowledgeDocs)
    .where(and(eq(knowledgeDocs.workspaceId, workspaceId), isGuideline))
    .all();
}

/**
 * Known titles are skipped without comparing their content, which keeps an owner's edits to a
 * rule.
 */
export function ensurePackGuidelines(pack: SolutionPack, workspaceId: string): string[] {
  const known = new Set(guidelinesOf(pack, workspaceId).map(({ title }) => title));
  const place = {
    workspaceId,
    folder: KNOWLEDGE_FOLDERS.guidelines,
    activationMode: 'when_relevant',
  } as const;
  return pack.guidelines
    .filter(({ name }) => !known.has(name))
    .map(({ name, rule }) => addKnowledgeDoc({ ...place, title: name, content: rule }).id);
}

/** Answers how many agents got a link. Whether a guideline applies to all others as well is the owner's choice. */
export function scopePackGuidelinesToAgents(pack: SolutionPack, workspaceId: string): number {
  // Read again from the database instead of taking the ids just created, so that guidelines which
  // were there before get linked too.
  const ids = guidelinesOf(pack, workspaceId).map(({ id }) => id);
  return linkToAgents(pack, workspaceId, 'linkedGuidelines', ids);
}

export function ensurePackSkills(pack: SolutionPack, workspaceId: string): string[] {
  // Skills are reached through the agents they are linked to, so a pack without agents adds none.
  if (pack.agents.length === 0) return [];
  const known = idsByName(skills, workspaceId);
  const createdIds: string[] = [];
  const ids = pack.skills.map((skill) => {
    const id = known.get(skill.name) ?? createSkillRow({ ...skill, workspaceId }).id;
    // `ids` holds old and new skills, since all of them get linked; `createdIds` holds only the
    // new ones for the answer.
    if (!known.has(skill.name)) createdIds.push(id);
    return id;
  });
  linkToAgents(pack, workspaceId, 'linkedSkills', ids);
  return createdIds;
}

/**
 * Agents are matched by name, so one that the owner made under the same name gets the links as
 * well. Links are only added, never taken away. With `ids` [b, c], an agent linked to [a, b] ends
 * with [a, b, c], while one that has both b and c is not written. Empty `ids` change nothing and
 * give 0.
 */
function linkToAgents(
  pack: SolutionPack,
  workspaceId: string,
  list: 'linkedGuidelines' | 'linkedSkills',
  ids: readonly string[],
): number {
  const names = pack.agents.map(({ name }) => name);
  const lacking = getDb()
    .select({ id: agents.id, linked: agents[list] })
    .from(agents)
    .where(and(eq(agents.workspaceId, workspaceId), inArray(agents.name, names)))
    .all()
    .filter(({ linked }) => ids.some((id) => !linked.includes(id)));
  for (const { id, linked } of lacking) {
    getDb()
      .update(agents)
      .set({ [list]: [...new Set([...linked, ...ids])] })
      .where(eq(agents.id, id))
      .run();
  }
  return lacking.length;
}
