/*
 * Settles which version of a server package a connection runs, and has the owner agree when the
 * check is anything but clean. checkedVersion looks in the connection's row first and returns a
 * recorded version at once. Otherwise it takes the package from the template, sends it through
 * approveVersion and writes the version with its findings to the row. approveVersion does not
 * update that row itself, so a refusal or a failed lookup leaves it as it was.
 */
import { eq } from 'drizzle-orm';
import { connections, getDb } from '#main/db/index.ts';
import { ownerQuestions } from '#main/platform/index.ts';
import { NeedsOwnerError } from '../bridge/errors/errorFacts.ts';
import { resolveBundledBin } from '../bridge/transports/bundledPackages.ts';
import type { IntegrationTemplate } from '#shared/integrationTemplate.ts';
import { logAuditEvent } from '../setup/logAuditEvent.ts';
import { checkPackageSecurity, type PackageSecurityResult } from './checkPackageSecurity.ts';
import { packageOf, type ServerPackage } from './packageRegistries.ts';

/** The owner did not want a server package to run, or could not be asked. */
export class PackageRefusedError extends NeedsOwnerError {
  override readonly name = 'PackageRefusedError';
}

/**
 * The findings need not be clean: they can also be ones the owner chose to accept.
 */
export interface ApprovedVersion {
  version: string;
  security: PackageSecurityResult;
}

/** The columns that keep what is known of the package that a connection runs. */
export const securityColumns = (security: PackageSecurityResult) => ({
  auditStatus: security.status,
  auditResult: { ...security },
  packageDigest: security.registryIntegrity ?? null,
});

/**
 * The version in which a connection's server is downloaded: the one approved before, or one that is looked
 * up and checked now. Null for a server that needs no download.
 */
export async function checkedVersion(
  connectionId: string,
  template: IntegrationTemplate,
  interactive: boolean,
): Promise<string | null> {
  const { installedVersion, pinnedVersion } = connections;
  const ofConnection = eq(connections.id, connectionId);
  const row = getDb().select({ installedVersion, pinnedVersion }).from(connections).where(ofConnection).get();
  // A recorded version wins over a pin and over newer releases, without a request or a question,
  // so a reconnect starts what was approved.
  if (row?.installedVersion) return row.installedVersion;
  const serverPackage = packageOf(template);
  if (!serverPackage || shipsWithApplication(serverPackage, template)) return null;

  const wanted = row?.pinnedVersion ?? undefined;
  // Throws on refusal, so no version is recorded and the next attempt checks and asks again.
  const approved = await approveVersion(connectionId, template, serverPackage, { wanted, interactive });
  getDb()
    .update(connections)
    .set({ ...securityColumns(approved.security), installedVersion: approved.version })
    .where(ofConnection)
    .run();
  return approved.version;
}

/**
 * Only npm names are looked for among the bundled programs; a PyPI package of the same name is
 * still downloaded.
 */
export const shipsWithApplication = (
  { registry, name }: ServerPackage,
  { nativeDeps }: IntegrationTemplate,
): boolean => registry === 'npm' && resolveBundledBin(name, nativeDeps) !== null;

/** Checks a version, by default the latest, and asks the owner when something speaks against it. */
export async function approveVersion(
  connectionId: string,
  template: IntegrationTemplate,
  { registry, name }: ServerPackage,
  { wanted, interactive }: { wanted: string | undefined; interactive: boolean },
): Promise<ApprovedVersion> {
  const security = await checkPackageSecurity(name, wanted, { registry });
  // A wanted version stands even when the registry could not be read, and then leads to the
  // question. Without one there is nothing to put to the owner.
  const version = wanted ?? security.latestVersion;
  if (!version) {
    throw new Error(
      `The program behind ${template.name} could not be looked up. Check your internet connection, then try again.`,
    );
  }
  // "unknown" and "offline" need consent just as "vulnerable" does.
  if (security.status === 'clean') return { version, security };
  // Comes before the question, so a start in the background never waits for an answer.
  if (!interactive) {
    throw new PackageRefusedError(
      `${template.name} needs your approval before it starts. Connect it under Connections.`,
    );
  }
  if (!(await ownerQuestions.confirm(questionAbout(template, `${name} ${version}`, security)))) {
    logAuditEvent(connectionId, 'package.refused', `${name} ${version}: ${security.status}`);
    throw new PackageRefusedError(`${template.name} was not started.`);
  }
  // Consent does not change the findings: an accepted "vulnerable" is stored as such.
  return { version, security };
}

const MAX_LISTED = 5;

function questionAbout(
  template: IntegrationTemplate,
  program: string,
  { status, vulnerabilities }: PackageSecurityResult,
) {
  // An advisory without a summary carries its id there, which is not said twice. Seven advisories
  // give five lines and "and 2 more".
  const listed = vulnerabilities.slice(0, MAX_LISTED).map(({ id, severity, summary }) => {
    const said = summary === id ? '' : `: ${summary}`;
    return `• ${id} (${severity.toLowerCase()})${said}`;
  });
  if (vulnerabilities.length > MAX_LISTED) listed.push(`and ${vulnerabilities.length - MAX_LISTED} more`);
  const isVulnerable = status === 'vulnerable';
  return {
    title: isVulnerable ? 'Run a program with known security problems?' : 'Run a program unchecked?',
    message: isVulnerable
      ? `${template.name} runs ${program}, which has known security problems.`
      : `${template.name} runs ${program}, and nobody could say whether it has known security problems.`,
    detail: [...listed, 'It runs on this computer and can read and change your files.'].join('\n'),
    cancelLabel: 'Cancel',
    confirmLabel: 'Run it anyway',
  };
}
