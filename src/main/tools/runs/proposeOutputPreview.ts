import { authoringPreviews, type OutputPreview } from '#main/contracts/authoringPreviews.ts';
import { createLogger } from '#main/log/index.ts';
import type { ToolDefinition } from '../registry/toolDefinition.ts';
import { trimmedText } from '../support/inputText.ts';

const log = createLogger('run-tools');

const textOr = (value: unknown, fallback: string): string => (typeof value === 'string' ? value : fallback);

export const proposeOutputPreview: ToolDefinition = {
  name: 'propose_output_preview',
  description:
    'Show the owner what the playbook that you are writing will deliver: its format, where it goes, and a skeleton with sample content.',
  inputSchema: {
    type: 'object',
    properties: {
      format: { type: 'string', description: 'prose, table, bullets, json, slides or custom' },
      destination: { type: 'string', description: 'Where the result goes' },
      description: { type: 'string', description: 'What the result is, in a sentence' },
      skeletonContent: { type: 'string', description: 'The result with sample content' },
      stepId: { type: 'string', description: 'For the output of one step' },
    },
    required: ['skeletonContent'],
  },
  sideEffects: 'none',
  sideEffectClass: 'event',
  riskLevel: 'low',
  reliability: 'idempotent_write',
  bookkeeping: true,
  async execute(input, { authoringSessionId }) {
    const outputPreview: OutputPreview = {
      format: textOr(input.format, 'prose'),
      destination: textOr(input.destination, 'workspace'),
      description: textOr(input.description, ''),
      skeletonContent: textOr(input.skeletonContent, ''),
    };
    if (authoringSessionId) {
      await publish(authoringSessionId, outputPreview, trimmedText(input.stepId));
    }
    return { status: 'previewed', outputPreview };
  },
};

/** The preview helps the planner even when the session does not get it. */
async function publish(sessionId: string, preview: OutputPreview, stepId: string): Promise<void> {
  const attempt = async (failure: string, work: () => void | Promise<void>): Promise<boolean> => {
    try {
      await work();
      return true;
    } catch (err) {
      log.warn({ err, sessionId }, failure);
      return false;
    }
  };
  if (stepId) {
    await attempt('failed to persist mock_output_json (non-fatal)', () =>
      authoringPreviews.saveStepMockOutput(sessionId, stepId, preview),
    );
  }
  const isPublished = await attempt('failed to emit output_preview event (non-fatal)', () =>
    authoringPreviews.recordAndPublish(sessionId, 'output_preview', {
      ...preview,
      ...(stepId && { stepId }),
    }),
  );
  if (!isPublished) return;
  await attempt('mergePlaybookDraftOutputPreview failed (non-fatal)', () =>
    authoringPreviews.mergePlaybookDraftOutputPreview(sessionId, preview),
  );
}
