/** The tool's own name: a connection's tool is offered as `mcp_<connection id>_<name>`. */
export function bareToolName(name: string): string {
  const end = name.startsWith('mcp_') ? name.indexOf('_', 'mcp_'.length) : -1;
  return end === -1 ? name : name.slice(end + 1);
}

/** The other half of such a name. */
export function connectionIdOfTool(name: string): string | undefined {
  const bare = bareToolName(name);
  return bare === name ? undefined : name.slice('mcp_'.length, name.length - bare.length - 1);
}

/** Servers write `list_issues`, `list-issues` or `listIssues`; the rules for names know the first form. */
export const toSnakeCase = (toolName: string): string =>
  toolName
    .split(/(?<=[a-z\d])(?=[A-Z])|(?<=[A-Z])(?=[A-Z][a-z])|[^A-Za-z\d]+/)
    .filter(Boolean)
    .join('_')
    .toLowerCase();
