import { z } from 'zod';
import { insertMemoryItem } from '#main/knowledge/index.ts';
import { defineTool } from '../registry/defineTool.ts';
import { optionalText, requiredText } from '../support/parseInput.ts';

export const saveLearning = defineTool({
  name: 'save_learning',
  description:
    'Remember something for all later work in this workspace: a lasting fact, a preference of the owner, a way that worked. Nothing that only matters today.',
  input: z.object({
    statement: requiredText.describe('One clear sentence'),
    category: optionalText,
    topic: optionalText.describe('A few words'),
  }),
  sideEffects: 'internal_write',
  riskLevel: 'low',
  permissionCategory: 'write_artifacts',
  mockResponse: { id: 'memory-mock', statement: 'Sample learning', category: null },
  run({ statement, category, topic }, { workspaceId, task }) {
    if (task.incognito) return { skipped: 'incognito session' };
    if (task.roomScope) return { error: NOT_IN_ROOMS };

    const { id } = insertMemoryItem({
      workspaceId,
      type: 'long_term',
      content: statement,
      source: 'agent',
      runId: task.runId,
      sessionId: task.sessionId,
      // With a category it would pass for the document of a whole topic.
      title: topic,
      private: task.private,
    });
    return { id, statement, category };
  },
});

const NOT_IN_ROOMS =
  'Workspace-wide learning is disabled for room work. Save the result to this room’s Knowledge instead.';
