import { join } from 'node:path';
import { runProgram, type ProgramOptions, type ProgramResult } from './runProgram.ts';

/** A program of Windows by its whole path: the system would look into the current folder first. */
export function windowsProgram(...path: string[]): string {
  return join(process.env.SystemRoot ?? 'C:\\Windows', ...path);
}

/** Runs a fixed PowerShell script. Values reach it as environment variables, never as text of the script. */
export function runPowerShell(
  script: string,
  values: Record<string, string> = {},
  options: ProgramOptions = {},
): Promise<ProgramResult | null> {
  const program = windowsProgram('System32', 'WindowsPowerShell', 'v1.0', 'powershell.exe');
  const prepared = `$ErrorActionPreference = 'Stop'; [Console]::OutputEncoding = [Text.Encoding]::UTF8; ${script}`;
  return runProgram(program, ['-NoProfile', '-NonInteractive', '-Command', prepared], {
    ...options,
    env: values,
    isHidden: true,
  });
}

/**
 * Begins a script that shows dialogs: they stand above all else, since they belong to this window. Nobody sees it, and it
 * comes first, because Windows hides the first window of a program that was started without a console.
 */
export const dialogOwner = `
Add-Type -AssemblyName System.Windows.Forms
$owner = New-Object Windows.Forms.Form -Property @{ TopMost = $true; Opacity = 0; ShowInTaskbar = $false }
$owner.Show()`;

/** Runs a fixed AppleScript. Values reach it as `argv`, never as text of the script. */
export function runAppleScript(
  script: string,
  values: string[] = [],
  options: ProgramOptions = {},
): Promise<ProgramResult | null> {
  return runProgram('osascript', ['-', ...values], {
    ...options,
    stdin: `on run argv\n${script}\nend run\n`,
  });
}
