import { type AuditEvent, auditTrail, getDb, invalidateActorCache } from '#main/db/index.ts';
import { AccountUserSchema, type AccountUser, type SignInStatus } from '#shared/schemas/account.ts';
import { DEFAULT_WORKSPACE_ID } from '#shared/workspace.ts';
import {
  credentialKeysUnder,
  deleteCredentialRow,
  readCredentialRow,
  upsertCredentialRow,
} from '../vault/credentialRows.ts';
import { signInMethods } from './accountSettings.ts';

/** Fixed for the life of an installation. */
const AUTH_KEYS = {
  accessToken: 'account:accessToken',
  refreshToken: 'account:refreshToken',
  userProfile: 'account:userProfile',
} as const;

export type AuthField = keyof typeof AUTH_KEYS;

let sessionGeneration = 0;

/** Another number means that another owner signed in, or that this one signed out. */
export const getAuthSessionGeneration = (): number => sessionGeneration;

export function storeAuthCredential(field: AuthField, value: string): void {
  upsertCredentialRow(AUTH_KEYS[field], value);
  if (field === 'userProfile') sessionGeneration++;
}

export function getAuthCredential(field: AuthField): string | null {
  return readCredentialRow(AUTH_KEYS[field]);
}

/** Ends the session also for a refresh under way, which would otherwise sign the owner in again. */
export function clearAllAuthCredentials(): void {
  sessionGeneration++;
  getDb().transaction(() => {
    for (const key of Object.values(AUTH_KEYS)) deleteCredentialRow(key);
  });
  invalidateActorCache();
}

/** Records a completed sign-in: all of it or nothing. */
export function storeTokens(accessToken: string, refreshToken: string, user: AccountUser): void {
  getDb().transaction(() => {
    storeAuthCredential('accessToken', accessToken);
    storeAuthCredential('refreshToken', refreshToken);
    storeAuthCredential('userProfile', JSON.stringify(user));
  });
  invalidateActorCache();
  recordEvent({
    action: 'auth.login',
    outcome: 'success',
    objectId: user.id,
    objectName: user.email,
    trigger: 'manual',
    details: { emailVerified: user.emailVerified },
  });
}

/** New tokens for the owner who is signed in. */
export function renewTokens(tokens: { accessToken: string; refreshToken: string }): void {
  getDb().transaction(() => {
    storeAuthCredential('accessToken', tokens.accessToken);
    storeAuthCredential('refreshToken', tokens.refreshToken);
  });
}

export function signOut(): void {
  const user = signedInUser();
  if (user) {
    recordEvent({
      action: 'auth.logout',
      outcome: 'success',
      objectId: user.id,
      objectName: user.email,
      trigger: 'manual',
    });
  }
  clearAllAuthCredentials();
}

/** The account service no longer accepts the session. */
export function endExpiredSession(status: number): void {
  recordEvent({
    action: 'auth.session_expired',
    outcome: 'failure',
    reason: `Refresh token rejected by the auth service (HTTP ${status})`,
    trigger: 'schedule',
  });
  clearAllAuthCredentials();
}

export function signedInUser(): AccountUser | null {
  const profile = getAuthCredential('accessToken') && getAuthCredential('userProfile');
  if (!profile) return null;
  try {
    return AccountUserSchema.parse(JSON.parse(profile));
  } catch {
    return null;
  }
}

export function getSignInStatus(): SignInStatus {
  const user = signedInUser();
  // A secret that cannot be read counts as missing. This throws where the whole store cannot be read, so that the
  // owner is told that, and not asked to set up an account anew.
  if (!user) credentialKeysUnder('account:');
  return { tier: user ? 'registered' : 'anonymous', user, methods: signInMethods() };
}

function recordEvent(event: AuditEvent): void {
  auditTrail.auditLenient(DEFAULT_WORKSPACE_ID, { objectType: 'account', ...event });
}
