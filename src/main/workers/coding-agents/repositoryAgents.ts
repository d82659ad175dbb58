/*
 * Collects the sub-agents defined as Markdown files in the .claude/agents folders of repositories.
 * The folders come from a scan's Claude Code summaries, narrowed to the owners that are allowed;
 * each file is then reduced to a name and a short description. A folder or file that cannot be
 * read adds nothing and does not stop the others.
 */
import { readdirSync, readFileSync } from 'node:fs';
import { basename, join } from 'node:path';
import { CODING_AGENTS_LIMITS, CODING_ID } from '#shared/schemas/codingAgentsSection.ts';
import { ownerOfWork } from './gitLocation.ts';
import type { CodingScan } from './scanCodingLogs.ts';

export interface RepositoryAgent {
  name: string;
  description: string | null;
}

/** The sub-agents that the repositories of these owners define; the first of a name counts. */
export function allowedRepositoryAgents(
  { summaries, locations }: Pick<CodingScan, 'summaries' | 'locations'>,
  allowedOwners: readonly string[],
): Map<string, RepositoryAgent> {
  // Only this side is put in lower case, so a match needs ownerOfWork to return its owners that
  // way.
  const allowed = new Set(allowedOwners.map((owner) => owner.toLowerCase()));
  const roots = new Set<string>();
  for (const summary of summaries) {
    const root = locations.get(summary.cwd ?? '')?.root;
    const owner = ownerOfWork(summary, locations);
    if (summary.tool === 'claude_code' && root && owner && allowed.has(owner)) roots.add(root);
  }
  const agents = new Map<string, RepositoryAgent>();
  // Sorting the roots, and the files within each, settles which of two agents with one name wins:
  // the one from /a comes before the one from /b, whatever the order of the summaries.
  for (const agent of [...roots].toSorted().flatMap(repositoryAgents)) {
    if (!agents.has(agent.name)) agents.set(agent.name, agent);
  }
  return agents;
}

export function repositoryAgents(root: string): RepositoryAgent[] {
  const folder = join(root, '.claude', 'agents');
  try {
    return readdirSync(folder)
      .filter((name) => name.endsWith('.md'))
      .toSorted()
      .flatMap((name) => readAgent(join(folder, name)) ?? []);
  } catch {
    return [];
  }
}

function readAgent(path: string): RepositoryAgent | null {
  try {
    return parseAgentFile(readFileSync(path, 'utf8'), basename(path, '.md'));
  } catch {
    return null;
  }
}

export function parseAgentFile(text: string, fallbackName: string): RepositoryAgent | null {
  const fields = frontMatterOf(text);
  // An empty name field falls back to the file name too, which ?? would not do.
  const name = fields.get('name') || fallbackName;
  if (!CODING_ID.test(name)) return null;
  return { name, description: shorten(fields.get('description') ?? '') || null };
}

/**
 * Reads only plain "key: value" lines between an opening and a closing "---". Without both the map
 * is empty; indented lines and list items are passed over, and a repeated key keeps its last
 * value.
 */
function frontMatterOf(text: string): Map<string, string> {
  const fields = new Map<string, string>();
  const [first, ...lines] = text.split(/\r?\n/);
  const end = lines.indexOf('---');
  if (first !== '---' || end === -1) return fields;
  for (const line of lines.slice(0, end)) {
    const [, key, value = ''] = /^([A-Za-z_-]+):(.*)$/.exec(line) ?? [];
    if (key) fields.set(key, value.trim().replace(/^(["'])(.*)\1$/, '$2'));
  }
  return fields;
}

/**
 * The ellipsis counts towards the limit. With a limit of 10, "review the code" is cut to "review
 * th" and then back to the last space: "review…". A text without a space is cut mid-word, where
 * toWellFormed replaces half of a split surrogate pair.
 */
function shorten(description: string): string {
  const plain = description.replace(/[\p{Cc}\s]+/gu, ' ').trim();
  const { descriptionChars } = CODING_AGENTS_LIMITS;
  if (plain.length <= descriptionChars) return plain;
  const cut = plain.slice(0, descriptionChars - 1);
  const lastSpace = cut.lastIndexOf(' ');
  return `${(lastSpace > 0 ? cut.slice(0, lastSpace) : cut).toWellFormed()}…`;
}
