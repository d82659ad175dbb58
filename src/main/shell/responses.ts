/*
 * Ties four URL schemes to the functions that answer them. `openTavrin` calls it before it opens
 * the database; the `app` scheme is already handled by then, through `openEarlyWindow`.
 */
import { appWindows } from '#main/contracts/desktop.ts';
import { inboxEmailImageResponse } from '#main/programs/inbox/index.ts';
import { EMAIL_IMAGE_SCHEME } from '#shared/email/sanitizedHtml.ts';
import { attachmentResponse, managedFileResponse, previewResponse } from './schemes/handlers.ts';

/** Answers the window's requests for Tavrin's own schemes. */
export function installResponses(): void {
  appWindows.handleScheme('tavrin-file', managedFileResponse);
  appWindows.handleScheme('tavrin-attachment', attachmentResponse);
  appWindows.handleScheme('tavrin-preview', previewResponse);
  appWindows.handleScheme(EMAIL_IMAGE_SCHEME, inboxEmailImageResponse);
}
