/*
 * Builds a preview of a playbook's result and returns it to the planner. Within an authoring
 * session it is also stored for its step, announced as an event and merged into the draft, in that
 * order. Failures on that path are logged and do not reach the caller.
 */
import { z } from 'zod';
import { authoringPreviews, type OutputPreview } from '#main/contracts/authoringPreviews.ts';
import { createLogger } from '#main/log/index.ts';
import { defineTool } from '../registry/defineTool.ts';
import { textOrEmpty, wantedText } from '../support/parseInput.ts';

const log = createLogger('run-tools');

export const proposeOutputPreview = defineTool({
  name: 'propose_output_preview',
  description: 'Show the owner what the playbook that you are writing will deliver.',
  input: z.object({
    skeletonContent: wantedText.describe('The result with sample content'),
    format: textOrEmpty.describe('prose, table, bullets, json, slides or custom'),
    destination: textOrEmpty.describe('Where the result goes'),
    description: textOrEmpty.describe('What the result is, in a sentence'),
    stepId: textOrEmpty.describe('For the output of one step'),
  }),
  sideEffects: 'none',
  riskLevel: 'low',
  reliability: 'idempotent_write',
  bookkeeping: true,
  async run({ format, destination, description, skeletonContent, stepId }, { authoringSessionId }) {
    // Empty text counts as not given, hence || and not ??: a format of '' becomes 'prose'.
    const outputPreview: OutputPreview = {
      format: format || 'prose',
      destination: destination || 'workspace',
      description,
      skeletonContent,
    };
    if (authoringSessionId) await publish(authoringSessionId, outputPreview, stepId);
    return { status: 'previewed', outputPreview };
  },
});

/** The preview helps the planner even when the session does not get it. */
async function publish(sessionId: string, preview: OutputPreview, stepId: string): Promise<void> {
  // Awaiting inside the try catches both a direct throw and a rejected promise. The boolean lets
  // the caller decide whether to go on.
  const attempt = async (failure: string, work: () => void | Promise<void>): Promise<boolean> => {
    try {
      await work();
      return true;
    } catch (err) {
      log.warn({ err, sessionId }, failure);
      return false;
    }
  };
  // The result is not looked at: a failed save for the step does not keep the event from going
  // out.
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
  // The draft is changed only once the event has gone through, so a failed event leaves it as it
  // was.
  if (!isPublished) return;
  await attempt('mergePlaybookDraftOutputPreview failed (non-fatal)', () =>
    authoringPreviews.mergePlaybookDraftOutputPreview(sessionId, preview),
  );
}
