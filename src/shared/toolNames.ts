/** The tool's own name: a connection's tool is offered as `mcp_<connection id>_<name>`. */
export function bareToolName(name: string): string {
  const end = name.startsWith('mcp_') ? name.indexOf('_', 'mcp_'.length) : -1;
  return end === -1 ? name : name.slice(end + 1);
}
