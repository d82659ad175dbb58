/** A plugin file is a stranger's file: the owner sees what it holds first, and exactly that is installed. */
import { readFile, stat } from 'node:fs/promises';
import { desktop } from '#main/contracts/desktop.ts';
import { preloadMarkdownConversion, ServiceError, sha256 } from '#main/lib/index.ts';
import { describeHit } from '#shared/secretHit.ts';
import { describePackage } from '../describePackage.ts';
import type { PluginPackage } from '../format/items.ts';
import { isCompatible, PLUGIN_FILE_FILTER } from '../format/layout.ts';
import { type PackageFault, PluginPackageError, readPackage } from '../format/readPackage.ts';
import { MAX_PLUGIN_BYTES, PLUGIN_LIMITS } from '../limits.ts';
import { computePlaybookReadiness, packageReadiness } from '../readiness.ts';
import { scanPackage, sorted } from '../secrets/scanPackage.ts';
import { importPluginPackage } from './importPluginPackage.ts';

/**
 * The detail can carry paths and values from the file, which may be of any length.
 */
const MAX_DETAIL_CHARS = 200;

const notAPlugin = (detail: string) =>
  `This file is not a Tavrin plugin (${detail}). Choose a .plugin file that “Share” or “Export setup” saved.`;
const damaged = (detail: string) =>
  `This plugin is damaged or was changed (${detail}). Ask its sender for a fresh copy.`;

/**
 * The record type demands an entry for each fault. Where the detail would not help the owner, the
 * entry ignores it.
 */
const REFUSALS: Record<PackageFault, (detail: string) => string> = {
  BAD_FORMAT: notAPlugin,
  MISSING_MANIFEST: notAPlugin,
  CHECKSUM_MISMATCH: damaged,
  PARSE_ERROR: damaged,
  TOO_LARGE: () =>
    `This plugin holds more than Tavrin unpacks (${PLUGIN_LIMITS}). Ask its sender for a smaller one.`,
  UNSAFE: () =>
    'This plugin is built in an unsafe way: it points at files outside itself. Ask its sender for a fresh copy.',
  NEWER_VERSION: () => 'This plugin was made by a newer version of Tavrin. Update Tavrin and try again.',
};

/**
 * The closing sentence holds because each refusal is thrown before `importPluginPackage` is
 * called.
 */
const refusal = (message: string, cause?: unknown) =>
  new ServiceError('BAD_REQUEST', `${message} Nothing was installed.`, { cause });

/** The file that the owner is looking at. The window knows it by its digest, and names no path. */
let chosen: { digest: string; filePath: string } | undefined;

/** Asks for a file and tells what it holds. Null when the owner cancelled. */
export async function choosePluginFile(workspaceId: string) {
  const [filePath] = await desktop.pickFiles({ title: 'Choose a plugin', filters: [PLUGIN_FILE_FILTER] });
  if (filePath === undefined) return null;
  const bytes = await readBytes(filePath);
  const plugin = await openPlugin(bytes);
  // Set only once the file has opened, so a refused file leaves the earlier choice in place. The
  // digest is of the very bytes that were described.
  chosen = { digest: sha256(bytes), filePath };
  const { displayName, version, description, author, prerequisites } = plugin.manifest;
  return {
    digest: chosen.digest,
    about: { displayName, version, description, author },
    description: describePackage(plugin),
    readiness: packageReadiness(workspaceId, prerequisites).items,
  };
}

/**
 * Reads and checks the file anew, because only its path and digest were kept. The install goes
 * ahead when the digest from the window, the remembered one and that of the bytes now on disk all
 * agree.
 */
export async function importChosenPlugin(
  workspaceId: string,
  { digest, enableCustomTools }: { digest: string; enableCustomTools?: boolean | undefined },
) {
  // A digest other than that of the last choice reads nothing and ends in the same refusal as a
  // changed file.
  const bytes = chosen?.digest === digest ? await readBytes(chosen.filePath) : null;
  if (!bytes || sha256(bytes) !== digest)
    throw refusal('This file has changed since you looked at it. Choose it again.');
  const plugin = await openPlugin(bytes);
  // Awaited here because the install below runs synchronously and could not wait for it.
  await preloadMarkdownConversion();
  // Items whose names the workspace already has are left out, and its own rows take their place in
  // references.
  const result = importPluginPackage(workspaceId, plugin, {
    onNameTaken: 'skip',
    triggers: 'off',
    enableCustomTools,
  });
  // Worked out after the install, so that it reflects the rows and connections that now exist.
  return {
    ...result,
    readiness: packageReadiness(workspaceId, result.unmet).items,
    playbookReadiness: result.importedPlaybooks.map(({ id, name }) =>
      computePlaybookReadiness(workspaceId, id, name),
    ),
  };
}

async function readBytes(filePath: string): Promise<Buffer> {
  // Typed as never returning, so that it can stand in a `catch` without widening the result.
  const unreadable = (cause?: unknown): never => {
    throw refusal(
      'This file cannot be opened: check that it is still there and that you may read it.',
      cause,
    );
  };
  const status = await stat(filePath).catch(unreadable);
  // Reading a pipe or a device would never end.
  if (!status.isFile()) unreadable();
  // Looked at before reading, so an oversized file is not loaded into memory. Exactly the maximum
  // still passes.
  if (status.size > MAX_PLUGIN_BYTES) throw refusal(REFUSALS.TOO_LARGE(''));
  return readFile(filePath).catch(unreadable);
}

/**
 * The one way in for both looking and installing, so a file meets the same checks each time.
 */
async function openPlugin(bytes: Buffer): Promise<PluginPackage> {
  const plugin = await readPackage(bytes).catch((error: unknown) => {
    // Other errors are no fault of the file and go up unchanged.
    if (!(error instanceof PluginPackageError)) throw error;
    throw refusal(REFUSALS[error.code](error.message.slice(0, MAX_DETAIL_CHARS)), error);
  });
  // `readPackage` returns a newer package when its contents happen to parse, so the version is
  // asked here again.
  if (!isCompatible(plugin.manifest)) throw refusal(REFUSALS.NEWER_VERSION(''));
  const { blocking, connections } = await scanPackage(plugin);
  // What may be none is for its sender to judge.
  const [hit] = sorted([...blocking, ...connections.values()]).blocking;
  // Names just the first hit, though one hit anywhere, connections included, refuses the whole
  // file.
  if (hit)
    throw refusal(
      `This plugin holds a secret: ${describeHit(hit)}. Ask its sender to remove it and export again.`,
    );
  return plugin;
}
