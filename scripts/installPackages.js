import fs, {
  copyFileSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import path from 'node:path';
import { resolveUserDataDir } from '../src/main/config/userDataDir.js';
import { findNode, nodePackage } from './findNode.js';
import { npm, NpmError } from './npm.js';
import { withProgress } from './progress.js';
import { exitCode, inProject, nodePath, root, spawnNode } from './project.js';
import { SetupError } from './setupError.js';
import { takingTurns } from './takingTurns.js';

/** What the packages take, with npm's copies of them and what is built. */
const NEEDED_GB = 2.5;
/** With less at the end, the last packages may have found no room. */
const SPARE_GB = 0.05;

/** npm's own record of what it installed. */
const INSTALLED = 'node_modules/.package-lock.json';

const options = [
  '--ignore-scripts',
  '--prefer-offline',
  '--no-audit',
  '--no-fund',
  '--loglevel=error',
  // Whoever sets NODE_ENV or npm's `omit` for other work would get no window, or no database.
  '--include=dev',
  '--include=optional',
];

/** One set-up at a time: whoever waited for another finds its work done. Gives what `ensurePackages` does. */
export function installPackages({ lockFile, installedLock, isCurrent }) {
  const lock = JSON.parse(lockFile.toString());
  return takingTurns(inProject('.cache/set-up.lock'), async () => {
    if (isCurrent()) return true;
    if (!existsSync(nodePath) || !isInstalled(lock, read(inProject(INSTALLED)))) {
      if (existsSync(nodePath) && (await handOver())) return false;
      console.log('Setting Tavrin up. This takes a few minutes, once.');
      await install(lock);
    }
    writeFileSync(installedLock, lockFile);
    return true;
  });
}

/** Windows lets nobody replace the files of a running program, and elsewhere it would lose what it has yet to load. */
async function handOver() {
  const program = inProject('scripts/handOver.js');
  const child = spawnNode([program, resolveUserDataDir()], { stdio: 'ignore' });
  return (await exitCode(child).catch(() => 1)) === 0;
}

/**
 * The project's Node comes first and runs npm, because npm leaves out what the Node below it is too old
 * for. Scripts of packages stay off: they would fetch Node once more and want a compiler.
 */
async function install(lock) {
  const cache = inProject('.cache');
  // Left by set-ups that were killed.
  for (const name of readdirSync(cache)) if (name.startsWith('node-')) remove(path.join(cache, name));
  if (!existsSync(nodePath)) requireRoom(NEEDED_GB);
  const temporary = mkdtempSync(path.join(cache, 'node-'));
  try {
    const { version } = lock.packages['node_modules/node'];
    const node = await withProgress('Fetching Node.js', () =>
      findNode(version, (wanted) => fetchNode(wanted, temporary)),
    );
    const unpack = () => npm(['ci', ...options], root, node, () => requireRoom(SPARE_GB));
    await withProgress('Installing packages', unpack, { detail: () => countUnpacked(lock) });
    requireAllUnpacked();
    placeNode(node, temporary);
    // Links the command `node`, which was not there yet when the others were.
    await npm(['rebuild', 'node', ...options], root, nodePath);
  } finally {
    remove(temporary);
  }
}

/** On Windows a virus scanner may hold it for long. What stays is removed by the next set-up. */
function remove(folder) {
  try {
    rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
  } catch {}
}

/** On a full disk npm leaves files half written, goes on for minutes, and ends as if all were well. */
function requireAllUnpacked() {
  try {
    requireRoom(SPARE_GB);
  } catch (error) {
    rmSync(inProject(INSTALLED), { force: true });
    throw error;
  }
}

function requireRoom(least) {
  // The oldest versions of Node cannot tell, and some network drives say nothing.
  const disk = fs.statfsSync?.(root);
  if (!disk?.blocks) return;
  const free = (disk.bavail * disk.bsize) / 1e9;
  if (free >= least) return;
  throw new SetupError(
    `Setting Tavrin up takes ${NEEDED_GB} GB, and this disk has ${free.toFixed(1)} GB left. Make room and start again.`,
  );
}

/** Nothing where the registry has no such version for this machine. */
async function fetchNode(version, folder) {
  const packageName = nodePackage(process.platform, process.arch);
  try {
    await npm(['install', '--no-save', '--prefix', folder, ...options, `${packageName}@${version}`], folder);
  } catch (error) {
    if (error instanceof NpmError && ['E404', 'ETARGET'].includes(error.code)) return undefined;
    throw error;
  }
  return path.join(folder, 'node_modules', packageName, 'bin', path.basename(nodePath));
}

function placeNode(node, temporary) {
  mkdirSync(path.dirname(nodePath), { recursive: true });
  rmSync(nodePath, { force: true });
  // What a virus scanner reads cannot be moved on Windows, and elsewhere the packages may lie on a disk of their own.
  if (process.platform === 'win32' || node.startsWith(temporary)) copyFileSync(node, nodePath);
  // The machine's own may find its libraries only from its own place.
  else symlinkSync(node, nodePath);
}

/** npm itself says nothing until it is done. Optional packages are mostly those for other kinds of machine. */
function countUnpacked(lock) {
  const wanted = Object.keys(lock.packages).filter((folder) => folder && !lock.packages[folder].optional);
  const unpacked = wanted.filter((folder) => existsSync(inProject(folder, 'package.json')));
  // It fetches most of them before it unpacks the first.
  return unpacked.length === 0 ? '' : `${unpacked.length} of ${wanted.length}`;
}

/** Whether npm's own record of what it installed agrees with the lock file. */
export function isInstalled(lock, installedText) {
  const installed = parse(installedText)?.packages;
  if (!installed) return false;
  return Object.entries(lock.packages).every(([folder, wanted]) => {
    if (folder === '') return true;
    const found = installed[folder];
    return found ? found.version === wanted.version : wanted.optional || wanted.devOptional || wanted.peer;
  });
}

/** A disk that was full while npm wrote it has left half of it. */
function parse(text) {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}

function read(file) {
  return existsSync(file) ? readFileSync(file, 'utf8') : '';
}
