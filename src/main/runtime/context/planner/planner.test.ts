/*
 * Tests what the planner learns from a workspace, from the parts up to the whole prompt. The first
 * cases check how a learning becomes a line, how a template is scored and when it is close enough.
 * The last one stores learnings, a session and a schedule, builds a real context and looks for all
 * of them in the notes.
 */
import { expect, test } from 'vitest';
import { CADENCE_PREFILL } from '#main/contracts/planAuthoring.ts';
import {
  authoringSessions,
  chatMessages,
  chatSessions,
  getDb,
  memoryItems,
  timestamp,
  upsertSetting,
} from '#main/db/index.ts';
import type { PlanLearning } from '#shared/schemas/planLearning.ts';
import { plannerAgentId } from '#shared/agentTemplates.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { createContextBuilder } from '../contextBuilder.ts';
import { buildPlannerHints } from './plannerLayer.ts';
import { formatHint } from './reliabilityHints.ts';
import { buildTemplateSection, scoreTemplate, tokenize } from './templateMatch.ts';

useTestDatabase();

const now = timestamp();
/**
 * Detail and confidence stay fixed, so that a case differs only in kind, sample size and scope.
 */
const learning = (
  kind: PlanLearning['kind'],
  sampleSize = 1,
  scope: Partial<PlanLearning['scope']> = {},
): PlanLearning => ({
  wesVersion: '0.1',
  kind,
  scope: { workspaceId: 'w', ...scope },
  detail: 'Too slow',
  confidence: 1,
  evidence: { runIds: [], sampleSize },
  createdAt: now,
});

// A usage count of 2 reads as 3 prior runs and 1 as 2, while 0 leaves them out. The sample size
// gives "1 run" or "seen 4x".
test.each([
  [
    learning('tool_binding_reliable', 1, { toolName: 'a' }),
    0,
    '- a is reliable for actionType=(unspecified actionType) (1 run)',
  ],
  [
    learning('tool_binding_unreliable', 4, { toolName: 'a' }),
    2,
    '- a is unreliable for actionType=(unspecified actionType) (seen 4x, 3 prior runs) — Too slow',
  ],
  [
    learning('failure_pattern', 1),
    1,
    '- (unspecified actionType) steps have failed before (1 run, 2 prior runs): Too slow',
  ],
])('%# a learning becomes one line', (item, usageCount, line) => {
  expect(formatHint(item, usageCount)).toBe(line);
});

// In the second case two of the four words of the intent stand in the name, which gives 0.5. The
// search key that matches nothing does not pull the first case below 1.
test.each([
  ['invoice reminder', ['overdue email'], 'Invoice reminder', 1],
  ['invoice reminder weekly report', ['overdue email'], 'Invoice reminder', 0.5],
  ['invoice', [], 'To do', 0],
])('"%s" against a template', (intent, templateSearchKeys, name, score) => {
  expect(scoreTemplate(tokenize(intent), { name, templateSearchKeys })).toBe(score);
});

const intent = 'Please remind customers about overdue invoices';

// The threshold 1 turns the template down, so its score lies below 1. With 1.5 it is found all the
// same, which shows that a value outside of 0 to 1 is not applied.
test.each([
  [undefined, 'invoice-reminders'],
  ['1', null],
  ['0', 'invoice-reminders'],
  ['1.5', 'invoice-reminders'],
])('with the threshold %s the template is %s', (threshold, templateId) => {
  if (threshold) upsertSetting('w', 'planner_template_threshold', threshold);
  expect(buildTemplateSection('w', `${intent} every monday`).templateId).toBe(templateId);
});

test('words that say nothing match nothing', () => {
  expect(buildTemplateSection('w', 'I want to do it')).toEqual({
    templateSection: '',
    templateId: null,
    similarityScore: null,
  });
});

test('the planner is told what earlier runs taught and which template is close, unless that is off', async () => {
  const item = { workspaceId: 'w', type: 'pattern', source: 'repair_learning', createdAt: now } as const;
  // Only the row "good" holds a learning as JSON. The other two cannot be parsed, and the build
  // has to succeed with them there, even though "broken" has the highest usage count.
  getDb()
    .insert(memoryItems)
    .values([
      { ...item, id: 'broken', content: 'no JSON', usageCount: 9 },
      { ...item, id: 'good', content: JSON.stringify(learning('repair_pattern', 3)) },
      { ...item, id: 'statistics', content: 'When a fails', category: 'strategy_effectiveness' },
    ])
    .run();
  const time = { createdAt: now, lastActivityAt: now };
  getDb().insert(chatSessions).values({ id: 'chat', workspaceId: 'w', createdAt: now, updatedAt: now }).run();
  getDb()
    .insert(authoringSessions)
    .values({
      id: 'a',
      workspaceId: 'w',
      createdBy: 'o',
      chatSessionId: 'chat',
      intentJson: { raw: intent },
      ...time,
    })
    .run();

  // The prefix matters: the schedule is found by a system message that begins with it.
  const schedule = `${CADENCE_PREFILL} trigger.schedule='0 8 * * 1'`;
  getDb()
    .insert(chatMessages)
    .values({ id: 'm', sessionId: 'chat', role: 'system', content: schedule, createdAt: now })
    .run();

  // The message says nothing about invoices, so the template below can only be found through the
  // intent stored with the session.
  const { systemPrompt, notes } = await createContextBuilder().build(
    { type: 'chat', workspaceId: 'w', agentId: plannerAgentId('w'), authoringSessionId: 'a' },
    null,
    'Yes, on Mondays',
  );
  expect(systemPrompt).toContain('# Your task: write a workflow with the owner');
  expect(notes).toContain(schedule);
  expect(notes).toContain('- (unspecified actionType) repairs that worked (seen 3x): Too slow');
  expect(notes).toContain('# Closest Exemplar — "Invoice reminders"');

  // The learnings are still stored at this point; the setting alone empties the result.
  upsertSetting('w', 'planner_hints_enabled', 'false');
  expect(buildPlannerHints('w', intent)).toEqual({
    hintsSection: '',
    hintCount: 0,
    templateSection: '',
    templateId: null,
    similarityScore: null,
  });
});
