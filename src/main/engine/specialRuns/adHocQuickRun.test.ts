/*
 * Prepares quick runs in a test database, reads one back to check the values derived for it, and
 * checks that a blank prompt and an unknown agent are refused.
 */
import { expect, it } from 'vitest';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { readRun } from '../runs.ts';
import { prepareAdHocQuickRun } from './adHocQuickRun.ts';

useTestDatabase();

it('prepares a run from a prompt alone', () => {
  const options = {
    workspaceId: 'default',
    prompt: ' Write ',
    agentId: '__assistant__',
    triggerKind: 'manual' as const,
  };
  // The card's id is a number, which does not count as text, so roomItemId stays null although the
  // room is set.
  const { runId } = prepareAdHocQuickRun({
    ...options,
    inputs: { roomId: 'room', roomResultUpdate: { id: 3 } },
  });
  expect(readRun(runId)).toMatchObject({
    agentName: 'AI Assistant',
    playbookId: '',
    taskTitle: 'Quick Task',
    roomId: 'room',
    roomItemId: null,
    inputs: { quickTaskPrompt: ' Write ' },
  });
  expect(() => prepareAdHocQuickRun({ ...options, prompt: ' ' })).toThrow('requires a non-empty prompt');
  expect(() => prepareAdHocQuickRun({ ...options, agentId: 'gone' })).toThrow('Agent gone not found');
});
