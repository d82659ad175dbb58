/*
 * Collects the state of the installation, turns it into plain text and writes that to the
 * clipboard, telling the outcome in a toast. The hook fetches and reports, while the text is built
 * by a separate function that takes the time as an argument, so its result depends on nothing but
 * its input.
 */
import type { inferRouterOutputs } from '@trpc/server';
import { useState } from 'react';
import { toast } from 'sonner';
import type { AppRouter } from '#main/router/index.ts';
import { api } from '#renderer/shell/procedures/index.ts';

/** Puts the state of this installation on the clipboard. */
export function useCopyDiagnostics(doneText = 'Diagnostics copied — paste them into this message.') {
  const utils = api.useUtils();
  const [isCopying, setIsCopying] = useState(false);
  const copy = async () => {
    setIsCopying(true);
    try {
      // A stale time of 0 passes over a cached answer, so the counts are those of the moment of
      // copying.
      const status = await utils.diagnostics.getStatus.fetch(undefined, { staleTime: 0 });
      await navigator.clipboard.writeText(diagnosticsText(status, new Date()));
      toast.success(doneText);
    } catch (error) {
      // Reached when the status cannot be fetched as well as when the clipboard refuses the text.
      toast.error('Could not copy diagnostics', {
        description: error instanceof Error ? error.message : String(error),
      });
    } finally {
      // Runs after success and failure alike, so a failed copy does not leave `isCopying` set.
      setIsCopying(false);
    }
  };
  return { copy, isCopying };
}

type InstallationStatus = inferRouterOutputs<AppRouter>['diagnostics']['getStatus'];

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
