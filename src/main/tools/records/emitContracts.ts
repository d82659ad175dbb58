/*
 * Makes sure at the end of the chain from pack to feed that declared records get published,
 * without relying on the agent. The contracts come from the plan's finalize_records steps or,
 * failing those, from the pack's playbooks. Each one is run through finalizeSelection page by
 * page, and its outcome is reported on its own.
 */
import type { AgentTask } from '#main/contracts/agents.ts';
import { createLogger } from '#main/log/index.ts';
import { isRecord } from '#shared/isRecord.ts';
import { getSolutionPack } from '#shared/packs/catalog.ts';
import { finalizeRecords, finalizeSelection } from './finalizeRecords.ts';

const log = createLogger('emit-contracts');

const DEFAULT_MIN_SCORE = 70;
/**
 * Finds a placeholder such as "{{name}}" that has not been filled in.
 */
const TEMPLATE_TOKEN = /\{\{[^{}]+\}\}/;

/** What a pack's playbooks must publish, as the inputs of `finalize_records`. */
export interface EmitContract {
  collection: string;
  minScore: number;
  where?: Record<string, unknown>;
  promoteToSeenStream: string;
  emitAs: { packId: string; recordType: string };
}

export interface EnforcementResult {
  stepId: string;
  collection: string;
  executed: boolean;
  error?: string;
  finalized?: number;
  emitted?: number;
  promoted?: number;
  skipped?: number;
}

/**
 * The inputs are unknown because they come from a stored plan; each is checked before use.
 */
interface PlanStep {
  id: string;
  toolName?: unknown;
  staticInputs?: unknown;
}

/**
 * Joins two parts of a playbook: its entity names the collection and the seen stream, and each
 * emit_records operation the record type and the selection.
 */
export function declaredEmitContracts(packId: string): EmitContract[] {
  const contracts = (getSolutionPack(packId)?.playbooks ?? []).flatMap(({ requirements, semanticPlan }) => {
    const { collectionName: collection, dedupStream } = requirements?.entity ?? {};
    // Without a stream, published records could not be marked as seen, so such a playbook declares
    // nothing.
    if (!collection || !dedupStream) return [];
    return (semanticPlan?.operations ?? []).flatMap(({ type, toolArgs = {} }): EmitContract[] => {
      const { recordType, minScore, where } = toolArgs;
      if (type !== 'emit_records' || typeof recordType !== 'string') return [];
      const contract = {
        collection,
        minScore: typeof minScore === 'number' ? minScore : DEFAULT_MIN_SCORE,
        ...(isRecord(where) && { where }),
        promoteToSeenStream: dedupStream,
        emitAs: { packId: typeof toolArgs.packId === 'string' ? toolArgs.packId : packId, recordType },
      };
      return [contract];
    });
  });
  // Playbooks may declare the same contract. Its JSON text is the key, so two count as one only if
  // their members also stand in the same order.
  return [...new Map(contracts.map((contract) => [JSON.stringify(contract), contract])).values()];
}

const emitAsOf = ({ staticInputs }: PlanStep): Record<string, unknown> =>
  isRecord(staticInputs) && isRecord(staticInputs.emitAs) ? staticInputs.emitAs : {};

/**
 * Publishes what the plan, or else the pack, says that a run must publish, whether or not its agent has done so:
 * a second time changes nothing. Never rejects.
 */
export async function enforceEmitContracts({
  planSteps = [],
  packId,
  workspaceId,
  task,
}: {
  planSteps?: readonly PlanStep[] | undefined;
  packId?: string | undefined;
  workspaceId: string;
  task: AgentTask;
}): Promise<EnforcementResult[]> {
  // One such step in the plan is enough to leave the pack's contracts out, even if the loop below
  // passes over it.
  let steps = planSteps.filter((step) => step.toolName === finalizeRecords.name && emitAsOf(step).packId);
  if (steps.length === 0 && packId) {
    steps = declaredEmitContracts(packId).map((staticInputs, index) => ({
      id: `pack-contract:${packId}:${index}`,
      staticInputs,
    }));
  }
  const results: EnforcementResult[] = [];
  for (const step of steps) {
    const { id: stepId, staticInputs } = step;
    // Steps without a record type or a collection are passed over and leave no result.
    if (!isRecord(staticInputs) || !emitAsOf(step).recordType) continue;
    const { collection } = staticInputs;
    if (typeof collection !== 'string' || !collection) continue;
    const failure = (error: string) => ({ stepId, collection, executed: false, error });
    // The JSON text covers nested values too, such as those in `where`. An unfilled token would be
    // compared as plain text and select the wrong records.
    if (TEMPLATE_TOKEN.test(JSON.stringify(staticInputs))) {
      results.push(failure('unresolved template tokens in declared inputs'));
      continue;
    }
    // Each step has its own try, so one failure does not keep the later steps from running.
    try {
      results.push({
        stepId,
        collection,
        ...(await finalizeAllPages(staticInputs, { ...task, workspaceId })),
      });
    } catch (err) {
      log.warn({ err, stepId, collection }, 'emit-contract enforcement failed (non-fatal)');
      results.push(failure(err instanceof Error ? err.message : String(err)));
    }
  }
  return results;
}

/** Only the candidates of a scan come in more than one page. */
async function finalizeAllPages(
  inputs: Record<string, unknown>,
  task: AgentTask,
): Promise<Omit<EnforcementResult, 'stepId' | 'collection'>> {
  // Summed over the pages; a count that a page leaves out adds 0.
  const counts = { finalized: 0, emitted: 0, promoted: 0, skipped: 0 };
  let isIncomplete = false;
  let after: string | undefined;
  do {
    const page = await finalizeSelection({ ...inputs, after }, task, { managedRfpPublicationOnly: true });
    if ('error' in page) return { executed: false, error: page.error };
    // The same cursor again would fetch the same page for ever.
    if (after && page.nextCursor === after) throw new Error('RFP finalization cursor did not advance');
    for (const name of ['finalized', 'emitted', 'promoted', 'skipped'] as const)
      counts[name] += page[name] ?? 0;
    // One incomplete page marks the whole run, even when later pages are complete.
    isIncomplete ||= page.pageIncomplete === true;
    after = page.nextCursor ?? undefined;
  } while (after);
  // An incomplete run still counts as executed: the error stands beside the counts of what was
  // published.
  return {
    executed: true,
    ...(isIncomplete && { error: 'RFP candidate processing remains incomplete' }),
    ...counts,
  };
}
