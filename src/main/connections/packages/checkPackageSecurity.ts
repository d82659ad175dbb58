import { z } from 'zod';
import { timestamp } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import {
  advisoryServiceUrl,
  ecosystemOf,
  fetchVersion,
  REQUEST_TIMEOUT_MS,
  type PackageRegistry,
  type RegistryVersion,
} from './packageRegistries.ts';

const log = createLogger('package-security');

export interface PackageVulnerability {
  id: string;
  severity: string;
  summary: string;
}

export interface PackageSecurityResult {
  /** "unknown": the advisories could not be had; "offline": nothing could. */
  status: 'clean' | 'vulnerable' | 'unknown' | 'offline';
  vulnerabilities: PackageVulnerability[];
  registryIntegrity?: string;
  registryShasum?: string;
  /** The version that was looked at. */
  latestVersion?: string;
  checkedAt: string;
}

const AdvisoriesSchema = z.object({
  vulns: z
    .array(
      z.object({
        id: z.string(),
        summary: z.string().optional(),
        database_specific: z.object({ severity: z.string().optional() }).optional(),
      }),
    )
    .default([]),
});

export interface CheckOptions {
  registry?: PackageRegistry;
  signal?: AbortSignal;
}

/**
 * What is known against one version of a package, or against its latest. Outside failures are part of the
 * answer; it fails only when the signal ends it.
 */
export async function checkPackageSecurity(
  packageName: string,
  version?: string,
  { registry = 'npm', signal }: CheckOptions = {},
): Promise<PackageSecurityResult> {
  const checkedAt = timestamp();
  let found: RegistryVersion | null = null;
  try {
    found = await fetchVersion({ registry, name: packageName }, version, signal);
  } catch (err) {
    signal?.throwIfAborted();
    log.debug({ err, packageName }, 'Package registry could not be read');
  }
  const facts = {
    ...(found?.integrity && { registryIntegrity: found.integrity }),
    ...(found?.shasum && { registryShasum: found.shasum }),
    ...(found && { latestVersion: found.version }),
    checkedAt,
  };

  const checked = version ?? found?.version;
  try {
    const vulnerabilities = await fetchAdvisories(packageName, ecosystemOf(registry), checked, signal);
    if (vulnerabilities?.length === 0) return { status: 'clean', vulnerabilities, ...facts };
    // Without a version these are the advisories of all there ever were: they say nothing about today's.
    if (!vulnerabilities || !checked) return { status: 'unknown', vulnerabilities: [], ...facts };
    return { status: 'vulnerable', vulnerabilities, ...facts };
  } catch (err) {
    signal?.throwIfAborted();
    log.debug({ err, packageName }, 'Advisory database could not be read');
    const isOffline = !found?.integrity && !found?.shasum;
    if (isOffline) return { status: 'offline', vulnerabilities: [], checkedAt };
    return { status: 'unknown', vulnerabilities: [], ...facts };
  }
}

/** Null when the database refuses to answer. */
async function fetchAdvisories(
  name: string,
  ecosystem: string,
  version: string | undefined,
  signal: AbortSignal | undefined,
): Promise<PackageVulnerability[] | null> {
  const timeout = AbortSignal.timeout(REQUEST_TIMEOUT_MS);
  const response = await fetch(`${advisoryServiceUrl()}/v1/query`, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json' },
    body: JSON.stringify({ package: { name, ecosystem }, ...(version && { version }) }),
    signal: signal ? AbortSignal.any([signal, timeout]) : timeout,
  });
  if (!response.ok) return null;
  const { vulns } = AdvisoriesSchema.parse(await response.json());
  return vulns.map(({ id, summary, database_specific }) => ({
    id,
    severity: database_specific?.severity ?? 'unknown',
    summary: summary ?? id,
  }));
}
