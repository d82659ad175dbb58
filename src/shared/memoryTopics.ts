/**
 * What long-term memory is sorted into. Stored topics begin with their label and description, and are known by these, so
 * neither may change; `hint` is what the owner reads.
 */
export const MEMORY_TOPIC_CATEGORIES = [
  {
    id: 'preferences',
    label: 'User Preferences & Style',
    description: 'Learned patterns about user preferences and working style',
    hint: 'How things should be written and done',
  },
  {
    id: 'business',
    label: 'Business Context & Domain',
    description: 'Business context, domain knowledge, and industry specifics',
    hint: 'What the business does and sells, for whom, and how its trade works',
  },
  {
    id: 'technical',
    label: 'Technical Decisions',
    description: 'Technical choices, architecture patterns, and coding conventions',
    hint: 'What the work is done with, how it is set up, and why it was chosen',
  },
  {
    id: 'workflows',
    label: 'Workflows & Processes',
    description: 'Recurring workflows, processes, and standard procedures',
    hint: 'What recurs, and the steps that it takes',
  },
  {
    id: 'people',
    label: 'People & Roles',
    description: 'Team members, stakeholders, roles, and responsibilities',
    hint: 'Who is who, and what each one looks after',
  },
  {
    id: 'priorities',
    label: 'Priorities & Goals',
    description: 'Current priorities, project goals, and strategic direction',
    hint: 'What matters now, and where the business is heading',
  },
] as const;

/**
 * The union of the entries above as literal types, which `as const` on the list makes possible. A
 * topic added there joins this type with no edit here.
 */
export type MemoryTopic = (typeof MEMORY_TOPIC_CATEGORIES)[number];

/**
 * Takes `unknown`, so an id can be passed in before anything has checked it. The strict comparison
 * converts nothing: a number, null or an unlisted string gives undefined, which the caller must
 * handle. Case counts as well, so 'people' finds the entry "People & Roles", while 'People' finds
 * none.
 */
export const findMemoryTopic = (id: unknown): MemoryTopic | undefined =>
  MEMORY_TOPIC_CATEGORIES.find((topic) => topic.id === id);
