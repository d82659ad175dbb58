/** What long-term memory is sorted into. */
export const MEMORY_TOPIC_CATEGORIES = [
  {
    id: 'preferences',
    label: 'User Preferences & Style',
    description: 'Learned patterns about user preferences and working style',
  },
  {
    id: 'business',
    label: 'Business Context & Domain',
    description: 'Business context, domain knowledge, and industry specifics',
  },
  {
    id: 'technical',
    label: 'Technical Decisions',
    description: 'Technical choices, architecture patterns, and coding conventions',
  },
  {
    id: 'workflows',
    label: 'Workflows & Processes',
    description: 'Recurring workflows, processes, and standard procedures',
  },
  {
    id: 'people',
    label: 'People & Roles',
    description: 'Team members, stakeholders, roles, and responsibilities',
  },
  {
    id: 'priorities',
    label: 'Priorities & Goals',
    description: 'Current priorities, project goals, and strategic direction',
  },
] as const;

export type MemoryTopic = (typeof MEMORY_TOPIC_CATEGORIES)[number];

export const findMemoryTopic = (id: unknown): MemoryTopic | undefined =>
  MEMORY_TOPIC_CATEGORIES.find((topic) => topic.id === id);
