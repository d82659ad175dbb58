import { DesktopError } from './desktopError.ts';
import { hasDisplay } from './hasDisplay.ts';
import { runProgram, type ProgramResult } from './runProgram.ts';
import { dialogOwner, runAppleScript, runPowerShell } from './scripts.ts';
import { WINDOW_CLASS } from './windowClass.ts';

export interface ConfirmQuestion {
  title: string;
  message: string;
  detail: string;
  cancelLabel: string;
  confirmLabel: string;
}

const askOnMac = `
set labels to {item 3 of argv, item 4 of argv}
set answer to display alert (item 1 of argv) message (item 2 of argv) as critical buttons labels default button 1 cancel button 1
return "confirmed"`;

/** The system's own box has fixed labels, so the question ends with what "Yes" means. */
const askOnWindows = `${dialogOwner}
$answer = [Windows.Forms.MessageBox]::Show($owner, $env:TAVRIN_TEXT, $env:TAVRIN_TITLE, 'YesNo', 'Warning', 'Button2')
if ($answer -eq 'Yes') { [Console]::Out.Write('confirmed') }`;

/**
 * A warning that stays until the owner answers. Only a press of the confirming button counts, and that is
 * never the one chosen beforehand. Fails where no question can be shown.
 *
 * It stands outside the window on purpose: nothing that the window shows can press its buttons.
 */
export async function askToConfirm(question: ConfirmQuestion): Promise<boolean> {
  const { title, message, detail, cancelLabel, confirmLabel } = question;
  const text = `${message}\n\n${detail}`;
  switch (process.platform) {
    case 'darwin':
      return isConfirmed(await runAppleScript(askOnMac, [message, detail, cancelLabel, confirmLabel]));
    case 'win32': {
      const values = { TAVRIN_TITLE: title, TAVRIN_TEXT: `${text}\n\n${confirmLabel}?` };
      return isConfirmed(await runPowerShell(askOnWindows, values));
    }
    default:
      return askOnLinux(breakLines(text), question);
  }
}

const isConfirmed = (result: ProgramResult | null): boolean => result?.stdout.trim() === 'confirmed';

/** The box grows as wide as its longest line, so lines end after a space, or else within what has none. */
const breakLines = (text: string): string => text.replaceAll(/(?=.{65})(?:.{0,63} |.{64})/gu, '$&\n');

/**
 * The number of Tavrin's window on an X display, so that the box stays above it whatever is clicked. None while
 * the window is minimised: the box would be hidden with it.
 */
async function shownWindow(): Promise<string | undefined> {
  const ask = async (...args: string[]) =>
    (await runProgram('xwininfo', args, { timeoutMs: 2_000 }))?.stdout ?? '';
  const lines = (await ask('-root', '-tree')).split('\n');
  const id = lines
    .find((line) => line.includes(`("${WINDOW_CLASS}" "${WINDOW_CLASS}")`))
    ?.match(/0x\w+/)?.[0];
  return id && (await ask('-id', id)).includes('IsViewable') ? String(Number(id)) : undefined;
}

async function askOnLinux(
  text: string,
  { title, cancelLabel, confirmLabel }: ConfirmQuestion,
): Promise<boolean> {
  if (!hasDisplay()) throw new DesktopError('no-display-to-ask');
  const parent = await shownWindow();
  const asked =
    (await runProgram(
      'zenity',
      [
        '--question',
        '--no-markup',
        '--default-cancel',
        '--width=460',
        `--title=${title}`,
        `--text=${text}`,
        `--ok-label=${confirmLabel}`,
        `--cancel-label=${cancelLabel}`,
      ],
      { env: { WINDOWID: parent ?? '' } },
    )) ??
    // Of its questions this is the one that begins on "No".
    (await runProgram('kdialog', [
      ...(parent ? ['--attach', parent] : []),
      '--title',
      title,
      '--yes-label',
      confirmLabel,
      '--no-label',
      cancelLabel,
      '--warningyesno',
      text,
    ]));
  if (!asked) throw new DesktopError('no-questions');
  if (asked.exitCode === 0) return true;
  // Its other results, and a screen that it may not use, are no answer of the owner's.
  if (asked.exitCode === 1 && !/(open|connect to) display/i.test(asked.stderr)) return false;
  throw new DesktopError('question-failed', { cause: new Error(asked.stderr.trim()) });
}

/** For whoever must have the owner's yes outside the window. */
export const ownerQuestions = { confirm: askToConfirm };
