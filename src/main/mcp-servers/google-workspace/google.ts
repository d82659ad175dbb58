import { calendar, type calendar_v3 } from '@googleapis/calendar';
import { drive, type drive_v3 } from '@googleapis/drive';
import { auth as googleAuth, gmail, type gmail_v1 } from '@googleapis/gmail';
import type { z } from 'zod';
import { defineTool, type ServerTool, type ToolDefinition } from '../common/serverTool.ts';
import { announceRefreshToken } from '../common/announceRefreshToken.ts';

/** Google's services, as one call of a tool uses them. */
export interface Google {
  gmail: gmail_v1.Gmail;
  calendar: calendar_v3.Calendar;
  drive: drive_v3.Drive;
}

export const googleTool = <Input extends z.ZodObject>(
  tool: ToolDefinition<Google, Input>,
): ServerTool<Google> => defineTool(tool);

type GoogleSignIn = InstanceType<typeof googleAuth.OAuth2>;
type Env = Readonly<Record<string, string | undefined>>;

const REQUEST_TIMEOUT_MS = 60_000;

/** Signs in as the owner; the access token is renewed when Google refuses it. */
export function createGoogleSignIn(accessToken: string, env: Env): GoogleSignIn {
  const auth = new googleAuth.OAuth2({
    clientId: env.GOOGLE_CLIENT_ID,
    clientSecret: env.GOOGLE_CLIENT_SECRET,
    // A token may end before its time, for instance when the owner changes their password.
    forceRefreshOnFailure: true,
    endpoints: env.GOOGLE_OAUTH_URL ? { oauth2TokenUrl: `${env.GOOGLE_OAUTH_URL}/token` } : {},
  });
  auth.setCredentials({ access_token: accessToken, refresh_token: env.GOOGLE_REFRESH_TOKEN });
  auth.on('tokens', ({ refresh_token: renewed }) => {
    if (!renewed || renewed === auth.credentials.refresh_token) return;
    // The client goes on with the token that it held before, unless it finds this one in its place.
    auth.credentials.refresh_token = renewed;
    announceRefreshToken(renewed);
  });
  return auth;
}

export function createGoogle(auth: GoogleSignIn, env: Env, signal: AbortSignal): Google {
  const options = { auth, signal, timeout: REQUEST_TIMEOUT_MS, rootUrl: env.GOOGLE_API_URL };
  return {
    gmail: gmail({ version: 'v1', ...options }),
    calendar: calendar({ version: 'v3', ...options }),
    drive: drive({ version: 'v3', ...options }),
  };
}
