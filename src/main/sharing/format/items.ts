/**
 * What a plugin holds. Items name each other by slugs. These schemas are also the filter in both directions:
 * a column that is not listed (approvals given, compiled plans, histories, keys) neither leaves nor comes in.
 */
import { z } from 'zod';
import { ToolParametersSchema } from '#main/tools/index.ts';
import { AgentSchema } from '#shared/schemas/agent.ts';
import { ConnectionConfigSchema } from '#shared/schemas/connectionConfig.ts';
import { HookTypeSchema } from '#shared/schemas/hook.ts';
import { HookActionSchema } from '#shared/schemas/hookAction.ts';
import { PlaybookSchema } from '#shared/schemas/playbook.ts';
import { SkillSchema } from '#shared/schemas/skill.ts';
import { TaskConfigSchema } from '#shared/schemas/taskConfig.ts';
import { TodoCreateSchema, todoStatusEnum } from '#shared/schemas/todo.ts';
import { TriggerConfigSchema } from '#shared/schemas/triggerConfig.ts';

/** Becomes part of paths and of tool names, so it holds neither "/" nor "_". */
const slug = z.string().regex(/^[a-z0-9][a-z0-9-]{0,99}$/);
/**
 * Required, but may be empty.
 */
const name = z.string();
/**
 * Fills in for an absent value only; null is still refused.
 */
const text = z.string().default('');
const texts = z.array(z.string()).default([]);
/**
 * Keys and values pass unchecked, so whatever must not travel has to be removed by the schema that
 * uses this.
 */
const settings = z.record(z.string(), z.unknown());

/**
 * The order of the calls matters: partial makes the picked fields optional, and extend then adds
 * slug and name as required. A file without outputLength parses; one without a slug does not.
 */
export const AgentFileSchema = AgentSchema.pick({
  status: true,
  agentType: true,
  avatar: true,
  riskTolerance: true,
  preferredModel: true,
  planApproval: true,
  outputLength: true,
  citationPolicy: true,
  maxCostPerRun: true,
})
  .partial()
  .extend({
    slug,
    name,
    role: text,
    description: text,
    writingStyle: text,
    restrictions: texts,
    memory: texts,
    tools: texts,
    permissions: texts,
    enabledSkills: z.array(z.string()).nullish(),
    linkedGuidelines: texts,
    linkedContextFiles: texts,
    linkedKnowledgeDocIds: texts,
    linkedSkills: texts,
  });

/**
 * With just a slug and a title, a doc lands in the folder "General", active, used when relevant,
 * at sort order 0. Its text is not a field here but follows the frontmatter in the file.
 */
export const KnowledgeDocFrontmatterSchema = z.object({
  slug,
  title: name,
  folder: z.string().default('General'),
  active: z.boolean().default(true),
  activationMode: z.enum(['always', 'when_relevant', 'never']).default('when_relevant'),
  appliesTo: texts,
  sortOrder: z.int().default(0),
});

/**
 * As with agents, only slug and name are required, since extend comes after partial.
 */
export const SkillFrontmatterSchema = SkillSchema.pick({
  category: true,
  linkedResources: true,
  activationMode: true,
  active: true,
  status: true,
})
  .partial()
  .extend({ slug, name, description: text });

export const CustomToolFileSchema = z.object({
  slug,
  name,
  description: text,
  inputSchema: ToolParametersSchema.default({}),
  code: text,
});

/**
 * There is no partial here, so the picked fields keep the demands that PlaybookSchema makes. The
 * trigger is cut down to its type, switch, schedule and time zone, and taskConfig goes without the
 * tools approved in advance and the allowed messages, so that a receiver does not inherit those
 * permissions.
 */
export const PlaybookFileSchema = PlaybookSchema.pick({
  instructions: true,
  steps: true,
  inputs: true,
  guardrails: true,
  requiredCredentials: true,
  forbiddenTools: true,
  outputSchema: true,
  finalOutput: true,
  sampleOutput: true,
  outputDestination: true,
  successCriteria: true,
  approvalRequired: true,
  requireApprovals: true,
  defaultAgentId: true,
  collaboratorAgentIds: true,
}).extend({
  slug,
  name,
  description: text,
  category: text,
  status: z.enum(['active', 'draft', 'archived']).default('active'),
  requiredTools: texts,
  outputs: texts,
  trigger: TriggerConfigSchema.pick({ type: true, enabled: true, schedule: true, timezone: true }).nullish(),
  taskConfig: TaskConfigSchema.omit({
    autoApprovedToolNames: true,
    allowedMessages: true,
    inputs: true,
  }).nullish(),
});

/**
 * Belongs to its playbook by slug. Several sources may carry the same one, and the writer groups
 * them by it.
 */
export const PlaybookSourceFileSchema = z.object({
  playbookSlug: slug,
  label: name,
  mcpId: text,
  sourceTypeId: z.string(),
  recipeId: z.string().nullish(),
  configJson: settings.nullish(),
  enabled: z.boolean().default(true),
});

/**
 * The transform takes webhookSecret out of the config, which settings would otherwise let through.
 * It looks at the top level only. A hook that does not say whether it is active comes in switched
 * off.
 */
export const HookFileSchema = z.object({
  name,
  type: HookTypeSchema.default('manual'),
  triggerEvent: z.string().nullish(),
  active: z.boolean().default(false),
  config: settings.default({}).transform(({ webhookSecret: _secret, ...config }) => config),
  action: HookActionSchema.nullish(),
});

/**
 * The slug is optional because to-dos share one file and need no path of their own. A to-do
 * without a status starts as pending.
 */
export const TodoFileSchema = TodoCreateSchema.pick({
  title: true,
  description: true,
  priority: true,
  dueDate: true,
  parentTaskId: true,
  assigneeType: true,
  assignedAgentId: true,
  playbookId: true,
  tags: true,
  playbookInputs: true,
  kind: true,
  quickPrompt: true,
  outputDestination: true,
  silenceWhenUnchanged: true,
  quickTaskSkillIds: true,
  accepted: true,
}).extend({
  slug: slug.optional(),
  status: todoStatusEnum.default('pending'),
  quickTaskReadOnly: z.boolean().default(false),
});

/**
 * The default transport is spread first, so a config that names its own keeps it, while an empty
 * or null config becomes { transport: 'builtin' } before it is checked.
 */
export const ConnectionFileSchema = z.object({
  slug,
  name,
  type: z.string(),
  description: text,
  config: z.preprocess((config) => ({ transport: 'builtin', ...(config as object) }), ConnectionConfigSchema),
});

/**
 * An empty object parses to three empty lists. Connections are named by type and not by slug.
 */
const PrerequisitesSchema = z.object({
  connections: z.array(z.object({ type: z.string(), reason: text })).default([]),
  credentials: z.array(z.object({ name, usedBy: texts })).default([]),
  modelProviders: texts,
});
export type Prerequisites = z.infer<typeof PrerequisitesSchema>;

/**
 * The list from which ItemKind, the counts and the manifest's contents follow. A new kind also
 * needs a field in PackageItems and a place in the writer's filesOf, which names the kinds by
 * hand.
 */
export const ITEM_KINDS = [
  'agents',
  'knowledgeDocs',
  'skills',
  'customTools',
  'playbooks',
  'playbookSources',
  'hooks',
  'todos',
  'connections',
] as const;
export type ItemKind = (typeof ITEM_KINDS)[number];

/**
 * Contents must hold a count for each kind, zero included. Any positive specVersion parses, even
 * one newer than this code knows; isCompatible is the separate test for that.
 */
export const PluginManifestSchema = z.object({
  format: z.string(),
  specVersion: z.int().positive(),
  name: z.string().min(1).max(200),
  version: z.string().min(1).max(100),
  displayName: z.string().min(1),
  description: text,
  category: z.string().optional(),
  author: z.object({ name }).optional(),
  createdAt: z.string(),
  appVersion: z.string(),
  contents: z.record(z.enum(ITEM_KINDS), z.int().nonnegative()),
  prerequisites: PrerequisitesSchema,
  checksums: z.record(z.string(), z.string()),
});
export type PluginManifest = z.infer<typeof PluginManifestSchema>;
/**
 * The part that describes the plugin; buildPackage works out the omitted fields itself.
 */
export type PluginMeta = Omit<
  PluginManifest,
  'format' | 'specVersion' | 'contents' | 'prerequisites' | 'checksums'
>;

/**
 * These are the types after parsing, so fields with a default are present and need no check for
 * undefined.
 */
export type AgentFile = z.infer<typeof AgentFileSchema>;
export type PlaybookFile = z.infer<typeof PlaybookFileSchema>;
export type HookFile = z.infer<typeof HookFileSchema>;
export type TodoFile = z.infer<typeof TodoFileSchema>;
export type ConnectionFile = z.infer<typeof ConnectionFileSchema>;

/**
 * Docs and skills keep their slug inside the frontmatter, the other kinds directly on the item. A
 * hook has no slug at all.
 */
export interface PackageItems {
  agents: AgentFile[];
  knowledgeDocs: { frontmatter: z.infer<typeof KnowledgeDocFrontmatterSchema>; body: string }[];
  skills: { frontmatter: z.infer<typeof SkillFrontmatterSchema>; body: string }[];
  customTools: z.infer<typeof CustomToolFileSchema>[];
  playbooks: PlaybookFile[];
  playbookSources: z.infer<typeof PlaybookSourceFileSchema>[];
  hooks: HookFile[];
  todos: TodoFile[];
  connections: ConnectionFile[];
}

/** What is about to be written. */
export type PluginPayload = PackageItems & { prerequisites: Prerequisites };
/** What was read. */
export type PluginPackage = PackageItems & { manifest: PluginManifest };

/**
 * Calls valueOf once for each kind, so a callback that returns a new array gives every kind its
 * own. The cast is needed because Object.fromEntries types its keys as plain strings.
 */
export const byKind = <Value>(valueOf: (kind: ItemKind) => Value): Record<ItemKind, Value> =>
  Object.fromEntries(ITEM_KINDS.map((kind) => [kind, valueOf(kind)])) as Record<ItemKind, Value>;

/**
 * Kinds without items count as 0 instead of being absent, as the manifest's contents require.
 */
export const countItems = (items: PackageItems): Record<ItemKind, number> =>
  byKind((kind) => items[kind].length);
