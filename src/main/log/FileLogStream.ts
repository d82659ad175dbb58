import { appendFileSync, closeSync, existsSync, openSync, renameSync, rmSync, statSync } from 'node:fs';

export interface LogFileLimits {
  /** No file grows beyond this, unless by one record that is larger. */
  maxBytes: number;
  /** How many earlier files are kept. */
  keptFiles: number;
}

const DEFAULT_LIMITS: LogFileLimits = { maxBytes: 5 * 1024 * 1024, keptFiles: 5 };

/** Appends to one file. Lines are gathered and written together once the code at hand has run. */
export class FileLogStream {
  readonly #path: string;
  readonly #limits: LogFileLimits;
  #size: number;
  #file: number | undefined;
  #pending: string[] = [];
  #next: NodeJS.Immediate | undefined;

  constructor(path: string, limits = DEFAULT_LIMITS) {
    this.#path = path;
    this.#limits = limits;
    this.#size = statSync(path, { throwIfNoEntry: false })?.size ?? 0;
    if (this.#size >= limits.maxBytes) {
      rotateLogFile(path, limits.keptFiles);
      this.#size = 0;
    }
    this.#file = openSync(path, 'a', 0o600);
  }

  write(chunk: string | Uint8Array): true {
    const text = typeof chunk === 'string' ? chunk : new TextDecoder().decode(chunk);
    const bytes = Buffer.byteLength(text);
    this.#size += bytes;
    if (this.#size >= this.#limits.maxBytes) {
      this.close();
      rotateLogFile(this.#path, this.#limits.keptFiles);
      this.#size = bytes;
    }
    this.#pending.push(text);
    this.#next ??= setImmediate(() => this.flush());
    return true;
  }

  /** Writes what is pending at once, as the process must before it ends. */
  flush(): void {
    clearImmediate(this.#next);
    this.#next = undefined;
    const text = this.#pending.join('');
    this.#pending = [];
    if (text === '') return;
    try {
      this.#file ??= openSync(this.#path, 'a', 0o600);
      appendFileSync(this.#file, text);
    } catch {
      // A full disk costs log records, never the work that was logged.
    }
  }

  close(): void {
    this.flush();
    if (this.#file !== undefined) closeSync(this.#file);
    this.#file = undefined;
  }
}

/** Moves `<log>` to `<log>.1`, that to `<log>.2` and so on; the oldest goes. Stops at the first failure. */
export function rotateLogFile(logPath: string, keptFiles = DEFAULT_LIMITS.keptFiles): void {
  try {
    rmSync(`${logPath}.${keptFiles}`, { force: true });
    for (let number = keptFiles - 1; number >= 0; number--) {
      const from = number === 0 ? logPath : `${logPath}.${number}`;
      if (existsSync(from)) renameSync(from, `${logPath}.${number + 1}`);
    }
  } catch {
    // Writing goes on in the file that is there, and the next full file tries again.
  }
}
