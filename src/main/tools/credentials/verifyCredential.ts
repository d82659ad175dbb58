import { createHmac, randomBytes } from 'node:crypto';
import { getNamedCredential, type CredentialRef } from '#main/connections/index.ts';
import { createLogger } from '#main/log/index.ts';
import { findCredentials } from './findCredential.ts';

const log = createLogger('credential-check');

/** How much of a credential is in order, without its value. */
export interface CredentialGrade {
  ref: CredentialRef;
  /**
   * From nothing of that name, over a field that is empty or can't be decrypted and one that holds a
   * placeholder, to a value that looks real.
   */
  level: 'missing' | 'present' | 'decryptable' | 'structurally_valid';
  /** Tells two values apart as long as Tavrin runs. */
  fingerprint?: string;
  source?: 'workspace_byok';
}

const PLACEHOLDER_PATTERNS = [
  /^(your|my|the|insert|enter|paste|add)[\s_-].*(key|token|secret|password|here)/i,
  /^<.*>$|^\[.*\]$|^\{.*\}$/,
  /^(change[\s_-]?me|placeholder|example|sample|dummy|test[\s_-]?(key|token|password)|todo|undefined|null)\b/i,
  /^(.)\1+$/,
  /x{6,}|\*{4,}|\.{3}$/i,
];

let fingerprintKey: Buffer | undefined;

/** With a key that is forgotten at the end, or a stored fingerprint would let guesses be tried out. */
function fingerprintOf(value: string): string {
  fingerprintKey ??= randomBytes(32);
  return createHmac('sha256', fingerprintKey).update(value).digest('hex').slice(0, 12);
}

/** Grades a reference before a run needs it. */
export function verifyCredential(workspaceId: string, ref: CredentialRef): CredentialGrade {
  const [found] = findCredentials(workspaceId, ref.name);
  if (!found) return { ref, level: 'missing' };
  const { home, storageName: name } = found;
  const value = getNamedCredential(home, name, ref.field);
  if (!value) return { ref, level: 'present' };
  const fingerprint = fingerprintOf(value);
  if (PLACEHOLDER_PATTERNS.some((pattern) => pattern.test(value.trim()))) {
    log.info({ name, field: ref.field }, 'credential decrypts but looks like a placeholder');
    return { ref, level: 'decryptable', fingerprint };
  }
  const stored = { name, field: ref.field };
  return { ref: stored, level: 'structurally_valid', fingerprint, source: 'workspace_byok' };
}
