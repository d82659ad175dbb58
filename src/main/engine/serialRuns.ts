import { isRecord } from '#shared/isRecord.ts';
import type { RunRow } from './runs.ts';

/** The compiled plan that the run was prepared with. */
export function runPlan({ playbookSnapshot }: Pick<RunRow, 'playbookSnapshot'>): Record<string, unknown> {
  const plan = playbookSnapshot?.planData;
  return isRecord(plan) ? plan : {};
}

/** Whether the steps of the run's plan are carried out one by one, and not by one agent. */
export function isSerialRun(run: Pick<RunRow, 'playbookSnapshot'>): boolean {
  const { executionPolicy } = runPlan(run);
  return isRecord(executionPolicy) && executionPolicy.executor === 'serial';
}
