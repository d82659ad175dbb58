/** The groups that integrations belong to. A group without a row is shown by its key. */
export const SKILL_LABELS: Readonly<Record<string, { label: string; description: string }>> = {
  browser: { label: 'Browser', description: 'Web fetching and browser automation' },
  search: { label: 'Search', description: 'Web and document search' },
  code: { label: 'Code', description: 'Source control and filesystem' },
  data: { label: 'Data', description: 'Database access' },
  memory: { label: 'Memory', description: 'Persistent knowledge graph' },
  custom: { label: 'Custom', description: 'Imported and custom servers' },
};
