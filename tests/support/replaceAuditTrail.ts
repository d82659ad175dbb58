import { auditTrail, type AuditTrail } from '#main/db/index.ts';

/** Sends what would be audited elsewhere; the returned function takes that back. */
export function replaceAuditTrail(replacement: AuditTrail): () => void {
  const real = { ...auditTrail };
  Object.assign(auditTrail, replacement);
  return () => void Object.assign(auditTrail, real);
}
