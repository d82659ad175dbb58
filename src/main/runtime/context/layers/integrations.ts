import type { FullCatalogEntry } from '#main/connections/index.ts';

const INTRODUCTION = `# Connected Integrations
These integrations are installed and connected. Use them when you author steps or carry them out. A tool that is not in your active tool list must first be enabled with \`activate_tools(["tool_name"])\`.

The tags in brackets after an integration's name tell what it is good for, as in \`[curated · domain: rfp · output: RfpRecord]\`. Prefer an integration tagged \`curated\` over open-web search (\`web_search\`, \`tavily_search\`, \`brave_web_search\`) whenever the playbook's domain matches; open-web search serves only as a long-tail catch-all.
`;

const MODES: Record<string, string> = {
  auto_connect: ' (auto-active)',
  manual: ' (on-demand — activate before use)',
};

const MAX_DESCRIPTION_CHARS = 200;

/** Every connected integration with its tools, so that the model can ask for one that is not active yet. */
export function integrationsLayer(catalog: readonly FullCatalogEntry[]): string {
  if (catalog.length === 0) return '';
  return [INTRODUCTION, ...catalog.map(connectionText)].join('\n').trimEnd();
}

function connectionText(entry: FullCatalogEntry): string {
  const { connectionName, activationMode, curationTier, domain, outputSchemaRef, tools } = entry;
  const tags = [
    curationTier,
    domain && `domain: ${domain}`,
    outputSchemaRef && `output: ${outputSchemaRef}`,
  ].filter(Boolean);
  const heading = `## ${connectionName}${MODES[activationMode] ?? ''}`;
  return [
    tags.length > 0 ? `${heading}  [${tags.join(' · ')}]` : heading,
    ...tools.map(({ name, description }) => `- \`${name}\`${description && `: ${shorten(description)}`}`),
    '',
  ].join('\n');
}

const shorten = (description: string): string =>
  description.length > MAX_DESCRIPTION_CHARS
    ? `${description.slice(0, MAX_DESCRIPTION_CHARS - 3)}…`
    : description;
