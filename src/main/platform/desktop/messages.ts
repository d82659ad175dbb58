/*
 * Shows notifications and error boxes outside the program's own window, with a helper program
 * chosen by platform. showNotification waits for its helper to end, reads from the output whether
 * it was clicked, and only logs what goes wrong. showErrorBox writes to stderr first and waits
 * until the box is gone.
 */
import { createLogger } from '#main/log/index.ts';
import { hasDisplay } from './hasDisplay.ts';
import { runProgram, type ProgramResult } from './runProgram.ts';
import { dialogOwner, runAppleScript, runPowerShell } from './scripts.ts';

const log = createLogger('desktop');

export interface DesktopNotification {
  title: string;
  body: string;
  /**
   * Runs after the helper has ended, so possibly long after the call. The macOS script reports no
   * click, so there it is not called.
   */
  onClick?: () => void;
}

/** A notification that nobody clicked may wait in the system's list; this is how long a click still counts. */
const CLICKABLE_MS = 60 * 60_000;
/**
 * The word by which a click shows up in the output. notify-send prints the name of the chosen
 * action, and the Windows script writes the same word itself.
 */
const CLICKED = 'default';

const notifyOnMac = 'display notification (item 2 of argv) with title (item 1 of argv)';

/**
 * The message loop keeps the script alive until the balloon is clicked or closed. Without it the
 * script would end at once and no click could arrive.
 */
const notifyOnWindows = `
Add-Type -AssemblyName System.Windows.Forms, System.Drawing
$icon = New-Object Windows.Forms.NotifyIcon
$icon.Icon = [Drawing.SystemIcons]::Information
$icon.Visible = $true
$icon.add_BalloonTipClicked({ [Console]::Out.WriteLine('${CLICKED}'); [Windows.Forms.Application]::Exit() })
$icon.add_BalloonTipClosed({ [Windows.Forms.Application]::Exit() })
$icon.ShowBalloonTip(10000, $env:TAVRIN_TITLE, $env:TAVRIN_TEXT, 'None')
[Windows.Forms.Application]::Run()
$icon.Dispose()`;

/**
 * Ampersands are replaced first, or the one in a fresh "&lt;" would be escaped again. "a<b & c"
 * becomes "a&lt;b &amp; c".
 */
async function notifyOnLinux({ title, body, onClick }: DesktopNotification): Promise<ProgramResult | null> {
  // The body is read as markup, and the program reads backslashes before that.
  const markup = body.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('\\', '\\\\');
  // The double dash ends the options, so a title that begins with a dash is still taken as text.
  const args = ['--app-name=Tavrin', '--', title, markup];
  const timeoutMs = CLICKABLE_MS;
  if (!onClick) return runProgram('notify-send', args, { timeoutMs });
  const result = await runProgram('notify-send', [`--action=${CLICKED}=Open`, ...args], { timeoutMs });
  // Older versions know no actions.
  return result?.exitCode === 1 ? runProgram('notify-send', args, { timeoutMs }) : result;
}

function notify(notification: DesktopNotification): Promise<ProgramResult | null> {
  const { title, body } = notification;
  switch (process.platform) {
    case 'darwin':
      return runAppleScript(notifyOnMac, [title, body]);
    case 'win32':
      // Windows refuses an empty text.
      return runPowerShell(
        notifyOnWindows,
        { TAVRIN_TITLE: title, TAVRIN_TEXT: body || ' ' },
        { timeoutMs: CLICKABLE_MS },
      );
    default:
      return notifyOnLinux(notification);
  }
}

export async function showNotification(notification: DesktopNotification): Promise<void> {
  try {
    const result = await notify(notification);
    // A missing program gives null, whose exit code reads as undefined and so counts as not shown.
    // An error thrown by onClick lands in the catch below.
    if (result?.stdout.trim() === CLICKED) notification.onClick?.();
    else if (result?.exitCode !== 0) log.warn({ result }, 'The system showed no notification');
  } catch (err) {
    log.warn({ err }, 'Notification failed');
  }
}

const errorOnMac = 'display alert (item 1 of argv) message (item 2 of argv) as critical';

const errorOnWindows = `${dialogOwner}
[void][Windows.Forms.MessageBox]::Show($owner, $env:TAVRIN_TEXT, $env:TAVRIN_TITLE, 'OK', 'Error')`;

/** Resolves when the owner closed it. */
export async function showErrorBox(title: string, text: string): Promise<void> {
  // Comes before any dialog, so the text is left somewhere even where no box can appear. Line
  // breaks collapse into spaces to keep it on one line.
  process.stderr.write(`${`${title}: ${text}`.replaceAll(/\s+/g, ' ')}\n`);
  switch (process.platform) {
    case 'darwin':
      await runAppleScript(errorOnMac, [title, text]);
      return;
    case 'win32':
      await runPowerShell(errorOnWindows, { TAVRIN_TITLE: title, TAVRIN_TEXT: text });
      return;
    default: {
      if (!hasDisplay()) return;
      const shown = await runProgram('zenity', [
        '--error',
        '--no-markup',
        `--title=${title}`,
        `--text=${text}`,
      ]);
      // Only a missing zenity leads here; one that ran counts as shown, whatever its exit code.
      if (!shown) await runProgram('kdialog', ['--title', title, '--error', text]);
    }
  }
}
