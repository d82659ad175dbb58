/*
 * Starts the Microsoft 365 tool server from environment variables, joining the mail, calendar and
 * written-since tools over one Graph context built from the tokens. Errors are turned into one
 * line of text for the caller.
 */
import { z } from 'zod';
import { requiredVariable, runToolServer } from '../common/runToolServer.ts';
import { calendarTools } from './calendarTools.ts';
import { createGraph } from './graph.ts';
import { mailTools } from './mailTools.ts';
import { writtenSinceTool } from './writtenSinceTool.ts';

const accessToken = requiredVariable('MS_ACCESS_TOKEN');
/**
 * The second variable is asked for only when the first is there, so a start without both names
 * just MS_ACCESS_TOKEN.
 */
const clientId = accessToken && requiredVariable('MS_CLIENT_ID');
if (accessToken && clientId) {
  await runToolServer({
    name: 'microsoft-365',
    title: 'Microsoft 365',
    tools: [...mailTools, ...calendarTools, writtenSinceTool],
    contextFor: createGraph({
      accessToken,
      clientId,
      refreshToken: process.env.MS_REFRESH_TOKEN,
      graphUrl: process.env.MS_GRAPH_URL,
      loginUrl: process.env.MS_LOGIN_URL,
    }),
    errorText: (error) => `Microsoft 365 error: ${messageOf(error)}`,
  });
}

/** A request that never arrived says why only in its cause. */
function messageOf(error: unknown): string {
  // Tested first, because the message of a ZodError is a raw list of schema issues.
  if (error instanceof z.ZodError) return 'Microsoft answered in a form that is not understood.';
  if (!(error instanceof Error)) return String(error);
  return error.cause instanceof Error ? `${error.message}: ${error.cause.message}` : error.message;
}
