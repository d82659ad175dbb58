import { access } from 'node:fs/promises';
import { dirname, join, resolve } from 'node:path';
import { pathToFileURL } from 'node:url';
import { getAppConfig } from '#main/config/index.ts';
import { isExternalWebUrl } from '#shared/externalUrl.ts';
import { DesktopError } from './desktopError.ts';
import { hasDisplay } from './hasDisplay.ts';
import { launchProgram, runProgram } from './runProgram.ts';
import { runPowerShell, windowsProgram } from './scripts.ts';

const openOnWindows = `
$start = New-Object Diagnostics.ProcessStartInfo $env:TAVRIN_TARGET
$start.UseShellExecute = $true
[void][Diagnostics.Process]::Start($start)`;

/** Hands an address or an absolute path to whatever the system keeps for it. */
async function openWithSystem(target: string): Promise<boolean> {
  switch (process.platform) {
    case 'darwin':
      return launchProgram('open', [target]);
    case 'win32': {
      const result = await runPowerShell(openOnWindows, { TAVRIN_TARGET: target });
      return result?.exitCode === 0;
    }
    default:
      // Without a display the openers start text browsers that nobody sees, and call it a success.
      if (!hasDisplay()) return false;
      return (await launchProgram('xdg-open', [target])) || launchProgram('gio', ['open', target]);
  }
}

/** An ordinary window of the browser that draws Tavrin, apart from Tavrin's own profile. */
function openInBrowser({ browserPath, profileFolder }: OwnBrowser, url: string): Promise<boolean> {
  // Chromium refuses its sandbox to the administrator, as which containers run.
  const sandbox = process.getuid?.() === 0 ? ['--no-sandbox'] : [];
  return launchProgram(browserPath, [
    `--user-data-dir=${profileFolder ?? join(getAppConfig().userDataDir, 'web-pages')}`,
    '--no-first-run',
    '--no-default-browser-check',
    ...sandbox,
    '--new-window',
    url,
  ]);
}

export interface OwnBrowser {
  browserPath: string;
  /** Where web pages that no other browser opens keep their cookies; a folder of Tavrin's own without it. */
  profileFolder?: string;
}

/** What a mail address may fill in. Some mail programs would also attach files that an address names. */
const mailField = /^(to|cc|bcc|subject|body|in-reply-to)=/i;

/** An address in a form that opens nothing but itself; null for what does not belong outside. */
function externalAddress(url: string): string | null {
  const parsed = URL.parse(url);
  if (!parsed) return null;
  let address = parsed.href;
  if (parsed.protocol === 'mailto:') {
    const fields = parsed.search
      .slice(1)
      .split('&')
      .filter((field) => mailField.test(field));
    address = `mailto:${parsed.pathname}${fields.length > 0 ? `?${fields.join('&')}` : ''}`;
  } else if (!isExternalWebUrl(url)) return null;
  // Systems put the address into the command line of the program that opens it.
  return address.replaceAll(/[\s"<>\\^`{|}]/g, encodeURIComponent);
}

export async function openExternal(url: string, browser: OwnBrowser): Promise<void> {
  const address = externalAddress(url);
  if (!address) throw new DesktopError('not-external');
  if (await openWithSystem(address)) return;
  if (isExternalWebUrl(address) && hasDisplay() && (await openInBrowser(browser, address))) return;
  throw new DesktopError('nothing-opens-it');
}

async function existing(path: string): Promise<string> {
  const absolute = resolve(path);
  await access(absolute).catch((cause: unknown) => {
    throw new DesktopError('not-found', { cause });
  });
  return absolute;
}

export async function openPath(path: string): Promise<void> {
  if (!(await openWithSystem(await existing(path)))) throw new DesktopError('nothing-opens-it');
}

async function showWithFileManager(path: string): Promise<boolean> {
  // In a list of the sender's a comma would begin another file.
  const url = pathToFileURL(path).href.replaceAll(',', '%2C');
  const result = await runProgram(
    'dbus-send',
    [
      '--session',
      '--print-reply',
      '--reply-timeout=5000',
      '--dest=org.freedesktop.FileManager1',
      '/org/freedesktop/FileManager1',
      'org.freedesktop.FileManager1.ShowItems',
      `array:string:${url}`,
      'string:',
    ],
    { timeoutMs: 10_000 },
  );
  return result?.exitCode === 0;
}

export async function showItemInFolder(path: string): Promise<void> {
  const item = await existing(path);
  switch (process.platform) {
    case 'darwin':
      if (await launchProgram('open', ['-R', item])) return;
      break;
    case 'win32': {
      // Explorer wants the quotes inside the argument, and answers 1 even when it succeeded. File names
      // on Windows hold no quotes of their own.
      const shown = await runProgram(windowsProgram('explorer.exe'), [`/select,"${item}"`], {
        isVerbatim: true,
      });
      if (shown) return;
      break;
    }
    default:
      if (await showWithFileManager(item)) return;
  }
  await openPath(dirname(item));
}
