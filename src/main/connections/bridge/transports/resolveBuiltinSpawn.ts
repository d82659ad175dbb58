import { join } from 'node:path';
import type { IntegrationTemplate } from '#shared/integrationTemplate.ts';
import {
  applicationRoot,
  packageFolder,
  parsePackageFromArgs,
  resolveBundledBin,
} from './bundledPackages.ts';
import type { LocalServer } from './LocalServerTransport.ts';
import { buildStdioEnv } from './stdioEnv.ts';

export interface SpawnPlan extends LocalServer {
  /** Run by the application's own executable; nothing is downloaded for it. */
  bundled: boolean;
  packageName: string | null;
}

/**
 * How a server of the catalog is started: downloaded in the version given, else from the application where it
 * ships with it, else as its entry says.
 */
export function resolveBuiltinSpawn(
  template: IntegrationTemplate,
  extraArgs: string[],
  env: Record<string, string | undefined>,
  version: string | null = null,
): SpawnPlan {
  if (template.program) {
    const entry = join(applicationRoot, 'src/main/mcp-servers', template.program, 'main.ts');
    return runByOwnExecutable(entry, [...(template.args ?? []), ...extraArgs], env, null);
  }
  const { command = '', args = [] } = template;
  const packageName = parsePackageFromArgs(command, args);
  const entry = !version && packageName && resolveBundledBin(packageName, template.nativeDeps);
  if (entry) {
    const afterPackage = args.slice(args.findIndex((arg) => !arg.startsWith('-')) + 1);
    return runByOwnExecutable(entry, [...afterPackage, ...extraArgs], env, packageName);
  }
  const named = version ? atVersion(args, version) : args;
  return { command, args: [...named, ...extraArgs], env: buildStdioEnv(env), bundled: false, packageName };
}

/** The package is the first argument that is no option. */
function atVersion(args: readonly string[], version: string): string[] {
  const index = args.findIndex((arg) => !arg.startsWith('-'));
  return args.map((arg, at) => (at === index ? `${arg}@${version}` : arg));
}

function runByOwnExecutable(
  entry: string,
  args: string[],
  env: Record<string, string | undefined>,
  packageName: string | null,
): SpawnPlan {
  const before =
    process.platform === 'win32' ? ['--import', new URL('./hideWindows.ts', import.meta.url).href] : [];
  return {
    command: process.execPath,
    args: [...before, entry, ...args],
    env: buildStdioEnv({
      ...env,
      NODE_PATH: packageFolder,
      // It starts in two thirds of the time with what was compiled before.
      NODE_COMPILE_CACHE: process.env.NODE_COMPILE_CACHE,
    }),
    bundled: true,
    packageName,
  };
}
