import { z } from 'zod';
import type { ToolDefinition } from '../registry/toolDefinition.ts';
import { parseInput, requiredText } from '../support/parseInput.ts';
import { bookkeepingTool } from './bookkeepingTool.ts';

const CitationSchema = z.object({
  index: z.int('must be a whole number').positive('must be at least 1').optional(),
  metric: requiredText,
  tool: requiredText,
  query: z.string().nullish(),
  result: z.unknown().optional(),
});

const InputSchema = z.object({
  citations: z.array(CitationSchema, { error: 'must be a list' }).min(1, 'must not be empty'),
});

const text = { type: 'string' };

export const citeSources: ToolDefinition = {
  ...bookkeepingTool,
  name: 'cite_sources',
  description:
    'Show the owner what backs the figures and statements of your answer. Write the marker [cite:N] behind each in the answer, N being the index of the citation. Cite only what a tool has returned.',
  inputSchema: {
    type: 'object',
    properties: {
      citations: {
        type: 'array',
        items: {
          type: 'object',
          properties: {
            index: { type: 'integer', description: 'The N of [cite:N], from 1' },
            metric: { ...text, description: 'The statement or figure' },
            tool: { ...text, description: 'The tool that returned it' },
            query: { ...text, description: 'The query that was run' },
            result: { description: 'The part of the result that backs it' },
          },
          required: ['index', 'metric', 'tool'],
        },
      },
    },
    required: ['citations'],
  },
  async execute(input) {
    const { data, error } = parseInput(InputSchema, input);
    if (error !== undefined) return { error };
    const citations = data.citations.map(({ index, query, ...citation }, position) => ({
      index: index ?? position + 1,
      ...citation,
      ...(query && { query }),
    }));
    const numbers = new Set(citations.map(({ index }) => index));
    if (numbers.size < citations.length) return { error: 'Each citation needs an index of its own.' };
    return { citations };
  },
};
