import { onTestFinished, vi } from 'vitest';
import { executionEngine, type ExecutionEngine } from '#main/contracts/engine.ts';
import { provide } from '#main/contracts/service.ts';
import { getDb, hooks, timestamp } from '#main/db/index.ts';
import { eventBus, type DomainEvent } from '#main/lib/index.ts';
import { generateId } from '#shared/ids.ts';
import { WORKSPACE } from '../preparation/preparation.fixture.ts';
import { readHook, type HookRow } from './hooks/hookRows.ts';

/** An active schedule that runs the playbook of `addPlaybook()`, unless the fields say otherwise. */
export function addHook(fields: Partial<typeof hooks.$inferInsert> = {}): HookRow {
  const playbookId = fields.playbookId ?? 'playbook';
  return getDb()
    .insert(hooks)
    .values({
      id: generateId(),
      workspaceId: WORKSPACE,
      name: 'A hook',
      type: 'schedule',
      config: { cron: '0 9 * * *', timezone: 'UTC' },
      action: { type: 'run_playbook', playbookId },
      playbookId,
      createdAt: timestamp(),
      ...fields,
    })
    .returning()
    .get();
}

export function hookOf(id: string): HookRow {
  const hook = readHook(id);
  if (!hook) throw new Error(`No hook ${id}`);
  return hook;
}

/** The ids of the runs that were handed to the engine while the test lasts. */
export function recordStartedRuns(): string[] {
  const started: string[] = [];
  const engine: Partial<ExecutionEngine> = {
    startRun: (runId) => void started.push(runId),
    cancelRun: vi.fn<(runId: string) => void>(),
  };
  onTestFinished(provide(executionEngine, engine as ExecutionEngine));
  return started;
}

/** The events that are published while the test lasts. */
export function recordEvents(): DomainEvent[] {
  const events: DomainEvent[] = [];
  const listen = (event: DomainEvent) => void events.push(event);
  eventBus.onAny(listen);
  onTestFinished(() => eventBus.offAny(listen));
  return events;
}
