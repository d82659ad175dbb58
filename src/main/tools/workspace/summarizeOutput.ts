import { and, eq } from 'drizzle-orm';
import { getDb, workflowRuns } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import type { ToolDefinition, ToolInput } from '../registry/toolDefinition.ts';
import { textList } from '../support/inputText.ts';

const log = createLogger('workspace-tools');

const SEVERITIES = ['info', 'warning', 'critical'];

const cut = (value: unknown, length: number): string =>
  typeof value === 'string' ? value.slice(0, length) : '';

const cutList = (value: unknown, length: number): string[] =>
  textList(value)
    .slice(0, 5)
    .map((text) => text.slice(0, length));

/** What the Home feed shows of a run. */
function toRunSummary(input: ToolInput) {
  const sources = cutList(input.sources, 200);
  return {
    headline: cut(input.headline, 80),
    teaser: cut(input.teaser, 280),
    highlights: cutList(input.highlights, 120),
    silent: input.silent === true,
    kind: input.kind === 'insight' ? 'insight' : 'brief',
    ...(SEVERITIES.includes(String(input.severity)) && { severity: input.severity }),
    ...(sources.length > 0 && { sources }),
  };
}

const text = { type: 'string' };

export const summarizeOutput: ToolDefinition = {
  name: 'summarize_output',
  description:
    'Write the card with which Home shows the result of this run: what the owner should know at a glance. Call it once, at the end. Set silent when there is nothing new.',
  inputSchema: {
    type: 'object',
    properties: {
      headline: { ...text, description: 'At most 80 characters' },
      teaser: { ...text, description: 'One or two sentences, at most 280 characters' },
      highlights: { type: 'array', items: text, description: 'At most 5, each at most 120 characters' },
      silent: { type: 'boolean', description: 'Nothing worth a card' },
      kind: { ...text, enum: ['brief', 'insight'] },
      severity: { ...text, enum: SEVERITIES },
      sources: { type: 'array', items: text },
    },
    required: ['headline', 'teaser'],
  },
  sideEffects: 'internal_write',
  sideEffectClass: 'event',
  riskLevel: 'low',
  reliability: 'idempotent_write',
  bookkeeping: true,
  async execute(input, { workspaceId, task }) {
    const runSummary = toRunSummary(input);
    if (task.runId) {
      try {
        getDb()
          .update(workflowRuns)
          .set({ runSummary })
          .where(and(eq(workflowRuns.id, task.runId), eq(workflowRuns.workspaceId, workspaceId)))
          .run();
      } catch (err) {
        log.warn({ err, runId: task.runId }, 'summarize_output persist failed (non-fatal)');
      }
    }
    return { ...runSummary, __runSummary: true };
  },
};
