import { insertMemoryItem } from '#main/knowledge/index.ts';
import type { ToolDefinition } from '../registry/toolDefinition.ts';
import { trimmedText } from '../support/inputText.ts';

export const saveLearning: ToolDefinition = {
  name: 'save_learning',
  description:
    'Remember something for all later work in this workspace: a lasting fact, a preference of the owner, a way that worked. One clear sentence. Nothing that only matters today.',
  inputSchema: {
    type: 'object',
    properties: {
      statement: { type: 'string', description: 'What to remember, in one sentence' },
      category: { type: 'string', description: 'What kind of learning it is' },
      topic: { type: 'string', description: 'What it is about, in a few words' },
    },
    required: ['statement'],
  },
  sideEffects: 'internal_write',
  sideEffectClass: 'write',
  riskLevel: 'low',
  permissionCategory: 'write_artifacts',
  mockResponse: { id: 'memory-mock', statement: 'Sample learning', category: null },
  async execute(input, { workspaceId, task }) {
    const statement = trimmedText(input.statement);
    if (!statement) return { error: 'statement is required' };
    if (task.incognito) return { skipped: 'incognito session' };
    if (task.roomScope) return { error: NOT_IN_ROOMS };

    const category = trimmedText(input.category) || null;
    const { id } = insertMemoryItem({
      workspaceId,
      type: 'long_term',
      content: statement,
      source: 'agent',
      runId: task.runId,
      sessionId: task.sessionId,
      category,
      title: trimmedText(input.topic) || null,
      private: task.private,
    });
    return { id, statement, category };
  },
};

const NOT_IN_ROOMS =
  'Workspace-wide learning is disabled for room work. Save the result to this room’s Knowledge instead.';
