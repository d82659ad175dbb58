/*
 * Finds out which registry package an npx command line runs and where the copy in the
 * application's own node_modules has its program. The parser reads only the command line; the
 * lookups read the package's manifest from disk.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { createLogger } from '#main/log/index.ts';

const log = createLogger('bundled-packages');

/**
 * Five levels up from this folder.
 */
export const applicationRoot = fileURLToPath(new URL('../../../../../', import.meta.url));
export const packageFolder = join(applicationRoot, 'node_modules');

const PACKAGE_NAME = /^(?:@[a-z0-9~][\w.~-]*\/)?[a-z0-9~][\w.~-]*/i;

/** The registry package that a command line runs; null when it runs none. */
export function parsePackageFromArgs(
  command: string | undefined,
  args: readonly string[] = [],
): string | null {
  if (!/(^|[\\/])npx(\.cmd)?$/i.test(command ?? '')) return null;
  // The first argument that names a package decides, so "-y foo@1 bar" gives "foo".
  for (const [index, arg] of args.entries()) {
    const named = /^(?:--package=|-p=)(.+)$/.exec(arg)?.[1];
    if (named) return nameOf(named);
    if (arg === '-p' || arg === '--package') return nameOf(args[index + 1]);
    if (!arg.startsWith('-')) return nameOf(arg);
  }
  return null;
}

/** Without the version. */
const nameOf = (spec: string | undefined): string | null => PACKAGE_NAME.exec(spec ?? '')?.[0] ?? null;

interface Manifest {
  version: string;
  bin?: string | Record<string, string>;
}

const readManifest = (packageName: string): Manifest =>
  JSON.parse(readFileSync(join(packageFolder, packageName, 'package.json'), 'utf8')) as Manifest;

/**
 * Throws when the package is not there, unlike the lookup below.
 */
export const bundledVersion = (packageName: string): string => readManifest(packageName).version;

/** The program of a package that ships with the application; null when it does not. */
export function resolveBundledBin(packageName: string, nativeDeps = false): string | null {
  try {
    const { bin } = readManifest(packageName);
    const entry = typeof bin === 'string' ? bin : Object.values(bin ?? {})[0];
    // Caught below, so a package without a program also gives null.
    if (!entry) throw new Error('The package has no program');
    const path = join(packageFolder, packageName, entry);
    log.info({ packageName, path, nativeDeps }, 'Package ships with the application');
    return path;
  } catch (err) {
    log.info({ err, packageName }, 'Package does not ship with the application');
    return null;
  }
}
