import { execFile } from 'node:child_process';
import { mkdir, readFile, writeFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { isAbsolute, join } from 'node:path';
import { promisify } from 'node:util';
import { WINDOW_CLASS } from '../desktop/windowClass.ts';

const run = promisify(execFile);

/**
 * Makes the system start `command`, with the link as its last argument, for links of a scheme. Writes
 * nothing when that is how it stands. False where this computer cannot be told. On Linux the same entry puts
 * Tavrin among the applications.
 */
export async function registerUrlScheme(scheme: string, command: string[], icon: string): Promise<boolean> {
  switch (process.platform) {
    case 'linux':
      return registerOnLinux(scheme, command, icon);
    case 'win32':
      return registerOnWindows(scheme, command);
    default:
      // macOS takes the schemes of an application from its bundle only: CFBundleURLTypes in Info.plist,
      // and hands links over as events instead of arguments.
      return false;
  }
}

/**
 * One argument of a desktop entry's command: quoted, then escaped like every text of such a file. Plain
 * ones stay bare, because simple desktops do not know quotes.
 */
function desktopEntryArgument(argument: string): string {
  if (/^[\w@+=:,./-]+$/.test(argument)) return argument;
  const quoted = `"${argument.replace(/["`$\\]/g, '\\$&')}"`;
  return quoted.replaceAll('\\', '\\\\').replaceAll('%', '%%');
}

async function registerOnLinux(scheme: string, command: string[], icon: string): Promise<boolean> {
  const dataHome = process.env.XDG_DATA_HOME;
  const base = dataHome && isAbsolute(dataHome) ? dataHome : join(homedir(), '.local', 'share');
  const folder = join(base, 'applications');
  const fileName = `${scheme}-links.desktop`;
  const path = join(folder, fileName);
  const mimeType = `x-scheme-handler/${scheme}`;
  const entry = [
    '[Desktop Entry]',
    'Type=Application',
    'Name=Tavrin',
    `Exec=${command.map(desktopEntryArgument).join(' ')} %u`,
    `MimeType=${mimeType};`,
    `Icon=${icon.replaceAll('\\', '\\\\')}`,
    'Categories=Office;',
    `StartupWMClass=${WINDOW_CLASS}`,
    '',
  ].join('\n');

  if ((await readFile(path, 'utf8').catch(() => null)) === entry) return true;
  await mkdir(folder, { recursive: true });
  await writeFile(path, entry);
  try {
    await run('xdg-mime', ['default', fileName, mimeType]);
  } catch {
    // The entry stays among the applications; since it differs, the next start tries again.
    await writeFile(path, `${entry}\n`);
    return false;
  }
  // Only a cache, which some desktops keep without being told.
  await run('update-desktop-database', [folder]).catch(() => {});
  return true;
}

async function registerOnWindows(scheme: string, command: string[]): Promise<boolean> {
  const reg = join(process.env.SystemRoot ?? 'C:\\Windows', 'System32', 'reg.exe');
  const key = `HKCU\\Software\\Classes\\${scheme}`;
  const commandKey = `${key}\\shell\\open\\command`;
  const commandLine = [...command, '%1'].map((argument) => `"${argument}"`).join(' ');
  const registered = await run(reg, ['query', commandKey, '/ve']).catch(() => null);
  if (registered?.stdout.includes(commandLine)) return true;
  try {
    await run(reg, ['add', key, '/ve', '/d', `URL:${scheme}`, '/f']);
    await run(reg, ['add', key, '/v', 'URL Protocol', '/d', '', '/f']);
    await run(reg, ['add', commandKey, '/ve', '/d', commandLine, '/f']);
    return true;
  } catch {
    return false;
  }
}
