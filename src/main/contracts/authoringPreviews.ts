import { service } from './service.ts';

export interface OutputPreview {
  format: string;
  destination: string;
  description: string;
  skeletonContent: string;
}

/** What a planner shows of a playbook's result while the playbook is written. */
export interface AuthoringPreviews {
  /** Records an event of the session and publishes it on its channel. */
  recordAndPublish(
    authoringSessionId: string,
    type: 'output_preview',
    payload: OutputPreview & { stepId?: string },
  ): void | Promise<void>;
  /** Fills what the draft does not say of its result yet. Fails when the session is gone. */
  mergePlaybookDraftOutputPreview(authoringSessionId: string, preview: OutputPreview): void | Promise<void>;
  /** Keeps the preview as what a test of the step answers. */
  saveStepMockOutput(authoringSessionId: string, stepId: string, preview: OutputPreview): void;
}

export const authoringPreviews = service<AuthoringPreviews>('the writing of playbooks');
