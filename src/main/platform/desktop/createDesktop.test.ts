/*
 * Tests the desktop through the programs it starts. standIn writes shell scripts in their place,
 * whose output and exit codes drive the results, and callsOf reads back the arguments they were
 * given. Each test gets a fresh folder, PATH and desktop. The last group pretends to be on macOS
 * and Windows, so the platform is set back to linux after each test.
 */
import { chmodSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { type AppWindow, appWindows, type AppWindows } from '#main/contracts/desktop.ts';
import { provide } from '#main/contracts/service.ts';
import { createMoment } from '../window/createMoment.ts';
import { createDesktop } from './createDesktop.ts';

/** Everything here runs stand-ins that write down how they were called; nothing else is on the PATH. */
let folder: string;
let desktop: ReturnType<typeof createDesktop>;
let windowCloses: () => void;

beforeEach(() => {
  // The desktop listens through the window's onClosed, and a test calls windowCloses to play the
  // closing of that window.
  const closed = createMoment();
  windowCloses = closed.happen;
  const window: Partial<AppWindow> = { onClosed: closed.listen };
  provide<Partial<AppWindows>>(appWindows, { all: () => [window as AppWindow] });
  folder = mkdtempSync(join(tmpdir(), 'tavrin-desktop-test-'));
  vi.stubEnv('PATH', join(folder, 'bin'));
  vi.stubEnv('DISPLAY', ':0');
  vi.stubEnv('SystemRoot', folder);
  desktop = createDesktop({ browserPath: join(folder, 'browser'), profileFolder: join(folder, 'profile') });
});

afterEach(() => {
  vi.restoreAllMocks();
  vi.unstubAllEnvs();
  // Restoring mocks does not undo a defineProperty, so the platform is put back by hand.
  Object.defineProperty(process, 'platform', { value: 'linux' });
  rmSync(folder, { recursive: true, force: true });
});

function standIn(name: string, script = '') {
  const path = join(folder, name);
  mkdirSync(dirname(path), { recursive: true });
  const record = `{ printf '%s\\0' "$@"; printf '\\n'; } >> '${path}.calls'`;
  writeFileSync(path, `#!/bin/sh\n${record}\n${script}\n`);
  chmodSync(path, 0o755);
}

/** The arguments of each call. */
function callsOf(name: string): string[][] {
  // The record ends in the separator, which leaves an empty last piece to drop.
  const calls = readFileSync(join(folder, `${name}.calls`), 'utf8')
    .split('\0\n')
    .slice(0, -1);
  return calls.map((call) => call.split('\0'));
}

describe('addresses and files', () => {
  test.each([
    'file:///etc/passwd',
    'javascript:alert(1)',
    'tavrin://oauth/callback',
    'smb://host/share',
    '--version',
    '/bin/sh',
    '',
  ])('%j is not opened outside', async (url) => {
    standIn('bin/xdg-open');
    await expect(desktop.openExternal(url)).rejects.toMatchObject({ code: 'not-external' });
    // The calls file appears with the first call, so ENOENT proves that the program was never
    // started.
    expect(() => callsOf('bin/xdg-open')).toThrow('ENOENT');
  });

  test('an address stays one argument, whatever it holds', async () => {
    standIn('bin/xdg-open');
    // The outer spaces go, and quotes and inner spaces are encoded. The $( and the semicolon may
    // stay, as the whole address arrives as one argument.
    await desktop.openExternal('  https://a.example/$(touch x)?b="c" d&e=`f`;g');
    // Of the mail's fields the subject is kept and attach is dropped, so the link cannot name a
    // file to send.
    await desktop.openExternal('mailto:a" --attach "b@c.example?attach=/etc/passwd&subject=a b');
    expect(callsOf('bin/xdg-open')).toEqual([
      ['https://a.example/$(touch%20x)?b=%22c%22%20d&e=%60f%60;g'],
      ['mailto:a%22%20--attach%20%22b@c.example?subject=a%20b'],
    ]);
  });

  test('where nothing opens web addresses, the own browser does; where that fails too, the owner hears it', async () => {
    standIn('bin/xdg-open', 'exit 3');
    standIn('browser');
    await desktop.openExternal('https://a.example/');
    const [args] = callsOf('browser');
    expect(args).toContain(`--user-data-dir=${join(folder, 'profile')}`);
    expect(args?.at(-1)).toBe('https://a.example/');
    // A mail address does not fall back to the own browser, even though that would still start
    // here.
    await expect(desktop.openExternal('mailto:a@b.example')).rejects.toMatchObject({
      code: 'nothing-opens-it',
    });

    standIn('browser', 'exit 1');
    await expect(desktop.openExternal('https://a.example/')).rejects.toMatchObject({
      code: 'nothing-opens-it',
    });
    vi.stubEnv('DISPLAY', '');
    // xdg-open would succeed again, so it is the missing display that makes this attempt fail.
    standIn('bin/xdg-open');
    await expect(desktop.openExternal('https://a.example/')).rejects.toMatchObject({
      code: 'nothing-opens-it',
    });
  });

  test('a file is shown by the file manager, or its folder is opened', async () => {
    const file = join(folder, 'a, b.txt');
    writeFileSync(file, '');
    standIn('bin/dbus-send');
    standIn('bin/xdg-open');
    await desktop.showItemInFolder(file);
    // The comma is encoded as well, because dbus-send takes commas as separators between the items
    // of an array.
    expect(callsOf('bin/dbus-send')[0]).toContain(`array:string:file://${folder}/a%2C%20b.txt`);
    standIn('bin/dbus-send', 'exit 1');
    await desktop.showItemInFolder(file);
    await desktop.openPath(file);
    // The first request left nothing here, since the file manager took it. After dbus-send fails
    // the folder is opened, and openPath then opens the file itself.
    expect(callsOf('bin/xdg-open')).toEqual([[folder], [file]]);
    await expect(desktop.openPath(join(folder, 'gone'))).rejects.toMatchObject({ code: 'not-found' });
  });
});

describe('messages', () => {
  test('a notification shows its text as it is and reports a click', async () => {
    // notify-send prints the name of the action that was chosen, and default stands for a click on
    // the message.
    standIn('bin/notify-send', 'echo default');
    const onClick = vi.fn();
    desktop.showNotification({ title: '--help', body: '<b>C:\\new</b> & more', onClick });
    await vi.waitUntil(() => onClick.mock.calls.length === 1);
    // The two dashes keep a title such as --help from being read as an option. In the body & and <
    // are escaped and the backslash is doubled, so that it shows as typed.
    expect(callsOf('bin/notify-send')[0]?.slice(-3)).toEqual([
      '--',
      '--help',
      '&lt;b>C:\\\\new&lt;/b> &amp; more',
    ]);
  });

  test('an error box is also one line on standard error, and needs no display', async () => {
    const write = vi.spyOn(process.stderr, 'write').mockReturnValue(true);
    standIn('bin/zenity');
    await desktop.showErrorBox('Fatal Error', 'Could not open database:\n<disk> full');
    expect(callsOf('bin/zenity')[0]).toContain('--text=Could not open database:\n<disk> full');
    vi.stubEnv('DISPLAY', '');
    await desktop.showErrorBox('Fatal Error', 'again');
    // Still one call: without a display the second message goes to standard error alone, where
    // line breaks become spaces.
    expect(callsOf('bin/zenity')).toHaveLength(1);
    expect(write.mock.calls.map(([line]) => line)).toEqual([
      'Fatal Error: Could not open database: <disk> full\n',
      'Fatal Error: again\n',
    ]);
  });
});

describe('file dialogs', () => {
  test.each(['zenity', 'kdialog'])('%s answers with the chosen paths', async (program) => {
    // Prints two paths, the second with a line break in its name. The line e has no leading slash
    // and must be joined to the path before it.
    standIn(`bin/${program}`, `printf '/a b/c\\n/d\\ne\\n'`);
    const filters = [{ name: 'Documents', extensions: ['pdf', 'docx'] }];
    expect(await desktop.pickFiles({ title: 'T', filters, multiple: true })).toEqual(['/a b/c', '/d\ne']);
    expect(callsOf(`bin/${program}`)[0]?.join(' ')).toContain('*.pdf *.PDF *.docx *.DOCX');
    standIn(`bin/${program}`, 'exit 1');
    expect(await desktop.pickFolder({ title: 'T' })).toBeNull();
    expect(await desktop.pickSavePath({ title: 'T', defaultName: '../Q1/Q2.pdf' })).toBeNull();
    // The slashes of the suggested name become hyphens, so ../Q1/Q2.pdf cannot lead into another
    // folder.
    expect(callsOf(`bin/${program}`).at(-1)?.join(' ')).toContain('/..-Q1-Q2.pdf');
  });

  test('a dialog that cannot be shown is no cancelled one', async () => {
    // Nothing is in bin yet, so no dialog program is found. The next case exits with 1 like a
    // cancelled dialog, and only its text on standard error makes it a failure.
    await expect(desktop.pickFolder({ title: 'T' })).rejects.toMatchObject({ code: 'no-dialogs' });
    standIn('bin/zenity', 'echo "Gtk-WARNING: cannot open display: :0" >&2; exit 1');
    await expect(desktop.pickFolder({ title: 'T' })).rejects.toMatchObject({ code: 'dialog-failed' });
    vi.stubEnv('DISPLAY', '');
    await expect(desktop.pickFolder({ title: 'T' })).rejects.toMatchObject({ code: 'no-display' });
  });

  test('one that got lost behind the window gives way to the next, and the last goes with the window', async () => {
    standIn('bin/zenity', 'exec /bin/sleep 600');
    const ask = async (title: string) => {
      const answer = desktop.pickSavePath({ title, defaultName: 'a.pdf' });
      await vi.waitFor(() => expect(callsOf('bin/zenity').at(-1)).toContain(`--title=${title}`));
      // The promise is wrapped in an object, because an async function that returned it bare would
      // not resolve until the dialog was answered. The wait above makes sure that the dialog is
      // up.
      return { answer };
    };
    const lost = await ask('Lost');
    const last = await ask('Last');
    // Opening the second dialog has ended the first, which answers like a cancelled one.
    expect(await lost.answer).toBeNull();
    windowCloses();
    expect(await last.answer).toBeNull();
  });

  test('umlauts reach a dialog also where the system names no language', async () => {
    vi.stubEnv('LC_ALL', '');
    vi.stubEnv('LC_CTYPE', '');
    vi.stubEnv('LANG', 'C');
    // Answers with the LC_ALL it was given, made into a path by the slash. It is filled in for
    // LANG=C, but stays empty where LANG already names UTF-8.
    standIn('bin/zenity', 'echo "/$LC_ALL"');
    expect(await desktop.pickFolder({ title: 'Für alle' })).toBe('/C.UTF-8');
    vi.stubEnv('LANG', 'de_DE.UTF-8');
    expect(await desktop.pickFolder({ title: 'Für alle' })).toBe('/');
  });
});

describe('other systems', () => {
  // Holds quotes and commands of PowerShell, AppleScript and a shell, any of which would show up
  // if the text were pasted into a script.
  const hostile = `"; Remove-Item ~ -Recurse; do shell script "id" '$(id)`;

  // Makes four calls, which is where the fours below come from, and returns the answer of the
  // last.
  async function useEverything() {
    vi.spyOn(process.stderr, 'write').mockReturnValue(true);
    await desktop.showErrorBox(hostile, hostile);
    await desktop.pickFiles({
      title: hostile,
      filters: [{ name: hostile, extensions: ['pdf'] }],
      multiple: true,
    });
    await desktop.pickFolder({ title: hostile });
    return desktop.pickSavePath({ title: hostile, defaultName: hostile });
  }

  test('on macOS texts are arguments of fixed scripts', async () => {
    // The desktop was created before this line, so the platform has to be read on each call and
    // not at creation.
    Object.defineProperty(process, 'platform', { value: 'darwin' });
    // The script comes in on standard input, as the argument - says. It is copied with read and
    // printf, which are built into the shell, because there is no cat on this PATH.
    standIn(
      'bin/osascript',
      `while read -r line; do printf '%s\\n' "$line" >> '${folder}/scripts'; done; echo /chosen`,
    );
    expect(await useEverything()).toBe('/chosen');
    expect(callsOf('bin/osascript').map((args) => args.slice(0, 2))).toEqual(Array(4).fill(['-', hostile]));
    expect(readFileSync(join(folder, 'scripts'), 'utf8')).not.toContain('Remove-Item');
  });

  test('on Windows texts are variables of fixed scripts', async () => {
    Object.defineProperty(process, 'platform', { value: 'win32' });
    const powerShell = 'System32/WindowsPowerShell/v1.0/powershell.exe';
    // The answer ends in a carriage return and a line feed, which must not become part of the
    // path.
    standIn(powerShell, `printf '%s\\n' "$TAVRIN_TITLE" >> '${folder}/titles'; printf 'C:\\\\chosen\\r\\n'`);
    expect(await useEverything()).toBe('C:\\chosen');
    expect(readFileSync(join(folder, 'titles'), 'utf8')).toBe(`${hostile}\n`.repeat(4));
    // The texts may travel only in the environment; in the arguments they could become part of the
    // script.
    expect(callsOf(powerShell).flat().join()).not.toContain('Remove-Item');
  });
});
