import { readdir, readFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join } from 'node:path';
import type { LocalServer } from './LocalServerTransport.ts';

interface Installed {
  packages: Record<string, { version?: string; bin?: Record<string, string> } | undefined>;
}

/**
 * The program that npx would start, where it has installed exactly this version before. npx itself would ask its
 * registry first, and then stay beside the server with a hundred megabytes of memory.
 */
export async function installedProgram(server: LocalServer): Promise<LocalServer> {
  const { command, args, env } = server;
  const at = args.findIndex((arg) => !/^(-y|--yes)$/.test(arg));
  const [spec = '', name = '', version] = /^(@?[^@]+)@(\d+\.\d+\.\d+\S*)$/.exec(args[at] ?? '') ?? [];
  if (command !== 'npx' || !version) return server;
  const folder = await folderOf(spec, join(npmCache(env), '_npx'));
  // npm writes this list when all is in its place: without it the installation was interrupted.
  if (!folder) return server;
  const list = await read<Installed>(join(folder, 'node_modules/.package-lock.json'));
  const found = list?.packages[`node_modules/${name}`];
  const programs = Object.keys(found?.bin ?? {});
  const program =
    programs.length === 1 ? programs[0] : programs.find((one) => one === name.split('/').at(-1));
  if (!program || found?.version !== version) return server;
  const file = join(folder, 'node_modules/.bin', process.platform === 'win32' ? `${program}.cmd` : program);
  return { command: file, args: args.slice(at + 1), env };
}

/** npx gives each package that it runs a folder, and notes there what it was asked for. */
async function folderOf(spec: string, folder: string): Promise<string | undefined> {
  for (const name of await readdir(folder).catch(() => [])) {
    const made = await read<{ _npx?: { packages?: string[] } }>(join(folder, name, 'package.json'));
    const asked = made?._npx?.packages;
    if (asked?.length === 1 && asked[0] === spec) return join(folder, name);
  }
  return undefined;
}

function npmCache({ npm_config_cache, LOCALAPPDATA }: Record<string, string>): string {
  if (npm_config_cache) return npm_config_cache;
  return process.platform === 'win32' && LOCALAPPDATA
    ? join(LOCALAPPDATA, 'npm-cache')
    : join(homedir(), '.npm');
}

const read = async <Content>(file: string): Promise<Content | undefined> => {
  try {
    return JSON.parse(await readFile(file, 'utf8')) as Content;
  } catch {
    return undefined;
  }
};
