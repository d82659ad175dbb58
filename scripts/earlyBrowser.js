import { spawn } from 'node:child_process';
import { readFileSync, rmSync } from 'node:fs';
import path from 'node:path';

/**
 * Starts the window's browser as it ran last, long before Tavrin has loaded far enough to do so itself. Tavrin takes it
 * over, or ends it where it wants another.
 *
 * Tavrin notes how when it quits, and the note is used up here: where Tavrin runs, or did not end in order, there is
 * none, and of two starts at once only one has it.
 */
export function startEarlyBrowser(userDataDir, browser) {
  // Windows hands no pipes on.
  if (process.platform === 'win32') return undefined;
  const profile = path.join(userDataDir, 'window');
  const note = takeNote(path.join(profile, 'start.json'));
  // The folder may be a copy of one that is in use.
  if (note?.command !== browser || !note.args.includes(`--user-data-dir=${profile}`)) return undefined;
  const program = spawn(note.command, note.args, {
    stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe'],
    // Ctrl+C in a terminal is for Tavrin, which then ends the browser in order.
    detached: true,
  });
  const ended = new Promise((resolve) => {
    program.once('exit', (exitCode, signalCode) => resolve({ exitCode, signalCode }));
    program.once('error', () => {});
  });
  if (!program.pid) return undefined;
  const pipes = program.stdio.slice(2);
  return {
    env: { TAVRIN_EARLY_BROWSER: JSON.stringify({ ...note, pid: program.pid }) },
    pipes,
    ended,
    /** For when Tavrin has the pipes: the browser ends once nobody holds them any more. */
    letGo: () => pipes.forEach((pipe) => pipe.destroy()),
  };
}

function takeNote(file) {
  try {
    const text = readFileSync(file, 'utf8');
    rmSync(file);
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}
