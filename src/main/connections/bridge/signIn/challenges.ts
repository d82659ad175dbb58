import { createLogger } from '#main/log/index.ts';
import {
  deleteConnectionCredential,
  getConnectionCredential,
  storeConnectionCredential,
} from '../../vault/connectionCredentials.ts';
import type { Challenge, ReauthRequiredError } from './reauthRequiredError.ts';

const log = createLogger('mcp-oauth');

const CHALLENGE_KEY = '__oauth_challenge__';

/** A server that refused a call may accept the next handshake all the same: only a sign-in settles this. */
export function rememberChallenge({ connectionId, challenge }: ReauthRequiredError): void {
  const earlier = pendingChallenge(connectionId);
  const merged = { ...earlier, ...challenge, scope: joinScopes(earlier?.scope, challenge.scope) };
  try {
    storeConnectionCredential(connectionId, CHALLENGE_KEY, JSON.stringify(merged));
  } catch (err) {
    log.warn({ err, connectionId }, 'What the server asked for could not be remembered');
  }
}

export const pendingChallenge = (connectionId: string): Challenge | null =>
  JSON.parse(getConnectionCredential(connectionId, CHALLENGE_KEY) ?? 'null') as Challenge | null;

export const forgetChallenge = (connectionId: string): void =>
  deleteConnectionCredential(connectionId, CHALLENGE_KEY);

export const joinScopes = (...scopes: (string | undefined)[]): string | undefined =>
  [...new Set(scopes.flatMap((scope) => scope?.split(' ') ?? []).filter(Boolean))].join(' ') || undefined;
