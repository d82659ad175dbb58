export type LogEntry = Record<string, unknown>;

/** Keeps the latest entries in memory, oldest first, for readers inside this process. */
export class LogCaptureStream {
  readonly #capacity: number;
  readonly #entries: LogEntry[] = [];
  readonly #listeners = new Set<(entry: LogEntry) => void>();

  constructor(capacity = 1000) {
    this.#capacity = capacity;
  }

  entries(): LogEntry[] {
    return [...this.#entries];
  }

  /** Called once for each new entry. */
  onEntry(listener: (entry: LogEntry) => void): () => void {
    this.#listeners.add(listener);
    return () => this.#listeners.delete(listener);
  }

  /** Takes complete JSON lines. What follows a line that is not JSON is dropped. */
  write(chunk: string | Uint8Array): true {
    const text = typeof chunk === 'string' ? chunk : new TextDecoder().decode(chunk);
    try {
      for (const line of text.split('\n')) {
        if (line.trim() !== '') this.#add(JSON.parse(line));
      }
    } catch {
      // Logging never fails its caller.
    }
    return true;
  }

  #add(entry: LogEntry): void {
    if (this.#entries.length >= this.#capacity) this.#entries.shift();
    this.#entries.push(entry);
    for (const listener of this.#listeners) {
      try {
        listener(entry);
      } catch {
        // A reader's fault is not the writer's.
      }
    }
  }
}
