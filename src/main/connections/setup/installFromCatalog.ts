/*
 * Installs a catalog entry from start to finish: picks an id, stores credentials and row,
 * connects, and announces the result. A failed connection is rethrown, so the event, the audit
 * entry and the later package check happen only after success. What stays behind depends on the
 * error: a refused package takes row and credentials with it, any other failure leaves the row
 * with its reason.
 */
import { eq } from 'drizzle-orm';
import { connections, getDb } from '#main/db/index.ts';
import { eventBus } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import { withOAuthFlowLock } from '../authorization/oauthFlowLock.ts';
import { bundledVersion } from '../bridge/transports/bundledPackages.ts';
import { findTemplate } from '../catalog/integrationCatalog.ts';
import { configOf, type IntegrationTemplate } from '#shared/integrationTemplate.ts';
import { PackageRefusedError, securityColumns, shipsWithApplication } from '../packages/checkedVersion.ts';
import { checkPackageSecurity } from '../packages/checkPackageSecurity.ts';
import { packageOf } from '../packages/packageRegistries.ts';
import { deleteConnectionCredentials, storeConnectionCredential } from '../vault/connectionCredentials.ts';
import { bringUp, recordFailure } from './bringUp.ts';
import { insertCatalogConnection, updateConnection } from './connectionRow.ts';
import { logAuditEvent } from './logAuditEvent.ts';
import { newConnectionId } from './removedConnections.ts';

const log = createLogger('connection-install');

/** Makes a connection of a catalog entry and connects it. */
export async function installFromCatalog(
  integrationId: string,
  credentials: Record<string, string> = {},
): Promise<{ id: string; toolCount: number }> {
  const template = findTemplate(integrationId);
  if (!template) throw new Error(`Unknown integration: ${integrationId}`);
  // May hand back the id that this service had before it was removed, so the credentials below
  // have to be stored under this id and no other.
  const id = newConnectionId(configOf(template));
  // Has to come before bringUp, since a server that needs a key fails to connect without it.
  for (const [field, value] of Object.entries(credentials)) storeConnectionCredential(id, field, value);
  const config = insertCatalogConnection(id, template);

  // The lock keeps a sign-in or a change of settings for the same connection from running while it
  // is brought up.
  const toolCount = await withOAuthFlowLock(id, () => bringUp(id, config)).catch((error: unknown) => {
    // The owner took the installation back.
    if (error instanceof PackageRefusedError) forget(id);
    else recordFailure(id, error);
    throw error;
  });
  eventBus.emit({ type: 'connection.connected', connectionId: id, toolCount });
  logAuditEvent(id, 'install', template.name);
  // Not awaited: the caller gets its answer without waiting for the check, whose failure is only
  // logged.
  checkShippedPackage(id, template).catch((err: unknown) =>
    log.warn({ err, connectionId: id }, 'Package security audit failed (non-fatal)'),
  );
  return { id, toolCount };
}

function forget(connectionId: string): void {
  getDb().delete(connections).where(eq(connections.id, connectionId)).run();
  deleteConnectionCredentials(connectionId);
}

/** A package that was downloaded was checked before it started; one that ships with the application can wait. */
async function checkShippedPackage(connectionId: string, template: IntegrationTemplate): Promise<void> {
  // Entries without a package, such as one that only names a program, leave here and their
  // security columns stay untouched.
  const serverPackage = packageOf(template);
  if (!serverPackage || !shipsWithApplication(serverPackage, template)) return;
  const { name } = serverPackage;
  updateConnection(connectionId, securityColumns(await checkPackageSecurity(name, bundledVersion(name))));
}
