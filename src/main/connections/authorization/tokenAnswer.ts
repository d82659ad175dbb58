import { z } from 'zod';
import { REFRESH_TOKEN_KEY } from '../catalog/accountTemplates.ts';
import type { IntegrationOAuth } from '#shared/integrationTemplate.ts';
import { deleteConnectionCredential, storeConnectionCredential } from '../vault/connectionCredentials.ts';

/** What a token endpoint answers, with a success or a failure. Other fields stay. */
export const TokenAnswerSchema = z.looseObject({
  access_token: z.string().optional().catch(undefined),
  refresh_token: z.string().optional().catch(undefined),
  scope: z.string().optional().catch(undefined),
  bot: z.object({ access_token: z.string() }).optional().catch(undefined),
  error: z.unknown().optional(),
});
export type TokenAnswer = z.infer<typeof TokenAnswerSchema>;

const MAX_ERROR = 80;

/** The token that the owner granted; some services give it to their bot. */
export function accessTokenOf(answer: TokenAnswer): string {
  const token = answer.access_token || answer.bot?.access_token;
  if (token) return token;
  const { error } = answer;
  const reason = typeof error === 'string' ? ` (${error.slice(0, MAX_ERROR)})` : '';
  const names = Object.keys(answer)
    .filter((name) => answer[name] !== undefined)
    .toSorted()
    .join(', ');
  throw new Error(
    `Token exchange failed${reason}: the response had no access token (fields: ${names || 'none'})`,
  );
}

/** Keeps a sign-in where the integration's server gets it from. */
export function storeTokens(connectionId: string, oauth: IntegrationOAuth, answer: TokenAnswer): void {
  storeConnectionCredential(connectionId, oauth.tokenField, accessTokenOf(answer));
  // One of an earlier sign-in may belong to another account.
  if (answer.refresh_token) storeConnectionCredential(connectionId, REFRESH_TOKEN_KEY, answer.refresh_token);
  else deleteConnectionCredential(connectionId, REFRESH_TOKEN_KEY);
}

/** The scopes that were granted, each once; null when the provider does not say. */
export function grantedScopes({ scope }: TokenAnswer): string[] | null {
  const scopes = new Set((scope ?? '').split(/[\s,]+/).filter(Boolean));
  return scopes.size > 0 ? [...scopes] : null;
}
