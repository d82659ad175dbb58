/** Servers write `list_issues`, `list-issues` or `listIssues`; the rules for names know the first form. */
export const toSnakeCase = (toolName: string): string =>
  toolName
    .split(/(?<=[a-z\d])(?=[A-Z])|(?<=[A-Z])(?=[A-Z][a-z])|[^A-Za-z\d]+/)
    .filter(Boolean)
    .join('_')
    .toLowerCase();
