/*
 * Asks npm or PyPI about a package version and brings both answers into one shape. fetchVersion
 * takes the registry's entry from a table, joins address and path, and has the entry's schema
 * check and convert the answer. packageOf goes the other way and tells from a template's command
 * line which package and registry are meant.
 */
import { z } from 'zod';
import type { IntegrationTemplate } from '#shared/integrationTemplate.ts';
import { parsePackageFromArgs } from '../bridge/transports/bundledPackages.ts';

/**
 * Holds for each request by itself, including the reading of its body.
 */
export const REQUEST_TIMEOUT_MS = 5000;

export type PackageRegistry = 'npm' | 'pypi';

export interface ServerPackage {
  registry: PackageRegistry;
  name: string;
}

/** What a registry says about one version. */
export interface RegistryVersion {
  version: string;
  integrity?: string | undefined;
  shasum?: string | undefined;
}

/** It becomes part of a command line. */
const VersionSchema = z.string().regex(/^\d[\w.+!-]*$/);

/** An address that a variable may change. */
export const setting = (name: string, otherwise: string) => () =>
  (process.env[name]?.trim() || otherwise).replace(/\/+$/, '');

/**
 * Unset or blank, the variable yields the default. Trailing slashes are dropped because the paths
 * added to it begin with one.
 */
export const advisoryServiceUrl = setting('TAVRIN_ADVISORY_URL', 'https://api.osv.dev');

interface Registry {
  /** How the advisory database calls it. */
  ecosystem: string;
  /**
   * A function, so the environment is read at each request and not once at load.
   */
  address: () => string;
  path: (name: string, version: string | undefined) => string;
  schema: z.ZodType<RegistryVersion>;
}

/**
 * Both schemas end in a RegistryVersion. PyPI gives no shasum, and its integrity is the sha256 of
 * the first file listed, or undefined when none is.
 */
const registries: Record<PackageRegistry, Registry> = {
  npm: {
    ecosystem: 'npm',
    address: setting('TAVRIN_NPM_REGISTRY_URL', 'https://registry.npmjs.org'),
    path: (name, version = 'latest') => `/${encodeURIComponent(name)}/${encodeURIComponent(version)}`,
    schema: z
      .object({
        version: VersionSchema,
        dist: z.object({ integrity: z.string().optional(), shasum: z.string().optional() }).default({}),
      })
      .transform(({ version, dist }) => ({ version, ...dist })),
  },
  pypi: {
    ecosystem: 'PyPI',
    address: setting('TAVRIN_PYPI_REGISTRY_URL', 'https://pypi.org/pypi'),
    path: (name, version) =>
      `/${encodeURIComponent(name)}${version ? `/${encodeURIComponent(version)}` : ''}/json`,
    schema: z
      .object({
        info: z.object({ version: VersionSchema }),
        urls: z.array(z.object({ digests: z.object({ sha256: z.string() }) })).default([]),
      })
      .transform(({ info, urls }) => ({
        version: info.version,
        integrity: urls[0] && `sha256:${urls[0].digests.sha256}`,
      })),
  },
};

export const ecosystemOf = (registry: PackageRegistry): string => registries[registry].ecosystem;

/** One version of a package, or its latest; null when the registry does not have it. */
export async function fetchVersion(
  { registry, name }: ServerPackage,
  version: string | undefined,
  signal?: AbortSignal,
): Promise<RegistryVersion | null> {
  const { address, path, schema } = registries[registry];
  const timeout = AbortSignal.timeout(REQUEST_TIMEOUT_MS);
  const response = await fetch(address() + path(name, version), {
    signal: signal ? AbortSignal.any([signal, timeout]) : timeout,
  });
  // A refusal such as 404 gives null, while a timeout, a lost network or an answer of the wrong
  // shape throws.
  return response.ok ? schema.parse(await response.json()) : null;
}

/** The package that the server of an integration is downloaded as; null when it is none. */
export function packageOf({ command, args = [] }: IntegrationTemplate): ServerPackage | null {
  // npm is tried first. For uvx, the first argument without a leading dash is the name: ["-q",
  // "notes-server"] gives "notes-server".
  const npmName = parsePackageFromArgs(command, args);
  if (npmName) return { registry: 'npm', name: npmName };
  const name = command === 'uvx' ? args.find((arg) => !arg.startsWith('-')) : undefined;
  return name ? { registry: 'pypi', name } : null;
}
