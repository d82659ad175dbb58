import { appWindows } from '#main/contracts/desktop.ts';
import { inboxEmailImageResponse } from '#main/programs/inbox/index.ts';
import { EMAIL_IMAGE_SCHEME } from '#shared/email/sanitizedHtml.ts';
import { attachmentResponse, managedFileResponse, previewResponse } from './schemes/handlers.ts';

/** Answers the window's requests for Tavrin's own schemes. */
export function installResponses(): void {
  appWindows.handleScheme('tavrin-file', (request) => managedFileResponse(request.url));
  appWindows.handleScheme('tavrin-attachment', (request) => attachmentResponse(request.url));
  appWindows.handleScheme('tavrin-preview', (request) => previewResponse(request.url));
  appWindows.handleScheme(EMAIL_IMAGE_SCHEME, (request) => inboxEmailImageResponse(request.url));
}
