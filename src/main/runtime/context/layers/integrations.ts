import { qualifiedToolName, type FullCatalogEntry } from '#main/connections/index.ts';
import type { PromptDraft } from './PromptDraft.ts';

const HEADING = `# Connected Integrations
The owner has connected these services. Where one of them covers the matter, use it before the open web.`;

/** One line for each connected service, with those of its tools that have to be asked for first. */
export function integrationsLayer({ desk }: PromptDraft): string {
  const { catalog } = desk.connections;
  if (catalog.length === 0) return '';
  const atHand = new Set(desk.connectionTools.map(({ tool }) => tool.name));
  const canActivate = desk.tools.some(({ name }) => name === 'activate_tools');
  const lines = catalog.map((entry: FullCatalogEntry) => {
    const { connectionId, connectionName, purpose, tools } = entry;
    // Of two accounts at one service, each has the same tools.
    const hasTwin = catalog.some(
      (other) => other !== entry && other.tools.some((name) => tools.includes(name)),
    );
    const others = tools.filter((name) => !atHand.has(qualifiedToolName(connectionId, name)));
    return [
      `- ${connectionName}${purpose && `: ${purpose}`}`,
      hasTwin && `  its tools begin with ${qualifiedToolName(connectionId, '')}`,
      canActivate && others.length > 0 && `  with \`activate_tools\` also: ${others.join(', ')}`,
    ]
      .filter(Boolean)
      .join('\n');
  });
  return [HEADING, ...lines].join('\n');
}
