/*
 * Works out from the packed items what a receiver has to supply: connection types, credential
 * names and model providers. Connections are found through the tool names of agents and playbooks,
 * credentials through placeholders in text and through the references that playbooks declare.
 * Nothing is read from the database, and the items are not changed.
 */
import { collectPlaybookCredentialRefs } from '#main/connections/index.ts';
import type { PackageItems, Prerequisites } from '../format/items.ts';
import { collectMcpKeys } from '../references.ts';

/**
 * A name ends at a brace, a bar, a slash or white space, so "{{ credential: github/token }}" gives
 * "github". The keyword may be in any case; repeated names collapse.
 */
export function extractCredentialNames(text: string): string[] {
  return [...new Set(text.matchAll(/\{\{ *credential: *([^}|/\s]+)/gi).map(([, name = '']) => name))];
}

/** By the look of its id: a plugin may name a model that this version does not know. */
export function providerForModel(model: string | null | undefined): 'anthropic' | 'google' | 'openai' | null {
  // The first match wins: "google/claude-x" counts as anthropic. The last pattern is anchored for
  // o1 and o3, so "o3-mini" is openai while "foo3" is null, as is an absent model.
  const id = model?.toLowerCase() ?? '';
  if (/claude|anthropic/.test(id)) return 'anthropic';
  if (/gemini|google|^text-embedding-004/.test(id)) return 'google';
  return /gpt|openai|^o[13]/.test(id) ? 'openai' : null;
}

/** What the receiver must supply. `connections` are all that tool names may refer to, packaged or not. */
export function derivePrerequisites(
  items: PackageItems,
  connections: readonly { slug: string; type: string }[],
): Prerequisites {
  const providers = items.agents.flatMap(({ preferredModel }) => providerForModel(preferredModel) ?? []);
  return {
    connections: neededConnections(items, connections),
    credentials: neededCredentials(items),
    modelProviders: [...new Set(providers)],
  };
}

function neededConnections(
  { agents, playbooks }: PackageItems,
  connections: readonly { slug: string; type: string }[],
) {
  // Keys are collected for one user at a time, so that each reason can name who needs the
  // connection. A playbook's forbidden tools are blanked, because forbidding a tool does not
  // require its connection.
  const users = [
    ...agents.map((agent) => ({
      name: agent.name,
      keys: collectMcpKeys({ agents: [agent], playbooks: [] }),
    })),
    ...playbooks.map((playbook) => ({
      name: playbook.name,
      keys: collectMcpKeys({ agents: [], playbooks: [{ ...playbook, forbiddenTools: null }] }),
    })),
  ];
  // One entry per type, not per connection. If Helper uses one GitHub connection and Triage
  // another, the result is a single entry "used by Helper, Triage". Types without a user are
  // dropped.
  return [...Map.groupBy(connections, ({ type }) => type)].flatMap(([type, ofType]) => {
    const names = users
      .filter(({ keys }) => ofType.some(({ slug }) => keys.has(slug)))
      .map(({ name }) => name);
    return names.length > 0 ? [{ type, reason: `used by ${names.join(', ')}` }] : [];
  });
}

function neededCredentials({ playbooks, skills, playbookSources }: PackageItems) {
  const users = new Map<string, Set<string>>();
  // Without a slug, as for skills, the name is still recorded, though its usedBy may stay empty.
  function note(names: string[], playbookSlug?: string): void {
    for (const name of names) {
      const usedBy = users.get(name) ?? new Set();
      users.set(name, playbookSlug ? usedBy.add(playbookSlug) : usedBy);
    }
  }
  for (const playbook of playbooks) {
    // Steps are searched as JSON text, which finds placeholders at any depth.
    note(
      extractCredentialNames(`${playbook.instructions ?? ''}\n${JSON.stringify(playbook.steps)}`),
      playbook.slug,
    );
    note(
      collectPlaybookCredentialRefs(playbook).map(({ name }) => name),
      playbook.slug,
    );
  }
  for (const { body } of skills) note(extractCredentialNames(body));
  for (const { configJson, playbookSlug } of playbookSources) {
    note(extractCredentialNames(JSON.stringify(configJson ?? {})), playbookSlug);
  }
  return Array.from(users, ([name, usedBy]) => ({ name, usedBy: [...usedBy] }));
}
