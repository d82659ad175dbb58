import { MAX_STDERR_LINE, STDERR_TAIL_LINES } from '../limits.ts';
import { FloodGate } from './floodGate.ts';

/** Begins the line with which a server hands over a refresh token that replaces the one it was given. */
export const ROTATION_PREFIX = '__REFRESH_TOKEN_ROTATED__:';

const HELD_FOR_MS = 1000;
const MAX_HELD_LINE = 10_000;

/**
 * Passes standard error on in whole lines, so that no secret is cut in two. Of a flood only the last lines and
 * the newest token go on, a little later.
 */
export class StderrGate {
  private readonly gate = new FloodGate();
  private readonly pass: (lines: string) => void;
  private line = '';
  private held: string[] = [];
  private rotation: string | undefined;
  private timer: NodeJS.Timeout | undefined;

  constructor(pass: (lines: string) => void) {
    this.pass = pass;
  }

  write(chunk: string): void {
    const lines = chunk.split('\n');
    // It stays longer than what is read, which tells the reader that the line was cut.
    lines[0] = this.line.length > MAX_STDERR_LINE ? this.line : this.line + (lines[0] ?? '');
    this.line = lines.pop() ?? '';
    let passed = '';
    for (const line of lines) {
      if (!this.timer && this.gate.hasRoom(line.length)) passed += `${line}\n`;
      else this.hold(line);
    }
    if (passed) this.pass(passed);
  }

  flush(): void {
    clearTimeout(this.timer);
    const lines = this.rotation === undefined ? this.held : [this.rotation, ...this.held];
    this.timer = this.rotation = undefined;
    this.held = [];
    if (lines.length > 0) this.pass(`${lines.join('\n')}\n`);
  }

  private hold(line: string): void {
    this.timer ??= setTimeout(() => this.flush(), HELD_FOR_MS);
    if (line.startsWith(ROTATION_PREFIX)) this.rotation = line;
    else if (line.length <= MAX_HELD_LINE && this.held.push(line) > STDERR_TAIL_LINES) this.held.shift();
  }
}
