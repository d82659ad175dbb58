import { BROWSER_INTEGRATION_ID, mcpBridge, qualifiedToolName } from '#main/connections/index.ts';
import { refusal } from '#main/lib/index.ts';
import { toolRegistry } from '#main/tools/index.ts';
import type { ProgramRoomResponsibility } from '#shared/rooms/index.ts';
import { isReadOnlySideEffect } from '#shared/schemas/toolContract.ts';
import { toolsWhere } from '#shared/tools/index.ts';
import { findAccount } from '../setup/accounts.ts';
import { listSetupBindings } from '../setup/drafts.ts';

/** A job runs with nobody watching, so it only reads what its room may read and stages what it finds. */
export const BUILTIN_WORK_TOOLS: readonly string[] = toolsWhere(({ isForJobs }) => isForJobs);

/** Of any other integration a job gets the tools that are declared to change nothing. */
const INTEGRATION_READ_TOOLS: ReadonlyMap<string, readonly string[]> = new Map([
  [
    'google-workspace',
    ['gmail_search', 'gmail_read', 'gmail_read_thread', 'gmail_read_attachment', 'gmail_list_labels'],
  ],
  [
    'microsoft-365',
    ['outlook_list_messages', 'outlook_search_messages', 'outlook_read_message', 'outlook_read_attachment'],
  ],
  // Opening a page counts as an action: it takes the room's standing approval and an allowed website.
  [
    BROWSER_INTEGRATION_ID,
    ['browser_navigate', 'browser_snapshot', 'browser_wait_for', 'browser_take_screenshot'],
  ],
]);

function readToolsOf(integrationId: string, connectionId: string): string[] {
  const wanted = INTEGRATION_READ_TOOLS.get(integrationId);
  const disabled = findAccount(connectionId)?.disabledTools ?? [];
  const onlyReads = (name: string) => {
    const effect = toolRegistry.getSideEffects(qualifiedToolName(connectionId, name));
    return effect !== undefined && isReadOnlySideEffect(effect);
  };
  const taken = mcpBridge
    .getToolsForConnection(connectionId)
    .map(({ name }) => name)
    .filter((name) => !disabled.includes(name) && (wanted ? wanted.includes(name) : onlyReads(name)));
  if (integrationId === 'google-workspace' && !taken.includes('gmail_search')) {
    throw refusal('Gmail search is unavailable for this responsibility.');
  }
  return taken.map((name) => qualifiedToolName(connectionId, name));
}

/** Sorted. Every integration gives read tools only, whatever access the entry asks for. */
export function responsibilityTools(
  workspaceId: string,
  setupId: string,
  setupRevision: number,
  { kind, requiredCapabilities, sourceRequirements }: ProgramRoomResponsibility,
): string[] {
  if (kind === 'stewardship') return BUILTIN_WORK_TOOLS.toSorted();
  const bindings = listSetupBindings(workspaceId, setupId, setupRevision);
  const integrationIds = [...requiredCapabilities, ...sourceRequirements].flatMap(
    (need) => (need.kind === 'integration' && need.integrationId) || [],
  );
  const ofAccounts = [...new Set(integrationIds)].flatMap((id) => {
    const binding = bindings.find(({ integrationId }) => integrationId === id);
    if (binding?.status !== 'ready') throw refusal(`${id} is no longer ready.`);
    return readToolsOf(id, binding.connectionId);
  });
  const ofWeb = sourceRequirements.some((source) => source.kind === 'public_web')
    ? ['web_search', 'fetch_web']
    : [];
  return [...new Set([...BUILTIN_WORK_TOOLS, ...ofWeb, ...ofAccounts])].toSorted();
}
