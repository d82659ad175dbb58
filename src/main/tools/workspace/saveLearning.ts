/*
 * Stores one sentence as a long-term memory of the workspace, marked as coming from the agent. Two
 * kinds of task are turned away before anything is written: incognito ones are skipped, and room
 * work gets an error that names another place. Of the category only one thing is stored, whether
 * it forbids.
 */
import { z } from 'zod';
import { insertMemoryItem } from '#main/knowledge/index.ts';
import { LastDaySchema } from '#shared/schemas/memory.ts';
import { defineTool } from '../registry/defineTool.ts';
import { optionalText, requiredText } from '../support/parseInput.ts';

/** The category of what whoever writes for the owner is always told. */
export const FORBIDDEN = 'forbidden';

export const saveLearning = defineTool({
  name: 'save_learning',
  description:
    'Remember for all later work a way that worked, or what the owner asks you to. What they merely tell you, correct or take back is kept without it.',
  input: z.object({
    statement: requiredText.describe('One clear sentence'),
    category: optionalText.describe(`"${FORBIDDEN}" if it must not be done or told`),
    topic: optionalText.describe('A few words'),
    until: optionalText.describe('YYYY-MM-DD, the last day it holds'),
  }),
  sideEffects: 'internal_write',
  riskLevel: 'low',
  permissionCategory: 'write_artifacts',
  mockResponse: { id: 'memory-mock', statement: 'Sample learning', category: null },
  run({ statement, category, topic, until }, { workspaceId, task }) {
    // Asked before the room, so an incognito task in a room is not told to save its result
    // elsewhere.
    if (task.incognito) return { skipped: 'incognito session' };
    if (task.roomScope) return { error: NOT_IN_ROOMS };

    // The last day is parsed while these values are gathered, so if the schema rejects it, nothing
    // is inserted.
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
      holdsUntil: LastDaySchema.parse(until ?? undefined),
      forbids: category?.toLowerCase() === FORBIDDEN,
    });
    // The category goes back as it was given, even where it was not stored.
    return { id, statement, category };
  },
});

const NOT_IN_ROOMS =
  'Workspace-wide learning is disabled for room work. Save the result to this room’s Knowledge instead.';
