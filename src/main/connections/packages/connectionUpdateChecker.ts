/*
 * Looks up the packages behind the connections at intervals and records in their rows what was
 * found; it installs nothing. start begins a loop that lasts until its signal is aborted, runAll
 * picks the rows that are due, and checkOne handles them one at a time. checkOne can also be
 * called directly and then ignores how recent the last check was. A newer package is recognised by
 * its digest, not by comparing version numbers.
 */
import { setTimeout as delay } from 'node:timers/promises';
import { eq } from 'drizzle-orm';
import { connections, getDb, timestamp } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import { findTemplate, getIntegrationId } from '../catalog/integrationCatalog.ts';
import { checkPackageSecurity, type PackageSecurityResult } from './checkPackageSecurity.ts';
import { packageOf, type ServerPackage } from './packageRegistries.ts';

const HOUR = 60 * 60_000;
export const INITIAL_DELAY_MS = 30_000;
export const CHECK_INTERVAL_MS = 4 * HOUR;
export const SKIP_IF_CHECKED_WITHIN_MS = 4 * HOUR;
export const STAGGER_DELAY_MS = 2000;

const log = createLogger('connection-updates');

type Connection = typeof connections.$inferSelect;

export interface UpdateCheck {
  updateAvailable: boolean;
  latestVersion: string | null;
  currentDigest: string | null;
  latestDigest: string | null;
  auditResult: PackageSecurityResult;
}

/** Finds out which connections run a server package that has a newer version or became unsafe. */
export class ConnectionUpdateChecker {
  /**
   * Belongs to the current loop; null before the first start and after stop.
   */
  private running: AbortController | null = null;

  start(): void {
    // A second start replaces the loop, so two never go on side by side.
    this.running?.abort();
    const running = new AbortController();
    this.running = running;
    // Not awaited, as it lasts until stop. Failed rounds and aborted waits are caught inside.
    void this.repeat(running.signal);
    log.info('Connection update checker started');
  }

  stop(): void {
    if (!this.running) return;
    this.running.abort();
    this.running = null;
    log.info('Connection update checker stopped');
  }

  private async repeat(signal: AbortSignal): Promise<void> {
    // An aborted wait resolves instead of rejecting, so the loop condition alone decides whether
    // to go on. With ref false the timer does not keep the process alive.
    const wait = (ms: number) => delay(ms, undefined, { signal, ref: false }).catch(() => {});
    await wait(INITIAL_DELAY_MS);
    for (let name = 'Initial'; !signal.aborted; name = 'Periodic') {
      try {
        await this.runAll(signal);
      } catch (err) {
        log.warn({ err }, `${name} connection update check failed`);
      }
      // Counted from the end of a round, however long that round took.
      await wait(CHECK_INTERVAL_MS);
    }
  }

  /** The package that a connection's server runs from; null when it is none. */
  resolvePackageName(connection: Pick<Connection, 'npmPackage' | 'config'>): string | null {
    return resolvePackage(connection)?.name ?? null;
  }

  /** Looks a connection's package up now and records what was found. */
  async checkOne(connectionId: string, signal?: AbortSignal): Promise<UpdateCheck> {
    const ofConnection = eq(connections.id, connectionId);
    const connection = getDb().select().from(connections).where(ofConnection).get();
    if (!connection) throw new Error('Connection not found');
    const serverPackage = resolvePackage(connection);
    if (!serverPackage) throw new Error('This connection does not run a package that could be updated.');
    const { name, registry } = serverPackage;

    const options = { registry, ...(signal && { signal }) };
    // With a pin, the digest that comes back is that of the pinned version, not of the newest
    // release.
    const auditResult = await checkPackageSecurity(name, connection.pinnedVersion ?? undefined, options);
    const { status, registryIntegrity: latestDigest = null } = auditResult;
    const { packageDigest: currentDigest } = connection;
    // A recorded sha512-1.0.0 against a found sha512-2.0.0 is an update. When either digest is
    // missing, none is claimed.
    const updateAvailable = latestDigest !== null && currentDigest !== null && latestDigest !== currentDigest;
    const latestVersion = updateAvailable ? (auditResult.latestVersion ?? null) : null;
    // Offline, the update found earlier stays in the row, though the time and status of the check
    // change. packageDigest is left alone, since the next comparison needs the digest of what is
    // installed.
    getDb()
      .update(connections)
      .set({
        lastVersionCheck: timestamp(),
        auditStatus: status,
        auditResult: { ...auditResult },
        ...(status !== 'offline' && { latestVersion, latestDigest: updateAvailable ? latestDigest : null }),
        ...(registry === 'npm' && { npmPackage: name }),
      })
      .where(ofConnection)
      .run();
    return { updateAvailable, latestVersion, currentDigest, latestDigest, auditResult };
  }

  /** Checks every connection that was not checked lately, one after another. */
  async runAll(signal?: AbortSignal): Promise<void> {
    // With a limit of four hours, a check 4.1 hours ago is due and one 3.9 hours ago is not. A row
    // without a check is due at once.
    const oldest = Date.now() - SKIP_IF_CHECKED_WITHIN_MS;
    const due = getDb()
      .select()
      .from(connections)
      .all()
      .filter(({ lastVersionCheck }) => !lastVersionCheck || Date.parse(lastVersionCheck) <= oldest)
      .filter((connection) => resolvePackage(connection) !== null);

    let checked = 0;
    for (const { id } of due) {
      try {
        if (checked > 0) await delay(STAGGER_DELAY_MS, undefined, { ref: false, ...(signal && { signal }) });
        await this.checkOne(id, signal);
        checked++;
      } catch (err) {
        // An abort ends the round quietly; any other failure costs only this one connection its
        // check.
        if (signal?.aborted) return;
        log.warn({ err, connectionId: id }, 'Update check failed for connection');
      }
    }
    if (checked > 0) log.info({ checked }, 'Connection update check cycle complete');
  }
}

export const connectionUpdateChecker = new ConnectionUpdateChecker();

/** The catalog tells also where a package comes from; the recorded name is that of an npm package. */
function resolvePackage({ npmPackage, config }: Pick<Connection, 'npmPackage' | 'config'>) {
  // The recorded name goes before the catalog. checkOne records it after an npm check, so later
  // checks no longer need the template.
  if (npmPackage) return { registry: 'npm', name: npmPackage } satisfies ServerPackage;
  const template = findTemplate(getIntegrationId(config) ?? '');
  return template && packageOf(template);
}
