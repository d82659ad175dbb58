import { z } from 'zod';
import { defineTool } from '../registry/defineTool.ts';
import { number, orNull, requiredText } from '../support/parseInput.ts';
import { bookkeepingTool } from './bookkeepingTool.ts';

const CitationSchema = z.object({
  metric: requiredText.describe('The statement or figure'),
  tool: requiredText.describe('The tool that returned it'),
  index: orNull(
    number.refine((index) => Number.isInteger(index) && index > 0, 'must be a whole number from 1'),
  ).describe('N'),
  query: orNull(z.string()),
  result: z.unknown().optional().describe('The part of the result that backs it'),
});

export const citeSources = defineTool({
  ...bookkeepingTool,
  name: 'cite_sources',
  description:
    'Show the owner what backs the figures and statements of your answer, in which the marker [cite:N] stands behind each. Cite only what a tool has returned.',
  input: z.object({
    citations: z
      .array(CitationSchema, { error: 'must be a list' })
      .refine((list) => list.length > 0, 'must not be empty'),
  }),
  run({ citations: given }) {
    const citations = given.map(({ index, query, ...citation }, position) => ({
      index: index ?? position + 1,
      ...citation,
      ...(query && { query }),
    }));
    const numbers = new Set(citations.map(({ index }) => index));
    if (numbers.size < citations.length) return { error: 'Each citation needs an index of its own.' };
    return { citations };
  },
});
