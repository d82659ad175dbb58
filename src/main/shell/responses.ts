import { appWindows } from '#main/contracts/desktop.ts';
import { inboxEmailImageResponse } from '#main/programs/inbox/index.ts';
import { EMAIL_IMAGE_SCHEME } from '#shared/email/sanitizedHtml.ts';
import { contentSecurityPolicy } from './contentSecurityPolicy.ts';
import { attachmentResponse, managedFileResponse, previewResponse } from './schemes/handlers.ts';
import { pageResponse } from './schemes/pageResponse.ts';

interface ResponseSettings {
  windowDir: string;
  env: NodeJS.ProcessEnv;
}

/**
 * Answers the window's requests for the page and for Tavrin's own schemes, and sets the page's policy.
 * `pageAnswered` resolves with the first answer, which is the page's document.
 */
export function installResponses({ windowDir, env }: ResponseSettings): { pageAnswered: Promise<void> } {
  const answered = Promise.withResolvers<void>();
  const policy = contentSecurityPolicy({
    devServerUrl: env.TAVRIN_DEV_SERVER_URL,
    accountServiceOrigin: env.TAVRIN_AUTH_URL ? new URL(env.TAVRIN_AUTH_URL).origin : undefined,
  });
  appWindows.setResponseHeaders((url, headers) => {
    answered.resolve();
    // A preview carries a policy of its own.
    if (!url.startsWith('tavrin-preview:')) headers.set('Content-Security-Policy', policy);
    return headers;
  });
  appWindows.handleScheme('app', (request) => pageResponse(request.url, windowDir));
  appWindows.handleScheme('tavrin-file', (request) => managedFileResponse(request.url));
  appWindows.handleScheme('tavrin-attachment', (request) => attachmentResponse(request.url));
  appWindows.handleScheme('tavrin-preview', (request) => previewResponse(request.url));
  appWindows.handleScheme(EMAIL_IMAGE_SCHEME, (request) => inboxEmailImageResponse(request.url));
  return { pageAnswered: answered.promise };
}
