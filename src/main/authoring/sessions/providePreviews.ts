/*
 * Plugs the planner's preview calls into this code's own handlers: events go to the event log,
 * draft previews to `playbookDraft.ts`, mock outputs to the step state. The caller receives the
 * function that `provide` returns.
 */
import { authoringPreviews } from '#main/contracts/authoringPreviews.ts';
import { provide } from '#main/contracts/service.ts';
import { recordAndPublish } from '../events/eventLog.ts';
import { stepStateService } from '../steps/stepStateService.ts';
import { mergePlaybookDraftOutputPreview } from './playbookDraft.ts';

/** Lets the planner's preview of a result reach its session. */
export const providePreviews = (): (() => void) =>
  provide(authoringPreviews, {
    // `void` drops the result, so the planner has nothing to wait for or inspect.
    recordAndPublish: (sessionId, type, payload) => void recordAndPublish(sessionId, type, payload),
    mergePlaybookDraftOutputPreview,
    saveStepMockOutput: stepStateService.saveMockOutput,
  });
