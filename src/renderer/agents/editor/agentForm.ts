import type { inferRouterOutputs } from '@trpc/server';
import type { AppRouter } from '#main/router/index.ts';
import { findMemoryTopic } from '#shared/memoryTopics.ts';
import { SKILL_LABELS } from '#shared/packs/skillLabels.ts';
import { CREDITS_PER_DOLLAR } from '#shared/schemas/credits.ts';

export type Agent = NonNullable<inferRouterOutputs<AppRouter>['agents']['getById']>;

/** Everything that a save sends. A model or a limit that is null is taken away. */
const FIELDS = [
  'name',
  'avatar',
  'role',
  'description',
  'writingStyle',
  'riskTolerance',
  'agentType',
  'preferredModel',
  'status',
  'tools',
  'permissions',
  'memory',
  'linkedGuidelines',
  'linkedContextFiles',
  'linkedMemoryItems',
  'linkedKnowledgeIds',
  'linkedSkills',
  'planApproval',
  'outputLength',
  'citationPolicy',
  'restrictions',
  'maxCostPerRun',
] as const;

/** The cost limit is held as it is typed. */
export type AgentForm = Pick<Agent, Exclude<(typeof FIELDS)[number], 'maxCostPerRun'>> & {
  maxCostPerRun: string;
};

export interface FormProps {
  form: AgentForm;
  change: (changes: Partial<AgentForm>) => void;
}

export const NEW_AGENT: AgentForm = {
  name: '',
  avatar: '',
  role: '',
  description: '',
  writingStyle: '',
  riskTolerance: 'low',
  agentType: 'standard',
  preferredModel: null,
  status: 'active',
  tools: [],
  permissions: [],
  memory: [],
  linkedGuidelines: [],
  linkedContextFiles: [],
  linkedMemoryItems: [],
  linkedKnowledgeIds: [],
  linkedSkills: [],
  planApproval: 'auto',
  outputLength: 'standard',
  citationPolicy: 'when_available',
  restrictions: [],
  maxCostPerRun: '',
};

/** Without the traces of binary fractions. */
const inCredits = (usd: number): string => String(Number((usd * CREDITS_PER_DOLLAR).toFixed(4)));

export function formOf(agent: Agent): AgentForm {
  const { linkedGuidelines, linkedContextFiles, linkedKnowledgeDocIds } = agent;
  // An imported agent may name documents in this third list alone. It reads them, so they are shown.
  const others = linkedKnowledgeDocIds.filter((id) => !linkedGuidelines.includes(id));
  return {
    ...NEW_AGENT,
    ...Object.fromEntries(FIELDS.map((field) => [field, agent[field]])),
    linkedContextFiles: [...new Set([...linkedContextFiles, ...others])],
    maxCostPerRun: agent.maxCostPerRun ? inCredits(agent.maxCostPerRun) : '',
  };
}

export type AgentEdits = Partial<AgentForm>;

/** Without those that are the same in the other form. */
export const differingFrom = (other: AgentEdits, edits: AgentEdits): AgentEdits =>
  Object.fromEntries(
    Object.entries(edits).filter(
      ([field, value]) => JSON.stringify(value) !== JSON.stringify(other[field as keyof AgentForm]),
    ),
  );

/** Throws a sentence for the owner when the form cannot be saved. */
export function valuesToSave(form: AgentForm) {
  if (form.name.trim() === '') throw new Error('Agent name is required');
  const limit = form.maxCostPerRun.trim();
  if (limit !== '' && !(/^\d*\.?\d+$/.test(limit) && Number(limit) > 0)) {
    throw new Error('Enter a cost limit above 0, like 25, or nothing for no limit.');
  }
  const filled = (lines: string[]) => lines.filter((line) => line.trim() !== '');
  return {
    ...form,
    memory: filled(form.memory),
    restrictions: filled(form.restrictions),
    maxCostPerRun: limit === '' ? null : Number(limit) / CREDITS_PER_DOLLAR,
  };
}

/** Agents and rooms may have changed the other fields since the form was drawn. */
export function changesToSave(form: AgentForm, edits: AgentEdits) {
  const values = valuesToSave(form);
  const { linkedGuidelines, linkedContextFiles } = values;
  const hasLinks = 'linkedGuidelines' in edits || 'linkedContextFiles' in edits;
  return {
    ...Object.fromEntries(Object.entries(values).filter(([field]) => field in edits)),
    // A document is only unlinked by both lists.
    ...(hasLinks && { linkedGuidelines, linkedContextFiles }),
  };
}

export const toggled = (list: readonly string[], id: string, on: boolean): string[] =>
  on ? [...new Set([...list, id])] : list.filter((other) => other !== id);

const SKILL_KEYS = Object.keys(SKILL_LABELS);

/** None, or an empty list, stands for every group. */
export const skillsOn = (stored: string[] | null): string[] => (stored?.length ? stored : SKILL_KEYS);

export function switchSkill(stored: string[] | null, key: string, on: boolean): string[] | null {
  const skills = toggled(skillsOn(stored), key, on);
  return SKILL_KEYS.every((one) => skills.includes(one)) ? null : skills;
}

export const cut = (text: string, max: number): string =>
  text.length > max ? `${text.slice(0, max)}…` : text;

/** The first line that is no heading, quotation or comment. */
function firstContentLine(text: string | null | undefined, max = 60): string {
  const lines = (text ?? '').split('\n');
  const line = lines.find((one) => !/^($|#|>|<!--)/.test(one.trim()));
  return cut((line?.replace(/^[•·*-]\s*/, '') ?? lines[0] ?? '').trim(), max);
}

interface MemoryItem {
  type: string;
  content: string;
  category?: string | null;
  title?: string | null;
}

export function memoryItemLabel(item: MemoryItem | undefined): string {
  if (!item) return 'Deleted memory item';
  const topic = item.type === 'long_term' ? findMemoryTopic(item.category) : undefined;
  return topic?.label ?? (item.title || firstContentLine(item.content) || 'Untitled memory');
}
