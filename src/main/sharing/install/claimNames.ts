/*
 * Settles the name and the id of each item in a package before a row is written. For each kind it
 * reads the names that the workspace already uses, then goes through the items in order and either
 * claims a new id or points the item's slug at an existing row. The resulting maps from slug to id
 * let the installer rewrite references between items, whichever is inserted first. It only reads
 * the database, so the inserts must follow before names can change.
 */
import { eq, sql } from 'drizzle-orm';
import {
  agents,
  customTools,
  getDb,
  hooks,
  knowledgeDocs,
  playbooks,
  skills,
  todos,
} from '#main/db/index.ts';
import { generateId } from '#shared/ids.ts';
import { isSystemAgentId } from '#shared/schemas/systemAgents.ts';
import type { PackageItems } from '../format/items.ts';

export type OnNameTaken = 'rename' | 'skip';

/**
 * Each item of the list ends up either in `fresh` or in the `skipped` count.
 */
export interface Claims<Item> {
  /** What is to be created, each with the name and the id that it gets. */
  fresh: { item: Item; name: string; id: string }[];
  /** By slug: the new row, or the workspace's own that stands in for a skipped item. */
  ids: Map<string, string>;
  skipped: number;
}

type NamedTable =
  | typeof agents
  | typeof customTools
  | typeof hooks
  | typeof knowledgeDocs
  | typeof playbooks
  | typeof skills
  | typeof todos;

/**
 * Counts up from 2: with "Report" and "Report (2)" taken, "Report" becomes "Report (3)". The
 * result is not added to `taken`; that is left to the caller.
 */
export function freeName(wanted: string, taken: Pick<ReadonlySet<string>, 'has'>): string {
  let name = wanted;
  for (let number = 2; taken.has(name); number++) name = `${wanted} (${number})`;
  return name;
}

/** Decides about every name and id before anything is written, since items refer to each other in circles. */
export function claimNames(workspaceId: string, items: PackageItems, onNameTaken: OnNameTaken) {
  function claim<Item>(
    table: NamedTable,
    list: Item[],
    identify: (item: Item) => { name: string; slug?: string | undefined },
  ): Claims<Item> {
    // Ordered because the map below keeps the last of equal names: the row with the highest rowid
    // stands in.
    const existing = getDb()
      .select({ id: table.id, name: 'title' in table ? table.title : table.name })
      .from(table)
      .where(eq(table.workspaceId, workspaceId))
      .orderBy(sql`rowid`)
      .all();
    // Built-in agents are left out, so a package's agent is never skipped in favour of one, nor
    // renamed because of one.
    const taken = new Map(
      existing.filter(({ id }) => !isSystemAgentId(id)).map(({ name, id }) => [name, id]),
    );
    const claims: Claims<Item> = { fresh: [], ids: new Map(), skipped: 0 };
    for (const item of list) {
      const { name: wanted, slug } = identify(item);
      const ownId = onNameTaken === 'skip' ? taken.get(wanted) : undefined;
      const id = ownId ?? generateId();
      // Set for skipped items too, so that references to them lead to the workspace's own row.
      if (slug) claims.ids.set(slug, id);
      if (ownId) {
        claims.skipped++;
        continue;
      }
      const name = freeName(wanted, taken);
      // With 'rename', two items called "A" become "A" and "A (2)". With 'skip' the map must hold
      // existing rows alone, or the second "A" would be skipped in favour of a row that is not yet
      // written.
      if (onNameTaken === 'rename') taken.set(name, id);
      claims.fresh.push({ item, name, id });
    }
    return claims;
  }

  return {
    agents: claim(agents, items.agents, (agent) => agent),
    knowledgeDocs: claim(knowledgeDocs, items.knowledgeDocs, ({ frontmatter: { slug, title } }) => ({
      slug,
      name: title,
    })),
    skills: claim(skills, items.skills, ({ frontmatter }) => frontmatter),
    customTools: claim(customTools, items.customTools, (tool) => tool),
    playbooks: claim(playbooks, items.playbooks, (playbook) => playbook),
    hooks: claim(hooks, items.hooks, (hook) => hook),
    todos: claim(todos, items.todos, ({ slug, title }) => ({ slug, name: title })),
  };
}

export type PackageClaims = ReturnType<typeof claimNames>;
