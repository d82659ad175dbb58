/** What a package holds, in words for whoever is about to share or install it. */
import { type PermissionCategory, toolRegistry } from '#main/tools/index.ts';
import { BUILT_IN_PERMISSIONS } from '#shared/agentVocabulary.ts';
import { describeWorkflow } from '#shared/workflowSchedule.ts';
import type { LeftOut } from './export/assemblePayload.ts';
import type { AgentFile, ConnectionFile, PluginPackage, PluginPayload } from './format/items.ts';
import { splitMcpToolName } from './references.ts';

/**
 * The Record type makes a new permission category fail to compile until it has a phrase here.
 */
const CATEGORY_VERBS: Record<PermissionCategory, string> = {
  read_artifacts: 'read documents and knowledge',
  write_artifacts: 'create and edit work',
  execute_playbooks: 'start playbooks',
  manage_connections: 'use connections',
  send_external: 'reach outside Tavrin',
};
/**
 * Fixes the order of the phrases in canDo, whatever the order of an agent's tools. A category that
 * is not in this list would not be shown.
 */
const VERB_ORDER = BUILT_IN_PERMISSIONS.map(({ id }) => id);
const OUTWARD: readonly PermissionCategory[] = ['manage_connections', 'send_external'];
const PERMISSION_LABEL = new Map<string, string>(BUILT_IN_PERMISSIONS.map(({ id, label }) => [id, label]));

/**
 * Names that begin with mcp_ or custom_ are not looked up in the registry and have no category,
 * like a name that the registry does not know.
 */
const categoryOf = (name: string) =>
  /^(?:mcp|custom)_/.test(name) ? undefined : toolRegistry.get(name)?.permissionCategory;

export function describeAgent(agent: AgentFile, connections: readonly ConnectionFile[]) {
  const { slug, name, tools, permissions, restrictions, riskTolerance, maxCostPerRun } = agent;
  const enabledSkills = agent.enabledSkills ?? [];
  const categories = new Set(tools.map(categoryOf));
  // Tools that do not belong to a connection give no key and drop out here.
  const keys = tools.flatMap((tool) => splitMcpToolName(tool)?.key ?? []);
  // Shows the type of a connection, or the bare key when the package has no connection with that
  // slug. The Set joins repeats: tools of two connections that are both of type x give one x.
  const uses = [
    ...new Set(keys.map((key) => connections.find((connection) => connection.slug === key)?.type ?? key)),
  ];
  // An empty list stands for every tool, not for none. canDo and uses are then empty as well, so
  // this flag is what tells the reader.
  const hasEveryTool = tools.length === 0;
  const reachesOutside =
    hasEveryTool || uses.length > 0 || OUTWARD.some((category) => categories.has(category));
  // Conditions that do not hold leave false or undefined in the list; only the texts are kept.
  const present = (texts: (string | false | undefined)[]) => texts.filter((text) => typeof text === 'string');
  // A cost cap of 0 is still a number and reads "Up to $0 per run"; without a cap there is no such
  // line. noLimits looks at permissions and skills, so an agent with just a cost cap can still
  // have it set.
  return {
    slug,
    name,
    canDo: VERB_ORDER.filter((category) => categories.has(category)).map(
      (category) => CATEGORY_VERBS[category],
    ),
    uses,
    hasEveryTool,
    /** Neither its tools nor its permissions keep an agent from a connection: only its skills do. */
    hasEveryConnection: enabledSkills.length === 0,
    limits: present([
      permissions.length > 0 &&
        `Allowed: ${permissions.map((id) => PERMISSION_LABEL.get(id) ?? id).join(', ')}`,
      enabledSkills.length > 0 && `Integrations: ${enabledSkills.join(', ')}`,
      typeof maxCostPerRun === 'number' && `Up to $${maxCostPerRun} per run`,
    ]),
    instructions: present([
      riskTolerance && riskTolerance !== 'medium' && `Risk tolerance: ${riskTolerance}`,
      agent.planApproval === 'require_approval' && 'Asks before acting on a plan',
      restrictions.length > 0 && `Restrictions: ${restrictions.join('; ')}`,
    ]),
    noLimits: reachesOutside && permissions.length === 0 && enabledSkills.length === 0,
  };
}

/**
 * Takes a payload that is still being shared or a finished package; the latter keeps its
 * prerequisites in the manifest. The size of a document is in bytes, so "é" counts as 2. The
 * command of a stdio connection is joined by spaces for reading: "node" with ["server.js"] gives
 * "node server.js". Custom tools keep their full code, so the reader can see what would run.
 */
export function describePackage(items: PluginPayload | PluginPackage, leftOut: LeftOut[] = []) {
  return {
    agents: items.agents.map((agent) => describeAgent(agent, items.connections)),
    workflows: items.playbooks.map((playbook) =>
      describeWorkflow(
        playbook,
        items.playbookSources.filter(({ playbookSlug }) => playbookSlug === playbook.slug),
      ),
    ),
    skills: items.skills.map(({ frontmatter: { slug, name } }) => ({ slug, name })),
    docs: items.knowledgeDocs.map(({ frontmatter: { slug, title }, body }) => ({
      slug,
      title,
      size: Buffer.byteLength(body),
    })),
    connections: items.connections.map(({ slug, name, type, config }) => ({
      slug,
      name,
      type,
      transport: config.transport,
      command:
        config.transport === 'stdio' ? [config.command, ...config.args].filter(Boolean).join(' ') : null,
      url: 'url' in config ? config.url : null,
    })),
    customTools: items.customTools.map(({ slug, name, code }) => ({ slug, name, code })),
    hooks: items.hooks.map(({ name }) => name),
    todoCount: items.todos.length,
    setup: 'manifest' in items ? items.manifest.prerequisites : items.prerequisites,
    leftOut,
  };
}

/**
 * Derived from the function, so a field added there reaches the users of this type without a
 * second edit.
 */
export type PackageDescription = ReturnType<typeof describePackage>;
