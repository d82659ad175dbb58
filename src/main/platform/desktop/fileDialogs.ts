/*
 * Asks the owner for files, a folder or a place to save through the system's own dialogs.
 * askForPaths passes the request to askOnce, which ends the dialog before it and lets ask pick the
 * branch for the platform. Each branch runs an outside program and returns its raw output, with
 * null or empty text for a cancelled dialog. askForPaths then cuts that text into paths.
 */
import { homedir } from 'node:os';
import { join } from 'node:path';
import { appWindows, type FileFilter } from '#main/contracts/desktop.ts';
import { DesktopError } from './desktopError.ts';
import { hasDisplay } from './hasDisplay.ts';
import { runProgram, type ProgramResult } from './runProgram.ts';
import { dialogOwner, runAppleScript, runPowerShell } from './scripts.ts';

export type DialogRequest =
  | { kind: 'files'; title: string; filters: FileFilter[]; multiple: boolean }
  | { kind: 'folder'; title: string }
  | { kind: 'save'; title: string; filters: FileFilter[]; defaultName: string };

/** Some dialogs tell small letters from capitals. */
const patterns = ({ extensions }: FileFilter): string =>
  extensions
    .flatMap((extension) => [`*.${extension.toLowerCase()}`, `*.${extension.toUpperCase()}`])
    .join(' ');

function zenityArgs(request: DialogRequest): string[] {
  // With a separator at the end it is the folder to begin in.
  const path = join(homedir(), request.kind === 'save' ? request.defaultName : '/');
  const args = ['--file-selection', `--title=${request.title}`, `--filename=${path}`];
  if (request.kind === 'folder') return [...args, '--directory'];
  // A filter named Images with the extension png becomes "--file-filter=Images | *.png *.PNG".
  const filters = request.filters.map((filter) => `--file-filter=${filter.name} | ${patterns(filter)}`);
  if (request.kind === 'files') {
    // Zenity would otherwise join several paths with a vertical bar, at which askForPaths does not
    // split.
    return [...args, ...(request.multiple ? ['--multiple', '--separator=\n'] : []), ...filters];
  }
  return [...args, '--save', '--confirm-overwrite', ...filters];
}

function kdialogArgs(request: DialogRequest): string[] {
  const args = ['--title', request.title];
  if (request.kind === 'folder') return [...args, '--getexistingdirectory', homedir()];
  // Unlike zenity, kdialog takes all filters in a single argument, one on each line, such as
  // "Images (*.png *.PNG)".
  const filters = request.filters.map((filter) => `${filter.name} (${patterns(filter)})`).join('\n');
  if (request.kind === 'files') {
    const multiple = request.multiple ? ['--multiple', '--separate-output'] : [];
    return [...args, ...multiple, '--getopenfilename', homedir(), filters];
  }
  return [...args, '--getsavefilename', join(homedir(), request.defaultName), filters];
}

async function askOnLinux(request: DialogRequest, signal: AbortSignal): Promise<string | null> {
  if (!hasDisplay()) throw new DesktopError('no-display');
  // Null means that the program is missing, and only then does kdialog get its turn. A zenity that
  // ran and failed is not followed by a second dialog.
  const result =
    (await runProgram('zenity', zenityArgs(request), { signal })) ??
    (await runProgram('kdialog', kdialogArgs(request), { signal }));
  if (!result) throw new DesktopError('no-dialogs');
  if (result.exitCode === 0) return result.stdout;
  // Exit code 1 stands for a cancelled dialog, but also for a display that could not be opened, so
  // the error text has to tell them apart.
  if (result.exitCode === 1 && !/cannot open display/i.test(result.stderr)) return null;
  throw dialogFailure(result);
}

/**
 * The coercion to a list lets one loop serve a single choice and several. Each path ends with a
 * line feed, the last one too, which askForPaths strips.
 */
const pathsOnMac = `
set output to ""
repeat with one in (chosen as list)
  set output to output & POSIX path of one & linefeed
end repeat
return output`;

async function askOnMac(request: DialogRequest, signal: AbortSignal): Promise<string | null> {
  const ask = (command: string, values: string[] = []): Promise<ProgramResult | null> =>
    runAppleScript(`set chosen to ${command}${pathsOnMac}`, [request.title, ...values], { signal });

  let answer: Promise<ProgramResult | null>;
  if (request.kind === 'folder') answer = ask('choose folder with prompt (item 1 of argv)');
  else if (request.kind === 'save') {
    answer = ask('choose file name with prompt (item 1 of argv) default name (item 2 of argv)', [
      request.defaultName,
    ]);
  } else {
    const types = request.filters.flatMap((filter) => filter.extensions);
    // Item 1 is the title, so the extensions begin at item 2. Without extensions that range would
    // not exist, so the whole clause is left out.
    const ofType = types.length > 0 ? ' of type (items 2 thru -1 of argv)' : '';
    const multiple = request.multiple ? ' with multiple selections allowed' : '';
    answer = ask(`choose file with prompt (item 1 of argv)${ofType}${multiple}`, types);
  }
  const result = await answer;
  if (result?.exitCode === 0) return result.stdout;
  // AppleScript reports a cancelled dialog as error -128.
  if (result?.stderr.includes('-128')) return null;
  throw dialogFailure(result);
}

const showOnWindows = `
if ($dialog.ShowDialog($owner) -ne 'OK') { exit 0 }`;

/**
 * Variables that were not set read as null in PowerShell. Multiselect exists only on the open
 * dialog, which is why TAVRIN_MULTIPLE must stay unset for saving.
 */
const fileDialogOnWindows = (className: string): string => `${dialogOwner}
$dialog = New-Object Windows.Forms.${className}
$dialog.Title = $env:TAVRIN_TITLE
$dialog.Filter = $env:TAVRIN_FILTER
$dialog.FileName = $env:TAVRIN_NAME
if ($env:TAVRIN_MULTIPLE) { $dialog.Multiselect = $true }
${showOnWindows}
$dialog.FileNames`;

const folderDialogOnWindows = `${dialogOwner}
$dialog = New-Object Windows.Forms.FolderBrowserDialog
$dialog.Description = $env:TAVRIN_TITLE
${showOnWindows}
$dialog.SelectedPath`;

async function askOnWindows(request: DialogRequest, signal: AbortSignal): Promise<string | null> {
  const values: Record<string, string> = { TAVRIN_TITLE: request.title };
  let script = folderDialogOnWindows;
  if (request.kind !== 'folder') {
    script = fileDialogOnWindows(request.kind === 'save' ? 'SaveFileDialog' : 'OpenFileDialog');
    // Images with png and jpg becomes "Images|*.png;*.jpg". Windows ignores case in patterns, so
    // each extension appears once.
    values.TAVRIN_FILTER = request.filters
      .map(({ name, extensions }) => `${name}|${extensions.map((extension) => `*.${extension}`).join(';')}`)
      .join('|');
    if (request.kind === 'save') values.TAVRIN_NAME = request.defaultName;
    else if (request.multiple) values.TAVRIN_MULTIPLE = '1';
  }
  const result = await runPowerShell(script, values, { signal });
  // Cancelling does not end up here, because the script then exits with 0 and prints nothing.
  if (result?.exitCode !== 0) throw dialogFailure(result);
  return result.stdout;
}

function dialogFailure(result: ProgramResult | null): DesktopError {
  return new DesktopError('dialog-failed', {
    cause: new Error(result?.stderr.trim() || 'The program is missing'),
  });
}

function ask(request: DialogRequest, signal: AbortSignal): Promise<string | null> {
  switch (process.platform) {
    case 'darwin':
      return askOnMac(request, signal);
    case 'win32':
      return askOnWindows(request, signal);
    default:
      return askOnLinux(request, signal);
  }
}

let last: AbortController | undefined;

/**
 * A dialog is a window of its own, which may lie hidden behind Tavrin's: the next one takes its place. It also goes
 * with Tavrin's window, because nobody would learn what became of its answer.
 */
async function askOnce(request: DialogRequest): Promise<string | null> {
  // The earlier call, if it still waits, finds its own signal aborted and resolves with null. For
  // a dialog that has already ended this changes nothing.
  last?.abort();
  const closing = new AbortController();
  last = closing;
  const forget = appWindows.all()[0]?.onClosed(() => closing.abort());
  try {
    return await ask(request, closing.signal);
  } catch (error) {
    // A dialog program that was ended from outside looks like a failure to the platform branches.
    // The signal tells that apart from a real one.
    if (closing.signal.aborted) return null;
    throw error;
  } finally {
    // Takes the listener off the window again, so that listeners do not pile up with each dialog.
    forget?.();
  }
}

/** The chosen absolute paths; none when the owner cancelled. */
export async function askForPaths(request: DialogRequest): Promise<string[]> {
  // The output "/home/a\nb.txt\n/home/c.txt\n" loses its last break and is split only before
  // "/home/c.txt", which gives two paths. Empty output splits into one empty string, which the
  // filter removes.
  const answer = (await askOnce(request)) ?? '';
  // A file name may hold a line break, but a new path begins with its root.
  return answer
    .replace(/[\r\n]+$/, '')
    .split(/\r?\n(?=\/|[A-Za-z]:\\|\\\\)/)
    .filter((path) => path !== '');
}
