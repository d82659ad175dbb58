/*
 * Decides whether a state and local scan can do without HigherGov, and if so takes that search out
 * of the playbook copy. `prepareRfpWebFallback` runs through its conditions first and changes the
 * copy only when all hold. `canSearchHigherGov` answers the related question of whether the search
 * could work at all; it builds the call that a search would need but does not send it.
 */
import { ensureManagedHigherGovConfigWarm, prepareSourceAwareToolCall } from '#main/connections/index.ts';
import { isWebSearchAvailable } from '#main/web/index.ts';
import { isRecord } from '#shared/isRecord.ts';
import { RFP_APIS_MCP_ID } from '#shared/rfpSources.ts';
import { readCompiledPlan } from '../compiledPlan.ts';
import type { PlaybookCopy, RunPreparationRequest } from '../request.ts';
import type { ToolSurvey } from '../toolSurvey.ts';
import { addInstruction, PUBLIC_WEB } from './prepareRfpWorkerSourceScope.ts';
import { removeDiscoveryBranch } from './removeDiscoveryBranch.ts';
import { reservedTask } from './reservedTask.ts';
import { isApiDiscovery } from './toolFamilies.ts';

export const HIGHERGOV = 'highergov.api';

/** Leaves the public web alone to a state and local collector. False, and nothing is changed, where that won't do. */
export async function prepareRfpWebFallback(
  request: RunPreparationRequest,
  playbook: PlaybookCopy,
): Promise<boolean> {
  const task = reservedTask(request);
  if (task?.channel !== 'sled' || !task.expectedSources.includes(PUBLIC_WEB)) return false;
  // A third source would be lost without a word, so the fallback applies only to the public web,
  // alone or together with HigherGov.
  if (task.expectedSources.some((source) => source !== PUBLIC_WEB && source !== HIGHERGOV)) return false;

  const plan = readCompiledPlan(playbook.planData);
  if (!plan?.approvedAt || plan.outdated) return false;
  // Without a web search in the plan, nothing would be left to search with.
  if (!plan.steps.some(({ toolName }) => toolName === 'web_search')) return false;
  const isApiStep = ({ toolName = '' }) => isApiDiscovery(toolName);
  const others = plan.steps.filter((step) => !isApiStep(step));
  // Equal lengths mean that no step has an API search as its `toolName`, so there is nothing to
  // take out.
  if (others.length === plan.steps.length) return false;
  // A remaining step that still allows such a tool could call it after all.
  if (others.some(({ allowedTools = [] }) => allowedTools.some(isApiDiscovery))) return false;

  if (!(await isWebSearchAvailable())) return false;
  removeDiscoveryBranch(playbook, isApiDiscovery);
  addInstruction(
    playbook,
    'Runtime source availability: HigherGov is unavailable for this run. Search public-web sources only. Do not call search_rfps or report full API coverage; the saved report will disclose the unavailable source.',
  );
  return true;
}

/** Whether a search of HigherGov would find a live connection and a key, the owner's or the account's. */
export async function canSearchHigherGov(
  { workspaceId, playbookId }: RunPreparationRequest,
  survey: ToolSurvey,
): Promise<boolean> {
  // The first healthy owner decides; later ones are not tried when it has no key.
  const owner = survey
    .resolveToolOwners('search_rfps')
    .find(({ connectionId }) => survey.healthOf(connectionId) === 'healthy');
  if (!owner) return false;
  // Another service brings keys of its own.
  if (owner.integrationId !== RFP_APIS_MCP_ID) return true;
  await ensureManagedHigherGovConfigWarm();
  const call: Record<string, unknown> = { sourceId: HIGHERGOV };
  // The outcome is read from `call` itself, which is filled in place. An empty `credentials`
  // object counts as no key.
  prepareSourceAwareToolCall(owner.connectionId, call, { workspaceId, playbookId });
  return isRecord(call.credentials) && Object.keys(call.credentials).length > 0;
}
