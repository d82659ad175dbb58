import { randomUUID } from 'node:crypto';
import type { Database } from 'better-sqlite3';
import { z } from 'zod';
import type { AuditActor } from '../auditEvent.ts';
import { createLogger } from '#main/log/index.ts';
import { getSqlite } from '../../connection/current.ts';
import { timestamp } from '../../timestamp.ts';

const log = createLogger('audit');

const DEVICE_PRINCIPAL_KEY = 'audit.devicePrincipal';

const Profile = z.object({ id: z.unknown(), email: z.unknown() }).partial();

let readProfile: () => string | null = () => null;
let signedInActor: AuditActor | undefined;

/** Start-up hands in what reads the signed-in account's profile; without it nobody counts as signed in. */
export function setUserProfileReader(reader: () => string | null): void {
  readProfile = reader;
  invalidateActorCache();
}

/** Call it whenever somebody signed in or out. */
export function invalidateActorCache(): void {
  signedInActor = undefined;
}

const textOf = (value: unknown): string | null => (typeof value === 'string' && value ? value : null);

function storedProfile(): { id: string | null; email: string | null } {
  try {
    const profile = Profile.parse(JSON.parse(readProfile() ?? '{}'));
    return { id: textOf(profile.id), email: textOf(profile.email) };
  } catch (err) {
    log.warn({ err }, 'The profile of the signed-in account could not be read');
    return { id: null, email: null };
  }
}

/** Who acts when the owner does: the signed-in account, or else this device. */
export function resolveActor(sqlite: Database = getSqlite()): AuditActor {
  if (signedInActor) return signedInActor;
  const { id, email } = storedProfile();
  const actorId = id ?? email;
  // Not remembered: the keychain may only not be open yet, and a new device's id may be rolled back.
  if (!actorId)
    return { actorType: 'system', actorId: getOrCreateDevicePrincipal(sqlite), actorDisplay: 'This device' };
  signedInActor = { actorType: 'user', actorId, actorDisplay: email };
  return signedInActor;
}

function getOrCreateDevicePrincipal(sqlite: Database): string {
  try {
    const stored = sqlite.prepare<[string], string>('SELECT value FROM app_settings WHERE key = ?').pluck();
    const existing = stored.get(DEVICE_PRINCIPAL_KEY);
    if (existing) return existing;
    const created = `device:${randomUUID()}`;
    sqlite
      .prepare('INSERT OR IGNORE INTO app_settings (key, value, updated_at) VALUES (?, ?, ?)')
      .run(DEVICE_PRINCIPAL_KEY, created, timestamp());
    return stored.get(DEVICE_PRINCIPAL_KEY) || created;
  } catch (err) {
    log.warn({ err }, 'This device has no lasting id in the audit log');
    return 'device:unresolved';
  }
}

/** An agent that acts for the owner. */
export function agentActor(agentId: string, agentName: string, principal: AuditActor): AuditActor {
  return {
    actorType: 'agent',
    actorId: agentId,
    actorDisplay: agentName,
    onBehalfOfId: principal.actorId,
  };
}

export const signedInUserEmail = (): string | null => storedProfile().email?.trim() || null;
