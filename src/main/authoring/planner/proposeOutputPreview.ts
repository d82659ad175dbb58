/*
 * Builds a sample of what a playbook will deliver and returns it to the planner, and also stores
 * and announces it when the call belongs to an authoring session. `run` makes one preview object
 * from the arguments, hands it to `publish` and returns that same object whatever `publish`
 * achieved. The writes in `publish` run one after another and each is caught by itself, so a
 * failed write ends in a log line and not in a failed tool call.
 */
import { z } from 'zod';
import { createLogger } from '#main/log/index.ts';
import { recordAndPublish } from '../events/eventLog.ts';
import { defineTool, textOrEmpty, wantedText } from '#main/tools/index.ts';
import { mergePlaybookDraftOutputPreview, type OutputPreview } from '../sessions/playbookDraft.ts';
import { stepStateService } from '../steps/stepStateService.ts';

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
    // `||` replaces empty text as well, so a blank `format` becomes `prose`; a blank description
    // stays blank.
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
  const attempt = async (failure: string, work: () => unknown): Promise<boolean> => {
    try {
      // Called and awaited inside the `try`, so that a synchronous throw and a rejected promise
      // both end as `false`.
      await work();
      return true;
    } catch (err) {
      log.warn({ err, sessionId }, failure);
      return false;
    }
  };
  if (stepId) {
    await attempt('failed to persist mock_output_json (non-fatal)', () =>
      stepStateService.saveMockOutput(sessionId, stepId, preview),
    );
  }
  const isPublished = await attempt('failed to emit output_preview event (non-fatal)', () =>
    recordAndPublish(sessionId, 'output_preview', {
      ...preview,
      ...(stepId && { stepId }),
    }),
  );
  // The draft takes the preview only once its event is recorded. A failed save of the step's
  // output above stops neither of the two.
  if (!isPublished) return;
  await attempt('mergePlaybookDraftOutputPreview failed (non-fatal)', () =>
    mergePlaybookDraftOutputPreview(sessionId, preview),
  );
}
