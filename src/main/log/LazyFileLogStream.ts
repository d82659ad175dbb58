import path from 'node:path';
import { getAppConfig } from '#main/config/index.ts';
import { FileLogStream } from './FileLogStream.ts';

/** Writes to `app.log` from the moment the data folder can be used; earlier records are dropped. */
export class LazyFileLogStream {
  #stream: FileLogStream | undefined;

  write(chunk: string | Uint8Array): true {
    this.#stream ??= openAppLog();
    return this.#stream?.write(chunk) ?? true;
  }

  flush(): void {
    this.#stream?.flush();
  }
}

function openAppLog(): FileLogStream | undefined {
  try {
    return new FileLogStream(path.join(getAppConfig().logsDir, 'app.log'));
  } catch {
    // Start-up tells the owner about a folder that cannot be used; here the next record tries again.
    return undefined;
  }
}
