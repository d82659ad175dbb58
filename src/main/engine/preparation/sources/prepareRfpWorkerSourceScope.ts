import type { PlaybookCopy, RunPreparationRequest } from '../request.ts';
import { applyCollectorOnlySnapshot, type SourceMode } from './applyCollectorOnlySnapshot.ts';
import { removeDiscoveryBranch } from './removeDiscoveryBranch.ts';
import { reservedTask, type CollectorTask } from './reservedTask.ts';
import { isApiDiscovery, isWebDiscovery } from './toolFamilies.ts';

export const PUBLIC_WEB = 'public-web';

export interface WorkerSourceScope {
  task: CollectorTask;
  mode: SourceMode;
  /** The run only collects. */
  collectorSnapshot: boolean;
}

/** Cuts the copy down to the sources of the scan's task that the run carries out; null for every other run. */
export function prepareRfpWorkerSourceScope(
  request: RunPreparationRequest,
  playbook: PlaybookCopy,
): WorkerSourceScope | null {
  const task = reservedTask(request);
  if (!task) return null;
  const apiSources = task.expectedSources.filter((source) => source !== PUBLIC_WEB);
  const searchesWeb = task.expectedSources.includes(PUBLIC_WEB);
  const mode = !searchesWeb ? 'api' : apiSources.length > 0 ? 'mixed' : 'web';
  if (mode === 'api') {
    removeDiscoveryBranch(playbook, isWebDiscovery);
    addInstruction(
      playbook,
      `Runtime source assignment: search only ${apiSources.join(', ')}. Do not call web_search, fetch_web, or resolve_procurement_domains in this worker; public-web discovery has its own run.`,
    );
  } else if (mode === 'web') {
    removeDiscoveryBranch(playbook, isApiDiscovery);
    playbook.name = 'Search Public-Web RFPs';
    playbook.description = 'Search public procurement pages outside the structured HigherGov source.';
    addInstruction(
      playbook,
      'Runtime source assignment: search public-web procurement sources only. Do not call search_rfps; HigherGov discovery has its own run. Keep to the bounded web-search plan and retain only pages that show procurement intent.',
    );
  }
  return { task, mode, collectorSnapshot: applyCollectorOnlySnapshot(playbook, task, mode) };
}

export function addInstruction(playbook: PlaybookCopy, instruction: string): void {
  playbook.instructions = `${playbook.instructions ?? ''}\n\n${instruction}`;
}
