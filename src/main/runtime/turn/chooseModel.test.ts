/*
 * Checks in which order the possible sources of a model are tried. Each row gives the task's
 * fields, the workspace's default, the providers that have a key and the model expected.
 */
import { expect, test } from 'vitest';
import type { AgentTask } from '#main/contracts/agents.ts';
import { upsertSetting } from '#main/db/index.ts';
import { useModelStandIns } from '#main/models/models.fixture.ts';
import { GLM_5_3 } from '#shared/schemas/modelModes.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { resolveModelUnaliased } from './chooseModel.ts';

const { credentials } = useModelStandIns();
useTestDatabase();

const prefers = (agentPreferredModel: string): Partial<AgentTask> => ({
  modelPolicySnapshot: { agentPreferredModel },
});

// A model chosen for the turn comes back unchanged even if it is unknown, while a stored
// 'gemini-2.5-pro-latest' is resolved to 'gemini-2.5-pro'.
test.each<[string, Partial<AgentTask>, string, string[], string]>([
  [
    'a model chosen for the turn, with or without a key',
    { modelOverride: 'no-such-model' },
    '',
    [],
    'no-such-model',
  ],
  ['a mode chosen for the turn', { modelOverride: 'tavrin-private' }, '', [], GLM_5_3],
  [
    'the agent’s model',
    prefers('gemini-2.5-pro-latest'),
    'claude-opus-4-8',
    ['google', 'anthropic'],
    'gemini-2.5-pro',
  ],
  [
    'the workspace’s, when the agent’s has no key',
    prefers('gemini-2.5-pro'),
    'claude-haiku-4-5',
    ['anthropic'],
    'claude-haiku-4-5',
  ],
  ['the last resort, when a mode has no route', {}, 'tavrin-auto', [], 'claude-sonnet-4-6'],
])('takes %s', (_, fields, workspaceDefault, keys, model) => {
  // Replaced for every row, so no key carries over from the one before.
  credentials.keys = Object.fromEntries(keys.map((provider) => [provider, 'key']));
  if (workspaceDefault) upsertSetting('w', 'default_model', workspaceDefault);
  const task: AgentTask = { type: 'chat', workspaceId: 'w', agentId: 'a', ...fields };
  expect(resolveModelUnaliased(task)).toBe(model);
  // Choosing a model may change the task itself, but only the private mode may mark it.
  expect(task.private).toBe(fields.modelOverride === 'tavrin-private' ? true : undefined);
});
