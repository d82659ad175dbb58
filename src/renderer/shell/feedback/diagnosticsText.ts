/*
 * Turns an installation's status into plain lines of text, with the time passed in so that the
 * same input gives the same text.
 */
import type { inferRouterOutputs } from '@trpc/server';
import type { AppRouter } from '#main/router/index.ts';

/**
 * Derived from the router's answer, so a field renamed there fails to compile here.
 */
type InstallationStatus = inferRouterOutputs<AppRouter>['diagnostics']['getStatus'];

/**
 * 1024 times 1024: a database of 5,242,880 bytes is shown as 5.0 MB.
 */
const BYTES_PER_MB = 1_048_576;

/** What support asks of an installation, to paste into a message. */
export function diagnosticsText(status: InstallationStatus, now: Date): string {
  const { anthropic, google, openai } = status.providers;
  return [
    `Tavrin diagnostics — ${now.toISOString()}`,
    `Providers: anthropic=${anthropic.state}, google=${google.state}, openai=${openai.state}`,
    `Active runs: ${status.activeRuns}`,
    `Scheduled hooks: ${status.scheduledHooks}`,
    `Connected MCP: ${status.connectedMcp}`,
    `Database size: ${(status.dbSizeBytes / BYTES_PER_MB).toFixed(1)} MB`,
    `Errors in last 24h: ${status.recentErrors24h}`,
  ].join('\n');
}
