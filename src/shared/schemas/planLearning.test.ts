/*
 * Checks the rules that tie a learning's kind to its scope. Each row adds a kind and some scope
 * fields to one otherwise valid learning.
 */
import { expect, test } from 'vitest';
import { PlanLearningSchema } from './planLearning.ts';

const learning = {
  wesVersion: '0.1',
  detail: 'the search returned nothing',
  confidence: 0.8,
  evidence: { runIds: ['r1'], sampleSize: 1 },
  createdAt: '2026-01-01T00:00:00.000Z',
};

test.each([
  ['tool_binding_unreliable', {}, 'tool_binding_* learnings require scope.toolName'],
  ['tool_binding_unreliable', { toolName: 'web_search' }, undefined],
  [
    'criteria_ineffective',
    { toolName: 'web_search' },
    'criteria_ineffective learnings require scope.actionType',
  ],
  ['criteria_ineffective', { actionType: 'send' }, undefined],
  ['failure_pattern', {}, undefined],
])('a learning of kind %s about %o', (kind, scope, message) => {
  const result = PlanLearningSchema.safeParse({ ...learning, kind, scope: { workspaceId: 'w', ...scope } });
  // A row without a message passes only if parsing succeeds, because `error` is then undefined and
  // so is the whole chain.
  expect(result.error?.issues[0]?.message).toBe(message);
});
