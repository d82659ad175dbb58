import { expect, it, onTestFinished } from 'vitest';
import { type AgentRuntime } from '#main/contracts/agents.ts';
import { agentRuntime } from '#main/runtime/index.ts';
import { standIn } from '#tests/support/standIn.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { storeQueuedRun } from './engine.fixture.ts';
import { countWorkingRuns, hasStandingWork } from './standingWork.ts';
import { addHook } from './triggers/triggers.fixture.ts';

useTestDatabase();

it.each<[string, { isStanding: boolean; working?: number; prepare?: () => unknown; hasLiveChats?: boolean }]>(
  [
    ['nothing', { isStanding: false }],
    ['a schedule', { isStanding: true, prepare: () => addHook() }],
    ['a schedule that is off', { isStanding: false, prepare: () => addHook({ active: false }) }],
    ['a queued run', { isStanding: true, prepare: () => storeQueuedRun() }],
    [
      'a working run',
      { isStanding: true, working: 1, prepare: () => storeQueuedRun({ status: 'step_running' }) },
    ],
    ['a question', { isStanding: true, prepare: () => storeQueuedRun({ status: 'awaiting_input' }) }],
    ['a paused run', { isStanding: false, prepare: () => storeQueuedRun({ status: 'paused' }) }],
    ['a chat that is being answered', { isStanding: true, hasLiveChats: true }],
  ],
)('%s', (_name, { isStanding, working = 0, prepare, hasLiveChats = false }) => {
  // Holds just the one method that `hasStandingWork` calls on the runtime, hence the cast below.
  const runtime: Partial<AgentRuntime> = { hasLiveChats: () => hasLiveChats };
  onTestFinished(standIn(agentRuntime, runtime as AgentRuntime));
  prepare?.();
  expect([hasStandingWork(), countWorkingRuns()]).toEqual([isStanding, working]);
});
