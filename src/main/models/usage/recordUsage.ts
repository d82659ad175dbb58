import { getDb, llmUsage, timestamp } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import { generateId } from '#shared/ids.ts';
import { computeCost } from '../catalog/computeCost.ts';
import { computeCost as computeReportCost } from '../catalog/costReport.ts';
import type { LlmUsage } from '../gateway/types.ts';
import { resolveUsageAttribution, type UsageAttribution } from './usageAttribution.ts';

const log = createLogger('model-usage');

export interface CallUsage extends LlmUsage, UsageAttribution {
  workspaceId: string;
  model: string;
  /** What the call was for. */
  usageType?: string;
  stepId?: string | null;
}

/** Prices one model call and keeps it for the cost reports. Never fails; returns US dollars. */
export function recordUsage(call: CallUsage): number {
  const { workspaceId, model, inputTokens, outputTokens, usageType, stepId } = call;
  const { cacheCreationInputTokens, cacheReadInputTokens } = call;
  const cost = computeCost(model, inputTokens, outputTokens, cacheCreationInputTokens, cacheReadInputTokens);
  insertRow({
    workspaceId,
    model,
    inputTokens,
    outputTokens,
    cacheCreationTokens: cacheCreationInputTokens,
    cacheReadTokens: cacheReadInputTokens,
    cost,
    stepId,
    usageType,
    ...resolveUsageAttribution(call),
  });
  return cost;
}

/** Keeps the usage of a one-off generation, which belongs to no run, chat, agent or room. Never fails. */
export function recordGenerationUsage(
  workspaceId: string,
  model: string,
  inputTokens: number,
  outputTokens: number,
  usageType: string,
): void {
  const cost = computeReportCost(model, inputTokens, outputTokens);
  insertRow({ workspaceId, model, inputTokens, outputTokens, cost, usageType });
}

function insertRow(row: Omit<typeof llmUsage.$inferInsert, 'id' | 'createdAt'>): void {
  try {
    getDb()
      .insert(llmUsage)
      .values({ id: generateId(), createdAt: timestamp(), ...row })
      .run();
  } catch (err) {
    log.warn({ err, model: row.model }, 'Failed to record LLM usage — cost report may undercount');
  }
}
