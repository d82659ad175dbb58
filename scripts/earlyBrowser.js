import { spawn } from 'node:child_process';
import { readFileSync, rmSync, writeFileSync } from 'node:fs';
import path from 'node:path';

/** As long as Tavrin itself gives its browser. */
const END_MS = 4_000;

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
  const started = startAsNoted(userDataDir, browser);
  if (!started?.program.pid) return undefined;
  const { program, note } = started;
  const pipes = program.stdio.slice(2);
  return {
    env: { TAVRIN_EARLY_BROWSER: JSON.stringify({ ...note, pid: program.pid }) },
    pipes,
    ended: new Promise((resolve) => {
      program.once('exit', (exitCode, signalCode) => resolve({ exitCode, signalCode }));
    }),
    /** For when Tavrin has the pipes: the browser ends once nobody holds them any more. */
    letGo: () => pipes.forEach((pipe) => pipe.destroy()),
    /** For when Tavrin has ended: a browser that hangs does not notice, and this process would stay with it. */
    endAtLast: () => void setTimeout(() => program.kill('SIGKILL'), END_MS).unref(),
  };
}

/** Does nothing where the note is missing, damaged or about something else. */
function startAsNoted(userDataDir, browser) {
  try {
    const profile = path.join(userDataDir, 'window');
    const file = path.join(profile, 'start.json');
    const text = readFileSync(file, 'utf8');
    rmSync(file);
    const note = JSON.parse(text);
    // The folder may be a copy of one that is in use.
    if (note.command !== browser || !note.args.includes(`--user-data-dir=${profile}`)) return undefined;
    // Another start at the same moment lets this one go first, so that there is one window.
    writeFileSync(path.join(userDataDir, 'starting'), String(process.pid));
    const program = spawn(note.command, note.args, {
      stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe'],
      // Ctrl+C in a terminal is for Tavrin, which then ends the browser in order.
      detached: true,
    });
    program.once('error', () => {});
    return { program, note };
  } catch {
    return undefined;
  }
}
